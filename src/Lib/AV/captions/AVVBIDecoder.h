// Decodes a playing movie's VBI data, caption user data and subtitle packets. Caption events, extended data
// and subtitle units go to the main thread; times and the wide-screen signal go back to the player.
#pragma once

#include "Lib/AV/captions/eia608/USClosedCaptionDecoder.h"
#include "Lib/AV/captions/eia608/XDSDecoder.h"
#include "Lib/AV/captions/vbi/CVBIParser.h"
#include "Lib/AV/core/host/AVHostInterfaces.h"
#include "platform/ui/EventTypes.h"

#include <memory>
#include <mutex>
#include <string>

namespace av {

class AVVBISubtitleClient;
struct AVFeedPacket;

// Posted to the application for every packet of the extended data services.
constexpr platform::EventType kEventXDSPacket = platform::MakeEventType("gorm", FourCC("XDSd"));
constexpr platform::Key<std::vector<uint8_t>> kXDSData{FourCC("XDSd")};
constexpr platform::Key<int32_t> kXDSReference{FourCC("CCrc")}, kXDSClass{FourCC("XDCl")};
constexpr platform::Key<uint8_t> kXDSType{FourCC("XDTy")};

/// Any thread. The output is called without a lock.
class AVVBIDecoder : private CVBIParserClient {
public:
    /// What the host has told about the service, and what was seen of it. Decoding depends on none of it.
    struct Service {
        int32_t option = 0;
        uint32_t language = 0;  // ISO 639-2, packed
        AVNetworkRecord network = {};
        std::string captionText;  // the last characters of field 1, with a dot for all that can't be read
    };

    explicit AVVBIDecoder(AVVBIOutput& output);
    virtual ~AVVBIDecoder() = default;

    /// Other kinds than kFeedVBI to kFeedARIBCaptions are ignored.
    void PushPacket(const AVFeedPacket& packet);
    /// At a jump in the stream: captions and subtitles disappear.
    void Reset();

    /// A CaptionChannel; no captions are decoded before.
    void SelectCaptionChannel(int32_t channel);
    /// For the channels that are selected from now on, in place of events. It is called under the lock.
    void SetCaptionExportTarget(CaptionExportTarget target);
    /// Travels in caption and XDS events, so that their receiver knows its own.
    void SetEventReference(int32_t reference);
    /// May be null.
    void SetSubtitleClient(const AVVBISubtitleClient* client);

    void SetOption(int32_t option);
    /// Two or three packed letters of either case, perhaps with a zero or a blank behind them; 0 none.
    void SetLanguage(uint32_t code);
    /// Other values than before clear the texts.
    void SetServiceOptions(const AVNetworkRecord& network);
    void ClearServiceTexts();
    Service GetService() const;

private:
    /// What the output is to hear of a packet.
    struct Report {
        std::vector<AVVBITimeHeader> units;
        std::optional<double> aspect;
    };
    /// The reference time of VBI packets stands still between the entries of the index.
    struct RunningTime {
        int64_t time = 0, lastPTS = 0, lastReference = 0;
        bool hasBegun = false;
        void Advance(int64_t pts, int64_t reference);
    };

    void Dispatch(const AVFeedPacket& packet);
    void ReadUserData(std::span<const uint8_t> data, int64_t time);
    void OnUnit(const AVVBITimeHeader& times, const VBIUnit& unit) override;
    void RouteCaptionPair(int field, uint8_t first, uint8_t second, int64_t time);
    void AppendCharacter(uint8_t character);
    void PostXDSEvent(const XDSPacket& packet) const;

    AVVBIOutput& output_;

    mutable std::mutex mutex_;
    CVBIParser vbiParser_{*this}, subtitleParser_{*this};
    XDSDecoder xdsDecoder_;
    CaptionExportTarget exportTarget_;
    std::unique_ptr<CaptionPairParser> captionDecoder_;
    int32_t reference_ = 0;
    uint32_t subtitleClient_ = 0, generation_ = 1;
    RunningTime runningTime_;
    bool isFastPlay_ = false;
    Report report_;
    Service service_;
};

}  // namespace av
