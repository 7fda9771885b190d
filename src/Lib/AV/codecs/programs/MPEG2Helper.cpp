// The MPEG-1/2 engine in a process of its own, where a stream that brings it down takes nothing else along.
#include "Lib/AV/codecs/helper/HelperServer.h"
#include "Lib/AV/codecs/mpeg2/CMDDecoder.h"

#include <chrono>

namespace av {
namespace {

constexpr int32_t kMaxThreads = 32;  // the engine takes fewer

class MPEG2Session : public HelperSession {
public:
    // Bit 0 of the options is the only one read, so 3 counts as set and 2 as not set. A format
    // other than packed or RGB565 leaves the engine with kMDFormatNone.
    MPEG2Session(const HelperRequest::MPEG2::CheckIn& checkIn, HelperAllocator allocator)
        : format_(checkIn.format),
          decoder_({.smallKind = checkIn.smallKind, .largeKind = checkIn.largeKind}, checkIn.options & 1,
                   format_ == kHelperPacked   ? kMDFormatPacked422
                   : format_ == kHelperRGB565 ? kMDFormatRGB565
                                              : kMDFormatNone,
                   std::move(allocator)) {}

    Planes Decode(const HelperRequest& request, std::span<const uint8_t> input, HelperReply& reply) override {
        // Chosen anew for each request, before decoding. A request that comes 3 ms after the last
        // answer may use up to 32 threads, one that comes after 40 ms gets a single thread.
        decoder_.SetThreadCount(IsAwaited() ? kMaxThreads : 1);
        // The input's number travels with the data as user data. Describe reads it back from the
        // picture that comes out, which needn't belong to the input just given.
        const CMDDecoder::Picture* picture =
            decoder_.Decode(input, new MDUserData(request.mpeg2.inputNumber));
        // Taken after decoding, so that the engine's own time doesn't count as waiting, and also
        // when no picture came out.
        lastAnswer_ = Clock::now();
        if (!picture) return {};
        Describe(*picture, reply.mpeg2.picture);
        return {picture->layout.planes[0], picture->layout.planes[1], picture->layout.planes[2]};
    }

private:
    using Clock = std::chrono::steady_clock;

    /// Seeks and players that are late ask for the next picture at once. While a film plays there is time,
    /// and one thread does it for three quarters of the work.
    bool IsAwaited() const { return Clock::now() - lastAnswer_ < std::chrono::milliseconds(5); }

    // Copies the layout and the picture's header fields into the reply; the planes themselves are
    // handed back by Decode as pointers.
    void Describe(const CMDDecoder::Picture& picture, HelperReply::MPEG2& out) const {
        const MDPlaneLayout& layout = picture.layout;
        out.format = format_;
        out.pixelFormat = layout.format;
        // Entries for planes that the layout doesn't have are left as they were.
        for (int plane = 0; plane < layout.GetPlaneCount(); ++plane)
            out.rowBytes[plane] = layout.GetPlaneRowBytes(plane);
        out.rowLength = layout.GetRowLength(0);
        out.width = layout.width;
        out.height = layout.height;
        out.pelAspectRatio = layout.pelAspectRatio;
        out.smallKind = layout.outputMode.smallKind;
        out.largeKind = layout.outputMode.largeKind;
        out.threshold = layout.outputMode.threshold;
        out.weight = layout.outputMode.weight;

        const MDPictureInfo& info = picture.info;
        out.codingType = info.codingType;
        out.temporalReference = info.temporalReference;
        out.vbvDelay = info.vbvDelay;
        out.displayCount = info.displayCount;
        out.topFieldFirst = info.topFieldFirst;
        out.repeatFirstField = info.repeatFirstField;
        out.progressiveFrame = info.progressiveFrame;
        out.progressiveSequence = picture.isProgressiveSequence;
        out.inputNumber = picture.GetInputNumber();
    }

    // Must stay declared before decoder_: members are initialised in this order, and the
    // constructor reads format_ to choose the engine's format.
    const OSType format_;
    CMDDecoder decoder_;
    // Starts at construction, so a first request within 5 ms of it counts as awaited.
    Clock::time_point lastAnswer_ = Clock::now();
};

std::unique_ptr<HelperSession> MakeSession(const HelperRequest& checkIn, HelperAllocator allocator) {
    AdoptHelperScheduling(checkIn.mpeg2.checkIn.policy);
    return std::make_unique<MPEG2Session>(checkIn.mpeg2.checkIn, std::move(allocator));
}

}  // namespace
}  // namespace av

int main(int count, char** arguments) {
    return av::RunHelper(av::kMPEG2Helper, {arguments, size_t(count)}, av::MakeSession);
}
