#include "Lib/AV/ts/ARIBCaptionData.h"
#include "core/ByteWriter.h"
#include "movies/subtitles/ARIBCaptions.h"
#include "platform/base/MainLoop.h"

#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<uint8_t>;

Bytes MakeGroup(uint8_t id, const Bytes& data) {
    return ByteWriter().U8(uint8_t(id << 2)).BE16(0).BE16(uint32_t(data.size())).Bytes(data).BE16(0).Take();
}
Bytes MakeManagement(const std::string& language) {
    return MakeGroup(0, ByteWriter().U8(0).U8(1).U8(0).Bytes(Bytes(language.begin(), language.end())).Take());
}
Bytes MakeStatement(const Bytes& body) {
    const auto size = uint32_t(body.size());
    return MakeGroup(
        1, ByteWriter().U8(0).U8(0).BE16(size + 5).U8(0x1F).U8(0x20).U8(0).BE16(size).Bytes(body).Take());
}

TEST(ARIBCaptions, BeginWithTheCharacterSetsOfTheirBroadcast) {
    const Bytes ordinary = {0x46, 0x7C, 0x4B, 0x5C, 0xCE, 0xCB, 0x1D, 0x22},
                mobile = {'T', 'V', 0xC6, 0xFC, 0xCB, 0xDC},
                latin = {'V', 'a', 'm', 'o', 's', ' ', 'a', 't', 0xE9};
    const struct {
        int32_t component;
        std::string language;  // as far as it is told
        Bytes body;
        std::u16string text;
    } kCases[] = {
        {av::kARIBCaptionComponent, "jpn", ordinary, u"日本のにア"},
        {av::kARIBCaptionComponent, "", ordinary, u"日本のにア"},
        {av::kARIBCaptionComponent, "por", latin, u"Vamos até"},
        {av::kARIBCaptionComponent, "", latin, u"Vamos até"},
        {av::kARIBMobileCaptionComponent, "jpn", mobile, u"TV日本"},
        {av::kARIBMobileCaptionComponent, "", mobile, u"TV日本"},
        {0, "jpn", mobile, u"TV日本"},
    };
    for (const auto& [component, language, body, text] : kCases) {
        ARIBCaptionReader reader(component);
        if (!language.empty()) {
            EXPECT_FALSE(reader.Read(MakeManagement(language)));
        }
        const std::optional<ARIBCaption> caption = reader.Read(MakeStatement(body));
        ASSERT_TRUE(caption);
        EXPECT_EQ(caption->texts.at(0).text, text) << component << language;
        EXPECT_EQ(caption->isJapanese, body != latin);
    }
}

TEST(ARIBCaptions, AreShownInConversionsWhereAndWhenTheyShould) {
    platform::EnsureApplication();
    const auto decoder = MakeARIBCaptionDecoder(av::kARIBCaptionComponent, 1000);
    const auto decode = [&](const Bytes& group) {
        platform::Packet packet(ByteWriter().BE24(av::kARIBCaptionPacket).Bytes(group).Get());
        packet.pts = 3000;
        return decoder->Decode(packet);
    };
    EXPECT_TRUE(decode(MakeManagement("jpn")).empty());
    const std::vector<SubtitleEvent> shown = decode(MakeStatement({0x0C, 0x46, 0x7C, 0x4B, 0x5C}));
    ASSERT_TRUE(shown.size() == 1 && shown[0].content);
    EXPECT_EQ(shown[0].start, 3000);
    EXPECT_EQ(shown[0].end, 8000);
    const std::vector<SubtitlePicture> pictures = shown[0].content->Draw(720, 480);
    ASSERT_EQ(pictures.size(), 1u);
    EXPECT_EQ(pictures[0].x, 60);
    EXPECT_EQ(pictures[0].image.GetWidth(), 600);
    EXPECT_EQ(pictures[0].y + pictures[0].image.GetHeight(), 480 - 26);
    const std::vector<SubtitleEvent> cleared = decode(MakeStatement({0x0C}));
    ASSERT_EQ(cleared.size(), 1u);
    EXPECT_FALSE(cleared[0].content);
}

}  // namespace
