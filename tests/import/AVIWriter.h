// Writes AVI files of kinds that no free tool makes: of several parts with holes in between, with DV streams
// of type 1, with subtitles.
#pragma once

#include "core/ByteWriter.h"

#include <fstream>
#include <string>
#include <vector>

// The constructor writes the headers and opens the first part. Add, SkipBytes and BeginPart append
// at the file's position, and Finish comes last, once: until then the open lists state a size of
// zero.
class AVIWriter {
public:
    // kLegacy ends a part with one "idx1" for all streams. kOpenDML gives a part an index for each
    // stream and lists these in the header.
    enum class Index { kNone, kLegacy, kOpenDML };
    struct Stream {
        std::string type, handler, suffix;
        uint32_t scale = 1, rate = 25, sampleSize = 0;
        std::vector<uint8_t> format;
    };

    AVIWriter(const std::string& path, std::vector<Stream> streams, Index index)
        : file_(path, std::ios::binary | std::ios::in | std::ios::out | std::ios::trunc),
          streams_(std::move(streams)),
          chunks_(streams_.size()),
          indexes_(streams_.size()),
          index_(index) {
        BeginList("RIFF", "AVI ");
        BeginList("LIST", "hdrl");
        Chunk("avih", ByteWriter().LE32(40000).Zeros(20).LE32(uint32_t(streams_.size())).Zeros(28).Get());
        for (const Stream& stream : streams_) {
            BeginList("LIST", "strl");
            ByteWriter header;
            header.Text(stream.type).Text(stream.handler).Zeros(12).LE32(stream.scale).LE32(stream.rate);
            Chunk("strh", header.Zeros(16).LE32(stream.sampleSize).Zeros(8).Get());
            Chunk("strf", stream.format);
            // The place is kept for the OpenDML index, which is known only at the end. Finish
            // writes it over this JUNK chunk, so both need the same size.
            superIndexes_.push_back(file_.tellp());
            Chunk("JUNK", std::vector<uint8_t>(kSuperIndex));
            EndList();
        }
        EndList();
        BeginList("LIST", "movi");
    }

    /// Answers where the data lies.
    int64_t Add(size_t stream, const std::vector<uint8_t>& data, bool isKeyFrame = true) {
        // The data begins behind the chunk's name and size, 4 bytes each.
        chunks_[stream].push_back({int64_t(file_.tellp()) + 8, uint32_t(data.size()), isKeyFrame});
        Chunk(ID(stream), data);
        return chunks_[stream].back().offset;
    }
    // Claims the bytes for a JUNK chunk but only moves past them, which leaves a hole. The count
    // has to be even, as no padding follows.
    void SkipBytes(uint32_t count) {
        file_.write(ByteWriter().Text("JUNK").LE32(count).Get());
        file_.seekp(count, std::ios::cur);
    }
    void BeginPart() {
        EndPart();
        BeginList("RIFF", "AVIX");
        BeginList("LIST", "movi");
    }
    void Finish() {
        EndPart();
        for (size_t i = 0; i < streams_.size() && index_ == Index::kOpenDML; ++i) {
            file_.seekp(superIndexes_[i]);
            ByteWriter index;
            index.LE16(4).LE16(0).LE32(uint32_t(indexes_[i].size())).Text(ID(i)).Zeros(12);
            for (const auto& [offset, size] : indexes_[i]) index.LE64(uint64_t(offset)).LE32(size).LE32(0);
            // Zeros fill the rest of the reserved chunk. Seven parts take 24 + 7 * 16 = 136 bytes,
            // which leaves 144.
            Chunk("indx", index.Zeros(kSuperIndex - index.GetSize()).Get());
        }
        file_.close();
    }

private:
    // A head of 24 bytes and room for 16 parts, the most that Finish can list.
    static constexpr size_t kSuperIndex = 24 + 16 * 16;
    struct Entry {
        int64_t offset;
        uint32_t size;
        bool isKeyFrame;
    };
    struct File : std::fstream {
        using std::fstream::fstream;
        void write(std::span<const uint8_t> bytes) {
            std::fstream::write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
        }
    };

    // There is room for one digit, so at most ten streams: stream 1 with "wb" is "01wb".
    std::string ID(size_t stream) const { return "0" + std::to_string(stream) + streams_[stream].suffix; }
    // Chunks begin at even places. Five bytes of data are followed by a zero that the stated size,
    // 5, doesn't count.
    void Chunk(const std::string& id, std::span<const uint8_t> data) {
        file_.write(
            ByteWriter().Text(id).LE32(uint32_t(data.size())).Bytes(data).Zeros(data.size() % 2).Get());
    }
    void BeginList(const std::string& id, const std::string& type) {
        lists_.push_back(file_.tellp());
        file_.write(ByteWriter().Text(id).LE32(0).Text(type).Get());
    }
    void EndList() {
        // The size was written as zero and is filled in now. It leaves out the list's name and the
        // size itself, and must fit into 32 bits, which limits a part to 4 GB. Writing then goes
        // on at the end.
        const int64_t end = file_.tellp(), start = lists_.back();
        lists_.pop_back();
        file_.seekp(start + 4);
        file_.write(ByteWriter().LE32(uint32_t(end - start - 8)).Get());
        file_.seekp(end);
    }
    // The order matters: OpenDML indexes lie inside "movi", the legacy index behind it but still
    // inside the RIFF list. The place of the word "movi" is read before EndList forgets it.
    void EndPart() {
        if (index_ == Index::kOpenDML) {
            for (size_t i = 0; i < streams_.size(); ++i) WriteStandardIndex(i);
        }
        const int64_t list = lists_.back() + 8;
        EndList();
        if (index_ == Index::kLegacy) WriteLegacyIndex(list);
        EndList();
    }
    void WriteStandardIndex(size_t stream) {
        auto& chunks = chunks_[stream];
        if (chunks.empty()) return;
        const int64_t base = chunks[0].offset - 8;
        ByteWriter index;
        index.LE16(2).LE16(0x100).LE32(uint32_t(chunks.size())).Text(ID(stream)).LE64(uint64_t(base)).LE32(0);
        for (const Entry& chunk : chunks) {
            // Offsets lead to the data, so the first is 8. The top bit of the size marks a picture
            // that is no key frame: 101 bytes become 0x80000065.
            index.LE32(uint32_t(chunk.offset - base)).LE32(chunk.size | (chunk.isKeyFrame ? 0 : 0x80000000));
        }
        // Taken before the chunk is written, while the file's position is still its start. The
        // size includes the 8 bytes of name and size.
        indexes_[stream].emplace_back(int64_t(file_.tellp()), uint32_t(index.GetSize() + 8));
        Chunk("ix0" + std::to_string(stream), index.Get());
        chunks.clear();
    }
    void WriteLegacyIndex(int64_t list) {
        ByteWriter index;
        for (size_t i = 0; i < streams_.size(); ++i) {
            for (const Entry& chunk : chunks_[i]) {
                // Here offsets lead to the chunk's name and count from the word "movi", so the
                // first chunk in a part has 4. The flag 0x10 marks a key frame.
                index.Text(ID(i))
                    .LE32(chunk.isKeyFrame ? 0x10 : 0)
                    .LE32(uint32_t(chunk.offset - 8 - list))
                    .LE32(chunk.size);
            }
            chunks_[i].clear();
        }
        Chunk("idx1", index.Get());
    }

    File file_;
    std::vector<Stream> streams_;
    std::vector<std::vector<Entry>> chunks_;                          // of the part being written
    std::vector<std::vector<std::pair<int64_t, uint32_t>>> indexes_;  // where the parts' indexes lie
    std::vector<int64_t> superIndexes_, lists_;
    Index index_;
};

// The 40 bytes of a BITMAPINFOHEADER, whose first field is its own size.
inline std::vector<uint8_t> BitmapFormat(const std::string& compression, int width, int height) {
    return ByteWriter()
        .LE32(40)
        .LE32(uint32_t(width))
        .LE32(uint32_t(height))
        .LE16(1)
        .LE16(24)
        .Text(compression)
        .Zeros(20)
        .Take();
}
