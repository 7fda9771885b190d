// The parser of every coding. The first byte chooses it, the second the size of the packets.
// $ seed() { f=$1; shift; { printf "\\$f\\100"; ff "$@" -; } > $f; }
// $ seed 1 $V -t 0.2 -bf 1 -f mpeg2video; seed 2 $V -t 0.2 -bf 1 -f m4v; seed 3 $V -t 0.2 -f h264
// $ seed 6 $A -t 0.1 -f mp2; seed 7 $A -t 0.1 -f ac3; seed 10 $A -t 0.1 -f eac3
// $ seed 11 $A -t 0.03 -strict -2 -f dts; seed 12 $A -t 0.03 -strict -2 -f truehd
// $ seed 20 $A -t 0.1 -f adts; seed 21 $A -t 0.1 -f latm
#include "Lib/AV/core/parsers/AVParser.h"
#include "fuzz/support/Fuzz.h"

void Fuzz(std::span<const uint8_t> bytes) {
    const av::AVStreamFormatRow* format =
        bytes.size() > 2 ? av::AVStreamFormatTable::GetRowOfFormatIndex(bytes[0] % 32) : nullptr;
    if (!format) return;
    struct Client : av::AVFrameClient {
        void ReceiveFrame(av::TCounted<av::AVFrame> frame) override {
            if (const auto video = av::FrameCast<av::AVFrameVideo>(frame)) {
                video->GetPictureTypeLetter(), video->GetGeometry(), video->GetFrameRate(),
                    video->GetTemporalReference();
            }
        }
    } client;
    av::AVTimeStampTracker tracker;
    const auto parser = av::AVParser::Create(*format, {&client, &tracker});
    const size_t size = 1 + bytes[1];
    for (size_t at = 2, count = 0; at < bytes.size(); at += size, ++count) {
        const bool isStamped = count % 3 == 0;
        parser->Parse(
            std::array{av::AVFeedPacket{.payload = bytes.subspan(at, std::min(size, bytes.size() - at)),
                                        .remainingPESLength = isStamped,
                                        .pts = isStamped ? int64_t(1 + count) << bytes[at] % 24 : 0,
                                        .flags = count % 50 == 49 ? av::AVFeedPacket::kFollowsLoss : 0u}});
    }
    parser->Flush();
}
