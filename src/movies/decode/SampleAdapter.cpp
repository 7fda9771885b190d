/*
 * Chooses the adapter and the decoder for a sample description. Create finds the codec and refuses
 * what no decoder or unpacking serves; the adapter then turns each sample into packets. The
 * functions that open decoders take their parameters from the adapter, so whatever a decoder must
 * know has to be set there before.
 */
#include "movies/decode/SampleAdapter.h"

#include "media/mp4/SampleDescription.h"
#include "movies/decode/AudioUnpacking.h"
#include "movies/decode/ChannelOrder.h"
#include "movies/decode/Components.h"
#include "movies/decode/DVAudio.h"
#include "movies/decode/DescribedCodec.h"
#include "movies/decode/LPCMDecoder.h"
#include "movies/decode/PackedSamples.h"
#include "platform/codecs/FrameParser.h"

#include <algorithm>

namespace {

using platform::CodecParameters;
using platform::Packet;

/// Audio whose samples may begin in the middle of a frame: AVI files and old movies cut it by bytes.
bool NeedsFrames(const CodecParameters& codec, std::span<const uint8_t> description) {
    // MPEG audio is always parsed, the others only where the description holds a wave format, and
    // AAC only without extradata.
    if (codec.codec == "mp1" || codec.codec == "mp2" || codec.codec == "mp3") return true;
    const bool framed = codec.codec == "ac3" || codec.codec == "eac3" || codec.codec == "dts" ||
                        (codec.codec == "aac" && codec.extradata.empty());
    return framed && !FindWaveFormat(description).empty();
}

size_t GetBytesPerSample(const std::string& pcm) {
    // For "pcm_s16le" the number is 16, which makes 2 bytes; a name without digits counts as 1
    // byte.
    const size_t bits = pcm.find_first_of("0123456789");
    return bits == std::string::npos ? 1 : size_t(std::stoi(pcm.substr(bits))) / 8;
}

/// Undoes what a container did to its samples, step by step.
class DescribedAdapter : public SampleAdapter {
public:
    DescribedAdapter(CodecParameters parameters, OSType format, std::span<const uint8_t> description,
                     AtomWalker atoms)
        : SampleAdapter(std::move(parameters)),
          packing_(atoms),
          // The samples of Theora tracks begin a byte before the frame.
          junk_(format == FourCC("XiTh") ? 1 : 0) {
        // The parameters were moved into the base class, so only the member may be read here.
        if (parameters_.codec.starts_with("pcm_")) {
            const ChannelOrder order(FindAtom(atoms, FourCC("chan")), parameters_.channels);
            // Kept only when something has to be sorted, so that Convert passes other samples by.
            if (!order.IsSorted()) order_ = order;
        }
        if (format == FourCC("XoVs")) vorbis_.emplace();
        if (NeedsFrames(parameters_, description)) parser_ = platform::FrameParser::Create(parameters_);
    }

    bool IsUsable() const { return packing_.IsKnown(); }

    std::vector<Packet> Convert(const Packet& sample) override {
        // The order matters: the leading byte goes first, then the container's compression, and
        // only then are the bytes those of the codec, which the steps below read or rearrange.
        // Parsing comes last, since it may make several packets of one, or none.
        Packet packet = junk_ ? sample.Slice(junk_) : sample;
        if (packing_.IsPacked()) packet = packing_.Unpack(packet);
        // The decoder adds a picture to the one before unless it is marked.
        if (parameters_.codec == "png") packet.key = true;
        if (parameters_.codec == "wavpack") packet = RestoreWavPackBlocks(packet);
        if (parameters_.codec == "tta") packet = PadTrueAudioFrame(packet, parameters_);
        if (order_) packet = order_->Sort(packet, GetBytesPerSample(parameters_.codec));
        if (vorbis_) return vorbis_->Convert(packet);
        if (parser_) return parser_->Parse(packet);
        return {packet};
    }
    // Only the parser can hold back a frame that the end of the track has to release.
    std::vector<Packet> Finish() override { return parser_ ? parser_->Finish() : std::vector<Packet>(); }
    void Flush() override {
        if (parser_) parser_->Flush();
        if (vorbis_) vorbis_->Flush();
    }

private:
    PackedSamples packing_;
    size_t junk_;
    std::optional<ChannelOrder> order_;  // when the channels have another than decoders take
    std::optional<VorbisUnpacker> vorbis_;
    std::unique_ptr<platform::FrameParser> parser_;
};

/// The first component of that kind for the format that the program registered itself.
template <class Open>
Component FindOwnDecoder(OSType type, OSType format, Open ComponentRecord::*open) {
    // Null starts the search, and each component found is where the next step goes on. Those
    // without this kind of opener are passed over.
    Component component = nullptr;
    while ((component = FindNextComponent(component, {type, format}))) {
        if (component->*open) return component;
    }
    return nullptr;
}

}  // namespace

std::unique_ptr<SampleAdapter> SampleAdapter::Create(OSType mediaType, std::span<const uint8_t> description,
                                                     OSStatus* status) {
    // Set to failure first, so that each early return below reports it; only success replaces it.
    if (status) *status = kErrNoVideoDecoder;
    const SampleDescriptionReader reader(description);
    const bool isAudio = mediaType == FourCC("soun");
    CodecParameters codec = isAudio ? DescribeAudioCodec(description) : DescribePictureCodec(description);
    if (codec.codec.empty() || !platform::HasDecoder(codec.codec)) return nullptr;

    const OSType format = reader.GetFormat();
    std::unique_ptr<SampleAdapter> adapter;
    // DV audio has an adapter of its own and skips the unpacking, sorting and parsing above.
    if (isAudio && (format == FourCC("dvca") || format == FourCC("vdva"))) {
        adapter = MakeDVAudioAdapter(std::move(codec));
    } else {
        auto described = std::make_unique<DescribedAdapter>(
            std::move(codec), format, description, isAudio ? reader.GetAudioAtoms() : reader.GetImageAtoms());
        // A compression that isn't known would leave the decoder with packed bytes, so the
        // description is refused as a whole.
        if (!described->IsUsable()) return nullptr;
        adapter = std::move(described);
    }
    if (status) *status = noErr;
    return adapter;
}

std::unique_ptr<platform::VideoDecoder> OpenVideoDecoder(const SampleAdapter& adapter, OSType format,
                                                         const platform::VideoDecoderOptions& options,
                                                         OSStatus* status) {
    // If the program's own decoder doesn't open, the platform's gets its turn. Only that one is
    // handed the status, so with an own decoder it stays as it was.
    if (Component own = FindOwnDecoder(FourCC("imdc"), format, &ComponentRecord::openVideoDecoder)) {
        if (auto decoder = own->openVideoDecoder(adapter.GetParameters(), options)) return decoder;
    }
    return platform::OpenVideoDecoder(adapter.GetParameters(), options, status);
}

std::unique_ptr<platform::AudioDecoder> OpenAudioDecoder(const SampleAdapter& adapter, OSType format,
                                                         OSStatus* status) {
    // The LPCM decoder is asked first and goes by the format alone; then come the program's own
    // and the platform's.
    if (auto decoder = OpenLPCMDecoder(format)) return decoder;
    if (Component own = FindOwnDecoder(FourCC("adec"), format, &ComponentRecord::openAudioDecoder)) {
        if (auto decoder = own->openAudioDecoder(adapter.GetParameters())) return decoder;
    }
    return platform::OpenAudioDecoder(adapter.GetParameters(), status);
}
