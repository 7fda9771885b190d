#include "Lib/AV/mpegaudio/MPAudioDecoder.h"

#include "Lib/AV/mpegaudio/MPAudioTables.h"
#include "core/BitStream.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace av {

namespace {

using Vec = float __attribute__((vector_size(16)));

/// N[i][k] of the synthesis filter, rounded to nine decimals.
struct Matrix {
    alignas(16) float rows[64][32];

    Matrix() {
        for (int i = 0; i < 64; ++i) {
            for (int k = 0; k < 32; ++k) {
                // The angle equals (2k + 1)(i + 16)π/64, so row 16 is zero and row 48 is all -1.
                rows[i][k] =
                    float(std::round(std::cos((2 * k + 1) * (i * M_PI / 64 + M_PI / 4)) * 1e9) * 1e-9);
            }
        }
    }
};

/// The CRC-16 that protects header, allocation and scale-factor selection.
class CRC16 {
public:
    void Feed(uint32_t value, unsigned bits) {
        while (bits-- > 0) {
            // Bits go in from the highest down, bits having been decremented already. From 0xFFFF
            // a first 0 bit differs from the top bit and gives 0xFFFE ^ 0x8005 = 0x7FFB; a first 1
            // bit gives 0xFFFE.
            const bool differs = (value_ >> 15 ^ value >> bits) & 1;
            value_ = uint16_t(value_ << 1 ^ (differs ? 0x8005 : 0));
        }
    }
    uint16_t Get() const { return value_; }

private:
    uint16_t value_ = 0xFFFF;
};

float ScaleFactor(uint32_t index) {
    return index == 63 ? 1.0e-20f : GetMPAudioSharedTables().scaleFactors[index];  // 63 is forbidden
}

/// A sample code as a fraction: its top bit inverted, two's complement.
float Fraction(uint32_t code, unsigned bits) {
    const unsigned low = bits - 1;
    // With three bits, code 0 becomes -1, code 3 becomes -0.25, code 4 becomes 0 and code 5
    // becomes 0.25.
    return (code >> low & 1 ? 0.0f : -1.0f) + float(code & ((1u << low) - 1)) / float(1u << low);
}

float RequantizeLayer1(uint32_t code, unsigned bits) {
    // The added half step centres the codes on zero: with two bits, codes 0, 1 and 2 become -2/3,
    // 0 and 2/3.
    const float g = float(1.0 / double(1u << (bits - 1)) + double(Fraction(code, bits)));
    return float(1u << bits) * g / float((1u << bits) - 1);
}

float RequantizeLayer2(uint32_t code, const MPAudioQuantClass& quant) {
    const float steps = float(1u << quant.sampleBits), levels = quant.levels;
    // The offset centres an odd number of levels within the power of two above it. With sampleBits
    // 2 and levels 3 this is (fraction + 0.5) * 4/3, so codes 0, 1 and 2 give -2/3, 0 and 2/3.
    return (Fraction(code, quant.sampleBits) + (steps - levels + 1) / steps) * (steps / levels);
}

/// One frame on its way from bits to subband values.
class Frame {
public:
    Frame(std::span<const uint8_t> bytes, const MPAudioHeaderInfo& info)
        : bits_(bytes), layer_(info.layer), channels(info.channels) {
        const uint32_t header = bits_.GetWord32();
        const unsigned mode = header >> 6 & 3, extension = header >> 4 & 3;
        if (layer_ == 2) {
            const int table =
                info.lowSamplingFrequency
                    ? 4
                    : ChooseMPAudioAllocTable(int(info.sampleRate), int(info.bitRate) / channels);
            selector_ = &GetMPAudioAllocTable(table);
            sbLimit_ = selector_->sblimit;
        }
        // In joint stereo the subbands from this bound on carry one set of samples for both
        // channels. Extension 2 gives 12, unless sbLimit_ is lower; in other modes nothing is
        // shared.
        jsBound_ = mode == 1 ? std::min<int>(4 * int(extension) + 4, sbLimit_) : sbLimit_;
        // A cleared protection bit means that a CRC word follows the header. It has to be taken
        // here to leave the reader at the allocation, and it isn't fed to the checksum itself; -1
        // remains when there is none.
        if (!(header >> 16 & 1)) storedCRC_ = int32_t(bits_.GetWord16());
        crc_.Feed(header & 0xFFFF, 16);
    }

    /// Allocation, scale-factor selection and scale factors; false when the CRC word says that they are
    /// damaged.
    bool ReadSideInformation() {
        for (int sb = 0; sb < sbLimit_; ++sb) {
            const unsigned width = selector_ ? selector_->rows[sb]->bits : 4;
            for (int channel = 0; channel < channels; ++channel) {
                // A shared subband has one allocation in the stream, so it is read and fed to the
                // CRC once, and the second channel copies it.
                const bool shared = channel == 1 && sb >= jsBound_;
                allocation_[channel][sb] = shared ? allocation_[0][sb] : bits_.GetBits(width);
                if (!shared) crc_.Feed(allocation_[channel][sb], width);
            }
        }
        uint32_t selection[2][32] = {};
        ForEachAllocated([&](int sb, int channel) {
            if (layer_ == 1) {
                selection[channel][sb] = 2;  // one for all
            } else {
                selection[channel][sb] = bits_.GetBits(2);
                crc_.Feed(selection[channel][sb], 2);
            }
        });
        // Scale factors follow all the selections, hence a separate pass; the CRC doesn't cover
        // them.
        ForEachAllocated([&](int sb, int channel) {
            const uint32_t s = selection[channel][sb];
            scale_[0][channel][sb] = ScaleFactor(bits_.GetBits(6));
            // Selection 0 reads three factors, 1 reads two and uses the first twice, 2 reads one
            // for all parts, and 3 reads two and uses the second twice.
            scale_[1][channel][sb] =
                s == 0 || s == 3 ? ScaleFactor(bits_.GetBits(6)) : scale_[0][channel][sb];
            scale_[2][channel][sb] =
                s == 0 || s == 1 ? ScaleFactor(bits_.GetBits(6)) : scale_[1][channel][sb];
        });
        return storedCRC_ < 0 || storedCRC_ == crc_.Get();
    }

    /// The next samples of every subband: one each for Layer I, three for Layer II.
    void ReadSamples(int scalePart) {
        float fractions[3][32] = {};  // of the subband's first channel, for those that share them
        ForEachAllocated([&](int sb, int channel) {
            // The second channel of a shared subband finds the fractions that the first left just
            // before, and differs from it by its own scale factor. Their allocations are equal, so
            // the first was visited whenever the second is.
            if (channel == 0 || sb < jsBound_) ReadSubband(allocation_[channel][sb], sb, fractions);
            for (int part = 0; part < 3; ++part) {
                values[part][channel][sb] = fractions[part][sb] * scale_[scalePart][channel][sb];
            }
        });
    }

private:
    // Visits subbands in rising order and the channels within each, which is the order of the
    // stream. Swapping the loops would break the reading.
    template <class Action>
    void ForEachAllocated(Action action) {
        for (int sb = 0; sb < sbLimit_; ++sb) {
            for (int channel = 0; channel < channels; ++channel) {
                if (allocation_[channel][sb]) action(sb, channel);
            }
        }
    }

    void ReadSubband(uint32_t allocation, int sb, float (&fractions)[3][32]) {
        if (layer_ == 1) {
            // An allocation of n stands for n + 1 bits; 0 means no samples and is never passed
            // here.
            fractions[0][sb] = RequantizeLayer1(bits_.GetBits(allocation + 1), allocation + 1);
            return;
        }
        const MPAudioQuantClass& quant = kMPAudioQuantClasses[selector_->rows[sb]->classes[allocation]];
        uint32_t code = bits_.GetBits(quant.codeBits);
        for (int part = 0; part < 3; ++part) {
            if (quant.IsGrouped()) {
                // A grouped code holds three samples as digits in base levels, the first lowest:
                // with 3 levels, 14 gives 2, 1 and 1. The remainder keeps the last digit in range
                // even for a code of 27 or more.
                fractions[part][sb] = RequantizeLayer2(code % quant.levels, quant);
                code /= quant.levels;
            } else {
                if (part > 0) code = bits_.GetBits(quant.codeBits);
                fractions[part][sb] = RequantizeLayer2(code, quant);
            }
        }
    }

    CBitStream bits_;
    int layer_;
    int sbLimit_ = 32, jsBound_ = 32;
    const MPAudioAllocSelector* selector_ = nullptr;  // Layer II
    int32_t storedCRC_ = -1;
    CRC16 crc_;
    uint32_t allocation_[2][32] = {};
    float scale_[3][2][32] = {};

public:
    const int channels;
    alignas(16) float values[3][2][32] = {};  // [part][channel][subband]
};

}  // namespace

bool MPAudioIsIntact(std::span<const uint8_t> bytes) {
    MPAudioHeaderInfo info;
    if (MPAudioParseLayer12Header(bytes.data(), bytes.size(), info) != noErr) return false;
    // The header has been parsed, so at least four bytes are there. Without a CRC word the frame
    // counts as intact and its side information isn't read.
    const bool hasCRC = !(bytes[1] & 1);
    return !hasCRC || Frame(bytes, info).ReadSideInformation();
}

int32_t MPAudioDecoderState::DecodeFrame(std::span<const uint8_t> bytes, bool floatOutput, void* out) {
    const int pairBytes = 2 * (floatOutput ? 4 : 2);
    MPAudioHeaderInfo info;
    if (MPAudioParseLayer12Header(bytes.data(), bytes.size(), info) != noErr) {
        // The layer is unknown here, so the buffer must hold 1152 pairs whatever the stream is:
        // 4608 bytes in 16 bits, 9216 in float. Silent frames leave the filter history as it was.
        std::memset(out, 0, size_t(1152 * pairBytes));
        return 1152 * pairBytes;
    }
    const int32_t outputBytes = int32_t(info.samplesPerFrame) * pairBytes;
    Frame frame(bytes, info);
    if (!frame.ReadSideInformation()) {
        std::memset(out, 0, size_t(outputBytes));
        return outputBytes;
    }
    auto* place = static_cast<uint8_t*>(out);
    for (int granule = 0; granule < 12; ++granule) {
        frame.ReadSamples(granule / 4);
        for (int part = 0; part < (info.layer == 1 ? 1 : 3); ++part) {
            for (int channel = 0; channel < frame.channels; ++channel) {
                Synthesize(frame.values[part][channel], channel, place + channel * pairBytes / 2,
                           floatOutput);
            }
            // Synthesis wrote just the left sample of each pair; mono copies it to the right.
            if (frame.channels == 1) {
                for (int i = 0; i < 32; ++i) {
                    std::memcpy(place + i * pairBytes + pairBytes / 2, place + i * pairBytes,
                                size_t(pairBytes / 2));
                }
            }
            place += 32 * pairBytes;
        }
    }
    return outputBytes;
}

int32_t MPAudioDecoderState::Synthesize(const float* subbands, int channel, void* out, bool floatOutput) {
    static const Matrix matrix;
    const std::array<float, 512>& window = GetMPAudioSharedTables().window;
    std::array<float, 1024>& ring = ring_[size_t(channel)];
    // Adding 960 modulo 1024 steps back by 64, so older blocks lie at higher indices: from 64 the
    // offset goes to 0, 960, 896. Being a multiple of 64, it leaves room for a whole block without
    // wrapping.
    const size_t newest = size_t(offset_[size_t(channel)] = (offset_[size_t(channel)] + 960) & 1023);

    // The values are read as whole vectors, so subbands must be aligned to 16 bytes, as Frame's
    // values are.
    const auto* in = reinterpret_cast<const Vec*>(subbands);
    const auto multiply = [&](size_t i) {
        const auto* row = reinterpret_cast<const Vec*>(matrix.rows[i]);
        Vec lanes = row[0] * in[0];
#pragma GCC unroll 8
        for (int k = 1; k < 8; ++k) lanes += row[k] * in[k];
        return (lanes[0] + lanes[1]) + (lanes[2] + lanes[3]);
    };
    // The rows mirror each other around 16, with the other sign, and around 48.
    float* const v = &ring[newest];
    v[16] = 0;
    // The mirroring fills 64 values from 32 products: each turn sets i and 32 - i with opposite
    // signs, and 48 - i and 48 + i alike.
    for (size_t i = 0; i < 16; ++i) {
        v[32 - i] = -(v[i] = multiply(i));
        v[48 + i] = v[48 - i] = multiply(48 - i);
    }

    Vec sums[8] = {};
    for (size_t m = 0; m < 16; ++m) {
        const auto* weights = reinterpret_cast<const Vec*>(&window[32 * m]);
        // Takes the first half of even blocks and the second half of odd ones, counted from the
        // newest: m = 0, 1, 2, 3 start at 0, 96, 128, 224. The starts are multiples of 32, so
        // masking them is enough and no run of 32 crosses the ring's end.
        const auto* values =
            reinterpret_cast<const Vec*>(&ring[(32 * m + 64 * ((m + 1) / 2) + newest) & 1023]);
#pragma GCC unroll 8
        for (size_t k = 0; k < 8; ++k) sums[k] += weights[k] * values[k];
    }

    int32_t limited = 0;
    for (size_t j = 0; j < 32; ++j) {
        const float sum = sums[j / 4][j % 4];
        if (floatOutput) {
            const float sample = std::clamp(sum, -1.0f, 1.0f);
            limited += sample != sum;
            static_cast<float*>(out)[2 * j] = sample;
        } else {
            const double scaled = double(32768.0f * sum);
            // Rounds halves away from zero, as the cast cuts off the fraction: 2.5 becomes 3 and
            // -2.5 becomes -3. The wide type holds values beyond 16 bits until they are clamped; a
            // sum of 1.0 gives 32768 and counts as limited.
            const auto rounded = int64_t(scaled + (sum > 0 ? 0.5 : -0.5));
            const int64_t sample = std::clamp<int64_t>(rounded, -32768, 32767);
            limited += sample != rounded;
            static_cast<int16_t*>(out)[2 * j] = int16_t(sample);
        }
    }
    return limited;
}

}  // namespace av
