// Coded frames from ffmpeg, with a different tone in each channel, and a player's audio chain to put them in.
#pragma once

#include "Lib/AV/audio/AVAudioDecoder.h"
#include "Lib/AV/audio/AVAudioLogicPlayer.h"
#include "core/MediaTime.h"
#include "support/Tools.h"

#include <cstring>
#include <thread>

using namespace av;
using Bytes = std::vector<uint8_t>;

template <class Sample>
std::vector<Sample> AsSamples(const std::string& bytes) {
    std::vector<Sample> samples(bytes.size() / sizeof(Sample));
    std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(Sample));
    return samples;
}

class CodedAudio {
public:
    /// `coding` ends with the container's format.
    CodedAudio(const std::string& coding, const std::string& layout, int channels, int rate = 48000,
               double seconds = 0.3) {
        std::string tones;
        for (int channel = 0; channel < channels; ++channel)  // the fourth may be an LFE channel
            tones += (channel ? "|" : "") +
                     ("0.2*sin(2*PI*t*" + std::to_string(channel == 3 ? 60 : 310 * (channel + 1)) + ")");
        RunFFmpeg("-f lavfi -i 'aevalsrc=" + tones + ":c=" + layout + ":s=" + std::to_string(rate) +
                  ":d=" + std::to_string(seconds) + "' -strict -2 " + coding + " " + path);
        if (coding.ends_with("truehd") || coding.ends_with("mlp"))
            format_ = coding.substr(coding.rfind("-f"));
        frames = ReadPackets(path, format_);
    }

    static std::vector<Bytes> ReadPackets(const std::string& path, const std::string& options = "") {
        const std::string all =
            RunCommand("ffmpeg -v error " + options + " -i " + path + " -map 0:a -c copy -f data -");
        std::vector<Bytes> packets;
        auto place = all.begin();
        for (const ProbeRow& packet : Probe(path, options + " -show_packets")) {
            packets.emplace_back(place, place + std::stoi(packet.at("size")));
            place += std::ssize(packets.back());
        }
        return packets;
    }

    /// ffmpeg's own decoding, with all channels.
    std::vector<float> Decode() const {
        return AsSamples<float>(RunCommand("ffmpeg -v error " + format_ + " -i " + path + " -f f32le -"));
    }

    ScratchFolder folder;
    const std::string path = folder / "tones";
    std::vector<Bytes> frames;

private:
    std::string format_;  // where ffmpeg can't tell it from so short a file
};

inline TCounted<AVFrameAudio> MakeFrame(AVFrameType type, AVAudioCodec codec, const Bytes& payload, int rate,
                                        int samples, int64_t pts) {
    auto frame = MakeCounted<AVFrameAudio>(type);
    frame->SetPayload(payload);
    frame->SetFormat({.outputChannels = 2, .sampleRate = rate, .samplesPerFrame = samples, .codec = codec});
    frame->SetTimes(pts, pts, samples * kTicksPerSecond / rate);
    return frame;
}

/// Clock, synchroniser, logic and display, tied together as a running movie ties them.
class AudioChain : public AVPlayerOwner,
                   public AVSynchronizerOwner,
                   public AVPublicInterface,
                   public AVErrorInterface {
public:
    AudioChain() {
        synchronizer->SetMode(kKindAudio);
        display->SetSynchronizer(synchronizer);
        display->SetLogic(logic);
        logic->SetClock(clock);
    }
    ~AudioChain() override { Close(); }

    /// The output's thread calls its owner, so a derived class closes before it is taken apart.
    void Close() {
        synchronizer->RequestStop();
        if (player_.joinable()) player_.join();
        if (output) output->Shutdown();
    }

    void Open(TCounted<AVAudioOutput> opened) {
        output = std::move(opened);
        output->SetSynchronizer(synchronizer);
        output->ClaimDevice(true);
        output->Play();
        logic->SetOutput(output);
        player_ = std::thread([this] { synchronizer->Run(*this); });
    }

    AVPublicInterface& GetPublicInterface() override { return *this; }
    AVErrorInterface& GetErrorInterface() override { return *this; }
    void ReportWarning(OSStatus code) override { warnings.push_back(code); }
    void NoteAudioLayout(const AVAudioLayout& layout) override { layouts.push_back(layout); }
    bool HasTransferTarget() const override { return isLive; }
    void DropEarlyFrames() override { display->DropEarlyFrames(); }
    bool IsReadyToPresent() override { return output->IsConsuming(false) && display->GetBufferState({}, 2); }
    void ClearUnderrun() override { output->ClearUnderrun(); }
    void CheckUnderrun() override {
        if (!IsReadyToPresent()) clock->Stop();
    }

    const TCounted<CTimeBase> clock = MakeCounted<CTimeBase>();
    const TCounted<AVSynchronizer> synchronizer = MakeCounted<AVSynchronizer>(clock);
    const AVPipelineConfig config = {.owner = this, .synchronizer = synchronizer, .clock = clock};
    const TCounted<AVAudioLogicPlayer> logic = MakeCounted<AVAudioLogicPlayer>(synchronizer);
    const TCounted<AVAudioDisplay> display = MakeCounted<AVAudioDisplay>(config);
    TCounted<AVAudioOutput> output;
    bool isLive = false;
    std::vector<OSStatus> warnings;
    std::vector<AVAudioLayout> layouts;

private:
    std::thread player_;
};
