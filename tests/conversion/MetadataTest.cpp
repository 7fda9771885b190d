#include "conversion/items/ParentalControls.h"
#include "conversion/items/SourceVolumeNames.h"
#include "core/BitStream.h"
#include "core/ByteWriter.h"
#include "media/mp4/Atoms.h"
#include "media/mp4/MP4MetadataAtom.h"
#include "support/Tools.h"

#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<uint8_t>;

Bytes Copy(std::span<const uint8_t> bytes) {
    return {bytes.begin(), bytes.end()};
}

/// A small MP4 file around the atom, for a foreign reader.
void WriteMP4(const std::string& path, std::span<const uint8_t> meta) {
    ByteWriter file;
    file.BE32(16).Text("ftypM4V ").BE32(0);
    file.BE32(uint32_t(8 + 108 + 8 + meta.size())).Text("moov");
    file.BE32(108).Text("mvhd").BE32(0).Zeros(8).BE32(1000).BE32(0).Zeros(80);
    file.BE32(uint32_t(8 + meta.size())).Text("udta").Bytes(meta);
    WriteWholeFile(path, file.Take());
}

}  // namespace

TEST(MP4MetadataAtom, AForeignReaderFindsEveryField) {
    MP4MetadataAtom atom;
    EXPECT_EQ(atom.GetAtom().size(), 54u);
    atom.SetStringTag(
        "\xA9"
        "nam",
        "Film");
    EXPECT_EQ(atom.GetAtom().size(), 82u);
    atom.SetMediaKind(0x0A0A);
    atom.SetShowName("Größe 😀");
    atom.SetEpisodeID("Die Brücke");
    atom.SetEpisodeNumber(7);
    atom.SetSeason(-3);
    atom.SetDescription(TCFString(std::string(4094, 'x') + "é"));  // the last character doesn't fit whole
    atom.SetReleaseDate(0);
    Bytes png{0x89, 'P', 'N', 'G'};
    png.resize(40);
    atom.SetCoverArt(png);
    atom.SetCoverArt(Bytes{'G', 'I', 'F', '8', '9', 'a', 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
    atom.SetRating("mpaa|PG|200|first");
    atom.SetRating("mpaa|PG|200|old enough");
    MP4MovieInfo info;
    info.fileSize = 5'000'000'000;
    info.cast = "Ann Lee (Mary)\n\nBob, Jr.\n";
    atom.SetMovieInfo(info);

    const ScratchFolder folder;
    WriteMP4(folder / "film.m4v", atom.GetAtom());
    const std::string script = R"PY(
import mutagen.mp4, plistlib, sys
t = mutagen.mp4.MP4(sys.argv[1]).tags
print(t['\xa9ART'], t['\xa9nam'], t['tves'], t['tvsn'], t['stik'], len(t['desc'][0]), t['\xa9day'])
rating = t['----:com.apple.iTunes:iTunEXTC']
print(int(t['covr'][0].imageformat), len(t['covr'][0]), len(rating), bytes(rating[0]))
p = plistlib.loads(bytes(t['----:com.apple.iTunes:iTunMOVI'][0]))
print(p['asset-info']['file-size'], [x['name'] for x in p['cast']], p['directors'])
)PY";
    const std::string read = RunCommand(kPython + " -c " + Quoted(script) + " " + (folder / "film.m4v"));
    EXPECT_EQ(read,
              "['Größe 😀'] ['Die Brücke'] [7] [-3] [10] 4094 ['2001-01-01']\n"
              "14 40 1 b'mpaa|PG|200|old enough'\n"
              "5000000000 ['Ann Lee ', 'Bob'] []\n");
    EXPECT_EQ(atom.GetShowName(), "Größe 😀");
    EXPECT_EQ(atom.GetSeason(), -3);
}

TEST(MP4MetadataAtom, EditsAForeignAtomWithoutLosingAnything) {
    // An unknown item, a UTF-16 text with a surrogate pair, and a child behind the list.
    ByteWriter list;
    list.BE32(27).Text("abcd").BE32(19).Text("data").BE32(99).BE32(0).Text("xyz");
    list.BE32(30).Text("desc").BE32(22).Text("data").BE32(2).BE32(0).BE16('A').BE16(0xD83D).BE16(0xDE00);
    ByteWriter out;
    out.BE32(uint32_t(12 + 34 + 8 + list.GetSize() + 12)).Text("meta").BE32(0);
    out.BE32(34).Text("hdlr").Zeros(8).Text("mdirappl").Zeros(10);
    out.BE32(uint32_t(8 + list.GetSize())).Text("ilst").Bytes(list.Get()).BE32(12).Text("freeEND!");

    MP4MetadataAtom atom(out.Get());
    EXPECT_EQ(atom.GetDescription(), "A😀");
    atom.SetDescription("longer than it was before");
    atom.SetComment("new");
    atom.SetDescription("short");
    EXPECT_EQ(atom.GetDescription(), "short");
    EXPECT_EQ(atom.GetComment(), "new");
    const auto unknown = atom.FindItemData("abcd");
    ASSERT_TRUE(unknown);
    EXPECT_EQ(Copy(unknown->bytes), (Bytes{'x', 'y', 'z'}));
    EXPECT_TRUE(IsValidMetaAtom(atom.GetAtom()));
    EXPECT_EQ(Copy(atom.GetAtom().last(4)), (Bytes{'E', 'N', 'D', '!'}));
    // Megabytes of text stay in the file, but nobody has to measure and draw them.
    atom.SetItem("tvsh", {}, MP4MetadataAtom::kUTF8, Bytes(5'000'000, 'x'));
    EXPECT_EQ(atom.GetTVShow().GetLength(), 4095);

    // What isn't whole isn't taken over.
    for (size_t length = 0; length < out.GetSize(); ++length) {
        EXPECT_EQ(MP4MetadataAtom(out.Get().first(length)).GetAtom().size(), 54u);
    }
    // Nor is what a camera notes under keys of its own.
    const ScratchFolder folder;
    const std::string clip = MakeClip(
        folder / "a.mov", "-c:v mpeg4 -movflags use_metadata_tags -metadata location=+48.1+11.5/", 1);
    const Bytes keyed = ReadTagsOfFile(TFSSpec(clip)).meta;
    EXPECT_GT(keyed.size(), 54u);
    EXPECT_EQ(MP4MetadataAtom(keyed).GetAtom().size(), 54u);
}

TEST(ParentalControls, RatingTexts) {
    struct Case {
        int32_t age;
        const char *tv, *movie;
        int64_t source;
        const char *region, *tag;
    };
    for (const Case& c :
         {Case{12, "", "", 4, "DE", "de-tv|Ab 12 Jahren|200|"},
          Case{13, "", "", 4, "DE", "de-tv|Ab 16 Jahren|500|"}, Case{19, "", "", 4, "DE", nullptr},
          Case{12, "", "", 7, "DE", nullptr}, Case{15, "", "", 101, "NZ", "nz-tv|R15|350|"},
          Case{15, "", "", 101, "", "au-tv|MA15+|375|"}, Case{0, "TV-14 (L)", "", 0, "", "us-tv|TV-14|500|"},
          Case{0, "TV-PG-D", "", 0, "", "us-tv|TV-PG|400|"}, Case{0, "", "X", 0, "", "mpaa|NC-17|500|"},
          Case{0, "G", "", 0, "", "mpaa|G|100|"}, Case{0, "E", "PG-13", 0, "", "mpaa|PG-13|300|"},
          Case{0, "14", "", 100, "GB", "uk-tv|15|350|"}, Case{0, "5", "", 100, "GB", nullptr}}) {
        const std::string tag =
            ParentalControls::MakeRatingText(c.age, c.tv, c.movie, c.source, c.region).GetUTF8CString();
        if (c.tag) {
            EXPECT_TRUE(tag.starts_with(c.tag)) << tag;
            EXPECT_GT(tag.size(), std::string(c.tag).size()) << "the annotation is missing";
        } else {
            EXPECT_EQ(tag, "");
        }
    }
}

TEST(SourceVolumeNames, AreAsShortAsTheyCanBe) {
    const auto names = [](const std::vector<SourceDeviceNames>& devices) {
        std::vector<std::string> texts;
        for (const TCFString& name : BuildDistinctDisplayNames(devices))
            texts.push_back(name.GetUTF8CString());
        return texts;
    };
    using Names = std::vector<std::string>;
    const SourceDeviceNames unnamed{"Maker", "Reader", "SD", "NO NAME"},
        holiday{"Maker", "Reader", "SD", "HOLIDAY"};
    EXPECT_EQ(names({unnamed}), Names{"Reader"});
    const Names both = names({unnamed, holiday});
    EXPECT_NE(both[0], both[1]);
    EXPECT_EQ(both[0].find("NO NAME"), std::string::npos);
    EXPECT_NE(both[1].find("HOLIDAY"), std::string::npos);
    EXPECT_EQ(names({unnamed, {"", "Camera", "", ""}, holiday})[1], "Camera");
    EXPECT_EQ(names({{}, holiday, {}}), (Names{"Camera (1)", "Reader", "Camera (2)"}));
}
