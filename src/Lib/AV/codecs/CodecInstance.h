// One interface in front of every interchangeable decoder and the H.264 encoders.
//
//     CodecInstance codec;
//     CodecInstanceOpen(codec, {.codecKind = kCodecH264, .pictureFormat = kPicturePlanar420});
//     CodecPicturePlanes planes;
//     if (CodecInstanceProcessFrame(codec, accessUnit, &planes) > 0) Show(planes);
//     while (CodecInstanceProcessFrame(codec, {}, &planes) > 0) Show(planes);  // what it still holds
#pragma once

#include "Lib/AV/codecs/CodecBackEnd.h"

#include <memory>

namespace av {

class H264Encoder;

/// For one thread at a time. Closes itself.
struct CodecInstance {
    std::unique_ptr<CodecBackEnd> backEnd;
};

/// Loads the MPEG-4 library, if nobody has; kErrNotFound without it.
OSStatus CodecInstanceInit(CodecInstance& instance);
/// Closes what is open, and opens the back-end that is chosen for the codec kind (CodecRegistry.h). One that
/// fails to open stays, and decodes nothing.
[[nodiscard]] OSStatus CodecInstanceOpen(CodecInstance& instance, const CodecDescription& description);
/// Opens the MPEG-4 library's decoder, whichever is chosen.
[[nodiscard]] OSStatus CodecInstanceOpenLibrary(CodecInstance& instance, const CodecDescription& description);
void CodecInstanceClose(CodecInstance& instance);
inline void CodecInstanceTerm(CodecInstance& instance) {
    CodecInstanceClose(instance);
}
bool CodecInstanceIsOpen(const CodecInstance& instance);

/// One access unit in, at most one picture out, in display order; an empty input asks for a picture that the
/// decoder still holds. The result is 0 without a picture, else by the description's format:
/// - planar: `output` is a CodecPicturePlanes, the result kCodecPlanarResult;
/// - packed: `output` has the description's row bytes and height, the result is the bytes of the rows
/// written;
/// - audio: `output` has room for every frame of the input, the result is the bytes of 16-bit samples.
int32_t CodecInstanceProcessFrame(CodecInstance& instance, std::span<const uint8_t> input, void* output);
/// The caller is done with the last picture; the decoder keeps its place in the stream. No back-end gives
/// anything up before its next picture.
inline void CodecInstanceFlush(CodecInstance&) {}
/// A hint from 0 (everything) to 3 of how much may be left out. No back-end takes it.
inline void CodecInstanceSetMode(CodecInstance&, int32_t /*mode*/) {}

/// Size and fields of the last picture; null when nothing is open.
const CodecDescription* CodecInstanceGetContext(const CodecInstance& instance);
/// The input that the last picture came from, counted from 0 since the open. kUnknownInput when the back-end
/// can't tell, and for a picture that is repeated in the place of a lost one.
int64_t CodecInstanceGetPictureInput(const CodecInstance& instance);
/// Encoders are fed through their own interface; null when none is open.
H264Encoder* CodecInstanceGetEncoder(CodecInstance& instance);

}  // namespace av
