// Takes the user data out of video that isn't going to be decoded: the captions before a seek's target.
#pragma once

#include "Lib/AV/core/frames/AVUserData.h"
#include "Lib/AV/core/parsers/AVParser.h"

namespace av {

class AVUserDataScanner : private AVFrameClient, private AVFeedPacketCallback {
public:
    /// Packets of other kinds than video are ignored.
    void Scan(std::span<const AVFeedPacket> packets);
    /// Scans no further than to the first point where decoding can start; true when that is reached.
    bool ScanToKeyPicture(std::span<const AVFeedPacket> packets);
    /// In display order. Their payloads belong to the scanner.
    std::vector<AVFeedPacket> GetPackets() const;

private:
    void ReceiveFrame(TCounted<AVFrame> frame) override;
    bool OnFrameParsed() override;

    AVTimeStampTracker tracker_;
    std::unique_ptr<AVParser> parser_;
    int32_t kind_ = 0;
    const TCounted<AVUserData> found_ = MakeCounted<AVUserData>();
    bool endsAtKeyPicture_ = false, hasEnded_ = false;
};

}  // namespace av
