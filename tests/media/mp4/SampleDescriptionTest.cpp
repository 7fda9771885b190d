#include "core/BitStream.h"
#include "media/mp4/SampleDescription.h"

#include <gmock/gmock.h>

#include <algorithm>

using testing::ElementsAre;

namespace {

std::vector<uint8_t> Bytes(std::span<const uint8_t> bytes) {
    return {bytes.begin(), bytes.end()};
}

}  // namespace

TEST(SampleDescription, AtomsFollowEachOtherInImageDescriptions) {
    auto description =
        MakeImageDescription({.codec = FourCC("avc1"), .width = 1920, .height = 1080, .name = "AVC/H.264"});
    ASSERT_EQ(description.size(), 86u);
    const uint8_t first[] = {1, 2, 3}, second[] = {4};
    AddImageDescriptionAtom(description, FourCC("avcC"), first);
    AddImageDescriptionAtom(description, FourCC("free"), {});
    AddImageDescriptionAtom(description, FourCC("MCmp"), second);
    ASSERT_EQ(description.size(), 86u + 11 + 9 + 4);

    const SampleDescriptionReader reader(description);
    EXPECT_EQ(reader.GetSize(), description.size());
    EXPECT_EQ(reader.GetFormat(), FourCC("avc1"));
    EXPECT_EQ(reader.Get16(ImageField::kWidth), 1920);
    AtomWalker atoms = reader.GetImageAtoms();
    const auto avcC = atoms.Next(), compression = atoms.Next();
    ASSERT_TRUE(avcC && compression);
    EXPECT_EQ(avcC->type, FourCC("avcC"));
    EXPECT_THAT(Bytes(avcC->body), ElementsAre(1, 2, 3));
    EXPECT_THAT(Bytes(compression->body), ElementsAre(4));
    EXPECT_FALSE(atoms.Next()) << "the closing zero is no atom";
}

TEST(SampleDescription, BothByteOrdersReadTheSame) {
    ByteWriter stored;
    stored.BE32(52 + 10).BE32(FourCC("mp4a")).Zeros(6).BE16(1).BE16(1).Zeros(6);
    stored.BE16(2).BE16(16).BE16(0xFFFE).BE16(0).BE32(48000u << 16).Zeros(16);
    AppendAtom(stored, FourCC("wave"), std::vector<uint8_t>{7, 7});
    auto own = MakeSoundDescription({.format = FourCC("mp4a"), .channels = 2, .sampleRate = 48000});
    AddSoundDescriptionAtom(own, FourCC("wave"), std::vector<uint8_t>{7, 7});

    for (const auto& description : {stored.Take(), own}) {
        const SampleDescriptionReader reader(description);
        EXPECT_EQ(reader.GetSize(), 62u);
        EXPECT_EQ(reader.GetFormat(), FourCC("mp4a"));
        EXPECT_EQ(reader.Get16(AudioField::kChannels), 2);
        EXPECT_EQ(reader.Get32(AudioField::kRate) >> 16, 48000u);
        EXPECT_EQ(reader.GetAudioAtoms().Next()->type, FourCC("wave"));
    }
}

TEST(SampleDescription, AtomsStandBehindAColorTable) {
    auto description = MakeImageDescription({.codec = FourCC("WRLE"), .width = 8, .height = 8, .depth = 8});
    SetDescription16(description, ImageField::kColorTable, 0);
    ByteWriter table;
    table.Host<uint32_t>(0).Host<uint16_t>(0).Host<uint16_t>(1).Zeros(16);  // two entries
    description.insert(description.end(), table.Get().begin(), table.Get().end());
    SetDescription16(description, 0, uint16_t(description.size()));
    AddImageDescriptionAtom(description, FourCC("strf"), std::vector<uint8_t>{9});
    EXPECT_EQ(description.size(), 86u + 24 + 9 + 4);
    EXPECT_EQ(SampleDescriptionReader(description).GetImageAtoms().Next()->type, FourCC("strf"));
}

TEST(SampleDescription, ElementaryStreamDescriptors) {
    const std::vector<uint8_t> config = {0x12, 0x10};
    const ElementaryStreamDescriptor stream = {ElementaryStreamDescriptor::kAudio, config};
    EXPECT_EQ(MakeElementaryStreamDescriptor(stream, 0, DescriptorLengths::kShort).size(), 31u);
    for (auto lengths : {DescriptorLengths::kShort, DescriptorLengths::kLong}) {
        auto body = MakeElementaryStreamDescriptor(stream, 7, lengths);
        const auto read = ParseElementaryStreamDescriptor(body);
        ASSERT_TRUE(read);
        EXPECT_EQ(read->objectType, ElementaryStreamDescriptor::kAudio);
        EXPECT_THAT(Bytes(read->config), ElementsAre(0x12, 0x10));
        for (size_t cut = 0; cut < body.size(); ++cut) {
            const auto part = ParseElementaryStreamDescriptor(std::span(body).first(cut));
            EXPECT_TRUE(!part || part->config.empty()) << cut;
        }
    }
}

TEST(SampleDescription, AtomsBehindAColorTableAreFoundInEitherOrder) {
    ByteWriter stored;
    stored.BE32(86 + 8 + 2 * 8 + 16).BE32(FourCC("rle ")).Zeros(76).BE16(0);  // up to the table's id
    stored.BE32(0).BE16(0x8000).BE16(1).Zeros(8).BE16(1).BE16(0xFFFF).BE16(0x8080).BE16(0);
    const uint8_t shape[] = {0, 0, 0, 4, 0, 0, 0, 3};
    AppendAtom(stored, FourCC("pasp"), shape);
    const std::vector<uint8_t> host = MakeHostOrderDescription(stored.Get(), FourCC("vide"));
    for (std::span<const uint8_t> bytes : {stored.Get(), std::span<const uint8_t>(host)}) {
        const SampleDescriptionReader reader(bytes);
        const std::optional<Atom> atom = reader.GetImageAtoms().Next();
        ASSERT_TRUE(atom);
        EXPECT_EQ(atom->type, FourCC("pasp"));
        EXPECT_EQ(reader.Get16(86 + 16 + 4), 0x8080) << "green of the second colour";
    }
}
