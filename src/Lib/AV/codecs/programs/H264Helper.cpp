// A vendor's H.264 library in a process of its own, where a stream that brings it down takes nothing else
// along.
#include "Lib/AV/codecs/helper/HelperServer.h"
#include "Lib/AV/codecs/plugins/CCoreAVCDecoder.h"
#include "core/Errors.h"

namespace av {
namespace {

class H264Session : public HelperSession {
public:
    // A failure to open throws, so a session that exists has an open decoder and Decode and Keep
    // needn't check.
    explicit H264Session(HelperAllocator allocator) : decoder_(std::move(allocator)) {
        if (const OSStatus status = decoder_.Open()) ThrowLException(status);
    }

    Planes Decode(const HelperRequest& request, std::span<const uint8_t> input, HelperReply& reply) override {
        // The number passed along here comes back as the picture's inputNumber, which lets the
        // client match a picture to its input.
        return Describe(decoder_.Decode(input, request.h264.longValue), reply.h264.picture);
    }
    Planes Keep(HelperReply& reply) override {
        return Describe(decoder_.FetchReference(), reply.h264.picture);
    }

private:
    // Decode and Keep both answer through here. Without a picture the planes are empty and the
    // fields of the reply stay as they were.
    static Planes Describe(const std::optional<CoreAVCOutput>& picture, HelperReply::H264& out) {
        if (!picture) return {};
        out.width = picture->format.width;
        out.height = picture->format.height;
        out.rowBytes = picture->format.rowBytes;
        out.pictureFlags = picture->flags;
        out.picStruct = picture->picStruct;
        out.inputNumber = picture->number;
        return picture->planes;
    }

    CoreAVCSession decoder_;
};

std::unique_ptr<HelperSession> MakeSession(const HelperRequest& checkIn, HelperAllocator allocator) {
    // At check-in longValue carries the scheduling; in later requests the same field carries the
    // input's number.
    AdoptHelperScheduling(checkIn.h264.longValue);
    return std::make_unique<H264Session>(std::move(allocator));
}

}  // namespace
}  // namespace av

int main(int count, char** arguments) {
    return av::RunHelper(av::kH264Helper, {arguments, size_t(count)}, av::MakeSession);
}
