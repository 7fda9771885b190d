/*
 * Chooses a back-end for a coding and builds the processor around it. A table gives the back-end
 * that the settings prefer, DivertH264 may swap it for another H.264 one, and CreateAdapter wraps
 * the result unless the processor needs no adapter. CanHandle and IsStillPreferred run the same
 * lookup and diversion against an existing processor, so a change to the diversion rules affects
 * all three decisions.
 */
#include "Lib/AV/video/decoder/AVVideoProcessorFactory.h"

#include "Lib/AV/video/decoder/AV3rdPartyVideoProcessor.h"
#include "Lib/AV/video/decoder/AVMPEG2DecoderAdapter.h"
#include "Lib/AV/video/decoder/AVOstrevVideoProcessor.h"
#include "Lib/AV/video/decoder/AVVideoDecoderQT.h"

#include <algorithm>

namespace av {
namespace {

struct AVVideoCoding {
    AVVideoIndex index;
    AVFrameType frameType;
    CodecBackEndID (*getBackEnd)();
};

// The rows hold functions instead of IDs, so each lookup asks for the back-end anew and follows a
// changed setting.
constexpr AVVideoCoding kCodings[] = {
    {kVideoMPEG12, kFrameMPEG12, GetMPEG2DecoderID}, {kVideoMPEG4, kFrameMPEG4, GetMPEG4DecoderID},
    {kVideoH264, kFrameH264, GetH264DecoderID},      {kVideoH263, kFrameH263, GetH263DecoderID},
    {kVideoVC1, kFrameWMV, GetVC1DecoderID},
};

const AVVideoCoding* FindVideoCoding(AVVideoIndex index) {
    const auto* found = std::ranges::find(kCodings, index, &AVVideoCoding::index);
    return found == std::end(kCodings) ? nullptr : found;
}

// Only the upper 16 bits count. With the first character packed highest, H2QT and H2FF are one
// family and M4QT is another.
bool IsSameFamily(CodecBackEndID a, CodecBackEndID b) {
    return a >> 16 == b >> 16;
}

/// The back-end that takes the stream in place of one that may not.
CodecBackEndID DivertH264(CodecBackEndID id, const AVCodingInfo& coding) {
    // High profile is settled here alone, so the field picture rule below can't send such a stream
    // back to H2QT. IDs other than the two H.264 ones named here pass through unchanged.
    if (coding.isHighProfile)
        return id == FourCC("H2QT") && !IsQuickTimeH264HighProfileAllowed() ? FourCC("H2FF") : id;
    const bool isRefused =
        id == FourCC("H2FF") && coding.hasFieldPictures && !IsLibraryH264AllowedForFlaggedStreams();
    return isRefused ? FourCC("H2QT") : id;
}

std::unique_ptr<AV3rdPartyDecoderAdapter> CreateAdapter(CodecBackEndID id, AVErrorInterface* errors) {
    switch (id) {
        case FourCC("M4QT"):
            return std::make_unique<AVQuickTimeDecoderAdapter>(errors);
        case FourCC("H2QT"):
            return std::make_unique<AVH264DecoderQT>();
        case FourCC("H3QT"):
            return std::make_unique<AVH263DecoderQT>();
        case FourCC("V1QT"):
            return std::make_unique<AVVC1DecoderQT>();
        case FourCC("M2DX"):
            return std::make_unique<AVMPEG2DecoderAdapter>();
        // Any ID without a case goes to the FFmpeg adapter, so a back-end with an adapter of its
        // own needs a case above. M2MD doesn't get here, because CreateProcessor deals with it
        // first.
        default:
            return std::make_unique<AVFFMPEGDecoderAdapter>(id);
    }
}

}  // namespace

TCounted<AVVideoProcessor> AVVideoProcessorFactory::CreateProcessor(AVErrorInterface* errors,
                                                                    const AVCodingInfo& coding) {
    const AVVideoCoding* known = FindVideoCoding(coding.videoIndex);
    if (!known) return nullptr;
    const CodecBackEndID id = DivertH264(known->getBackEnd(), coding);
    if (id == FourCC("M2MD")) return MakeCounted<AVOstrevVideoProcessor>();
    return MakeCounted<AV3rdPartyVideoProcessor>(known->frameType, CreateAdapter(id, errors));
}

bool AVVideoProcessorFactory::CanHandle(const AVVideoProcessor& processor, const AVCodingInfo& coding) {
    const CodecBackEndID id = processor.GetBackEndID();
    const AVVideoCoding* known = FindVideoCoding(coding.videoIndex);
    // The last test asks whether the present back-end would be turned away for the new coding. A
    // processor on H2QT fails it when the stream becomes high profile and QuickTime isn't allowed
    // that. Another preference within the same family doesn't matter here.
    return known && IsSameFamily(id, known->getBackEnd()) && DivertH264(id, coding) == id;
}

bool AVVideoProcessorFactory::IsStillPreferred(const AVVideoProcessor& processor,
                                               const AVCodingInfo& coding) {
    // The coding must be one in kCodings, since the lookup's result is used at once. A preferred
    // back-end that isn't available counts as no reason to change.
    const CodecBackEndID preferred = DivertH264(FindVideoCoding(coding.videoIndex)->getBackEnd(), coding);
    return preferred == processor.GetBackEndID() || !IsCodecBackEndAvailable(preferred);
}

}  // namespace av
