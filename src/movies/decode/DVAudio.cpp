#include "movies/decode/DVAudio.h"

#include "core/ByteReader.h"
#include "core/ByteWriter.h"

#include <array>
#include <cmath>

namespace {

constexpr size_t kBlockSize = 80, kSequenceBlocks = 150;
constexpr size_t kBlockHeader = 8;  // block id and one pack; audio follows
constexpr size_t kAudioBlocks = 9;  // in each sequence, one before every 15 blocks of picture

size_t GetSequenceCount(bool is625Lines) {
    return is625Lines ? 12 : 10;
}

const uint8_t* GetAudioBlock(std::span<const uint8_t> frame, size_t sequence, size_t block) {
    return frame.data() + (sequence * kSequenceBlocks + 6 + 16 * block) * kBlockSize;
}

/// The samples of a channel lie on every third block and hop from sequence to sequence, so that a lost one is
/// heard as little as possible.
struct SamplePlace {
    size_t sequence, block, index;  // index: how many samples stand before it in the block

    SamplePlace(size_t n, size_t sequences) {
        const size_t column = n % 3, group = 3 * sequences;
        sequence = (n / 3 + 2 * column) % sequences;
        block = 3 * column + n % (3 * group) / group;
        index = n / (3 * group);
    }
};

int16_t Read16Bit(const uint8_t* p) {
    const int16_t sample = int16_t(p[0] << 8 | p[1]);
    return sample == INT16_MIN ? 0 : sample;  // the mark of a lost sample
}

/// 12 bits stand for 16: the louder, the coarser.
int16_t Expand12Bit(int value) {
    if (value == 0x800) return 0;
    const int sample = value >= 0x800 ? value - 0x1000 : value;
    const int magnitude = sample < 0 ? ~sample : sample;
    const int segment = magnitude >> 8;
    const int expanded = segment < 2 ? magnitude : (magnitude - ((segment - 1) << 8)) << (segment - 1);
    return int16_t(sample < 0 ? ~expanded : expanded);
}

/// Tapes have such frames where nothing was recorded before, and between recordings.
bool IsMute(std::span<const uint8_t> frame) {
    constexpr uint8_t kAudioSection = 3, kNoInformation = 0xFF;
    if (frame.size() < GetSequenceCount(false) * kSequenceBlocks * kBlockSize) return false;
    const uint8_t* block = GetAudioBlock(frame, 0, 0);
    return block[0] >> 5 == kAudioSection && block[3] == kNoInformation;
}

class DVAudioAdapter : public SampleAdapter {
public:
    explicit DVAudioAdapter(platform::CodecParameters parameters) : SampleAdapter(std::move(parameters)) {
        parameters_.codec = "pcm_s16le";
        parameters_.channels = 2;
        parameters_.bitsPerSample = 16;
        parameters_.blockAlign = 4;
        parameters_.extradata.clear();
    }

    std::vector<platform::Packet> Convert(const platform::Packet& sample) override {
        const std::span<const uint8_t> frame = sample.Data();
        if (const auto format = DVAudioFormat::Read(frame))
            return {sample.WithBytes(ToTrackRate(ReadDVAudio(frame), format->sampleRate))};
        if (!IsMute(frame)) return {};
        const bool is625Lines = frame[3] & 0x80;
        const double samples = parameters_.sampleRate / (is625Lines ? 25 : 30 / 1.001);
        return {sample.WithBytes(std::vector<uint8_t>(4 * size_t(std::lround(samples))))};
    }
    void Flush() override { last_ = {}; }

private:
    /// Recordings on one tape may differ in their rate, and the track has that of the first. Each sample lies
    /// on the line between the two around it, so the last one is kept for the next frame.
    std::vector<uint8_t> ToTrackRate(const std::vector<uint8_t>& audio, int rate) {
        std::vector<std::array<int16_t, 2>> samples{last_};
        for (ByteReader in(audio); in.GetLeft() > 0;)
            samples.push_back({int16_t(in.LE16()), int16_t(in.LE16())});
        last_ = samples.back();
        if (rate == parameters_.sampleRate || parameters_.sampleRate < 1) return audio;
        ByteWriter converted;
        const auto step = double(rate) / parameters_.sampleRate;
        for (double place = 0; place + 1 < double(samples.size()); place += step) {
            const auto before = size_t(place);
            for (const int channel : {0, 1})
                converted.LE16(uint16_t(std::lround(
                    std::lerp(samples[before][channel], samples[before + 1][channel], place - before))));
        }
        return converted.Take();
    }

    std::array<int16_t, 2> last_ = {};
};

}  // namespace

std::optional<DVAudioFormat> DVAudioFormat::Read(std::span<const uint8_t> frame) {
    constexpr uint8_t kAudioSourcePack = 0x50;
    if (frame.size() < 4) return std::nullopt;
    DVAudioFormat format;
    format.is625Lines = frame[3] & 0x80;
    const size_t sequences = GetSequenceCount(format.is625Lines);
    if (frame.size() < sequences * kSequenceBlocks * kBlockSize) return std::nullopt;

    for (size_t block = 0; block < kAudioBlocks; block++) {
        const uint8_t* pack = GetAudioBlock(frame, 0, block) + 3;
        if (pack[0] != kAudioSourcePack) continue;
        struct Rate {
            int hertz, fewest525, fewest625;
        };
        constexpr Rate kRates[] = {{48000, 1580, 1896}, {44100, 1452, 1742}, {32000, 1053, 1264}};
        const unsigned rate = pack[4] >> 3 & 7, quantization = pack[4] & 7;
        if (rate >= std::size(kRates) || quantization > 1) return std::nullopt;
        format.sampleRate = kRates[rate].hertz;
        format.samples =
            (pack[1] & 0x3F) + (format.is625Lines ? kRates[rate].fewest625 : kRates[rate].fewest525);
        format.is12Bit = quantization == 1;
        return format;
    }
    return std::nullopt;
}

std::vector<uint8_t> ReadDVAudio(std::span<const uint8_t> frame) {
    const std::optional<DVAudioFormat> format = DVAudioFormat::Read(frame);
    if (!format) return {};
    // The first half of the sequences has the first channel; the second half the second. With 12 bits both
    // stand in the first half.
    const size_t half = GetSequenceCount(format->is625Lines) / 2;
    std::vector<uint8_t> audio;
    audio.reserve(size_t(format->samples) * 4);
    for (size_t n = 0; n < size_t(format->samples); n++) {
        const SamplePlace place(n, half);
        int16_t left, right;
        if (format->is12Bit) {
            const size_t offset = kBlockHeader + 3 * place.index;
            if (offset + 3 > kBlockSize) break;
            const uint8_t* p = GetAudioBlock(frame, place.sequence, place.block) + offset;
            left = Expand12Bit(p[0] << 4 | p[2] >> 4);
            right = Expand12Bit(p[1] << 4 | (p[2] & 15));
        } else {
            const size_t offset = kBlockHeader + 2 * place.index;
            if (offset + 2 > kBlockSize) break;
            left = Read16Bit(GetAudioBlock(frame, place.sequence, place.block) + offset);
            right = Read16Bit(GetAudioBlock(frame, place.sequence + half, place.block) + offset);
        }
        for (int16_t sample : {left, right}) {
            audio.push_back(uint8_t(sample));
            audio.push_back(uint8_t(sample >> 8));
        }
    }
    return audio;
}

std::unique_ptr<SampleAdapter> MakeDVAudioAdapter(platform::CodecParameters parameters) {
    return std::make_unique<DVAudioAdapter>(std::move(parameters));
}
