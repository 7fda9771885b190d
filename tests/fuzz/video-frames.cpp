// The decoders that preview and list ask for a stream's pictures. The first byte chooses the coding.
// $ seed() { f=$1; shift; { printf "\\$f"; ff "$@" -; } > $f; }
// $ seed 0 $V -bf 1 -f mpeg2video; seed 1 $V -bf 1 -f m4v; seed 2 $V -f h264; seed 6 $V -flags +ildct -f h264
// $ printf '\3\0\0\1\17\312\0\1\160\17\10\200\0\0\1\16\110\0\200' >vc1
// $ printf '\0\0\1\15\303\177\377\377\376abcd\0\0\1\15\303\177\377\377\376efgh' >>vc1
#include "Lib/AV/codecs/library/CVDADecoder.h"
#include "Lib/AV/codecs/library/MPEG4Library.h"
#include "fuzz/support/Fuzz.h"
#include "media/mpeg/AccessUnitSplitter.h"

using namespace av;

namespace {

/// The support library without the bundle around it.
class LibraryDecoder : public CodecBackEnd {
public:
    // The handle stays null when Open was not called or failed, and then there is nothing to
    // close.
    ~LibraryDecoder() override {
        if (handle_) MPEG4LibClose(handle_);
    }
    OSStatus Open(const CodecDescription& description) override {
        handle_ = MPEG4LibInit(&description);
        return handle_ ? noErr : kErrBadParameter;
    }
    int32_t ProcessFrame(std::span<const uint8_t> input, void* output) override {
        const auto result = int32_t(MPEG4LibDecode(handle_, input.data(), int32_t(input.size()), output));
        // The library keeps its state behind the handle. It is copied after every call, failed
        // ones too, because DecodeUnit asks the decoder's context for the picture size.
        context_ = *handle_;
        return result;
    }

private:
    CodecContext* handle_ = nullptr;
};

// Answers whether a picture came out. An empty unit hands in no data and asks for a picture that
// the decoder still holds.
bool DecodeUnit(CodecBackEnd& decoder, std::span<const uint8_t> unit) {
    CodecPicturePlanes planes;
    if (decoder.ProcessFrame(unit, &planes) <= 0) return false;
    const CodecDescription& picture = decoder.GetContext().description;
    // Odd sizes are rounded up to hold whole chroma samples: 5 x 3 becomes 6 x 4, so 24 bytes of
    // luma and two chroma planes of 6 bytes with rows of 3, 36 bytes together.
    const size_t width = size_t(picture.width + 1) / 2 * 2, height = size_t(picture.height + 1) / 2 * 2;
    std::vector<uint8_t> copy(width * height * 3 / 2);
    uint8_t* const chroma = copy.data() + width * height;
    // Nobody looks at the copy. Making it reads the decoder's planes for the size that the decoder
    // states, which is the unrounded one.
    CopyPlanar420(planes,
                  {copy.data(), chroma, chroma + width * height / 4, ptrdiff_t(width), ptrdiff_t(width) / 2,
                   ptrdiff_t(width) / 2},
                  picture.width, picture.height);
    return true;
}

}  // namespace

void Fuzz(std::span<const uint8_t> bytes) {
    constexpr struct {
        OSType stream, kind;
    } kCodings[] = {{FourCC("mpv "), kCodecMPEG2Video},
                    {FourCC("mp4v"), kCodecMPEG4Video},
                    {FourCC("h264"), kCodecH264},
                    {FourCC("WVC1"), kCodecVC1}};
    if (bytes.empty()) return;
    // The remainder keeps any first byte in range: the seed that begins with 6 gives 6 % 4 = 2 and
    // is H.264 like seed 2.
    const auto [stream, kind] = kCodings[bytes[0] % std::size(kCodings)];
    const auto splitter = AccessUnitSplitter::Create(stream);
    splitter->Add({{.payload = bytes.subspan(1)}});
    splitter->Finish();
    std::unique_ptr<CodecBackEnd> decoder;
    while (splitter->HasUnit()) {
        const AccessUnit unit = splitter->TakeUnit();
        // The decoder waits for the first unit, since Open needs the picture size that the
        // splitter found there. Input without a unit never makes one.
        if (!decoder) {
            // The size counts the coding byte too. For H.264 an odd size picks CVDADecoder and an
            // even one the library, so one byte more or less changes the decoder.
            if (kind == kCodecH264 && bytes.size() % 2)
                decoder = std::make_unique<CVDADecoder>();
            else
                decoder = std::make_unique<LibraryDecoder>();
            if (decoder->Open({.codecKind = kind,
                               .pictureFormat = kPicturePlanar420,
                               .width = unit.picture.width,
                               .height = unit.picture.height}) != noErr)
                return;
        }
        DecodeUnit(*decoder, unit.bytes);
    }
    // Decoders hold pictures back to put them in order. Empty units fetch these until none comes,
    // or 16 at most, so that the loop ends with any decoder.
    for (int held = 0; decoder && held < 16 && DecodeUnit(*decoder, {}); ++held) continue;
}
