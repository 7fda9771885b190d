#include "movies/subtitles/ARIBCaptions.h"

#include "Lib/AV/ts/ARIBCaptionData.h"
#include "core/text/TCFString.h"
#include "platform/graphics/Canvas.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kTimeSize = 5;
constexpr int kRealTime = 1, kOffsetTime = 2;  // TMD
constexpr size_t kMaxCharacters = 1000;        // far more than a picture has room for

class CaptionContent : public SubtitleContent {
public:
    explicit CaptionContent(ARIBCaption caption) : caption_(std::move(caption)) {}

    std::vector<SubtitlePicture> Draw(int width, int height) const override {
        if (width < 1 || height < 1) return {};
        platform::Canvas canvas(width, height);
        const platform::Rect box = caption_.Draw(canvas, {0, 0, double(width), double(height)});
        if (box.IsEmpty()) return {};
        const int x = int(std::floor(box.x)), y = std::max(int(std::floor(box.y)), 0);
        const platform::Image picture = canvas.TakeImage();
        return {
            {x, y,
             picture.Cropped(x, y, int(std::ceil(box.GetRight())) - x, int(std::ceil(box.GetBottom())) - y)}};
    }

private:
    const ARIBCaption caption_;
};

class CaptionDecoder : public SubtitleDecoder {
public:
    CaptionDecoder(int32_t dataComponent, int timeScale) : reader_(dataComponent), timeScale_(timeScale) {}

    std::vector<SubtitleEvent> Decode(const platform::Packet& packet) override {
        ByteReader in(packet.Data());
        if (in.BE24() != av::kARIBCaptionPacket) return {};
        std::optional<ARIBCaption> caption = reader_.Read(in.Rest());
        if (!caption) return {};
        const int64_t end = packet.pts + ARIBCaption::kMostSeconds * int64_t(timeScale_);
        if (caption->IsEmpty()) return {{packet.pts, end, nullptr}};
        return {{packet.pts, end, std::make_shared<CaptionContent>(std::move(*caption))}};
    }

private:
    ARIBCaptionReader reader_;
    const int timeScale_;
};

}  // namespace

std::optional<ARIBCaption> ARIBCaptionReader::Read(std::span<const uint8_t> dataGroup) {
    const av::ARIBDataGroup group = av::ARIBDataGroup::Read(dataGroup);
    if (const std::string_view language = group.GetLanguage(); !language.empty())
        languageType_ = language == "jpn" ? japaneseType_ : av::kARIBLatin;
    return group.id == av::ARIBDataGroup::kFirstLanguage ? ReadStatement(ByteReader(group.data))
                                                         : std::nullopt;
}

std::optional<ARIBCaption> ARIBCaptionReader::ReadStatement(ByteReader in) const {
    constexpr uint8_t kUnitSeparator = 0x1F, kStatementBody = 0x20;
    if (const int timing = in.U8() >> 6; timing == kRealTime || timing == kOffsetTime) in.Skip(kTimeSize);
    ARIBCaption caption;
    size_t characters = 0;
    for (ByteReader units = in.Take(in.BE24()); units.U8() == kUnitSeparator;) {
        const uint8_t parameter = units.U8();
        const std::span<const uint8_t> body = units.Bytes(units.BE24());
        if (!units.IsGood() || parameter != kStatementBody) continue;
        const av::ARIBCodeType type =
            languageType_ ? *languageType_ : av::GuessARIBCodeType(body, japaneseType_);
        caption.isJapanese = type != av::kARIBLatin;
        av::ARIBText text = av::AVARIBTextDecoder(body, type);
        if ((characters += text.text.size()) <= kMaxCharacters) caption.texts.push_back(std::move(text));
    }
    return caption.texts.empty() ? std::nullopt : std::optional(std::move(caption));
}

bool ARIBCaption::IsEmpty() const {
    return std::ranges::all_of(texts, &std::u16string::empty, &av::ARIBText::text);
}

platform::Rect ARIBCaption::Draw(platform::Canvas& canvas, const platform::Rect& video) const {
    if (IsEmpty() || std::min(video.width, video.height) < 64) return {};
    const platform::Font font = {
        .family = isJapanese ? "VL PGothic" : "", .size = std::floor(video.height / 18), .bold = !isJapanese};
    std::vector<platform::TextRun> runs;
    for (const av::ARIBText& text : texts)
        for (const av::ARIBColorRun& run : text.runs)
            runs.push_back({TCFString(text.text.substr(run.start, run.length)).GetUTF8CString(), font,
                            platform::Color::FromHex(run.color)});

    // A box of one or two lines, which grows upwards for more.
    platform::Rect box = video.Inset(std::floor(video.width / 12), 0);
    const platform::TextLayout text(runs, box.width, platform::TextAlign::Center);
    box.height = std::max(video.height / (text.GetLines().size() == 1 ? 12 : 6), text.GetHeight());
    box.y = video.GetBottom() - font.size - box.height;
    canvas.FillRect(box, platform::Color::FromGray(0.2, 0.5));
    canvas.DrawText(text, box.x, box.GetCenter().y - text.GetHeight() / 2);
    return box;
}

std::unique_ptr<SubtitleDecoder> MakeARIBCaptionDecoder(int32_t dataComponent, int timeScale) {
    return std::make_unique<CaptionDecoder>(dataComponent, timeScale);
}
