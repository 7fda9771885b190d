#include "core/BitStream.h"
#include "core/ByteWriter.h"
#include "core/files/TFSSpec.h"
#include "import/SourceOpening.h"
#include "import/atoms/MovieHeaderRewrite.h"
#include "support/Tools.h"

#include <random>

namespace {

using Bytes = std::vector<uint8_t>;

/// The header atom with times of 64 bits, as files longer than 13 hours (or just careful writers) have it.
void Widen(CAtomTree& tree, int64_t atom, size_t between) {
    const std::span<const uint8_t> old = tree.GetAtom(atom);
    ByteWriter out;
    out.BE32(uint32_t(old.size() + 12)).Bytes(old.subspan(4, 4)).U8(1).Bytes(old.subspan(9, 3));
    out.BE32(0).Bytes(old.subspan(12, 4)).BE32(0).Bytes(old.subspan(16, 4 + between));
    out.BE32(0).Bytes(old.subspan(20 + between));
    ASSERT_EQ(tree.ReplaceAtom(atom, out.Get()), noErr);
}

Bytes Rewritten(const Bytes& header) {
    CAtomTree tree(header);
    RewriteMP4MovieHeader(tree);
    return {tree.GetBytes().begin(), tree.GetBytes().end()};
}

}  // namespace

TEST(MovieHeaderRewrite, WideAndCompressedHeadersAreTheSameFilm) {
    const ScratchFolder folder;
    MakeClip(folder / "film.mp4", "-c:v libx264 -c:a aac -movflags +faststart");
    const Bytes header = ReadMovieAtomFromFile(TFSSpec(folder / "film.mp4"));
    CAtomTree wide(header);
    Widen(wide, wide.FindChild(0, FourCC("mvhd")), 4);
    for (int i = 0; i < 2; ++i) {
        const int64_t track = wide.FindChild(0, FourCC("trak"), i);
        Widen(wide, wide.FindPath(track, {FourCC("mdia"), FourCC("mdhd")}), 4);
        Widen(wide, wide.FindChild(track, FourCC("tkhd")), 8);
    }
    EXPECT_EQ(wide.GetBytes().size(), header.size() + 5 * 12);
    const Bytes rewritten = Rewritten(header);
    EXPECT_EQ(Rewritten({wide.GetBytes().begin(), wide.GetBytes().end()}), rewritten);

    // The movie's data must not move: the compressed header takes the plain one's place, with a gap behind
    // it.
    RunCommand("cd " + Quoted(folder.GetPath()) + " && " + kPython + R"py( -c "
import struct, zlib
data = open('film.mp4', 'rb').read()
place = data.index(b'moov') - 4
size = struct.unpack('>I', data[place:place + 4])[0]
atom = lambda kind, body: struct.pack('>I', 8 + len(body)) + kind + body
header = struct.pack('>I', size) + zlib.compress(data[place:place + size])
packed = atom(b'moov', atom(b'cmov', atom(b'dcom', b'zlib') + atom(b'cmvd', header)))
free = atom(b'free', bytes(size - len(packed) - 8))
open('packed.mp4', 'wb').write(data[:place] + packed + free + data[place + size:])")py");
    EXPECT_EQ(ReadMovieAtomFromFile(TFSSpec(folder / "packed.mp4")), header);
    std::unique_ptr<Movie> movie;
    ASSERT_EQ(OpenMovieFromSource(TFSSpec(folder / "packed.mp4"), movie), noErr);
    EXPECT_EQ(movie->GetTrackCount(), 2u);
    EXPECT_NEAR(movie->GetSeconds(), 2, 0.05);
}

TEST(MovieHeaderRewrite, DamagedHeadersStayWholeAtoms) {
    const ScratchFolder folder;
    MakeClip(folder / "film.mp4", "-c:v mpeg2video -c:a aac", 0.5);
    const Bytes header = ReadMovieAtomFromFile(TFSSpec(folder / "film.mp4"));
    std::mt19937 random(1);
    for (int round = 0; round < 20'000; ++round) {
        Bytes damaged = header;
        for (int i = 0; i < 4; ++i) damaged[8 + random() % (damaged.size() - 8)] = uint8_t(random());
        const Bytes result = Rewritten(damaged);
        ASSERT_EQ(GetBE32(result.data()), result.size());
    }
}
