// Reads a little of a source, at its start and in its middle.
#pragma once

#include "movies/packets/PacketSource.h"

/// The decoders aren't ours and would take nearly all the time, so most inputs stop before them.
inline bool IsDecoded(std::span<const uint8_t> input) {
    return input.size() % 8 == 0;
}

inline void ReadPackets(PacketSource& source) {
    for (const int64_t time :
         {int64_t(0), std::clamp<int64_t>(source.GetDuration(), 0, kMaxReaderTime) / 2}) {
        source.Start({time, kMaxReaderTime});
        SourcePacket packet;
        for (int i = 0; i < 24 && source.Read(packet); ++i) {
            if (packet.isEnd) continue;
            if (packet.segment->adapter) packet.segment->adapter->Convert(packet.packet);
            if (packet.segment->subtitles) packet.segment->subtitles->Decode(packet.packet);
        }
    }
    source.GetDamage();
}

inline void ReadFrames(FrameReader& reader) {
    for (const int64_t time : {int64_t(0), reader.GetDuration() / 2}) {
        if (time > 0) reader.Seek(time);
        for (int i = 0; i < 12 && reader.Read(); ++i) continue;
    }
    reader.GetLoss();
}
