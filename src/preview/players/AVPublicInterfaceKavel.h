// What the program gives the AV library's player: the source, a window, preferences and alerts.
#pragma once

#include "Lib/AV/core/host/AVHostInterfaces.h"
#include "Lib/AV/ts/TSDemux.h"

namespace av {
class AVMoviePlayer;
class AVVBIDecoder;
}  // namespace av

/// Thrown after the alert that has told the person about it.
constexpr OSStatus kErrAlreadyReported = 1;

class AVSectionInterfaceKavel : public av::AVSectionInterface {
public:
    void FeedPackets(std::span<const uint8_t> packets, bool isReverse) override;
    void ResetSections() override;

private:
    av::TSDemux demux_;
};

class AVVBIInterfaceKavel : public av::AVVBIInterface {
public:
    explicit AVVBIInterfaceKavel(av::AVPublicInterface& owner);
    ~AVVBIInterfaceKavel() override;

    void StartVBI(av::AVVBIOutput& output) override;
    void StopVBI() override;
    void PushVBIPacket(const av::AVFeedPacket& packet) override;
    void ResetVBI() override;
    void SetNetworkRecord(const av::AVNetworkRecord& record) override;
    void SetEventReference(int32_t reference) override;
    void SelectCaptionChannel(int32_t channelMask) override;
    void SetSubtitleLanguage(int32_t language) override;
    void SetSubtitleClient(av::AVVBISubtitleClient* client) override;

private:
    av::AVPublicInterface& owner_;
    std::unique_ptr<av::AVVBIDecoder> decoder_;  // between StartVBI and StopVBI
};

class AVPrefsInterfaceKavel : public av::AVPrefsInterface {
public:
    void GetSelectedAudioDevice(av::AVAudioDevice& device) override;
    av::AVVideoSettings GetVideoSettings() override;

    int32_t GetPreferredVideoFormat() override;
    int32_t GetPreferredAudioFormat() override;
    int32_t GetPreferredAudioLanguage() override;
    int32_t GetPreferredVBILanguage() override;
    int32_t GetPreferredSubtitlesLanguage() override;
    void SetPreferredVideoFormat(int32_t format) override;
    void SetPreferredAudioFormat(int32_t format) override;
    void SetPreferredAudioLanguage(int32_t language) override;
    void SetPreferredVBILanguage(int32_t language) override;
    void SetPreferredSubtitlesLanguage(int32_t language) override;
};

/// Warnings come from threads that mustn't wait for the main thread: their alerts are shown a moment later.
class AVErrorInterfaceKavel : public av::AVErrorInterface {
public:
    void ReportError(OSStatus code) override;
    void ReportAudioError(OSStatus code) override;
    void ReportWarning(OSStatus code) override;
    void ReportDecoderMissing() override;
    void ReportDecoderOutdated() override;
};

class AVPublicInterfaceKavel : public av::AVPublicInterface {
public:
    struct Setup {
        int32_t flags = 0;
        av::AVContainerKind containerKind = av::kContainerNone;
        std::shared_ptr<av::AVMovieDataSource> dataSource = {};
        std::shared_ptr<av::AVTransferTarget> transferTarget = {};
        std::shared_ptr<av::AVMovieMetaData> metaData = {};  // without it the movie is a live stream
        av::AVExportClient* exportClient = nullptr;
        std::shared_ptr<av::AVWindow> window = {};
        av::AVAudioProcessorSet* audioProcessors = nullptr;
        std::optional<int64_t> startValue = {};
    };

    /// The player owns its interface.
    static std::unique_ptr<av::AVMoviePlayer> CreateMoviePlayer(Setup setup);
    explicit AVPublicInterfaceKavel(Setup setup);
    ~AVPublicInterfaceKavel() override;

    av::AVSectionInterface& GetSectionInterface() override { return sections_; }
    av::AVVBIInterface& GetVBIInterface() override { return vbi_; }
    av::AVPrefsInterface& GetPrefsInterface() override { return prefs_; }
    av::AVErrorInterface& GetErrorInterface() override { return errors_; }
    int32_t GetFlags() override { return setup_.flags; }
    av::AVContainerKind GetContainerKind() override { return setup_.containerKind; }
    av::AVMovieDataSource* GetDataSource() override { return setup_.dataSource.get(); }
    std::shared_ptr<av::AVTransferTarget> GetTransferTarget() override { return setup_.transferTarget; }
    av::AVMovieConstraints* GetConstraints() override { return constraints_.get(); }
    av::AVExportClient* GetExportClient() override { return setup_.exportClient; }
    std::shared_ptr<av::AVWindow> GetWindow() override { return setup_.window; }
    av::AVAudioProcessorSet* GetAudioProcessors() override { return setup_.audioProcessors; }
    const int64_t* GetStartValue() override { return setup_.startValue ? &*setup_.startValue : nullptr; }
    void SetMetaData(std::shared_ptr<av::AVMovieMetaData> metaData) override;

private:
    const Setup setup_;
    std::unique_ptr<av::AVMovieConstraints> constraints_;
    AVSectionInterfaceKavel sections_;
    AVVBIInterfaceKavel vbi_{*this};
    AVPrefsInterfaceKavel prefs_;
    AVErrorInterfaceKavel errors_;
};
