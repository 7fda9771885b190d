// Builds the access-point index of a program or transport stream, one block at a time.
#pragma once

#include "media/mpeg/CMPSProvider.h"
#include "media/mpeg/MPEGStreamInfo.h"
#include "media/mpeg/MPSFileInfo.h"

/// It reads through the provider that conversions read through, so a time of the index is the same time in a
/// cut. One thread at a time uses it.
class GorimMPEGParserBase {
public:
    /// Opens the source for the video of its analysis and for the chosen audio, of which 0 means the first.
    /// Throws the file's error, and kErrNoUsableStream for a program stream without video.
    void Begin(const TFSSpec& source, const MPSFileInfo& info, const CFileRangeList& ranges = {},
               std::shared_ptr<CBigFile> openFile = nullptr, int32_t audioID = 0);
    /// A stop makes parsing throw kErrCancelled at once.
    void SetStopToken(std::stop_token stop) { provider_.SetStopToken(std::move(stop)); }
    /// Is called whenever the progress has moved, also inside a block: one without packets can be very long.
    void SetProgressObserver(std::function<void()> observer) {
        provider_.SetReadObserver(std::move(observer));
    }
    /// False when all is read. Throws read errors.
    bool ParseNextBlock();
    double GetProgress() const;
    /// The last entry stands at the end of the source. So do others where the audio goes on behind the last
    /// picture: the first of them tells when that ends.
    std::unique_ptr<MPEGStreamInfo> Finish();

private:
    void Add(const MPSAccessUnit& unit);
    void AddAccessPoint(int64_t position, int64_t time);
    void NoteRadio(const MPSAccessUnit& unit);
    void AddRadio(int64_t end);
    bool IsAccessPoint(const MPSAccessUnit& unit) const;
    void AddAudioBehindPictures();
    int64_t ChooseAccessPointOffset(int64_t unitPosition) const;

    CMPSProvider provider_;
    bool isTransportStream_ = false, hasVideo_ = false, hasPicture_ = false;
    struct Place {
        int64_t position, time;
    };
    std::vector<Place> radio_;  // audio, as long as no picture has come
    std::unique_ptr<MPEGStreamInfo> index_;
    std::optional<MPEGStreamInfoEntry> pending_;  // the access point whose first picture is being measured
    int64_t endTime_ = 0;                         // of the pictures, or of the only audio
    int64_t audioEndTime_ = 0;                    // behind pictures
};
