/*
 * Checks the file readers that present one continuous stream, whether it comes from one file,
 * split pieces, transport packets, a numbered VOB set or a list of extents. Each test writes known
 * bytes to a scratch folder, builds the expected stream by hand and opens a reader. ExpectContents
 * then compares the two at random positions, while CodeOf turns a thrown LException into its code
 * so that failures can be compared. Seeds are fixed, so a failure can be repeated.
 */
#include "core/Errors.h"
#include "core/files/CBigFile.h"
#include "support/Tools.h"

#include <gtest/gtest.h>

#include <random>
#include <thread>

namespace {

std::vector<uint8_t> RandomBytes(size_t count, unsigned seed = 1) {
    std::mt19937 random(seed);
    std::vector<uint8_t> bytes(count);
    for (uint8_t& byte : bytes) byte = uint8_t(random());
    return bytes;
}

/// Reads of every kind at random places give what stands in the bytes, and nothing behind their end.
void ExpectContents(CBigFile& file, const std::vector<uint8_t>& bytes, unsigned seed) {
    EXPECT_EQ(file.GetLength(), int64_t(bytes.size()));
    std::mt19937 random(seed);
    std::vector<uint8_t> buffer;
    for (int round = 0; round < 400; ++round) {
        // Positions run up to 299 bytes past the end, to cover reads that begin behind the data.
        // The added 300 also keeps the divisor from being zero.
        const size_t position = random() % (bytes.size() + 300);
        // Every twentieth round may ask for up to 399,999 bytes, the others for fewer than 9,000.
        // A count of zero is possible too.
        buffer.assign(random() % (round % 20 ? 9000 : 400000), 0);
        // The inner minimum keeps the unsigned subtraction from wrapping. With 1,000 bytes and
        // position 1,200 it gives 1,000 - 1,000 = 0 instead of a huge number.
        const size_t expected = std::min(buffer.size(), bytes.size() - std::min(position, bytes.size()));
        ASSERT_EQ(file.ReadAtMost(buffer.data(), buffer.size(), int64_t(position)), expected);
        ASSERT_TRUE(std::equal(buffer.begin(), buffer.begin() + ptrdiff_t(expected),
                               bytes.begin() + ptrdiff_t(std::min(position, bytes.size()))))
            << position;
    }
}

OSStatus CodeOf(const std::function<void()>& call) {
    try {
        call();
    } catch (const LException& error) {
        // Only LException is caught; an exception of another type passes through and fails the
        // test.
        return error.GetCode();
    }
    return noErr;
}

}  // namespace

TEST(CBigFile, ReadsOnManyThreadsAtOnce) {
    const ScratchFolder scratch;
    const auto bytes = RandomBytes(1'500'000);
    WriteWholeFile(scratch / "file", bytes);
    CBigFile file(TFSSpec(scratch / "file"));
    file.OpenDataFork();
    std::vector<std::thread> threads;
    // All threads use the same open file, but each has its own seed and buffer. Each read names
    // its position, so the threads do not depend on a shared one.
    for (unsigned i = 0; i < 4; ++i) threads.emplace_back([&, i] { ExpectContents(file, bytes, i); });
    for (std::thread& thread : threads) thread.join();
}

TEST(CBigFile, ReadsThePiecesOfASplitFileAsOne) {
    const ScratchFolder scratch;
    const auto bytes = RandomBytes(1'000'000);
    std::vector<TFSSpec> pieces;
    // The middle piece holds a single byte, so a read across 300,001 has to draw on three files.
    for (const auto& [start, end] : {std::pair(0, 300'001), {300'001, 300'002}, {300'002, 1'000'000}}) {
        pieces.emplace_back(scratch / std::to_string(start));
        WriteWholeFile(pieces.back().GetPOSIXPath(), {bytes.begin() + start, bytes.begin() + end});
    }
    CBigFile file(pieces);
    file.OpenDataFork();
    ExpectContents(file, bytes, 1);
    // The last piece shrinks after opening. The read below lies within the million bytes present
    // at opening, so the missing data is a read error, not the end of the file.
    std::filesystem::resize_file(pieces[2].GetPOSIXPath(), 100'000);
    std::vector<uint8_t> buffer(500'000);
    EXPECT_EQ(CodeOf([&] { file.ReadAt(buffer.data(), buffer.size(), 300'000); }), kErrRead);
}

TEST(CBigFile, SaysWhatGoesWrongAndSeesAFileGrow) {
    const ScratchFolder scratch;
    const TFSSpec location(scratch / "file");
    CBigFile file(location);
    // Building the object for an absent file is allowed; opening it is what fails. The same object
    // opens later, once the file exists.
    EXPECT_EQ(CodeOf([&] { file.OpenDataFork(); }), kErrNotFound);
    EXPECT_EQ(CodeOf([&] { CBigFile(TFSSpec(scratch.GetPath().string())).OpenDataFork(); }), kErrNotFound);
    WriteWholeFile(location.GetPOSIXPath(), {1, 2, 3, 4, 5});
    file.OpenDataFork();
    uint8_t buffer[8] = {};
    // Four bytes from position 3 of five: 4 and 5 arrive in the buffer before the error is thrown.
    EXPECT_EQ(CodeOf([&] { file.ReadAt(buffer, 4, 3); }), kErrEndOfFile);
    EXPECT_EQ(buffer[1], 5) << "what exists has been read";
    EXPECT_EQ(CodeOf([&] { file.ReadAt(buffer, 1, -1); }), kErrBadParameter);
    std::ofstream(location.GetPOSIXPath(), std::ios::app) << "678";
    // The appended bytes are seen without reopening. This read covers positions 4 and 5 and leaves
    // the current position at 6, which is why Read then gets '7' and '8'.
    file.ReadAt(buffer, 2, 4);
    EXPECT_EQ(buffer[1], '6');
    file.Read(buffer, 2);
    EXPECT_EQ(buffer[1], '8');
    EXPECT_EQ(file.GetLength(), 8);
}

TEST(CTransportStreamFile, LeavesOutWhatLiesAroundPackets) {
    const ScratchFolder scratch;
    auto packets = RandomBytes(188 * 5000);
    // The payload is random and contains 0x47 as well, so one such byte does not prove where a
    // packet starts.
    for (size_t i = 0; i < packets.size(); i += 188) packets[i] = 0x47;
    std::vector<uint8_t> prefixed, corrected;
    for (size_t i = 0; i < packets.size(); i += 188) {
        // Four bytes in front make units of 192 bytes; the 16 zeros behind each packet in the
        // other copy make units of 204.
        prefixed.insert(prefixed.end(), {0, 1, 2, 3});
        prefixed.insert(prefixed.end(), packets.begin() + ptrdiff_t(i), packets.begin() + ptrdiff_t(i) + 188);
        corrected.insert(corrected.end(), packets.begin() + ptrdiff_t(i),
                         packets.begin() + ptrdiff_t(i) + 188);
        corrected.resize(corrected.size() + 16);
    }
    // A packet that broke off.
    prefixed.resize(prefixed.size() + 100);
    auto shown = packets;
    // The broken unit has 100 bytes: four of prefix, which are left out, and 96 of packet, which
    // are shown because the file ends there.
    shown.resize(shown.size() + 96);
    // Recordings of several receivers, joined.
    std::vector<uint8_t> joined = prefixed, joinedPackets = packets;
    for (const std::vector<uint8_t>& next : {packets, corrected}) {
        joined.insert(joined.end(), next.begin(), next.end());
        // The broken packet is missing from the expected stream here: with more packets behind it,
        // it is dropped whole instead of shifting them.
        joinedPackets.insert(joinedPackets.end(), packets.begin(), packets.end());
    }
    // This file starts inside a packet. Its first 88 bytes are skipped and the stream begins with
    // the next whole packet.
    const std::vector<uint8_t> late(packets.begin() + 100, packets.end()),
        fromNext(packets.begin() + 188, packets.end());
    const auto plain = RandomBytes(100'000);
    struct Case {
        std::vector<uint8_t> file, contents;
    };
    for (const Case& each : {Case{packets, packets}, Case{prefixed, shown}, Case{corrected, packets},
                             Case{joined, joinedPackets}, Case{late, fromNext}, Case{plain, plain}}) {
        // Every case uses the same name, so the layout has to be recognised from the contents.
        // Data without packets is shown unchanged.
        WriteWholeFile(scratch / "a.m2ts", each.file);
        CTransportStreamFile file(TFSSpec(scratch / "a.m2ts"));
        file.OpenDataFork();
        ExpectContents(file, each.contents, 5);
    }
}

TEST(CVOBFile, JoinsThePartsOfASet) {
    const ScratchFolder scratch;
    std::vector<uint8_t> whole;
    for (int part = 0; part <= 5; ++part) {
        // Each part has its own seed and length, so swapped or shifted parts would show. Part 2 is
        // written empty, part 4 not at all.
        auto bytes = RandomBytes(part == 2 ? 0 : 60'000 + size_t(part), unsigned(part));
        if (part != 4) WriteWholeFile(scratch / ("VTS_01_" + std::to_string(part) + ".VOB"), bytes);
        // One that is gone or empty reads as zeros, as many as the first has bytes.
        if (part == 2 || part == 4) bytes.assign(60'001, 0);
        // Part 0 exists on disk but does not belong to the joined stream.
        if (part >= 1) whole.insert(whole.end(), bytes.begin(), bytes.end());
    }
    CVOBFile file(TFSSpec(scratch / "VTS_01_1.VOB"), 1'073'709'056);
    file.OpenDataFork();
    ExpectContents(file, whole, 9);
    // A set opened at a later part starts there and does not reach back to earlier ones.
    CVOBFile rest(TFSSpec(scratch / "VTS_01_5.VOB"), 0);
    rest.OpenDataFork();
    EXPECT_EQ(rest.GetLength(), 60'005);

    // Behind a full part, one that was cut off shifts nothing.
    std::filesystem::resize_file(scratch / "VTS_01_3.VOB", 1000);
    // Now 60,001 bytes in the first part reach the given size of 60,000, so it counts as full.
    // Parts 1 to 4 then take 60,001 bytes each, and part 3 keeps its place at 2 * 60,001 with
    // zeros after its 1,000 bytes. The last part follows at its own length.
    std::vector<uint8_t> padded(4 * 60'001);
    std::copy_n(whole.begin(), 60'001, padded.begin());
    std::copy_n(whole.begin() + 2 * 60'001, 1000, padded.begin() + 2 * 60'001);
    padded.insert(padded.end(), whole.end() - 60'005, whole.end());
    CVOBFile full(TFSSpec(scratch / "VTS_01_1.VOB"), 60'000);
    full.OpenDataFork();
    ExpectContents(full, padded, 9);

    struct Case {
        const char* name;
        int number;  // 0: no part of a set
    };
    for (const Case& each : {Case{"VTS_01_1.VOB", 1},
                             {"vts_12_9.vob", 9},
                             {"ATS_01_2.aob", 2},
                             {"FEATURE_1T02.EVO", 2},
                             {"VTS_01_0.VOB", 0},
                             {"VIDEO_TS.VOB", 0},
                             {"film.vob", 0},
                             {"1.VOB", 0},
                             {"A12.EVO", 0}}) {
        int number = 0;
        // Letter case does not matter, and the number has to be 0 after a name that is no part.
        EXPECT_EQ(CVOBFile::IsSetPartFile(TFSSpec(scratch / each.name), &number), each.number != 0)
            << each.name;
        EXPECT_EQ(number, each.number);
    }
}

TEST(CVOBFile, FollowsLinksOnlyToProgramStreams) {
    const ScratchFolder scratch;
    const auto lengthWith = [&](std::vector<uint8_t> linked) {
        WriteWholeFile(scratch / "elsewhere", linked);
        CVOBFile file(TFSSpec(scratch / "VTS_01_1.VOB"), 0);
        file.OpenDataFork();
        return file.GetLength();
    };
    WriteWholeFile(scratch / "VTS_01_1.VOB", RandomBytes(1000));
    std::filesystem::create_symlink("elsewhere", scratch / "VTS_01_2.VOB");
    // The linked file begins with 00 00 01 BA, the pack start code of a program stream, so its
    // five bytes join the 1,000. Other contents leave the length at 1,000.
    EXPECT_EQ(lengthWith({0, 0, 1, 0xBA, 0x44}), 1005);
    EXPECT_EQ(lengthWith({'s', 'e', 'c', 'r', 'e', 't'}), 1000);
}

TEST(CVectoredFile, ShowsPiecesAsOneStream) {
    const ScratchFolder scratch;
    const auto bytes = RandomBytes(700'000);
    WriteWholeFile(scratch / "file", bytes);
    const auto source = std::make_shared<CBigFile>(TFSSpec(scratch / "file"));
    // Extents may go backwards, overlap, be empty or lie behind the end. 650,000 with the largest
    // length is cut to the 50,000 bytes that exist.
    const std::vector<CVectoredFile::Extent> extents = {{500'000, 100'000},   {3, 0},         {0, 77},
                                                        {650'000, INT64_MAX}, {INT64_MAX, 5}, {10, 200'000}};
    std::vector<uint8_t> shown;
    for (const auto& [offset, length] : extents) {
        const int64_t size = int64_t(bytes.size());
        // Comparing with size - offset avoids adding offset and length, which would overflow for
        // the largest values.
        const int64_t end = length > size - offset ? size : offset + length;
        if (offset < end) shown.insert(shown.end(), bytes.begin() + offset, bytes.begin() + end);
    }
    CVectoredFile file(source, extents);
    // The source was not opened here beforehand; the reader is ready as soon as it is built.
    EXPECT_TRUE(file.IsOpen());
    ExpectContents(file, shown, 11);
    EXPECT_EQ(CodeOf([&] { CVectoredFile(source, {{-1, 5}}); }), kErrBadParameter);
}
