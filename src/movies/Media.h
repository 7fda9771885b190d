// The samples behind a track: their kind, clock, language, descriptions and places.
#pragma once

#include "movies/DataReference.h"
#include "movies/SampleTable.h"

#include <optional>

/// For media whose packets only the platform's demuxer can find (Windows Media, Ogg, MXF, fragmented MP4 …).
/// Its sample table holds the description and no entries.
struct DemuxedStream {
    int32_t index = -1;      // among the file's streams
    int32_t timeFactor = 1;  // media units in one of the demuxer's
    int64_t sampleCount = 0;
    int64_t startTime = 0, duration = 0;  // in the media's time scale
    bool mayBeEmpty = false;              // only reading all of it tells
};

struct TimeCode {
    int64_t frameNumber;
    int32_t timeScale, frameDuration;

    double GetSeconds() const { return double(frameNumber) * frameDuration / timeScale; }
};

class Media {
public:
    /// Types: 'vide', 'soun', 'sbtl', 'text', 'clcp', 'tmcd', …
    Media(OSType type, int32_t timeScale, DataReference data);

    OSType GetType() const { return type_; }
    int32_t GetTimeScale() const { return timeScale_; }
    uint16_t GetLanguage() const { return language_; }  // as QuickTime writes it: 0x7FFF when unspecified
    void SetLanguage(uint16_t language) { language_ = language; }
    /// How pictures are laid over what lies behind: 0x40 dither copy, 0x100 straight alpha, 0x103
    /// composition.
    int16_t GetGraphicsMode() const { return graphicsMode_; }
    void SetGraphicsMode(int16_t mode) { graphicsMode_ = mode; }

    /// From 1, as sample descriptions count them.
    int32_t AddDataReference(DataReference reference);
    int32_t GetDataReferenceCount() const { return int32_t(data_.size()); }
    const DataReference& GetDataReference(int32_t index = 1) const;

    /// Null for an index that doesn't exist. The fixed fields are in host byte order, atoms behind them
    /// big-endian; the first 16 bytes are size, format, six zeros and the data reference's index.
    Handle GetSampleDescription(int32_t index = 1) const;
    int32_t GetSampleDescriptionCount() const;
    void SetSampleDescription(int32_t index, const Handle& description);
    /// The first description's format, 0 without one.
    OSType GetFormat() const;

    /// Adds samples behind those that are there; displayOffsets has one value for each reference, or none.
    void AddSampleReferences(std::span<const SampleReference> references, const Handle& description,
                             std::span<const int64_t> displayOffsets = {});
    /// Takes the place of all samples.
    void SetSamples(std::shared_ptr<const SampleTable> samples) { samples_ = std::move(samples); }
    const SampleTable& GetSamples() const { return *samples_; }
    /// Set when the packets come from the platform's demuxer instead of the table.
    const std::optional<DemuxedStream>& GetDemuxedStream() const { return demuxed_; }
    void SetDemuxedStream(const DemuxedStream& stream) { demuxed_ = stream; }

    int64_t GetSampleCount() const;
    int64_t GetDuration() const;  // as the following, in the media's time scale
    int64_t GetDisplayStartTime() const;
    int64_t GetDisplayDuration() const;

    /// 'eyes' it can be seen, 'ears' heard, 'vfrr' it has a frame rate, 'mpeg' never: MPEG streams go their
    /// own way.
    bool HasCharacteristic(OSType characteristic) const;
    /// Frames a second as the file states them; none when only the samples tell.
    std::optional<double> GetStatedFrameRate() const { return statedFrameRate_; }
    void SetStatedFrameRate(double rate) { statedFrameRate_ = rate; }

    /// The bytes of the sample at this media time; throws when they can't be read, kErrBadParameter when
    /// there is none.
    std::vector<uint8_t> ReadSample(int64_t mediaTime) const;
    std::vector<uint8_t> ReadFirstSample() const;  // of demuxed media, too
    /// For 'tmcd' and 'tc64' media.
    std::optional<TimeCode> GetTimeCode(int64_t mediaTime) const;

private:
    OSType type_;
    int32_t timeScale_;
    uint16_t language_ = 0x7FFF;
    int16_t graphicsMode_ = 0x40;
    std::vector<DataReference> data_;
    std::shared_ptr<const SampleTable> samples_;  // shared by the movie's copies
    std::optional<DemuxedStream> demuxed_;
    std::optional<double> statedFrameRate_;
};
