// Runs MPEG video streams through the decoder and keeps what comes out, for comparison with other decoders.
#pragma once

#include "Lib/AV/mpegvideo/engine/MDProcessor.h"
#include "support/Tools.h"

#include <algorithm>
#include <memory>

namespace av {

using Bytes = std::vector<uint8_t>;

/// A coded frame and its place in the file.
struct CodedFrame : MDExternalRef {
    int64_t position = 0;
    Bytes bytes;
};
using CodedFrames = std::vector<TCounted<CodedFrame>>;

inline TCounted<CodedFrame> MakeCodedFrame(Bytes bytes, int64_t position = 0) {
    TCounted<CodedFrame> frame(new CodedFrame);
    frame->bytes = std::move(bytes);
    frame->position = position;
    return frame;
}

/// Cut where ffprobe sees frames begin: both fields of a pair are one.
inline CodedFrames ReadCodedFrames(const std::string& path) {
    const Bytes file = ReadWholeFile(path);
    CodedFrames frames;
    for (const ProbeRow& packet : Probe(path, "-select_streams v:0 -show_packets")) {
        const int64_t position = std::stoll(packet.at("pos"));
        const auto first = file.begin() + position;
        frames.push_back(MakeCodedFrame({first, first + std::stoll(packet.at("size"))}, position));
    }
    return frames;
}

/// All in one piece, for those who don't ask which picture is which.
inline CodedFrames ReadWholeStream(const std::string& path) {
    return {MakeCodedFrame(ReadWholeFile(path))};
}

class CodedFrameSource : public CBitBufferSource {
public:
    explicit CodedFrameSource(CodedFrames frames) : frames_(std::move(frames)) {}
    void Add(const CodedFrames& frames) { frames_.insert(frames_.end(), frames.begin(), frames.end()); }
    Buffer GetBuffer() override {
        if (next_ == frames_.size()) return {};
        const TCounted<CodedFrame>& frame = frames_[next_++];
        return {frame->bytes.data(), int32_t(frame->bytes.size()), frame};
    }

private:
    CodedFrames frames_;
    size_t next_ = 0;
};

struct ShownPicture {
    int64_t position;  // of its coded frame
    MDPictureInfo info;
    MDPixelFormat format;
    int width, height;
    bool isProgressive;
    double pelAspectRatio;
    Bytes bytes;  // as ffmpeg's rawvideo
    std::vector<Bytes> userData;

    bool IsDecoded() const { return info.validity & kMDDecodable; }
    char GetType() const { return "?IPB"[info.codingType]; }
};

/// Exactly as large as was asked for, so that the address sanitizer sees every byte too many.
class PictureMemory : public MDOTFBuffer {
public:
    explicit PictureMemory(const MDPlaneLayout& layout) {
        for (int plane = 0; plane < layout.GetPlaneCount(); ++plane)
            planes_[size_t(plane)].reset(new uint8_t[size_t(layout.GetPlaneSize(plane))]());
    }
    uint8_t* GetPlaneAddress(int plane) override { return planes_[size_t(plane)].get(); }

private:
    std::array<std::unique_ptr<uint8_t[]>, 4> planes_;
};

class PictureCollector : public MDEmitter {
public:
    std::vector<ShownPicture> pictures;
    std::vector<Bytes> streamUserData;
    int blocksInUse = 0, buffersInUse = 0;
    bool keepsBytes = true;

    ~PictureCollector() override {
        EXPECT_EQ(blocksInUse, 0);
        EXPECT_EQ(buffersInUse, 0);
    }
    void* AllocatePlaneMemory(int32_t, int32_t, size_t bytes) override {
        ++blocksInUse;
        return new uint8_t[bytes];
    }
    void FreePlaneMemory(void* block, int32_t, int32_t, size_t) override {
        --blocksInUse;
        delete[] static_cast<uint8_t*>(block);
    }
    TCounted<MDOTFBuffer> CreateOutputBuffer(const MDPlaneLayout& output,
                                             const TCounted<MDExternalRef>&) override {
        ++buffersInUse;
        return new PictureMemory(output);
    }
    void ReleaseOutputBuffer(const TCounted<MDOTFBuffer>&, bool) override { --buffersInUse; }
    void StreamUserData(CBitstreamUserData& data) override {
        streamUserData.insert(streamUserData.end(), data.GetItems().begin(), data.GetItems().end());
    }
    void PictureUserData(CBitstreamUserData& data) override { userData_ = data.GetItems(); }

    void OutputPicture(const MDOutputPicture& shown) override {
        const MDPlaneLayout& picture = shown.picture;
        const auto* frame = dynamic_cast<const CodedFrame*>(shown.externalRef.get());
        pictures.push_back({frame ? frame->position : -1,
                            shown.info,
                            picture.format,
                            picture.width,
                            picture.height,
                            shown.isProgressive,
                            picture.pelAspectRatio,
                            {},
                            {}});
        pictures.back().userData.swap(userData_);
        if (keepsBytes) pictures.back().bytes = Collect(picture);
    }

    /// The pictures that were really decoded.
    std::vector<ShownPicture> GetDecoded() const {
        std::vector<ShownPicture> decoded;
        std::ranges::copy_if(pictures, std::back_inserter(decoded), &ShownPicture::IsDecoded);
        return decoded;
    }

protected:
    static Bytes Collect(const MDPlaneLayout& picture) {
        Bytes bytes;
        const int half = picture.isHalfSize ? 1 : 0;
        const int width = (picture.width - 2 * picture.GetRemovedColumns()) >> half;
        const int height = (picture.height - 2 * picture.GetRemovedRows()) >> half;
        for (int plane = 0; plane < picture.GetPlaneCount(); ++plane) {
            const MDPlaneDescriptor descriptor = picture.GetPlane(plane);
            const int rowBytes = (width * descriptor.bytesPerPixelPair + 1) / 2;
            const int rows = (height + descriptor.rowShift) >> descriptor.rowShift;
            const uint8_t* row = picture.planes[size_t(plane)];
            for (int y = 0; y < rows; ++y, row += picture.GetPlaneRowBytes(plane))
                bytes.insert(bytes.end(), row, row + rowBytes);
        }
        return bytes;
    }

private:
    std::vector<Bytes> userData_;
};

inline std::vector<ShownPicture> DecodeFrames(const CodedFrames& frames,
                                              const MDProcessorSettings& settings = {}) {
    CodedFrameSource source(frames);
    PictureCollector pictures;
    MDProcessor processor(source, pictures, settings);
    processor.Decode(false);
    return pictures.GetDecoded();
}

}  // namespace av
