// Delivers the access units of an MPEG source's streams: pictures, audio frames, subtitles.
#pragma once

#include "media/mpeg/CMPSDemuxer.h"

#include <memory>
#include <optional>
#include <vector>

/// One picture (both fields of it), one audio frame or one subtitle packet.
struct MPSAccessUnit {
    int32_t streamID = 0;
    OSType codec = 0;                // as it was asked for, unless the stream has changed it on the way
    std::span<const uint8_t> bytes;  // valid until the next call
    int64_t pts = 0, dts = 0;        // as stamped in the stream, 33 bits; 0 absent
    /// Presentation and decoding time in ticks. 0 is the first picture of the source, or the audio that
    /// begins long before it; other leading audio and pictures may lie before 0. They are the same line for
    /// all streams, continuous where the timestamps wrap or jump, and told for units without timestamps, too;
    /// kNoTime when unknown.
    int64_t time = kNoTime, decodeTime = kNoTime;
    double duration = 0;                            // ticks, repeated fields included; 0 unknown
    int64_t position = 0;                           // of the packet in which the unit begins
    int frameType = 0;                              // 1 key, 2 predicted, 3 bidirectional; 0 no video
    bool canStart = false;                          // a decoder may begin with this picture
    bool followsGap = false;                        // pieces of the stream are missing before it
    bool lacksReference = false, lacksKey = false;  // so are pictures that it refers to
    bool mayBeTorn = false;                         // another recording follows
    bool mayFollowGap = false;                      // or an encoder has left out a few pictures
    /// So long before it pictures began that refer to earlier ones, and were left out; ticks.
    int64_t skippedTime = 0;
    bool hasSkippedGap = false;  // pieces of the stream are missing before or between those
    /// MPEG-2 and H.264 number the pictures of a group: the ticks from the group's start to this one.
    std::optional<double> timeInGroup;
    /// Ticks that are missing since the last time code, where those tell it. An editor may have left them
    /// out.
    std::optional<double> missingTime;
    int32_t width = 0, height = 0;
    double pixelRatio = 0;  // height of one pixel divided by its width
    double frameRate = 0;   // as the sequence says it
};

/// One thread at a time uses it.
///
///     CMPSProvider provider;
///     if (provider.OpenStreams(source, {{info.video.codec, info.video.streamID}, …}, ranges) != noErr) …
///     while (const MPSAccessUnit* unit = provider.ReadNextFrame()) …
class CMPSProvider : public CMPSDemuxer {
public:
    struct Stream {
        /// As the analysis names it; of 'lpcm' its sub-code. The units of 'c608' are the triplets of the
        /// pictures' captions (marker with the field, two bytes), in the order of showing.
        OSType codec = 0;
        int32_t streamID = 0;
        double frameRate = 0;  // as the analysis measured it, for H.264 that doesn't tell; 0 the usual one
        double falseDuration = 0;  // what the analysis found H.264 to tell wrongly
    };

    CMPSProvider();
    ~CMPSProvider() override;

    /// Opens the source for one stream. kErrBadParameter for a codec that it doesn't read, or the error of
    /// opening the file.
    OSStatus OpenStream(const TFSSpec& source, OSType codec, int32_t titleNumber, int32_t streamID,
                        const CFileRangeList& ranges = {}, std::shared_ptr<CBigFile> openFile = nullptr);
    /// The same for several streams, whose units then come in one pass, in the order in which they end in the
    /// file.
    OSStatus OpenStreams(const TFSSpec& source, const std::vector<Stream>& streams,
                         const CFileRangeList& ranges = {}, std::shared_ptr<CBigFile> openFile = nullptr);

    /// The next access unit; null at the end. Valid until the next call. Throws on a read error.
    const MPSAccessUnit* ReadNextFrame();
    /// How much data of a stream was passed over so far because it is of no codec that is known here.
    int64_t GetUnknownBytes(int32_t streamID) const;
    /// At the end: the stream's last frame of audio isn't whole, or followed by what is no audio.
    bool EndsTorn(int32_t streamID) const;
    /// The place of the packet in which the next unit begins; at most the file size.
    int64_t GetReadPosition() const;
    /// The first video unit after a jump is a key frame. Its time is right where nothing was joined before.
    void Seek(int64_t position) override;
    /// Goes to a place from which the picture shown at the time can be decoded: the next video unit is a key
    /// frame at or before it. Without video the next units begin shortly before it. What comes earlier is
    /// read once, for the times to be exactly those of reading from the start.
    void SeekToTime(int64_t time);
    /// Whether a picture is decoded later, without video any unit. Reads all up to there once.
    bool GoesOnAt(int64_t time);

private:
    struct Reader;
    std::unique_ptr<Reader> reader_;
};
