/*
 * Carries a picture from its parsed headers to the frame store and answers questions about
 * buffering and quality. SetUp checks the store against the sequence, lets the performance and
 * overscan helpers act, begins the picture and builds the slice context. EndPicture fills what the
 * slices left out and passes the picture to the store. State::Slices marks a picture between these
 * two calls. Settings are kept here as well as in the store, so they survive when a new sequence
 * replaces it.
 */
#include "Lib/AV/mpegvideo/engine/MDProcessor.h"

#include "core/MediaTime.h"

#include <algorithm>

namespace av {

MDGenericPerformanceController::MDGenericPerformanceController(MDProcessor* processor)
    : processor_(processor) {
    if (processor_) processor_->SetPerformanceController(this);
}

MDGenericPerformanceController::~MDGenericPerformanceController() {
    // Leaves the processor without a pointer to a destroyed controller.
    if (processor_) processor_->SetPerformanceController(nullptr);
}

MDProcessor::MDProcessor(CBitBufferSource& source, MDEmitter& emitter, const MDProcessorSettings& settings)
    : emitter_(emitter), settings_(settings), in_(new CBitSourceBufferManager(source)) {
    // The headers are linked by address to members of this object, so it has to stay where it is.
    gop_.sequence = &sequence_;
    picture_.gop = &gop_;
}

void MDProcessor::SetOutputGeometry(const MDOutputGeometry& geometry) {
    settings_.geometry = geometry;
    if (store_) store_->SetOutputGeometry(geometry);
}

// Works on a copy, so the caller's choice comes back when reduced quality ends. Only kind 5 for
// the present picture size is replaced, by 3; cheaper kinds stay as they are.
MDOutputMode MDProcessor::GetOutputMode() const {
    constexpr int32_t kAdaptive = 5, kCheaper = 3;
    MDOutputMode mode = settings_.outputMode;
    int32_t& kind = mode.KindFor(sequence_.width, sequence_.height);
    if (isReducedQuality_ && kind == kAdaptive) kind = kCheaper;
    return mode;
}

void MDProcessor::SetOutputMode(const MDOutputMode& mode) {
    settings_.outputMode = mode;
    if (store_) store_->SetOutputMode(GetOutputMode());
}

void MDProcessor::SetReducedQuality(bool isReduced) {
    isReducedQuality_ = isReduced;
    if (store_) store_->SetOutputMode(GetOutputMode());
}

// Up to 10 Mbit/s this is 57344 bits, and above that it grows with the rate to cover the same
// time: 20 Mbit/s gives 114688.
int32_t MDProcessor::GetPrefetchBits() const {
    constexpr double kUsual = 57344, kFastStream = 10e6;  // bits, bits per second
    return int32_t(sequence_.bitRate > kFastStream ? sequence_.bitRate * (kUsual / kFastStream) : kUsual);
}

int32_t MDProcessor::GetRequiredBufferSize() const {
    // The sequence header counts its buffer in units of 2048 bytes. A value of 112 at a usual rate
    // gives 229376 + 57344 / 8 = 236544 bytes.
    return HasSequence() ? sequence_.vbvBufferSize * 2048 + GetPrefetchBits() / 8 : 0;
}

// Prefers the delay that the picture itself states, and the limit doesn't apply to that. Otherwise
// it is the time to fill the required buffer: 236544 bytes at 4 Mbit/s take about 0.47 seconds. A
// limit of 0 or less means none.
double MDProcessor::GetStartupDelay(double limit) const {
    constexpr uint16_t kNotStated = 0xFFFF;
    if (state_ >= State::Picture && picture_.vbvDelay != kNotStated)
        return picture_.vbvDelay / double(kTicksPerSecond);
    if (!HasSequence() || sequence_.bitRate <= 0) return 0;
    const double delay = GetRequiredBufferSize() * 8.0 / sequence_.bitRate;
    return limit > 0 ? std::min(delay, limit) : delay;
}

void MDProcessor::SetBrightnessSampling(int32_t interval) {
    settings_.samplingInterval = interval;
    if (interval != 0) nextSampledPicture_ = pictureCount_;
}

void MDProcessor::RestartBrightnessSampling() {
    if (store_) store_->GetBrightnessMap().Clear();
    nextSampledPicture_ = pictureCount_;
}

MDActiveArea MDProcessor::MeasureActiveArea(int32_t marginColumns, int32_t marginRows,
                                            bool ignoreNarrowBottomRow) const {
    if (!store_) return {};
    return MDMeasureActiveArea(store_->GetBrightnessMap(), marginColumns, marginRows, ignoreNarrowBottomRow);
}

bool MDProcessor::IsSampled() const {
    return settings_.samplingInterval != 0 && picture_.codingType == kMDIntra &&
           pictureCount_ >= nextSampledPicture_;
}

void MDProcessor::PrepareFrameStore() {
    const MDFrameStoreSettings wanted = {
        .chromaFormat = sequence_.chromaFormat,
        .width = sequence_.width,
        .height = sequence_.height,
        .isProgressive = sequence_.progressiveSequence,
        .outputFormat = settings_.outputFormat,
        .outputRowLengthTo32 = settings_.outputRowLengthTo32,
        .padWidth = settings_.padWidth,
    };
    // Any difference in size, chroma or output format needs new slots. Pictures still waiting in
    // the old store are shown first.
    if (!store_ || store_->GetSettings() != wanted) {
        if (store_) {
            MDEmitStatus status = MDEmitStatus::All;
            store_->Flush(status);
            store_.reset();  // its planes go back before new ones are wanted
        }
        store_ = std::make_unique<MDFrameStore>(emitter_, wanted);
    }
    store_->SetPelAspectRatio(sequence_.pelAspectRatio);
    store_->SetCodedOrder(settings_.codedOrder);

    // The helpers may call the setters of this object, so the store must exist by now, and mode
    // and geometry are passed on only after they have run.
    if (performance_) performance_->OnSequenceStart();
    if (overscan_) overscan_->Evaluate();
    // The helpers run again on that pass, so this ends once they leave the format alone.
    if (settings_.outputFormat != wanted.outputFormat) return PrepareFrameStore();  // they changed it
    store_->SetOutputMode(GetOutputMode());
    store_->SetOutputGeometry(settings_.geometry);
}

TCounted<MDExternalRef> MDProcessor::FindExternalRef() const {
    // The reference belongs to the input buffer that holds the current byte. An object of another
    // type, or none, gives the default.
    const TCounted<CCountedObject> holder = in_.manager->GetHolder(in_.reader, in_.bitPosition / 8);
    auto* ref = dynamic_cast<MDExternalRef*>(holder.get());
    return ref ? TCounted<MDExternalRef>(ref) : defaultExternalRef_;
}

int32_t MDProcessor::ChooseThreadCount() const {
    constexpr int32_t kMaxThreads = 4;
    if (context_.mode == kMDPackedBlended) return 1;  // goes down the picture row by row
    // The library may report 0 processors when it doesn't know. A setting of 8 gives 2 threads on
    // 2 processors and 4 on 16, and a setting of 0 gives 1.
    const int32_t processors = int32_t(std::max(1u, std::thread::hardware_concurrency()));
    return std::clamp(settings_.threadCount, 1, std::min(processors, kMaxThreads));
}

void MDProcessor::SetUp() {
    if (!isStoreChecked_) PrepareFrameStore();
    isStoreChecked_ = true;
    const bool isReference = picture_.codingType != kMDBidirectional;
    // Runs before BeginPicture, which hands the geometry and mode to the output picture, so
    // changes made here take effect at once.
    if (isReference) {
        if (performance_) performance_->BeforeReferencePicture();
        if (overscan_) overscan_->StepCrop();
    }

    const TCounted<MDExternalRef> externalRef = FindExternalRef();
    // Asked before BeginPicture replaces the stored headers, and the result is stored with the
    // picture.
    picture_.validity = store_->ReferenceValidity(picture_);
    const MDPicturePlanes planes = store_->BeginPicture(picture_, externalRef, pictureUserData_.get());
    pictureUserData_ = nullptr;
    context_ = SetUpPicture(picture_, planes, GetOutputMode(), *settings_.kernels);
    // Depends on the mode that SetUpPicture has just chosen.
    threadCount_ = ChooseThreadCount();
    state_ = State::Slices;
    lastSlice_ = {};
    extent_ = 0;

    const bool isSkipped =
        performance_ && performance_->ShouldSkipPicture(planes.slot->GetInfo(), externalRef, isReference);
    // A skipped picture, or one without memory, still passes through EndPicture to keep the
    // display order. With its validity gone, pictures predicted from it are not valid either.
    if (isSkipped || !planes.current[0]) {
        picture_.validity = 0;
        planes.slot->ClearValidity(kMDAllValid);
    }
}

void MDProcessor::EndPicture(MDEmitStatus status) {
    if (state_ == State::Slices) {
        // Macroblocks after the last slice would otherwise keep what the planes held before.
        FillAfterSlice(context_, lastSlice_, context_.macroblockCount);
        if (IsSampled()) {
            // Counts from the planned picture, not from this one: with an interval of 15, a sample
            // due at 30 but taken at 33 is followed by one due at 45.
            nextSampledPicture_ += settings_.samplingInterval;
            if (overscan_) overscan_->Sample();
        }
        // A field has half the macroblocks of its frame, so 800 counts as 1600 and can be compared
        // with the extent of frames.
        const int32_t extent = context_.IsFramePicture() ? extent_ : extent_ * 2;
        store_->EndPicture(*context_.planes.slot, context_.mode == kMDNoOutput, status, extent);
    }
    // Without an open picture the state stays as it is. User data that never reached a slot is
    // dropped.
    if (state_ >= State::Picture) state_ = State::Sequence;
    pictureUserData_ = nullptr;
}

void MDProcessor::EmitHeldPicture() {
    MDEmitStatus status = MDEmitStatus::All;
    if (store_) store_->EmitHeldPicture(status);
}

void MDProcessor::Flush(MDEmitStatus status) {
    // The open picture has to reach the store before the store is emptied.
    EndPicture(status);
    if (store_) store_->Flush(status);
    isSequenceInvalid_ = false;
    // The next picture checks the store again and runs the helpers' sequence start, but a store
    // with the same settings is kept.
    isStoreChecked_ = false;
}

}  // namespace av
