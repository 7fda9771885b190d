#include "movies/subtitles/Subtitles.h"

#include "media/mp4/SampleDescription.h"
#include "movies/decode/CodecTable.h"
#include "movies/decode/DescribedCodec.h"
#include "movies/decode/PackedSamples.h"
#include "movies/subtitles/PictureSubtitles.h"
#include "movies/subtitles/TextSubtitles.h"
#include "platform/codecs/Decoders.h"

#include <algorithm>

using platform::CodecParameters;

namespace {

struct SubtitleCodecRow {
    OSType code;
    const char* codec;
};
constexpr SubtitleCodecRow kPictureCodecs[] = {
    {FourCC("SPU "), "dvd_subtitle"}, {FourCC("spu "), "dvd_subtitle"}, {FourCC("spub"), "dvd_subtitle"},
    {FourCC("mp4s"), "dvd_subtitle"}, {FourCC("XSUB"), "xsub"},         {FourCC("xsub"), "xsub"},
    {FourCC("DXSA"), "xsub"},         {FourCC("DXSB"), "xsub"},         {FourCC("bdpg"), "hdmv_pgs_subtitle"},
    {FourCC("dvbs"), "dvb_subtitle"}, {FourCC("telx"), "dvb_teletext"}, {FourCC("c608"), "eia_608"},
    {FourCC("c708"), "eia_608"},
};

const char* FindPictureCodec(OSType code) {
    for (const SubtitleCodecRow& row : kPictureCodecs) {
        if (row.code == code) return row.codec;
    }
    return nullptr;
}

/// Texts of files and readers, whatever they were written as, become one of the first two.
constexpr OSType kTextCodecs[] = {FourCC("tx3g"), FourCC("text"), FourCC("SRT "),
                                  FourCC("SSA "), FourCC("ASS "), FourCC("USF ")};

/// Undoes a container's packing first.
class UnpackingDecoder : public SubtitleDecoder {
public:
    UnpackingDecoder(PackedSamples packing, std::unique_ptr<SubtitleDecoder> decoder)
        : packing_(std::move(packing)), decoder_(std::move(decoder)) {}

    std::vector<SubtitleEvent> Decode(const platform::Packet& sample) override {
        // Single bytes fill the gaps between pictures.
        return decoder_->Decode(sample.Size() > 1 ? packing_.Unpack(sample) : sample);
    }
    void Flush() override { decoder_->Flush(); }

private:
    PackedSamples packing_;
    std::unique_ptr<SubtitleDecoder> decoder_;
};

}  // namespace

bool HasSubtitleDecoder(OSType codec) {
    if (codec == FourCC("arib") || std::ranges::count(kTextCodecs, codec) > 0) return true;
    const char* const name = FindPictureCodec(codec);
    return platform::HasDecoder(name ? name : FindVideoCodec(codec));
}

std::unique_ptr<SubtitleDecoder> SubtitleDecoder::Create(OSType mediaType,
                                                         std::span<const uint8_t> description,
                                                         const Placement& placement, int timeScale,
                                                         OSStatus* status) {
    if (status) *status = noErr;
    const SampleDescriptionReader reader(description);
    const OSType format = reader.GetFormat();
    if (format == FourCC("tx3g") || format == FourCC("text"))
        return MakeTextSubtitleDecoder(description, placement);

    const char* name = FindPictureCodec(format);
    if (!name && mediaType == FourCC("vide")) return MakeImageSubtitleDecoder(description, status);
    const PackedSamples packing(reader.GetImageAtoms());
    if (!name || !packing.IsKnown()) {
        if (status) *status = kErrNoVideoDecoder;
        return nullptr;
    }
    CodecParameters codec =
        mediaType == FourCC("clcp") ? CodecParameters() : DescribePictureCodec(description);
    codec.codec = name;
    codec.timeBase = {1, timeScale};
    if (codec.width < 1 || codec.height < 1) {
        codec.width = placement.movieWidth;
        codec.height = placement.movieHeight;
    }
    auto decoder = MakePictureSubtitleDecoder(std::move(codec), SubtitleTimes::InSamples, status);
    if (!decoder || !packing.IsPacked()) return decoder;
    return std::make_unique<UnpackingDecoder>(packing, std::move(decoder));
}

std::unique_ptr<SubtitleDecoder> SubtitleDecoder::CreateForStream(OSType format,
                                                                  std::span<const uint8_t> extradata,
                                                                  int width, int height, int timeScale,
                                                                  OSStatus* status) {
    const char* name = FindPictureCodec(format);
    if (!name) {
        if (status) *status = kErrNoVideoDecoder;
        return nullptr;
    }
    CodecParameters codec;
    codec.codec = name;
    codec.extradata.assign(extradata.begin(), extradata.end());
    codec.width = width;
    codec.height = height;
    codec.timeBase = {1, timeScale};
    return MakePictureSubtitleDecoder(std::move(codec), SubtitleTimes::InStream, status);
}
