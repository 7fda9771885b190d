/*
 * Drives two stream libraries, one for H.264 and one for MPEG-1/2, through one base class.
 * OpenStream creates and configures a stream; Decode pumps waiting and new input through Feed
 * until a picture is ready, drains when the input is empty, and lets TakePicture describe or
 * convert the result. The subclasses supply what differs: settings, recognizing the start of a
 * picture, field order and fetching planes. Input numbers go in raised by one and come back
 * lowered by one.
 */
#include "Lib/AV/codecs/plugins/VendorDecoders.h"

#include "Lib/AV/codecs/CodecBundle.h"
#include "core/ByteReader.h"
#include "core/SystemInfo.h"
#include "media/bitstream/H264Headers.h"
#include "media/bitstream/MPEG2VideoHeaders.h"

#include <algorithm>
#include <utility>

namespace av {
namespace {

OpenVendorStream* FindOpenFunction(const char* framework, const char* name) {
    OpenVendorStream* open;
    CodecLibrary::Private(framework).Bind(name, open);
    return open;
}
OpenVendorStream* GetH264Library() {
    // Looked up once per process; a failed search isn't repeated.
    static OpenVendorStream* const open =
        FindOpenFunction("mc_dec_avc.framework", "open_h264in_Video_stream_ex");
    return open;
}
OpenVendorStream* GetMPEG2Library() {
    static OpenVendorStream* const open =
        FindOpenFunction("mc_dec_mp2v.framework", "open_MPEGin_Video_stream_ex");
    return open;
}

/// `repeatsFrames`: repeat_first_field stands for whole frames.
CodecFieldOrder MakeFieldOrder(const VendorPictureInfo& info, bool isProgressive, bool repeatsFrames) {
    // Structures 1 and 2 settle the order by themselves, with 2 for top first; the other flags and
    // repeats are ignored.
    if (info.structure == 1 || info.structure == 2) return {!isProgressive, info.structure == 2, 0};
    const int32_t repeats = repeatsFrames ? GetRepeatedFrameFields(info.topFieldFirst) : 1;
    return {!isProgressive, info.topFieldFirst != 0, info.repeatFirstField ? repeats : 0};
}

/// Of an input that begins with a sequence header.
std::optional<bool> ReadProgressiveSequence(std::span<const uint8_t> input) {
    constexpr uint32_t kSequenceHeader = 0x1B3, kExtension = 0x1B5;
    CBitStream in(input.data(), input.size());
    MPEG2SequenceInfo info;
    if (in.GetBits(32) != kSequenceHeader || !ParseMPEG2SequenceHeader(in, info)) return {};
    // Starts behind the header's own start code, and needs 12 bytes from the next one: the code
    // and 8 to parse. An MPEG-2 sequence header is followed by an extension, so any other code
    // means MPEG-1, which is progressive.
    for (size_t at = 0; (at = FastFindStartCodePrefix(input, at + 4)) + 12 <= input.size();) {
        if (ByteReader(input).At(at).BE32() != kExtension) return true;  // MPEG-1
        CBitStream extension(&input[at + 4], input.size() - at - 4);
        ParseMPEG2Extension(extension, info);
        if (info.isMPEG2) return info.progressive_sequence;
    }
    return {};
}

}  // namespace

OSStatus LoadMCH264DecoderLibrary() {
    return GetH264Library() ? noErr : kErrNotFound;
}

OSStatus LoadMCMPEG2DecoderLibrary() {
    return GetMPEG2Library() ? noErr : kErrNotFound;
}

VendorDecoder::~VendorDecoder() {
    if (!stream_) return;
    // Closing comes before freeing, as both need the stream.
    stream_->close(stream_, 0);
    stream_->free(stream_);
}

OSStatus VendorDecoder::OpenStream(std::initializer_list<OSType> kinds, OpenVendorStream* open) {
    if (open && Describes(kinds, {kPicturePlanar420, kPicture2vuy, kPictureYuvs}))
        stream_ = open(LookUpVendorService, 0, 0);
    // Covers a missing library, an unsuitable description and a failed open alike.
    if (!stream_) return kErrBadParameter;
    Tell(kVendorReset);
    Tell(kVendorOptions, 48);
    Configure();
    Tell(kVendorParseFrames);
    Tell(kVendorSkipMode);
    return noErr;
}

// The library stores the address of its own record, so the size passed is that of a pointer. The
// result is null when it stores nothing, and callers have to check.
template <class Record>
const Record* VendorDecoder::Ask(uint32_t id) {
    const Record* record = nullptr;
    stream_->information(stream_, 0, id, &record, sizeof record);
    return record;
}

size_t VendorDecoder::Feed(std::span<const uint8_t> accessUnit, size_t offset, int64_t number) {
    // Numbers the unit at its start, and again where feeding resumes just behind a picture's start
    // code. The test for 4 comes first because BeginsPicture reads the four bytes before the
    // offset.
    if (offset == 0 || (offset >= 4 && BeginsPicture(accessUnit, offset)))
        Tell(kVendorFrameNumber, int32_t(number + 1));
    const size_t taken = stream_->feed(stream_, &accessUnit[offset], uint32_t(accessUnit.size() - offset));
    // When nothing was taken, the exchange isn't reached, so the check below waits for the first
    // feed that takes bytes, and then runs once.
    if (taken == 0 || std::exchange(isChecked_, true)) return taken;
    // The library looks at the stream's first bytes before it decodes.
    Ask<VendorSequenceInfo>(sequenceQuery_);
    // Claiming the whole unit makes the queue drop it instead of feeding the rest.
    if (Tell(kVendorCheckStream) != 0) return accessUnit.size();
    Tell(kVendorParseFrames);
    return taken;
}

bool VendorDecoder::Drain() {
    constexpr int kMaxRounds = 64;
    // The limit ends the loop even if the library never reports a picture or the end.
    for (int round = 0; round < kMaxRounds; ++round) {
        const uint32_t taken = stream_->feed(stream_, nullptr, 0), status = Tell(kVendorStatus);
        // Compares all the bits, since some of them alone don't make a picture.
        if ((status & kVendorPictureReady) == kVendorPictureReady) return true;
        if (taken == 0 && (status == 0 || status & kVendorDrained)) break;
    }
    return false;
}

std::optional<DecodedPicture> VendorDecoder::Decode(std::span<const uint8_t> input, void* output) {
    const bool isReady = queue_.Pump(
        input, GetInputNumber(), [this] { return IsReady(); }, std::bind_front(&VendorDecoder::Feed, this));
    // The pump comes first even for an empty input, so units that still wait are fed before the
    // drain.
    return isReady || (input.empty() && Drain()) ? TakePicture(static_cast<uint8_t*>(output)) : std::nullopt;
}

std::optional<DecodedPicture> VendorDecoder::TakePicture(uint8_t* output) {
    const CodecDescription& description = GetDescription();
    const VendorSequenceInfo* sequence = Ask<VendorSequenceInfo>(sequenceQuery_);
    const VendorPictureInfo* info = Ask<VendorPictureInfo>(pictureQuery_);
    DecodedPicture picture = {.format = description.pictureFormat,
                              .width = sequence ? sequence->width : description.width,
                              .height = sequence ? sequence->height : description.height,
                              .fields = info ? GetFieldOrder(*info) : CodecFieldOrder{0, 1, 0},
                              .input = info ? int64_t(info->frameNumber) - 1 : kUnknownInput};
    VendorFrame frame = {.width = picture.width, .height = picture.height};
    // Planar pictures stay where FetchPlanes finds them and leave `output` alone; packed ones are
    // written into it.
    if (picture.format == kPicturePlanar420) {
        FetchPlanes(frame);
        if (std::ranges::count(frame.planes, nullptr) || std::ranges::count(frame.rowBytes, 0)) return {};
    } else {
        // Two pixels take 4 bytes, so the width stays even and within a row: with 1280 row bytes,
        // a picture 720 wide is fetched 640 wide.
        frame = {.layout = picture.format == kPicture2vuy ? FourCC("UYVY") : FourCC("YUY2"),
                 .width = std::min(picture.width, description.rowBytes / 4 * 2),
                 .height = GetPackedRows(picture.height),
                 .planes = {output},
                 .rowBytes = {description.rowBytes}};
        Fetch(frame);
    }
    picture.planes = {frame.planes[0],   frame.planes[1],   frame.planes[2],
                      frame.rowBytes[0], frame.rowBytes[1], frame.rowBytes[2]};
    return picture;
}

OSStatus CMCH264Decoder::Start() {
    return OpenStream({kCodecH264}, GetH264Library());
}

void CMCH264Decoder::Configure() {
    Tell(kVendorProcessorFeatures, -1);
    Tell(kVendorProcessors, GetCPUInfo().processors);
    Tell(kVendorThreading, 1);
}

bool CMCH264Decoder::BeginsPicture(std::span<const uint8_t> accessUnit, size_t offset) const {
    const uint32_t code = ByteReader(accessUnit).At(offset - 4).BE32(), type = code & 0x1F;
    // The four bytes are a start code and the NAL header: 0x00000165 gives 1 above the low byte
    // and type 5. Types 1, 2 and 5 carry a slice header, and only a slice that starts at
    // macroblock 0 begins a picture.
    if (code >> 8 != 1 || (type != 1 && type != 2 && type != 5)) return false;
    const H264SliceType slice = GetH264SliceType(accessUnit.subspan(offset), {});
    return slice.type >= 0 && slice.first_mb_in_slice == 0;
}

CodecFieldOrder CMCH264Decoder::GetFieldOrder(const VendorPictureInfo& info) const {
    return MakeFieldOrder(info, info.progressiveFrame, info.progressiveFrame);
}

void CMCH264Decoder::FetchPlanes(VendorFrame& frame) {
    Fetch(frame);
    if (frame.layout == FourCC("I420")) return;
    // YV12 and YV16 store Cr before Cb, hence the swap. YV16 has a chroma row for each luma row,
    // so 360 row bytes become 720 to skip every other one. An unknown layout gets 0, which
    // TakePicture rejects.
    const int32_t chromaStep = frame.layout == FourCC("YV12") ? 1 : frame.layout == FourCC("YV16") ? 2 : 0;
    std::swap(frame.planes[1], frame.planes[2]);
    frame.rowBytes[1] = std::exchange(frame.rowBytes[2], frame.rowBytes[1] * chromaStep) * chromaStep;
}

OSStatus CMCMPEG2Decoder::Start() {
    return OpenStream({kCodecMPEG1Video, kCodecMPEG2Video}, GetMPEG2Library());
}

std::optional<DecodedPicture> CMCMPEG2Decoder::Decode(std::span<const uint8_t> input, void* output) {
    // Inputs without a readable sequence header keep the last answer.
    isProgressiveSequence_ = ReadProgressiveSequence(input).value_or(isProgressiveSequence_);
    return VendorDecoder::Decode(input, output);
}

bool CMCMPEG2Decoder::BeginsPicture(std::span<const uint8_t> accessUnit, size_t offset) const {
    // The picture start code, 00 00 01 00.
    return ByteReader(accessUnit).At(offset - 4).BE32() == 0x100;
}

CodecFieldOrder CMCMPEG2Decoder::GetFieldOrder(const VendorPictureInfo& info) const {
    // Unlike in H.264, a progressive frame alone doesn't make repeats whole frames; the sequence
    // has to be progressive.
    return MakeFieldOrder(info, isProgressiveSequence_ || info.progressiveFrame, isProgressiveSequence_);
}

void CMCMPEG2Decoder::FetchPlanes(VendorFrame& frame) {
    frame.layout = FourCC("EXTP");
    frame.context = &frame;
    // The library reports its planes through this call instead of filling the frame. The lambda
    // can't capture, as it becomes a plain function pointer, so the frame travels as the context.
    // If it isn't called, the planes stay null and TakePicture gives nothing.
    frame.showPlanes = [](void* context, uint8_t* const planes[3], const int32_t rowBytes[3],
                          int32_t chromaFormat) {
        VendorFrame& shown = *static_cast<VendorFrame*>(context);
        for (int plane = 0; plane < 3; ++plane) {
            shown.planes[plane] = planes[plane];
            // Chroma formats above 1 have full chroma height, so doubled row bytes skip every
            // other row.
            shown.rowBytes[plane] = rowBytes[plane] * (plane > 0 && chromaFormat > 1 ? 2 : 1);
        }
    };
    Fetch(frame);
}

}  // namespace av
