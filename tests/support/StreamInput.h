// Takes a stream in memory through a packet source and the hub, as a player's reader does.
#pragma once

#include "Lib/AV/core/clock/AVSynchronizer.h"
#include "Lib/AV/core/input/AVMoviePacketSourcePS.h"
#include "Lib/AV/core/input/AVMoviePacketSourceTS.h"
#include "Lib/AV/core/parsers/AVPacketHub.h"

#include <algorithm>

class MemorySource : public av::AVMovieDataSource {
public:
    explicit MemorySource(std::vector<uint8_t> bytes) : bytes_(std::move(bytes)) {}

    size_t Read(int64_t position, std::span<uint8_t> buffer) override {
        // A place before the start or past the end reads nothing. Near the end the count is cut:
        // 10 bytes read at 7 with room for 8 give 3.
        if (position < 0 || position >= GetEnd()) return 0;
        const size_t count = std::min(buffer.size(), bytes_.size() - size_t(position));
        std::copy_n(bytes_.begin() + position, count, buffer.begin());
        return count;
    }
    int64_t GetEnd() override { return int64_t(bytes_.size()); }
    bool IsTransportStream() const override { return !bytes_.empty() && bytes_[0] == av::kTSSyncByte; }

private:
    const std::vector<uint8_t> bytes_;
};

class StreamInput : public av::AVInputOwner, private av::AVHubOutput {
public:
    /// The first program plays, unless another is given.
    explicit StreamInput(std::vector<uint8_t> bytes, av::AVContainerKind container = av::kContainerNone,
                         int32_t program = -1)
        : data(std::move(bytes)), selector(program) {
        // Without a given kind the first byte decides. Empty data counts as a program stream.
        if (container == av::kContainerNone) {
            container =
                data.IsTransportStream() ? av::kContainerTransportStream : av::kContainerProgramStream;
        }
        if (container == av::kContainerProgramStream) {
            source = std::make_unique<av::AVMoviePacketSourcePS>(data, this);
        } else {
            // The source gets this object while the constructor still runs. By then all members
            // exist, the hub and the selector included, so calls back to the owner find them
            // ready.
            const av::AVStreamOpenParams params{.player = this, .dataSource = &data};
            source = std::make_unique<av::AVMoviePacketSourceTS>(params, container, av::kAllKinds);
        }
    }

    /// To the end, which the hub is told.
    void Read(int64_t position = 0, size_t length = 512 * av::kTSPacketSize) {
        // The length limits one round, not the whole read: each round starts where the last one
        // stopped, and a round that consumes nothing ends the loop.
        while (const size_t consumed = source->ReadPackets({position, length}, buffer_)) {
            position += int64_t(consumed);
            hub_.Push(buffer_.packets);
        }
        // This is sent even when nothing could be read. Each further call of Read sends another
        // end.
        hub_.Push(std::array{av::AVFeedPacket{.kind = av::kFeedEnd}});
    }
    av::AVPIDInterface& GetStreams() { return source->GetPIDInterface(); }

    av::AVPublicInterface& GetPublicInterface() override { return host_; }
    double GetRate() const override { return rate; }
    int32_t GetStreamSelector() const override { return selector; }
    void SetRecordingTime(int64_t time) override { recordingTime = time; }
    void OnStreamsChanged() override {
        // The audio mode follows the streams as they are now: the video kind while the video slot
        // has a positive PID, otherwise 0.
        hub_.SetAudioMode(GetStreams().GetStream(av::kSlotVideo).pid > 0 ? av::kKindVideo : 0);
    }

    // The source is built on a reference to this, so it must be declared first: members are
    // destroyed in reverse order, and the data outlives its reader.
    MemorySource data;
    std::unique_ptr<av::AVMoviePacketSource> source;
    int32_t selector;
    double rate = 1;
    int64_t recordingTime = 0;
    // When false, frames are dropped as they arrive, which keeps a long stream from piling up in
    // memory. Markers are counted all the same.
    bool keepsFrames = true;
    std::vector<av::TCounted<av::AVFrame>> video, audio;
    int markers = 0;

private:
    void PushFrame(const av::TCounted<av::AVFrame>& frame) override {
        markers += frame->IsMarker();
        // A marker is counted but never stored, so the two lists hold only real frames, in the
        // order in which the hub gives them out.
        if (keepsFrames && !frame->IsMarker()) (frame->IsVideo() ? video : audio).push_back(frame);
    }
    void PushVBIFrame(const av::AVFeedPacket&) override {}

    av::AVPublicInterface host_;
    av::AVMoviePacketBuffer buffer_;
    av::AVPacketHub hub_{*this, 0};
};
