/*
 * Decodes video in another process and starts a new session when that process dies. Decode copies
 * the input into shared memory, DecodeWithRecovery sends it, and the subclass's Describe turns the
 * reply into a picture whose planes point into the helper's region. The subclasses supply what
 * differs between MPEG-2 and H.264: the requests, the test for where a sequence begins and the
 * reading of the reply. Start checks the format and checks in; later check-ins happen inside
 * DecodeWithRecovery.
 */
#include "Lib/AV/codecs/helper/HelperClient.h"

#include "Lib/AV/codecs/mpeg2/CMDXDecoder.h"
#include "Lib/AV/codecs/plugins/CCoreAVCDecoder.h"
#include "core/Errors.h"
#include "media/bitstream/StartCodes.h"
#include "platform/base/Threads.h"

#include <algorithm>

namespace av {
namespace {

constexpr int kMaxTries = 2;

int32_t GetOwnScheduling() {
    return int32_t(platform::GetScheduling(platform::GetThreadNumber()));
}

/// With the planes' addresses, when all that a caller will read of them is there.
std::optional<DecodedPicture> Locate(DecodedPicture described, const HelperPicture& picture) {
    constexpr int32_t kMaxSize = 16384;
    if (std::min(described.width, described.height) <= 0 ||
        std::max(described.width, described.height) > kMaxSize)
        return {};
    CodecPicturePlanes& planes = described.planes;
    // Odd sizes round up: a 5 by 3 picture has 3 chroma columns and 2 chroma rows, so a planar
    // luma row must hold 6 bytes and a packed row 12.
    const int32_t pairs = (described.width + 1) / 2, chromaRows = (described.height + 1) / 2;
    if (described.format != kPicturePlanar420) {
        planes.y = picture.GetPlane(0, pairs * 4, described.height, planes.yRowBytes);
        return planes.y ? std::optional(described) : std::nullopt;
    }
    planes.y = picture.GetPlane(0, pairs * 2, described.height, planes.yRowBytes);
    planes.cb = picture.GetPlane(1, pairs, chromaRows, planes.cbRowBytes);
    planes.cr = picture.GetPlane(2, pairs, chromaRows, planes.crRowBytes);
    return planes.y && planes.cb && planes.cr ? std::optional(described) : std::nullopt;
}

/// Helpers count inputs from 1.
int64_t GetInput(int64_t helperNumber) {
    return helperNumber > 0 ? helperNumber - 1 : kUnknownInput;
}

OSType GetHelperFormat(OSType pictureFormat) {
    return pictureFormat == kPicture2vuy     ? kHelperPacked
           : pictureFormat == kPictureRGB565 ? kHelperRGB565
                                             : kHelperPlanar;
}

}  // namespace

OSStatus HelperClient::CheckIn() {
    if (!checkIn_) checkIn_ = MakeCheckIn();
    isInSequence_ = false;
    OSStatus status = kErrHelperDied;
    // Only a dead helper gets another try; any other status ends the loop. emplace destroys the
    // old connection before it makes the new one.
    for (int tries = 0; tries < kMaxTries && status == kErrHelperDied; ++tries)
        status = connection_.emplace(service_).CheckIn(*checkIn_);
    // An empty connection_ makes DecodeWithRecovery check in again at the next input.
    if (status != noErr) connection_.reset();
    return status;
}

void HelperClient::Share(std::span<const uint8_t> input) {
    constexpr size_t kMinSize = 1 << 20, kSlack = 4096;
    // The region is reused while it holds the input and 4096 bytes more; otherwise an input of
    // 1,500,000 bytes gets 2,097,152 + 4096. A new region makes HelperConnection::Decode send its
    // descriptor.
    if (!input_ || input_->GetBytes().size() < input.size() + kSlack)
        input_ = platform::SharedMemory::Create(std::max(kMinSize, std::bit_ceil(input.size())) + kSlack);
    if (!input_) ThrowLException(kErrNullPointer);
    std::copy_n(input.data(), input.size(), input_->GetBytes().data());
}

HelperPicture HelperClient::DecodeWithRecovery(std::span<const uint8_t> input) {
    HelperPicture picture;
    // After a death the second try checks in first, which clears isInSequence_, so the same input
    // is sent again only if it begins a sequence. Otherwise the result has no region, and the new
    // session waits for a later input.
    for (int tries = 0; tries < kMaxTries && (connection_ || CheckIn() == noErr); ++tries) {
        isInSequence_ = isInSequence_ || BeginsSequence(input);
        if (!isInSequence_) break;
        if (connection_->Decode(MakeDecodeRequest(input.empty()), input_, input.size(), picture) !=
            kErrHelperDied) {
            // last_ outlives restarts, so this asks only if no picture has been delivered since
            // the client was made.
            if (input.empty() && !picture.region && !last_.region) FetchPicture(*connection_, picture);
            break;
        }
        connection_.reset();
        isRecovering_ = true;
    }
    return picture;
}

std::optional<DecodedPicture> HelperClient::Decode(std::span<const uint8_t> input, void*) {
    Share(input);
    HelperPicture picture = DecodeWithRecovery(input);
    std::optional<DecodedPicture> described = picture.region ? Describe(picture) : std::nullopt;
    if (described) {
        // last_ keeps the region mapped, so the plane addresses in described stay valid until
        // another picture replaces it, even if the connection goes.
        last_ = std::move(picture);
        isRecovering_ = false;
    } else if (isRecovering_ && last_.region && !input.empty()) {
        // Describe accepted last_ before it was stored. A drain gets no repeat, so that it can
        // come back empty.
        described = Describe(last_);
        described->input = kUnknownInput;
    }
    return described;
}

OSStatus CMDXHelperClient::Start() {
    return IsMDXDescription(GetDescription()) ? CheckIn() : kErrBadParameter;
}

HelperRequest CMDXHelperClient::MakeCheckIn() const {
    HelperRequest request = {};
    request.mpeg2.checkIn = {0, 1, 1, GetHelperFormat(GetDescription().pictureFormat), 0, GetOwnScheduling()};
    return request;
}

HelperRequest CMDXHelperClient::MakeDecodeRequest(bool) const {
    HelperRequest request = {};
    // Input 0 is sent as 1, and GetInput takes that back. A drain needs no mark here, as its
    // inputLength stays 0.
    request.mpeg2.inputNumber = GetInputNumber() + 1;
    return request;
}

bool CMDXHelperClient::BeginsSequence(std::span<const uint8_t> input) const {
    // B3 is the start code value of an MPEG-2 sequence header. It has to be the first unit; one
    // further on doesn't count.
    const std::optional<std::span<const uint8_t>> first = NALUnitWalker(input).Next();
    return first && (*first)[0] == 0xB3;
}

std::optional<DecodedPicture> CMDXHelperClient::Describe(const HelperPicture& picture) const {
    const HelperReply::MPEG2& told = picture.reply.mpeg2.picture;
    if (told.format != GetHelperFormat(GetDescription().pictureFormat) ||
        told.pixelFormat == kMDFormatPlanar444)
        return {};
    // 4:2:2 has a chroma row for each luma row. Doubling the step takes rows 0, 2, 4 and so on,
    // which gives 4:2:0 without a copy.
    const ptrdiff_t chromaStep = told.pixelFormat == kMDFormatPlanar422 ? 2 : 1;
    const MDPictureInfo info = {.topFieldFirst = told.topFieldFirst != 0,
                                .repeatFirstField = told.repeatFirstField != 0,
                                .progressiveFrame = told.progressiveFrame != 0};
    return Locate({.format = GetDescription().pictureFormat,
                   .planes = {.yRowBytes = told.rowBytes[0],
                              .cbRowBytes = told.rowBytes[1] * chromaStep,
                              .crRowBytes = told.rowBytes[2] * chromaStep},
                   .width = told.width,
                   .height = told.height,
                   .fields = GetMPEGFieldOrder(info, told.progressiveSequence != 0),
                   .input = GetInput(told.inputNumber)},
                  picture);
}

OSStatus CCoreAVCHelperClient::Start() {
    return Describes({kCodecH264}, {kPicturePlanar420}) ? CheckIn() : kErrBadParameter;
}

HelperRequest CCoreAVCHelperClient::MakeCheckIn() const {
    HelperRequest request = {};
    request.h264 = {0, GetOwnScheduling()};
    return request;
}

HelperRequest CCoreAVCHelperClient::MakeDecodeRequest(bool isDrain) const {
    HelperRequest request = {};
    request.h264 = {isDrain ? kCoreAVCDrain : kCoreAVCDecode, GetInputNumber() + 1};
    return request;
}

bool CCoreAVCHelperClient::BeginsSequence(std::span<const uint8_t> input) const {
    NALUnitWalker units(input);
    while (const std::optional<std::span<const uint8_t>> unit = units.Next()) {
        const int type = (*unit)[0] & 0x1F;
        // The first sequence parameter set (7) or slice (1, 2, 5) decides: a unit starting with
        // 0x67 has type 7 and begins a sequence, 0x41 has type 1 and doesn't, 0x09 has type 9 and
        // is passed over.
        if (type == 7 || type == 1 || type == 2 || type == 5) return type == 7;
    }
    return false;
}

std::optional<DecodedPicture> CCoreAVCHelperClient::Describe(const HelperPicture& picture) const {
    const HelperReply::H264& told = picture.reply.h264.picture;
    return Locate(DescribeCoreAVCPicture(
                      {.format = {.width = told.width, .height = told.height, .rowBytes = told.rowBytes},
                       .flags = told.pictureFlags,
                       .picStruct = told.picStruct,
                       .number = GetInput(told.inputNumber)}),
                  picture);
}

void CCoreAVCHelperClient::FetchPicture(HelperConnection& connection, HelperPicture& picture) {
    connection.FetchPicture(picture);
}

}  // namespace av
