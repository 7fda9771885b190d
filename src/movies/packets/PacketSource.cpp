#include "movies/packets/PacketSource.h"

#include "media/bitstream/H264Numbers.h"
#include "media/bitstream/MPEG2VideoHeaders.h"

namespace {

platform::CodedShape ReadShape(const platform::CodecParameters& codec, const platform::Packet& picture) {
    if (codec.codec != "h264") {
        platform::CodedShape shape = ReadCodedShape(codec, picture);
        const bool isMPEG = codec.codec == "mpeg1video" || codec.codec == "mpeg2video";
        const double pixelRatio = isMPEG ? ReadMPEG2PixelAspect(picture.Data()) : 0;
        if (pixelRatio > 0) shape.pixelAspect = 1 / pixelRatio;  // as the frames are corrected
        return shape;
    }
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
