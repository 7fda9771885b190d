#include "Lib/AV/mpegaudio/MPAudioVector.h"

#include "Lib/AV/mpegaudio/MPAudioTables.h"
#include "core/BitStream.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace av {

namespace {

using Vec = float __attribute__((vector_size(16)));
using Block = std::array<float, 32>;

const Vec* Vectors(const float* values) {
    return reinterpret_cast<const Vec*>(values);
}

/// Reads fields of up to 25 bits; bits behind the data are zeros.
class BitWindow {
public:
    BitWindow(const uint8_t* data, int32_t position, int32_t bits)
        : data_(data), bytes_(size_t(bits) / 8), position_(position) {}

    uint32_t Read(unsigned count) {
        const uint32_t word = Word(size_t(position_) / 8) << (position_ & 7);
        position_ += int32_t(count);
        return word >> (32 - count);
    }
    int32_t GetPosition() const { return position_; }
    bool IsPastEnd() const { return size_t(position_) > bytes_ * 8; }

private:
    uint32_t Word(size_t place) const {
        if (place + 4 <= bytes_) return GetBE32(data_ + place);
        uint32_t word = 0;
        for (size_t i = 0; i < 4; ++i) word = word << 8 | (place + i < bytes_ ? data_[place + i] : 0);
        return word;
    }

    const uint8_t* data_;
    size_t bytes_;
    int32_t position_;
};

template <class T>
void Store(uint8_t*& out, T value) {
    std::memcpy(out, &value, sizeof value);
    out += sizeof value;
}

void StoreSample(uint8_t*& out, float value, MPAudioOutputVariant variant) {
    switch (variant) {
        case kMPAudioOutS16:
        case kMPAudioOutS16Swapped: {
            const auto sample = int16_t(std::clamp(std::lrintf(value * 32768.0f), -32768l, 32767l));
            return variant == kMPAudioOutS16 ? Store(out, sample)
                                             : Store(out, __builtin_bswap16(uint16_t(sample)));
        }
        case kMPAudioOutS32:
        case kMPAudioOutS32Swapped: {
            const long scaled = std::lrintf(value * 16777216.0f);
            const auto sample = int32_t(std::clamp<long>(scaled, INT32_MIN, INT32_MAX));
            return variant == kMPAudioOutS32 ? Store(out, sample)
                                             : Store(out, __builtin_bswap32(uint32_t(sample)));
        }
        case kMPAudioOutF32:
            return Store(out, value);
    }
}

}  // namespace

/// What one frame has on its way from bits to samples.
class MPAudioVectorState::Frame {
public:
    Frame(MPAudioVectorState& state, CBitSource& reader, void* output, MPAudioOutputVariant variant)
        : bits(reader.data, reader.bitPosition, reader.bitsAvailable),
          state_(state),
          out_(static_cast<uint8_t*>(output)),
          variant_(variant) {}

    BitWindow bits;
    alignas(16) Block scale[3][2] = {};     // [part][channel]
    alignas(16) Block fraction[3][2] = {};  // [block][channel]

    /// 32 samples of each channel through the filter bank and out.
    template <int channels>
    void WriteBlock(int part, int block) {
        alignas(16) Block samples[2];
        for (int channel = 0; channel < channels; ++channel) {
            alignas(16) Block subbands;
            for (size_t k = 0; k < 32; ++k)
                subbands[k] = scale[part][channel][k] * fraction[block][channel][k];
            state_.Synthesize(channel, subbands.data(), samples[channel].data());
        }
        const bool twoOut = channels == 2 || state_.duplicateMono;
        const Block& right = samples[channels - 1];
        if (variant_ == kMPAudioOutF32 && twoOut) {
            for (size_t j = 0; j < 32; ++j) Store(out_, std::array{samples[0][j], right[j]});
            return;
        }
        for (size_t j = 0; j < 32; ++j) {
            StoreSample(out_, samples[0][j], variant_);
            if (twoOut) StoreSample(out_, right[j], variant_);
        }
    }

private:
    MPAudioVectorState& state_;
    uint8_t* out_;
    MPAudioOutputVariant variant_;
};

void MPAudioVectorState::Synthesize(int channel, const float* subbands, float* samples) {
    const MPAudioSharedTables& tables = GetMPAudioSharedTables();
    phase_[size_t(channel)] = (phase_[size_t(channel)] + 240) & 255;
    const int newest = 4 * phase_[size_t(channel)];
    float* const ring = ring_[size_t(channel)].data();

    for (int group = 0; group < 4; ++group) {
        Vec a = {}, b = {}, c = {}, d = {};
        const Vec* row = Vectors(&tables.matrix[size_t(512 * group)]);
        for (int k = 0; k < 32; ++k, row += 4) {
            const float s = subbands[k];
            a += s * row[0];
            b += s * row[1];
            c += s * row[2];
            d += s * row[3];
        }
        Vec* const out = reinterpret_cast<Vec*>(ring + newest + 16 * group);
        out[0] = a;
        out[1] = b;
        out[2] = c;
        out[3] = d;
    }

    // Alternately the first half of a block and the second half of the next, from the newest to the oldest.
    Vec sums[8] = {};
    for (int t = 0; t < 16; ++t) {
        const Vec* const d = Vectors(&tables.window[size_t(32 * t)]);
        const Vec* const v = Vectors(ring + ((newest + 128 * (t >> 1) + 96 * (t & 1)) & 1023));
        for (int j = 0; j < 8; ++j) sums[j] += d[j] * v[j];
    }
    std::memcpy(samples, sums, sizeof sums);
}

template <int channels>
bool MPAudioVectorState::DecodeLayer1Frame(Frame& frame) {
    const MPAudioSharedTables& tables = GetMPAudioSharedTables();
    const bool joint = channels == 2 && header_.mode == header_.kJointStereo;
    const int bound = joint ? 4 * header_.modeExtension + 4 : 32;
    BitWindow& bits = frame.bits;

    uint8_t allocation[2][32];
    for (int sb = 0; sb < 32; ++sb) {
        for (int channel = 0; channel < channels; ++channel) {
            allocation[channel][sb] = channel == 1 && sb >= bound ? allocation[0][sb] : uint8_t(bits.Read(4));
            if (allocation[channel][sb] == 15) return false;
        }
    }
    for (size_t sb = 0; sb < 32; ++sb) {
        for (int channel = 0; channel < channels; ++channel) {
            if (allocation[channel][sb]) frame.scale[0][channel][sb] = tables.scaleFactors[bits.Read(6)];
        }
    }
    for (int block = 0; block < 12; ++block) {
        for (size_t sb = 0; sb < 32; ++sb) {
            for (int channel = 0; channel < channels; ++channel) {
                float& value = frame.fraction[0][channel][sb];
                if (channel == 1 && int(sb) >= bound) {
                    value = frame.fraction[0][0][sb];
                } else if (const unsigned a = allocation[channel][sb]) {
                    const int code = int(bits.Read(a + 1)) - (1 << a);
                    value = float(code + 1) * (2.0f / float((2 << a) - 1));
                }
            }
        }
        if (bits.IsPastEnd()) return false;
        frame.WriteBlock<channels>(0, 0);
    }
    return true;
}

template <int channels>
bool MPAudioVectorState::DecodeLayer2Frame(Frame& frame) {
    const MPAudioSharedTables& tables = GetMPAudioSharedTables();
    const int table = header_.version == header_.kMPEG2
                          ? 4
                          : ChooseMPAudioAllocTable(header_.sampleRate, header_.bitRate / channels);
    const MPAudioAllocSelector& selector = GetMPAudioAllocTable(table);
    const int sblimit = selector.sblimit;
    const bool joint = channels == 2 && header_.mode == header_.kJointStereo;
    const int bound = joint ? std::min(4 * header_.modeExtension + 4, sblimit) : sblimit;
    BitWindow& bits = frame.bits;

    uint8_t allocation[2][32], selection[2][32];
    for (int sb = 0; sb < sblimit; ++sb) {
        for (int channel = 0; channel < channels; ++channel) {
            allocation[channel][sb] =
                channel == 1 && sb >= bound ? allocation[0][sb] : uint8_t(bits.Read(selector.rows[sb]->bits));
        }
    }
    for (int sb = 0; sb < sblimit; ++sb) {
        for (int channel = 0; channel < channels; ++channel) {
            if (allocation[channel][sb]) selection[channel][sb] = uint8_t(bits.Read(2));
        }
    }
    for (size_t sb = 0; sb < size_t(sblimit); ++sb) {
        for (int channel = 0; channel < channels; ++channel) {
            if (!allocation[channel][sb]) continue;
            // Which of the three parts share a scale factor.
            const unsigned s = selection[channel][sb];
            const float first = tables.scaleFactors[bits.Read(6)];
            const float second = s == 0 || s == 3 ? tables.scaleFactors[bits.Read(6)] : first;
            const float third = s == 0 || s == 1 ? tables.scaleFactors[bits.Read(6)] : second;
            frame.scale[0][channel][sb] = first;
            frame.scale[1][channel][sb] = second;
            frame.scale[2][channel][sb] = third;
        }
    }

    for (int granule = 0; granule < 12; ++granule) {
        for (size_t sb = 0; sb < size_t(sblimit); ++sb) {
            for (int channel = 0; channel < channels; ++channel) {
                if (!allocation[channel][sb]) continue;
                if (channel == 1 && int(sb) >= bound) {
                    for (auto& block : frame.fraction) block[1][sb] = block[0][sb];
                    continue;
                }
                const MPAudioQuantClass& quant =
                    kMPAudioQuantClasses[selector.rows[sb]->classes[allocation[channel][sb]]];
                uint32_t codes[3];
                if (quant.IsGrouped()) {
                    const uint32_t code = bits.Read(quant.codeBits);
                    codes[0] = code % quant.levels;
                    codes[1] = code / quant.levels % quant.levels;
                    codes[2] = code / quant.levels / quant.levels;
                    if (codes[2] >= quant.levels) return false;
                } else {
                    for (uint32_t& code : codes) code = bits.Read(quant.codeBits);
                }
                for (int block = 0; block < 3; ++block) {
                    const int value = int(codes[block]) - (1 << (quant.sampleBits - 1));
                    frame.fraction[block][channel][sb] = float(value * quant.factor + quant.offset);
                }
            }
        }
        if (bits.IsPastEnd()) return false;
        for (int block = 0; block < 3; ++block) frame.WriteBlock<channels>(granule / 4, block);
    }
    return true;
}

bool MPAudioVectorState::DecodeLayer1(CBitSource& reader, void* output, MPAudioOutputVariant variant) {
    if (header_.layerCode != header_.kLayer1 || header_.version == header_.kMPEG25) return false;
    Frame frame(*this, reader, output, variant);
    const bool decoded = header_.channels > 1 ? DecodeLayer1Frame<2>(frame) : DecodeLayer1Frame<1>(frame);
    if (decoded) reader.bitPosition = frame.bits.GetPosition();
    return decoded;
}

bool MPAudioVectorState::DecodeLayer2(CBitSource& reader, void* output, MPAudioOutputVariant variant) {
    if (header_.layerCode != header_.kLayer2 || header_.version == header_.kMPEG25) return false;
    Frame frame(*this, reader, output, variant);
    const bool decoded = header_.channels > 1 ? DecodeLayer2Frame<2>(frame) : DecodeLayer2Frame<1>(frame);
    if (decoded) reader.bitPosition = frame.bits.GetPosition();
    return decoded;
}

}  // namespace av
