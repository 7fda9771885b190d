#include "movies/subtitles/PictureSubtitles.h"

#include "core/ByteReader.h"
#include "media/mp4/SampleDescription.h"
#include "movies/decode/SampleAdapter.h"
#include "movies/subtitles/TextSubtitles.h"
#include "platform/codecs/Scaler.h"

#include <algorithm>
#include <cmath>
#include <cstring>

using platform::DecodeResult;
using platform::Packet;
using platform::SubtitleBitmap;
using platform::SubtitleBitmaps;

namespace {

/// Pictures at their places on a canvas of the size that they were made for.
class BitmapContent : public SubtitleContent {
public:
    BitmapContent(std::vector<SubtitlePicture> pictures, int canvasWidth, int canvasHeight)
        : pictures_(std::move(pictures)), canvasWidth_(canvasWidth), canvasHeight_(canvasHeight) {}

    std::vector<SubtitlePicture> Draw(int width, int height) const override {
        int first = canvasWidth_, end = 0;
        for (const SubtitlePicture& picture : pictures_) {
            first = std::min(first, picture.x);
            end = std::max(end, picture.x + picture.image.GetWidth());
        }
        const auto [x, scaleX, scaleY] =
            FitSubtitleCanvas(canvasWidth_, canvasHeight_, first, end, width, height);
        std::vector<SubtitlePicture> drawn;
        for (const SubtitlePicture& picture : pictures_) {
            // Borders are rounded, not sizes, so that neighbours still meet.
            const int left = int(std::lround(x + picture.x * scaleX));
            const int right = int(std::lround(x + (picture.x + picture.image.GetWidth()) * scaleX));
            const int top = int(std::lround(picture.y * scaleY));
            const int bottom = int(std::lround((picture.y + picture.image.GetHeight()) * scaleY));
            const bool isSame =
                right - left == picture.image.GetWidth() && bottom - top == picture.image.GetHeight();
            platform::Image image = isSame ? picture.image : picture.image.Scaled(right - left, bottom - top);
            if (image) drawn.push_back({left, top, std::move(image)});
        }
        return drawn;
    }

private:
    std::vector<SubtitlePicture> pictures_;
    int canvasWidth_, canvasHeight_;
};

/// The text of an ASS event as the caption decoders write them: eight fields, then text with "\N" for new
/// lines and tags in braces.
std::vector<SubtitleTextRun> ReadEventText(const std::string& event) {
    size_t at = 0;
    for (int field = 0; field < 8 && at != std::string::npos; field++) {
        at = event.find(',', at);
        if (at != std::string::npos) at++;
    }
    std::vector<SubtitleTextRun> runs(1);
    for (; at < event.size(); at++) {
        if (event[at] == '{') {
            const size_t end = std::min(event.find('}', at), event.size());
            const std::string_view tag = std::string_view(event).substr(at + 1, end - at - 1);
            SubtitleStyle style = runs.back().style;
            if (tag == "\\i1" || tag == "\\i0") style.italic = tag[2] == '1';
            if (tag == "\\u1" || tag == "\\u0") style.underline = tag[2] == '1';
            if (style != runs.back().style) runs.push_back({"", style});
            at = end;
        } else if (event[at] == '\\' && at + 1 < event.size() &&
                   (event[at + 1] == 'N' || event[at + 1] == 'n')) {
            runs.back().text += '\n';
            at++;
        } else if (event[at] == '\\' && at + 1 < event.size() && event[at + 1] == 'h') {
            runs.back().text += ' ';
            at++;
        } else {
            runs.back().text += event[at];
        }
    }
    return runs;
}

/// A DVD subpicture out of packs: the first such stream's bytes. The last pack may end with its packet.
std::vector<uint8_t> ReadPackedSubpicture(std::span<const uint8_t> packs) {
    constexpr size_t kSector = 2048;
    std::vector<uint8_t> unit;
    int wanted = -1;
    for (ByteReader in(packs); in.GetLeft() > 0;) {
        const auto packet = ParseSubpicturePack(in.Bytes(std::min(in.GetLeft(), kSector)));
        if (!packet || (wanted >= 0 && packet->stream != wanted)) continue;
        wanted = packet->stream;
        unit.insert(unit.end(), packet->payload.begin(), packet->payload.end());
        const uint16_t size = ByteReader(unit).BE16();
        if (size != 0 && unit.size() >= size) break;
    }
    return unit;
}

bool IsPack(std::span<const uint8_t> bytes) {
    return ByteReader(bytes).BE32() == 0x1BA;
}

/// Captions of a 'clcp' sample as the decoder takes them: three bytes for each pair.
std::vector<uint8_t> ReadCaptionPairs(std::span<const uint8_t> sample) {
    std::vector<uint8_t> pairs;
    AtomWalker atoms(sample);
    while (std::optional<Atom> atom = atoms.Next()) {
        if (atom->type == FourCC("cdat")) {
            for (size_t i = 0; i + 2 <= atom->body.size(); i += 2) {
                pairs.insert(pairs.end(), {0xFC, atom->body[i], atom->body[i + 1]});
            }
        }
        // A caption distribution packet (SMPTE 334-2): its section 0x72 holds the triplets as they are.
        if (atom->type == FourCC("ccdp") && atom->body.size() > 9) {
            const auto body = atom->body;
            const size_t section = body[4] & 0x80 ? 12 : 7;  // behind the time code
            if (section + 2 > body.size() || body[section] != 0x72) continue;
            const size_t count = std::min<size_t>(body[section + 1] & 0x1F, (body.size() - section - 2) / 3);
            pairs.insert(pairs.end(), body.begin() + ptrdiff_t(section + 2),
                         body.begin() + ptrdiff_t(section + 2 + count * 3));
        }
    }
    return pairs;
}

class PictureSubtitleDecoder : public SubtitleDecoder {
public:
    PictureSubtitleDecoder(const platform::CodecParameters& codec, SubtitleTimes times,
                           std::unique_ptr<platform::PictureSubtitleDecoder> decoder)
        : decoder_(std::move(decoder)),
          times_(times),
          isCaption_(codec.codec == "eia_608"),
          isDVB_(codec.codec == "dvb_subtitle"),
          endsItself_(codec.codec == "dvb_subtitle" || codec.codec == "dvd_subtitle"),
          width_(codec.width > 0 ? codec.width : 720),
          height_(codec.height > 0 ? codec.height : 576),
          ticksPerSecond_(codec.timeBase.denominator) {}

    std::vector<SubtitleEvent> Decode(const Packet& sample) override {
        if (!isWaiting_ || isCaption_) start_ = sample.pts;
        isWaiting_ = false;
        Packet packet = sample;
        if (IsPack(sample.Data())) packet = sample.WithBytes(ReadPackedSubpicture(sample.Data()));
        if (isCaption_ && times_ == SubtitleTimes::InSamples)
            packet = sample.WithBytes(ReadCaptionPairs(sample.Data()));
        // A gap between the pictures of a track is a sample of one byte.
        if (packet.Size() <= 1) return isCaption_ ? std::vector<SubtitleEvent>() : Clear(sample);

        // DivX subtitles count from the movie's start, which the decoder would relate to the packet's time.
        if (times_ == SubtitleTimes::InSamples && !isCaption_) packet.pts = platform::kNoTime;
        SubtitleBitmaps bitmaps;
        switch (decoder_->Decode(packet, bitmaps)) {
            case DecodeResult::Done:
                return {MakeEvent(sample, bitmaps)};
            case DecodeResult::NeedsInput:
                isWaiting_ = true;
                return {};
            default:
                return times_ == SubtitleTimes::InSamples ? Clear(sample) : std::vector<SubtitleEvent>();
        }
    }

    void Flush() override {
        decoder_->Flush();
        isWaiting_ = false;
    }

private:
    static int64_t GetEnd(const Packet& sample) {
        return sample.duration > 0 ? sample.pts + sample.duration : INT64_MAX;
    }
    static std::vector<SubtitleEvent> Clear(const Packet& sample) {
        return {{sample.pts, GetEnd(sample), nullptr}};
    }

    int64_t ToTicks(int64_t milliseconds) const { return milliseconds * ticksPerSecond_ / 1000; }

    SubtitleEvent MakeEvent(const Packet& sample, SubtitleBitmaps& bitmaps) const {
        SubtitleEvent event = {start_, GetEnd(sample), MakeContent(bitmaps)};
        if (times_ == SubtitleTimes::InStream || isCaption_) {
            event.start = start_ + ToTicks(bitmaps.startMilliseconds);
            event.end = bitmaps.endMilliseconds >= 0 ? start_ + ToTicks(bitmaps.endMilliseconds) : INT64_MAX;
        } else if (endsItself_ && bitmaps.endMilliseconds >= 0) {
            // Samples may be a little longer, so that the subtitle can be read.
            constexpr int64_t kReadable = 1000;
            const int64_t own = bitmaps.endMilliseconds - bitmaps.startMilliseconds,
                          end = start_ + ToTicks(std::max(own, kReadable));
            if (event.end >= end + ToTicks(kReadable)) event.end = end;
        }
        return event;
    }

    std::shared_ptr<const SubtitleContent> MakeContent(SubtitleBitmaps& source) const {
        int width = source.canvasWidth > 0 ? source.canvasWidth : width_;
        int height = source.canvasHeight > 0 ? source.canvasHeight : height_;
        if (!source.texts.empty()) {
            std::vector<SubtitleTextRun> runs;
            for (const std::string& text : source.texts)
                std::ranges::copy(ReadEventText(text), std::back_inserter(runs));
            const auto isEmpty = [](const SubtitleTextRun& run) { return run.text.empty(); };
            if (std::ranges::all_of(runs, isEmpty)) return nullptr;
            SubtitleTextBox box;
            box.placement = {width_,         height_,          width_ / 12.0,
                             height_ / 12.0, width_ * 10 / 12, height_ * 10 / 12};
            return MakeTextContent(std::move(runs), box);
        }
        // Some DVB subtitles are for the film's size, but don't say so.
        const auto isOutside = [&](const SubtitleBitmap& bitmap) {
            return bitmap.x + bitmap.width > width || bitmap.y + bitmap.height > height;
        };
        if (isDVB_ && std::ranges::any_of(source.bitmaps, isOutside)) {
            width = std::max(width, width_);
            height = std::max(height, height_);
        }
        std::vector<SubtitlePicture> pictures;
        for (const SubtitleBitmap& bitmap : source.bitmaps) {
            pictures.push_back({bitmap.x, bitmap.y,
                                platform::Image::Copy(bitmap.pixels.data(), platform::PixelLayout::BGRA,
                                                      bitmap.width, bitmap.height, bitmap.width * 4)});
        }
        if (pictures.empty()) return nullptr;
        return std::make_shared<BitmapContent>(std::move(pictures), width, height);
    }

    std::unique_ptr<platform::PictureSubtitleDecoder> decoder_;
    SubtitleTimes times_;
    bool isCaption_, isDVB_;
    bool endsItself_;  // however long its sample is
    int width_, height_;
    int64_t ticksPerSecond_;
    int64_t start_ = 0;       // of the packet that began the unit
    bool isWaiting_ = false;  // the unit goes on in the next packet
};

class ImageSubtitleDecoder : public SubtitleDecoder {
public:
    ImageSubtitleDecoder(std::unique_ptr<SampleAdapter> adapter,
                         std::unique_ptr<platform::VideoDecoder> decoder)
        : adapter_(std::move(adapter)), decoder_(std::move(decoder)), scaler_(platform::ScaleQuality::Good) {}

    std::vector<SubtitleEvent> Decode(const Packet& sample) override {
        const int64_t end = sample.duration > 0 ? sample.pts + sample.duration : INT64_MAX;
        return {{sample.pts, end, sample.Size() > 1 ? DecodePicture(sample) : nullptr}};
    }

private:
    std::shared_ptr<const SubtitleContent> DecodePicture(const Packet& sample) {
        decoder_->Flush();
        for (const Packet& packet : adapter_->Convert(sample)) decoder_->Send(packet);
        decoder_->Finish();
        platform::VideoFrame frame;
        if (decoder_->Receive(frame) != DecodeResult::Done) return nullptr;
        const platform::VideoFrame colors =
            scaler_.Convert(frame, platform::PixelFormat::ARGB, frame.width, frame.height);
        if (!colors) return nullptr;
        platform::Image image = platform::Image::Copy(colors.planes[0], platform::PixelLayout::ARGB,
                                                      colors.width, colors.height, colors.rowBytes[0]);
        return std::make_shared<BitmapContent>(std::vector<SubtitlePicture>{{0, 0, std::move(image)}},
                                               colors.width, colors.height);
    }

    std::unique_ptr<SampleAdapter> adapter_;
    std::unique_ptr<platform::VideoDecoder> decoder_;
    platform::Scaler scaler_;
};

}  // namespace

SubtitleCanvasFit FitSubtitleCanvas(int canvasWidth, int canvasHeight, double left, double right,
                                    double width, double height) {
    SubtitleCanvasFit fit = {0, width / canvasWidth, height / canvasHeight};
    if (canvasWidth * 9 != canvasHeight * 16) return fit;
    // Made for HD, where pixels are square: a film of another shape has lost its black bars since. Letters
    // become narrower only where they wouldn't fit.
    const double middle = canvasWidth / 2.0;
    fit.scaleX = std::min(fit.scaleY, width / 2 / std::max(middle - left, right - middle));
    fit.x = width / 2 - middle * fit.scaleX;
    return fit;
}

std::optional<SubpicturePacket> ParseSubpicturePack(std::span<const uint8_t> pack) {
    ByteReader in(pack);
    if (in.BE32() != 0x1BA) return std::nullopt;
    in.Skip(9);            // system_clock_reference, program_mux_rate
    in.Skip(in.U8() & 7);  // stuffing
    if (in.BE32() != 0x1BD) return std::nullopt;
    ByteReader packet = in.Take(in.BE16());
    packet.Skip(2);            // flags
    packet.Skip(packet.U8());  // timestamps
    const uint8_t subStream = packet.U8();
    if ((subStream & 0xE0) != 0x20) return std::nullopt;
    return SubpicturePacket{subStream & 0x1F, packet.Rest(), in.GetPosition()};
}

std::unique_ptr<SubtitleDecoder> MakePictureSubtitleDecoder(platform::CodecParameters codec,
                                                            SubtitleTimes times, OSStatus* status) {
    codec.kind = platform::StreamKind::Subtitle;
    platform::CodecParameters opened = codec;
    // They state their size themselves, or are for 720 x 576. A size given here would win over both.
    if (codec.codec == "dvb_subtitle") opened.width = opened.height = 0;
    auto decoder = platform::OpenPictureSubtitleDecoder(opened, status);
    if (!decoder) return nullptr;
    return std::make_unique<PictureSubtitleDecoder>(codec, times, std::move(decoder));
}

std::unique_ptr<SubtitleDecoder> MakeImageSubtitleDecoder(std::span<const uint8_t> description,
                                                          OSStatus* status) {
    auto adapter = SampleAdapter::Create(FourCC("vide"), description, status);
    if (!adapter) return nullptr;
    platform::VideoDecoderOptions options;
    options.threads = 1;
    options.lowDelay = true;
    auto decoder =
        OpenVideoDecoder(*adapter, SampleDescriptionReader(description).GetFormat(), options, status);
    if (!decoder) return nullptr;
    return std::make_unique<ImageSubtitleDecoder>(std::move(adapter), std::move(decoder));
}
