// Everything that the AV library asks of the program that hosts it. A host overrides what it offers.
#pragma once

#include "Lib/AV/core/frames/AVFrameVideo.h"
#include "core/Errors.h"
#include "core/text/TCFString.h"

#include <array>
#include <memory>

namespace av {

class AVAudioDevice;
class AVAudioProcessorSet;
class AVExportClient;
class AVMovieConstraints;
class AVMovieDataSource;
class AVMovieMetaData;
class AVTransferTarget;
class AVVBISubtitleClient;
class AVWindow;
struct AVFeedPacket;

enum AVPlayerFlags : int32_t {
    kPlayerDetectsEnd = 0x01,
    kPlayerSinglePicture = 0x02,  // decodes one picture at a time and leaves VBI data and subtitles out
    kPlayerReaderPerKind = 0x08,  // only with an export client
    kPlayerAnalogOnly = 0x10,
    kPlayerNoVideo = 0x20,
    kPlayerNoAudioFrames = 0x40,
    kPlayerNoPresentation = 0x100,
    kPlayerLargeReads = 0x200,
    kPlayerNoTimeClamp = 0x400,
};

enum AVContainerKind : int32_t {
    kContainerNone,
    kContainerRecording,  // a transport stream whose recording information names its streams
    kContainerTransportStream,
    kContainerProgramStream,
    kContainerDVBH,
};

/// Sees every packet of a transport stream, on the reader's thread.
class AVSectionInterface {
public:
    virtual ~AVSectionInterface() = default;
    virtual void FeedPackets(std::span<const uint8_t> /*packets*/, bool /*isReverse*/) {}
    virtual void ResetSections() {}
    virtual int64_t GetSectionValue() { return 0; }
};

using AVNetworkRecord = std::array<int32_t, 5>;

/// What the VBI decoder tells the player.
class AVVBIOutput {
public:
    virtual ~AVVBIOutput() = default;
    virtual void UnitProcessed(int64_t referenceTime, int64_t pts) = 0;
    virtual void SetAspect(double aspect) = 0;  // height / width; 0 none
    virtual void SetStatusText(const TCFString& text) = 0;
};

/// Teletext, captions and subtitles.
class AVVBIInterface {
public:
    virtual ~AVVBIInterface() = default;
    virtual void StartVBI(AVVBIOutput&) {}
    virtual void StopVBI() {}
    virtual void PushVBIPacket(const AVFeedPacket&) {}
    virtual void ResetVBI() {}
    virtual void SetVBIOption(int32_t /*option*/, int32_t /*value*/) {}
    virtual void SetNetworkRecord(const AVNetworkRecord&) {}
    virtual void SetRecordingTime(int64_t) {}
    virtual void SetEventReference(int32_t) {}
    virtual void SelectCaptionChannel(int32_t /*channelMask*/) {}
    /// Main thread. A seek then looks for the captions that began before its target.
    virtual bool ShowsCaptions() const { return false; }
    virtual void SetSubtitleLanguage(int32_t /*language*/) {}
    virtual void SetSubtitleClient(AVVBISubtitleClient*) {}
};

/// Formats are StreamFormatKey values, languages packed codes.
class AVPrefsInterface {
public:
    virtual ~AVPrefsInterface() = default;
    virtual void GetSelectedAudioDevice(AVAudioDevice& /*device*/) {}
    virtual AVVideoSettings GetVideoSettings() { return {}; }
    virtual int32_t GetPlaybackOption() { return 0; }
    virtual bool GetActiveAreaDefault() { return false; }

    virtual int32_t GetPreferredVideoFormat() { return -1; }
    virtual int32_t GetPreferredAudioFormat() { return 0; }
    virtual int32_t GetPreferredAudioLanguage() { return 0; }
    virtual int32_t GetPreferredVBILanguage() { return 0; }
    virtual int32_t GetPreferredSubtitlesLanguage() { return 0; }
    virtual void SetPreferredVideoFormat(int32_t) {}
    virtual void SetPreferredAudioFormat(int32_t) {}
    virtual void SetPreferredAudioLanguage(int32_t) {}
    virtual void SetPreferredVBILanguage(int32_t) {}
    virtual void SetPreferredSubtitlesLanguage(int32_t) {}
};

class AVErrorInterface {
public:
    static constexpr OSStatus kDeviceHogged = OSStatus(FourCC("!hog"));

    virtual ~AVErrorInterface() = default;
    // A pipeline can't start. Throwing ends the player's construction; else it goes on without that piece.
    virtual void ReportError(OSStatus code) { ThrowLException(code); }
    virtual void ReportAudioError(OSStatus code) { ThrowLException(code); }
    // Any thread.
    virtual void ReportWarning(OSStatus /*code*/) {}
    virtual void ReportDecoderMissing() {}
    virtual void ReportDecoderOutdated() {}
};

/// What it hands out lives as long as it does.
class AVPublicInterface {
public:
    virtual ~AVPublicInterface() = default;
    virtual AVSectionInterface& GetSectionInterface() { return noSections_; }
    virtual AVVBIInterface& GetVBIInterface() { return noVBI_; }
    virtual AVPrefsInterface& GetPrefsInterface() { return noPrefs_; }
    virtual AVErrorInterface& GetErrorInterface() { return noAlerts_; }

    virtual int32_t GetFlags() { return 0; }  // AVPlayerFlags
    virtual AVContainerKind GetContainerKind() { return kContainerNone; }
    virtual AVMovieDataSource* GetDataSource() { return nullptr; }
    /// Asked only when there is no data source.
    virtual std::shared_ptr<AVTransferTarget> GetTransferTarget() { return nullptr; }
    virtual AVMovieConstraints* GetConstraints() { return nullptr; }
    virtual AVExportClient* GetExportClient() { return nullptr; }
    virtual std::shared_ptr<AVWindow> GetWindow() { return nullptr; }
    virtual AVAudioProcessorSet* GetAudioProcessors() { return nullptr; }
    virtual const int64_t* GetStartValue() { return nullptr; }
    virtual void SetMetaData(std::shared_ptr<AVMovieMetaData>) {}

private:
    AVSectionInterface noSections_;
    AVVBIInterface noVBI_;
    AVPrefsInterface noPrefs_;
    AVErrorInterface noAlerts_;
};

}  // namespace av
