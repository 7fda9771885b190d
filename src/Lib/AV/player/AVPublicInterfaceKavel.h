// The application as the host of a movie player.
#pragma once

#include "Lib/AV/captions/AVVBIDecoder.h"
#include "Lib/AV/core/host/AVHostInterfaces.h"
#include "Lib/AV/core/input/AVMovieDataSource.h"
#include "Lib/AV/core/input/AVMovieMetaData.h"
#include "Lib/AV/ts/TSDemux.h"
#include "core/text/TCFString.h"

#include <functional>

namespace av {

class AVMoviePlayer;

// Both calls go straight to a demuxer held by value, so its state lasts as long as this object and
// is never shared with another player.
class AVSectionInterfaceKavel : public AVSectionInterface {
public:
    void FeedPackets(std::span<const uint8_t> packets, bool isReverse) override {
        demux_.Feed(packets, isReverse);
    }
    void ResetSections() override { demux_.BroadcastEvent2(); }

private:
    TSDemux demux_;
};

/// Has a decoder from the player's construction to its end.
class AVVBIInterfaceKavel : public AVVBIInterface {
public:
    explicit AVVBIInterfaceKavel(AVExportClient* exportClient) : exportClient_(exportClient) {}

    void StartVBI(AVVBIOutput& output) override;
    // Destroys the decoder instead of pausing it, so nothing it has gathered survives. A second
    // call finds the optional empty and does nothing.
    void StopVBI() override { decoder_.reset(); }
    void PushVBIPacket(const AVFeedPacket& packet) override;
    void ResetVBI() override;
    /// 0 while nobody takes the caption events.
    void SetEventReference(int32_t reference) override;
    // The reference doubles as the switch: 0 means that nobody listens, and any other value,
    // negative ones included, counts as showing captions.
    bool ShowsCaptions() const override { return reference_ != 0; }
    void SelectCaptionChannel(int32_t channel) override;
    void SetSubtitleClient(AVVBISubtitleClient* client) override;
    void SetSubtitleLanguage(int32_t language) override;
    void SetNetworkRecord(const AVNetworkRecord& record) override;

private:
    // Borrowed, not owned: whoever makes the movie keeps the client alive for as long as this
    // object may use it.
    AVExportClient* const exportClient_;
    // Empty at construction and again after StopVBI, so code that uses it has to allow for there
    // being none.
    std::optional<AVVBIDecoder> decoder_;
    int32_t reference_ = 0;
};

/// Stores nothing: what a film plays at first is no choice, and the items remember what the person chooses.
class AVPrefsInterfaceKavel : public AVPrefsInterface {
public:
    void GetSelectedAudioDevice(AVAudioDevice& device) override;
    AVVideoSettings GetVideoSettings() override;

    int32_t GetPreferredVideoFormat() override;
    int32_t GetPreferredAudioFormat() override;
    int32_t GetPreferredAudioLanguage() override;
    int32_t GetPreferredVBILanguage() override;
    int32_t GetPreferredSubtitlesLanguage() override;
};

class AVErrorInterfaceKavel : public AVErrorInterface {
public:
    /// Thrown once an error has been shown.
    static constexpr OSStatus kErrReported = 1;
    enum Severity { kError, kWarning };
    /// Called on the main thread. A warning comes from the main loop, perhaps when the player is gone.
    using ShowAlert = std::function<void(Severity, const TCFString& message, const TCFString& explanation)>;

    explicit AVErrorInterfaceKavel(ShowAlert showAlert) : showAlert_(std::move(showAlert)) {}

    void ReportError(OSStatus code) override;
    void ReportAudioError(OSStatus code) override;
    void ReportWarning(OSStatus code) override;
    void ReportDecoderMissing() override;
    void ReportDecoderOutdated() override;

private:
    // Must leave by an exception, never by returning: the compiler takes code after a call to be
    // unreachable.
    [[noreturn]] void Fail(const TCFString& message, OSStatus code);
    void Warn(const TCFString& message, const TCFString& explanation);

    const ShowAlert showAlert_;
};

class AVPublicInterfaceKavel : public AVPublicInterface {
public:
    // Holds what a player is made from. The data source has one owner, which makes the record
    // move-only. The transfer target, metadata and window are shared, while the export client and
    // the audio processors are plain pointers that must outlive the player.
    struct Movie {
        int32_t flags = kPlayerDetectsEnd;
        AVContainerKind containerKind = kContainerNone;
        std::unique_ptr<AVMovieDataSource> dataSource{};
        std::shared_ptr<AVTransferTarget> transferTarget{};
        std::shared_ptr<AVMovieMetaData> metaData{};  // none for a live stream
        AVExportClient* exportClient = nullptr;
        std::shared_ptr<AVWindow> window{};
        AVAudioProcessorSet* audioProcessors = nullptr;
        // Kept optional so that a start value of 0 differs from having none.
        std::optional<int64_t> startValue{};
        AVErrorInterfaceKavel::ShowAlert showAlert{};
    };

    // Takes the record by value, and since it can't be copied, callers have to move theirs in and
    // lose its data source.
    explicit AVPublicInterfaceKavel(Movie movie);
    /// The player owns its host. Throws when it can't be made.
    static std::unique_ptr<AVMoviePlayer> CreateMoviePlayer(Movie movie);

    AVSectionInterfaceKavel& GetSectionInterface() override { return sections_; }
    AVVBIInterface& GetVBIInterface() override { return vbi_; }
    AVPrefsInterface& GetPrefsInterface() override { return prefs_; }
    AVErrorInterface& GetErrorInterface() override { return errors_; }

    int32_t GetFlags() override { return movie_.flags; }
    AVContainerKind GetContainerKind() override { return movie_.containerKind; }
    // The caller gets a look at the source, not ownership. It is null if the record came without
    // one.
    AVMovieDataSource* GetDataSource() override { return movie_.dataSource.get(); }
    std::shared_ptr<AVTransferTarget> GetTransferTarget() override { return movie_.transferTarget; }
    AVMovieConstraints* GetConstraints() override { return constraints_.get(); }
    AVExportClient* GetExportClient() override { return movie_.exportClient; }
    std::shared_ptr<AVWindow> GetWindow() override { return movie_.window; }
    AVAudioProcessorSet* GetAudioProcessors() override { return movie_.audioProcessors; }
    // Points into movie_, so the pointer is good only while this object lives. Null means that no
    // start was asked for; with a start value of 0 the caller gets a valid pointer to 0.
    const int64_t* GetStartValue() override { return movie_.startValue ? &*movie_.startValue : nullptr; }
    // New metadata goes to the constraints alone. movie_ is const and keeps the metadata it was
    // made with, so later readers must ask the constraints. The pointer is used unchecked, so the
    // constructor has to set constraints_.
    void SetMetaData(std::shared_ptr<AVMovieMetaData> metaData) override {
        constraints_->SetMetaData(std::move(metaData));
    }

private:
    // Stands first because members are initialised in the order of their declaration: those below
    // can be built from its fields, and they are destroyed before it.
    const Movie movie_;
    const std::unique_ptr<AVMovieConstraints> constraints_;
    AVSectionInterfaceKavel sections_;
    AVVBIInterfaceKavel vbi_;
    AVPrefsInterfaceKavel prefs_;
    AVErrorInterfaceKavel errors_;
};

}  // namespace av
