// The structure of an AVI file, with the OpenDML extensions: its streams, and where the chunks of each lie.
#pragma once

#include "import/readers/ImporterMovieInfo.h"
#include "import/readers/ReadWindow.h"

#include <memory>
#include <optional>
#include <string>

/// One chunk of a stream. A long movie has a million of these.
struct AVIIndexEntry {
    int64_t offset = 0;  // of its data
    int32_t size = 0;
    bool isKeyFrame = false;
};

struct AVIStream {
    int number = 0;      // among all streams of the file
    OSType chunkID = 0;  // of its data
    OSType codec = 0;

    // The stream header
    OSType type = 0;
    uint16_t language = 0;
    std::string name = {};
    uint32_t scale = 0, rate = 0;  // rate / scale units a second
    uint32_t start = 0;            // in units
    uint32_t length = 0;           // in units, by the header's word
    uint32_t sampleSize = 0;       // 0: each chunk is a unit

    std::vector<uint8_t> format;           // 'strf'
    std::vector<uint8_t> videoProperties;  // 'vprp'
    bool isHalfOfDV = false;  // shares its chunks, which hold picture and audio, with another stream

    std::vector<AVIIndexEntry> index;
    int64_t totalBytes = 0;
    void ForgetIndex() { index.clear(), totalBytes = 0; }

    double GetRate() const { return scale > 0 ? double(rate) / scale : 0; }
    double GetStartSeconds() const;
    double GetStatedSeconds() const { return GetRate() > 0 ? length / GetRate() : 0; }
    /// Each chunk lasts as long as the others, whatever its size.
    bool IsTimedByChunk() const;
    /// Of audio whose time follows from its bytes: by the stream's header, which players go by, else by the
    /// wave format. 0 unknown.
    double GetBytesPerSecond() const;
};

struct AVIMainHeader {
    uint32_t microsecondsPerFrame = 0, totalFrames = 0;
    uint32_t width = 0, height = 0;
};

class AVIFile {
public:
    explicit AVIFile(SourceFile file) : window_(std::move(file), 4096) {}

    /// Whether the file begins as an AVI file does.
    bool ReadHeader();
    /// Streams and their complete indexes: 0, kErrRead or kErrNoUsableStream.
    OSStatus ReadStreams();

    const AVIMainHeader& GetMainHeader() const { return header_; }
    const AVIStream* GetVideo() const { return video_ ? &*video_ : nullptr; }
    bool HasOtherVideo() const { return hasOtherVideo_; }  // as BasicMovieInfo has it
    const std::vector<AVIStream>& GetAudio() const { return audio_; }
    const std::vector<AVIStream>& GetSubtitles() const { return subtitles_; }
    /// What the headers say of a file that is cut off or has lost its index; else 0.
    double GetSecondsIfDamaged() const { return isDamaged_ ? GetStatedSeconds() : 0; }
    /// Another file was joined to its end, and isn't read.
    bool IsFollowedByFile() const { return isFollowedByFile_; }
    double GetDuration() const;  // seconds, at least 1

    std::span<const uint8_t> Read(int64_t offset, int64_t size) { return window_.Read(offset, size); }

private:
    static constexpr int64_t kChunkHead = 12;  // with the type of a list
    struct Chunk {
        OSType id = 0, listType = 0;  // the second of 'LIST' and 'RIFF' only
        int64_t data = 0, size = 0;   // as stated
        int64_t GetNext() const { return data + (size + 1) / 2 * 2; }
    };
    std::optional<Chunk> ReadChunk(int64_t offset);
    int64_t MeasureHeaderList();
    double GetStatedSeconds() const;

    // Headers
    OSStatus ReadHeaderList();
    OSStatus ParseStreamList(const Chunk& list);
    OSStatus ParseOpenDMLList(const Chunk& list);
    void AddStream(AVIStream stream);
    void AddVideo(AVIStream stream);
    OSStatus ReadTopLevel();
    void SplitDV();
    std::span<const uint8_t> ReadStreamStart(const AVIStream& stream, int64_t size = 16);
    void CorrectAudioCodec(AVIStream& stream);
    void CorrectAudioRate(AVIStream& stream);
    void CorrectVideoCodec(AVIStream& stream);
    void CorrectVideoSize(AVIStream& stream);

    // Indexes
    void FindNumbering();
    bool HasLettersInNumbers();
    OSStatus ParseIndex(AVIStream& stream, std::span<const uint8_t> index);
    // False for a damaged one. The chunks behind it are only found by looking at all.
    bool ParseStandardIndex(AVIStream& stream, std::span<const uint8_t> bytes);
    bool ParseSuperIndex(AVIStream& stream, std::span<const uint8_t> bytes);
    void CheckOpenDMLIndexes();
    void ParseLegacyIndex();
    bool FindsChunks(const std::vector<Chunk>& listed, int64_t shift = 0);
    bool LacksChunks(const std::vector<Chunk>& listed, const std::vector<AVIStream*>& streams);
    void ScanMovieList();
    int64_t FindChunk(const std::vector<AVIStream*>& streams, int64_t offset);
    void SetVC1KeyFrames();
    /// False when the chunk can't lie there.
    bool AddEntry(AVIStream& stream, int64_t offset, int64_t size, bool isKeyFrame);
    std::vector<AVIStream*> GetStreams();
    std::vector<AVIStream*> GetStreamsWithoutIndex();

    ReadWindow window_;
    AVIMainHeader header_;
    uint32_t openDMLFrames_ = 0;
    bool isDamaged_ = false, isFollowedByFile_ = false;
    int64_t headerListEnd_ = 0;
    int streamCount_ = 0;  // of all kinds
    std::optional<Chunk> movieList_, legacyIndex_;
    int64_t partsEnd_ = 0;  // of the list, or of the last further part
    std::optional<AVIStream> video_, dv_;
    bool hasOtherVideo_ = false;
    std::vector<AVIStream> audio_, subtitles_;
};
