// The program's own decoder for MPEG-1 and MPEG-2 video: coded bytes in, pictures out.
//
//     MDProcessor processor(source, emitter, {.outputFormat = kMDFormatPacked422, .threadCount = 4});
//     processor.Decode(false);  // until the source has no more data
//
// The source hands out one access unit per buffer. Headers that can't be read drop their sequence, picture or
// slice, and decoding goes on.
#pragma once

#include "Lib/AV/mpegvideo/engine/MDActiveArea.h"
#include "Lib/AV/mpegvideo/engine/MDBlitPool.h"
#include "Lib/AV/mpegvideo/engine/MDControllers.h"
#include "Lib/AV/mpegvideo/engine/MDFrameStore.h"
#include "Lib/AV/mpegvideo/engine/MDSlices.h"
#include "Lib/AV/mpegvideo/kernels/MDSliceKernels.h"
#include "Lib/AV/runtime/CBitSource.h"

#include <memory>
#include <optional>

namespace av {

struct MDProcessorSettings {
    int32_t outputFormat = kMDFormatNone;  // MDPixelFormat; none: pictures stay in the decoder's planes
    MDOutputMode outputMode = {};
    MDOutputGeometry geometry = {};
    bool outputRowLengthTo32 = false;
    bool padWidth = false;
    int32_t samplingInterval = 0;     // pictures between two looks at the active area; 0: none
    bool fillsBetweenSlices = false;  // with black; else missing macroblocks keep what they held
    bool codedOrder = false;
    int32_t threadCount = 1;
    const MDSliceKernels* kernels = &kMDSliceKernels;
};

/// For one thread at a time. The source and the emitter outlive it.
class MDProcessor {
public:
    MDProcessor(CBitBufferSource& source, MDEmitter& emitter, const MDProcessorSettings& settings = {});
    MDProcessor(const MDProcessor&) = delete;

    /// Decodes until the data or the sequence ends. Only `keepPending` holds the last reference picture back
    /// for a later call.
    void Decode(bool stopAtSequenceEnd) { DecodeStream(stopAtSequenceEnd, false); }
    void DecodeStream(bool stopAtSequenceEnd, bool keepPending);
    /// Before decoding goes on somewhere else.
    void Flush(MDEmitStatus status);
    /// Puts out the reference picture that waits for its turn; later pictures may still refer to it.
    void EmitHeldPicture();

    int32_t GetOutputFormat() const { return settings_.outputFormat; }
    void SetOutputFormat(int32_t format) { settings_.outputFormat = format; }  // from the next sequence on
    const MDOutputGeometry& GetOutputGeometry() const { return settings_.geometry; }
    void SetOutputGeometry(const MDOutputGeometry& geometry);
    MDOutputMode GetOutputMode() const;
    void SetOutputMode(const MDOutputMode& mode);
    bool IsReducedQuality() const { return isReducedQuality_; }
    void SetReducedQuality(bool isReduced);
    int32_t GetThreadCount() const { return settings_.threadCount; }
    void SetThreadCount(int32_t count) { settings_.threadCount = count; }
    void SetCodedOrderOutput(bool codedOrder) { settings_.codedOrder = codedOrder; }
    void SetDefaultExternalRef(TCounted<MDExternalRef> ref) { defaultExternalRef_ = std::move(ref); }
    void SetPerformanceController(MDGenericPerformanceController* controller) { performance_ = controller; }
    void SetOverscanController(MDGenericOverscanController* controller) { overscan_ = controller; }

    /// Null until a sequence header was read.
    const MDSequenceHeader* GetSequenceHeader() const { return HasSequence() ? &sequence_ : nullptr; }
    bool IsSequenceHeaderInvalid() const { return isSequenceInvalid_; }
    int32_t GetRequiredBufferSize() const;       // in bytes; 0 when not known
    double GetStartupDelay(double limit) const;  // in seconds
    /// A decoded picture waits for its turn.
    bool HasHeldPicture() const { return store_ && store_->HasHeldPicture(); }

    void SetBrightnessSampling(int32_t interval);
    void RestartBrightnessSampling();
    MDActiveArea MeasureActiveArea(int32_t marginColumns, int32_t marginRows,
                                   bool ignoreNarrowBottomRow) const;

private:
    enum class State {
        NoSequence,
        Sequence,             // and no picture
        AwaitsPictureCoding,  // the header of an MPEG-2 picture was read
        Picture,              // all its headers
        Slices,               // it's being decoded
    };

    bool HasSequence() const { return state_ >= State::Sequence; }
    int32_t GetPrefetchBits() const;
    bool IsSampled() const;

    int32_t HandleCode(int32_t code, bool stopAtSequenceEnd);
    void BeginSequence();
    void BeginGOP();
    void BeginPicture();
    int32_t ReadUserData(CBitstreamUserData& data, bool stopAtSequenceEnd);
    void EndPicture(MDEmitStatus status);

    void SetUp();
    void PrepareFrameStore();
    int32_t ChooseThreadCount() const;
    TCounted<MDExternalRef> FindExternalRef() const;

    std::optional<MDSliceJob> ReadSlice(int32_t code);
    int32_t DecodeSlices(int32_t code, bool stopAtSequenceEnd);
    int32_t DecodeSlicesTogether(int32_t code, bool stopAtSequenceEnd);
    void FillBefore(const MDSliceJob& slice);
    void NoteOutcome(MDSliceOutcome outcome);

    MDEmitter& emitter_;
    MDProcessorSettings settings_;
    CBitSource in_;
    MDSequenceHeader sequence_;
    MDGOPHeader gop_;
    MDPictureHeader picture_;
    State state_ = State::NoSequence;
    bool isSequenceInvalid_ = false;
    bool isStoreChecked_ = false;
    bool isReducedQuality_ = false;
    int64_t accessPosition_ = 0;  // of a sequence or GOP header that no picture has claimed
    int32_t pictureCount_ = 0;
    int32_t nextSampledPicture_ = 0;
    TCounted<CBitstreamUserData> pictureUserData_;
    TCounted<MDExternalRef> defaultExternalRef_;
    MDGenericPerformanceController* performance_ = nullptr;
    MDGenericOverscanController* overscan_ = nullptr;

    std::unique_ptr<MDFrameStore> store_;
    MDPictureContext context_;
    int32_t threadCount_ = 1;  // of the current picture
    MDSliceOutcome lastSlice_;
    int32_t extent_ = 0;  // the highest macroblock address that the picture's slices reached
    MDBlitPool pool_;
};

}  // namespace av
