#include "movies/packets/PacketSource.h"

#include "media/bitstream/H264Numbers.h"

namespace {

platform::CodedShape ReadShape(const platform::CodecParameters& codec, const platform::Packet& picture) {
    if (codec.codec != "h264") return ReadCodedShape(codec, picture);
    H264Numbers headers(codec.extradata);
    headers.Add(picture);
    const H264StreamInfo& info = headers.GetInfo();
    return {info.width, info.height, 1 / info.pixelRatio};
}

}  // namespace

std::vector<platform::CodedShape> PacketSource::ReadShapes(const std::vector<int64_t>& times) {
    std::vector<platform::CodedShape> shapes;
    for (const int64_t time : times) {
        for (const SourcePacket& key : ReadNear(double(time) / double(GetDuration()), StreamKind::Video)) {
            SampleAdapter& adapter = *key.segment->adapter;
            for (const platform::Packet& picture : adapter.Convert(key.packet))
                shapes.push_back(ReadShape(adapter.GetParameters(), picture));
            adapter.Flush();
        }
    }
    return shapes;
}
