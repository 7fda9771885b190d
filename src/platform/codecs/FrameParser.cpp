#include "platform/codecs/FrameParser.h"

#include "platform/codecs/FFmpegFrame.h"

#include <algorithm>

namespace platform {

struct FrameParser::Implementation {
    AVCodecParserContext* parser = nullptr;
    AVCodecContext* context = nullptr;

    ~Implementation() {
        av_parser_close(parser);
        avcodec_free_context(&context);
    }

    /// A null span ends the stream.
    void Parse(const Packet& packet, std::span<const uint8_t> bytes, std::vector<Packet>& frames) {
        const uint8_t* rest = bytes.data();
        int left = int(bytes.size());
        int64_t pts = packet.pts, dts = packet.dts, position = packet.position;
        do {
            uint8_t* frame = nullptr;
            int frameSize = 0;
            int used = av_parser_parse2(parser, context, &frame, &frameSize, rest, left, pts, dts, position);
            if (used < 0) return;
            if (frameSize > 0) frames.push_back(MakeFrame(packet, frame, frameSize));
            if (used == 0 && frameSize == 0) return;
            rest += used;
            left -= used;
            pts = dts = kNoTime;
            position = -1;
        } while (left > 0);
    }

    Packet MakeFrame(const Packet& source, const uint8_t* bytes, int size) const {
        Packet frame({bytes, size_t(size)});
        frame.stream = source.stream;
        frame.pts = parser->pts;
        frame.dts = parser->dts;
        frame.position = parser->pos;
        frame.duration = 0;
        frame.key = parser->key_frame == 1 ||
                    (parser->key_frame < 0 && parser->pict_type == AV_PICTURE_TYPE_I) ||
                    context->codec_type == AVMEDIA_TYPE_AUDIO;
        return frame;
    }
};

FrameParser::FrameParser() : implementation_(std::make_unique<Implementation>()) {}
FrameParser::~FrameParser() = default;

std::unique_ptr<FrameParser> FrameParser::Create(const CodecParameters& parameters) {
    std::unique_ptr<FrameParser> result(new FrameParser);
    Implementation& own = *result->implementation_;
    AVCodecParameters* native = ToAVCodecParameters(parameters);
    if (!native) return nullptr;
    own.parser = av_parser_init(native->codec_id);
    own.context = avcodec_alloc_context3(nullptr);
    bool usable = own.parser && own.context && avcodec_parameters_to_context(own.context, native) >= 0;
    avcodec_parameters_free(&native);
    return usable ? std::move(result) : nullptr;
}

std::vector<Packet> FrameParser::Parse(const Packet& packet) {
    std::vector<Packet> frames;
    if (packet.Size() > 0) {
        // Parsers read over the end as decoders do.
        AVPacket* padded = av_packet_alloc();
        if (padded && NativePacket::Reference(packet, padded)) {
            implementation_->Parse(packet, {padded->data, size_t(padded->size)}, frames);
        }
        av_packet_free(&padded);
    }
    return frames;
}

std::vector<Packet> FrameParser::Finish() {
    std::vector<Packet> frames;
    implementation_->Parse({}, {}, frames);
    return frames;
}

char FrameParser::ReadPictureType(const Packet& picture) {
    implementation_->parser->flags |= PARSER_FLAG_COMPLETE_FRAMES;
    Parse(picture);
    const AVCodecParserContext& found = *implementation_->parser;
    return found.key_frame == 1 ? 'I' : av_get_picture_type_char(AVPictureType(found.pict_type));
}

void FrameParser::Flush() {
    AVCodecParserContext*& parser = implementation_->parser;
    AVCodecID id = AVCodecID(parser->parser->codec_ids[0]);
    av_parser_close(parser);
    parser = av_parser_init(id);
}

bool MayComeEarlier(const CodecParameters& parameters, const Packet& picture) {
    const AVCodecDescriptor* codec = avcodec_descriptor_get_by_name(parameters.codec.c_str());
    if (!codec || !(codec->props & AV_CODEC_PROP_REORDER)) return false;
    const auto parser = FrameParser::Create(parameters);
    const char type = parser ? parser->ReadPictureType(picture) : 0;
    return type != 'I' && type != 'P';
}

bool IsPredicted(const CodecParameters& parameters, const Packet& picture) {
    const auto parser = FrameParser::Create(parameters);
    const char type = parser ? parser->ReadPictureType(picture) : 0;
    return type == 'P' || type == 'B';
}

}  // namespace platform
