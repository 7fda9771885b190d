// The loop over start codes.
#include "Lib/AV/mpegvideo/engine/MDProcessor.h"
#include "Lib/AV/mpegvideo/headers/MDHeaderParsers.h"

#include <algorithm>

namespace av {

namespace {

// Values below 0x200 are a start code's 32 bits, 00 00 01 and one byte. Those above stand for an
// extension start code together with its identifier: 0x208 is the extension with identifier 8.
enum StartCode : int32_t {
    kPicture = 0x100,
    kFirstSlice = 0x101,
    kLastSlice = 0x1AF,
    kUserData = 0x1B2,
    kSequenceHeader = 0x1B3,
    kGroupOfPictures = 0x1B8,
    kSequenceExtension = 0x201,
    kSequenceDisplayExtension = 0x202,
    kQuantMatrixExtension = 0x203,
    kPictureCodingExtension = 0x208,
};
constexpr int kStartCodeBits = 32;

bool IsSlice(int32_t code) {
    return code >= kFirstSlice && code <= kLastSlice;
}

}  // namespace

// A step that searches past its own data comes upon the next start code. It returns that code, and
// the loop takes it up instead of searching again, which would lose it. A step that returns 0
// leaves the search to the loop.
void MDProcessor::DecodeStream(bool stopAtSequenceEnd, bool keepPending) {
    MDEmitStatus status = MDEmitStatus::All;
    int32_t code = 0;  // one that a step has come upon already
    for (;;) {
        if (code == 0) code = in_.FindNextStartCode(stopAtSequenceEnd);
        if (code == 0) break;
        if (performance_ && performance_->ShouldStop()) {
            status = MDEmitStatus::None;
            break;
        }
        code = HandleCode(code, stopAtSequenceEnd);
    }
    // No further header ends the last picture, so it is ended here, before the store is flushed.
    // After a stop by the performance controller both get the status None.
    EndPicture(status);
    if (!keepPending && store_) store_->Flush(status);
}

int32_t MDProcessor::HandleCode(int32_t code, bool stopAtSequenceEnd) {
    if (IsSlice(code)) {
        // Set-up waits for the first slice because extensions may still change the picture until
        // then. The state is read again afterwards, and slices are skipped unless it is now
        // Slices.
        if (state_ == State::Picture) SetUp();
        const bool isDecodable = state_ == State::Slices && picture_.validity & kMDDecodable;
        return isDecodable ? DecodeSlices(code, stopAtSequenceEnd) : 0;
    }
    switch (code) {
        case kPicture:
            BeginPicture();
            break;
        case kSequenceHeader:
            BeginSequence();
            break;
        case kGroupOfPictures:
            BeginGOP();
            break;
        case kUserData:
            if (state_ == State::Picture && sequence_.isMPEG2) {
                if (!pictureUserData_) pictureUserData_ = new CBitstreamUserData;
                return ReadUserData(*pictureUserData_, stopAtSequenceEnd);
            }
            // BeginGOP also leaves this state, so user data behind a GOP header goes to the
            // emitter the same way as that behind a sequence header.
            if (state_ == State::Sequence) {
                const TCounted<CBitstreamUserData> data(new CBitstreamUserData);
                const int32_t next = ReadUserData(*data, stopAtSequenceEnd);
                emitter_.StreamUserData(*data);
                return next;
            }
            break;
        case kSequenceExtension:
            if (state_ != State::Sequence) break;
            isStoreChecked_ = false;
            // Without a sequence, pictures and their slices are passed over until a sequence
            // header can be read.
            if (!MDParseSequenceExtension(sequence_, in_)) state_ = State::NoSequence;
            break;
        case kSequenceDisplayExtension:
            if (state_ == State::Sequence) MDParseSequenceDisplayExtension(sequence_, in_);
            break;
        case kQuantMatrixExtension:
            if (state_ == State::AwaitsPictureCoding || state_ == State::Picture)
                MDParseQuantMatrixExtension(sequence_, in_);
            break;
        case kPictureCodingExtension:
            // A failure drops just this picture: in state Sequence its slices are ignored, while
            // the next picture header is welcome.
            if (state_ == State::AwaitsPictureCoding)
                state_ = MDParsePictureCodingExtension(picture_, in_) ? State::Picture : State::Sequence;
            break;
    }
    return 0;
}

void MDProcessor::BeginSequence() {
    const int64_t position = in_.GetStreamPosition() - kStartCodeBits;
    // Parsing overwrites sequence_ even when it fails, so the picture in progress has to be
    // finished first.
    EndPicture(MDEmitStatus::All);
    isSequenceInvalid_ = !MDParseSequenceHeader(sequence_, in_);
    state_ = isSequenceInvalid_ ? State::NoSequence : State::Sequence;
    if (!isSequenceInvalid_) {
        accessPosition_ = position;
        isStoreChecked_ = false;
    }
    if (performance_) performance_->OnSequenceHeader(isSequenceInvalid_);
}

void MDProcessor::BeginGOP() {
    const int64_t position = in_.GetStreamPosition() - kStartCodeBits;
    EndPicture(MDEmitStatus::All);
    if (!HasSequence() || !MDParseGOPHeader(gop_, in_)) return;
    // The position of a sequence header wins over that of a GOP header behind it: with 8000 and
    // 9120, the next picture gets 8000.
    if (accessPosition_ == 0) accessPosition_ = position;
    state_ = State::Sequence;
}

void MDProcessor::BeginPicture() {
    EndPicture(MDEmitStatus::All);
    if (!HasSequence()) return;
    // Set before parsing, so that an unreadable header costs one picture and not the sequence.
    // accessPosition_ then stays for the next picture.
    state_ = State::Sequence;
    if (!MDParsePictureHeader(picture_, in_, accessPosition_)) return;
    accessPosition_ = 0;
    state_ = sequence_.isMPEG2 ? State::AwaitsPictureCoding : State::Picture;
    ++pictureCount_;
}

int32_t MDProcessor::ReadUserData(CBitstreamUserData& data, bool stopAtSequenceEnd) {
    constexpr int64_t kMaxBytes = 32768;
    // The copy keeps the place where the data starts while in_ moves on. Its HasBits turns down a
    // stretch that runs beyond the buffer it began in. The code found is returned even if nothing
    // was added.
    CBitSource start(in_);
    const int32_t code = in_.FindNextStartCode(stopAtSequenceEnd);
    const int64_t bytes = (in_.GetStreamPosition() - start.GetStreamPosition()) / 8;
    if (bytes >= 1 && bytes <= kMaxBytes && start.HasBits(int32_t(bytes) * 8)) {
        const uint8_t* first = start.data + start.bitPosition / 8;
        data.Add({first, first + bytes});
    }
    return code;
}

// Parsing moves in_ to the first macroblock, where the job starts. The low byte of the code is the
// slice's row, counted from 1: 0x103 gives 3. The job only points into the current buffer, which
// must stay alive until the job has run.
std::optional<MDSliceJob> MDProcessor::ReadSlice(int32_t code) {
    MDSliceHeader header;
    if (!MDParseSliceHeader(header, picture_, in_, code & 0xFF) || !in_.HasBits(1)) return {};
    return MDSliceJob{
        .data = in_.data,
        .bitsAvailable = in_.bitsAvailable,
        .bitPosition = in_.bitPosition,
        .verticalPosition = header.verticalPosition,
        .quantiserScale = header.quantiserScale,
        .brightnessMap = IsSampled() ? &store_->GetBrightnessMap() : nullptr,
    };
}

int32_t MDProcessor::DecodeSlices(int32_t code, bool stopAtSequenceEnd) {
    if (threadCount_ > 1) return DecodeSlicesTogether(code, stopAtSequenceEnd);
    do {
        if (std::optional<MDSliceJob> slice = ReadSlice(code)) {
            FillBefore(*slice);
            NoteOutcome(RunSliceJob(context_, *slice));
            // The kernel gets the job by reference and can move its position; the search for the
            // next code starts from there.
            in_.bitPosition = slice->bitPosition;
        }
        code = in_.FindNextStartCode(stopAtSequenceEnd);
    } while (IsSlice(code));
    return code;
}

int32_t MDProcessor::DecodeSlicesTogether(int32_t code, bool stopAtSequenceEnd) {
    pool_.SetWorkerCount(threadCount_ - 1);
    std::vector<MDSliceJob> slices;
    do {
        // A batch ends when the search moves on to another buffer, because its jobs point into
        // this one. The code found there opens the next batch.
        const CBitSource keeper(in_);  // holds on to the buffer that the slices lie in
        slices.clear();
        do {
            if (const std::optional<MDSliceJob> slice = ReadSlice(code)) slices.push_back(*slice);
            code = in_.FindNextStartCode(stopAtSequenceEnd);
        } while (IsSlice(code) && in_.data == keeper.data);

        std::vector<MDSliceOutcome> outcomes(slices.size());
        // Each job writes only its own element of a vector that is sized beforehand, so the
        // outcomes need no lock.
        pool_.Run(int32_t(slices.size()),
                  [&](int32_t i) { outcomes[size_t(i)] = RunSliceJob(context_, slices[size_t(i)]); });
        // Outcomes are booked in stream order, whichever job finished first, because FillBefore
        // looks at the slice before.
        for (size_t i = 0; i < slices.size(); ++i) {
            FillBefore(slices[i]);
            NoteOutcome(outcomes[i]);
        }
    } while (IsSlice(code));
    return code;
}

/// The macroblocks between the slice before and the row of this one.
void MDProcessor::FillBefore(const MDSliceJob& slice) {
    // Filling needs the last slice to be the one that reached farthest. If one slice ended at 180
    // and the next at 90, the addresses from 90 on may be decoded already and are left alone.
    // Otherwise, with 45 macroblocks in a row, an error at 100 and a next slice in row 5 paint 100
    // to 179.
    const bool goesOn = lastSlice_.endAddress == extent_;  // damaged slices may go back again and again
    if (settings_.fillsBetweenSlices && goesOn)
        FillAfterSlice(context_, lastSlice_, (slice.verticalPosition - 1) * context_.macroblockWidth);
}

// Called after FillBefore for the same slice, which still needs the outcome that is replaced here.
void MDProcessor::NoteOutcome(MDSliceOutcome outcome) {
    lastSlice_ = outcome;
    extent_ = std::max(extent_, outcome.endAddress);
}

}  // namespace av
