#include "Lib/AV/mpegaudio/MPAudioVector.h"

#include "Lib/AV/mpegaudio/MPAudioTables.h"
#include "core/BitStream.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace av {

namespace {

/// Reads fields of up to 25 bits; bits behind the data are zeros.
class BitWindow {
public:
    // The bit count runs from the start of the data, not from the position, and an incomplete last
    // byte is left out.
    BitWindow(const uint8_t* data, int32_t position, int32_t bits)
        : data_(data), bytes_(size_t(bits) / 8), position_(position) {}

    // The shift drops the bits of the first byte that were read before, at most 7, which leaves 25
    // good ones. At position 13, four bits come from the word at byte 1, shifted by 5. A count of
    // 0 isn't allowed, since it would shift by 32. The position moves on even behind the data,
    // which IsPastEnd relies on.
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
            // Clamping comes before narrowing, or full scale would wrap: 1.0 gives 32768, which is
            // stored as 32767.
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
struct MPAudioVectorState::Frame {
    BitWindow bits;
    MPAudioSubbands subbands;

    // Scaling the offset along with the factor leaves the synthesis one multiplication and one
    // addition for each sample.
    void SetQuantiser(size_t subband, int channel, size_t part, float scale, double factor, double offset) {
        subbands.factors[subband][part][channel] = float(factor * double(scale));
        subbands.offsets[subband][part][channel] = float(offset * double(scale));
    }
};

template <int channels>
bool MPAudioVectorState::DecodeLayer1Frame(Frame& frame) {
    const MPAudioSharedTables& tables = GetMPAudioSharedTables();
    const bool joint = channels == 2 && header_.mode == header_.kJointStereo;
    // From this subband on, both channels share allocations and codes but keep their own scale
    // factors. An extension of 1 gives 8; without joint stereo the bound is 32 and nothing is
    // shared.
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
            const unsigned a = allocation[channel][sb];
            if (!a) continue;
            // Allocation a means codes of a + 1 bits and 2^(a+1) - 1 levels. For a = 1 the step is
            // 2/3, and codes 0, 1 and 2, less 2, become -2/3, 0 and 2/3.
            const double step = 2.0 / ((2 << a) - 1);
            frame.SetQuantiser(sb, channel, 0, tables.scaleFactors[bits.Read(6)], step, step);
        }
    }
    for (size_t block = 0; block < 12; ++block) {
        for (size_t sb = 0; sb < 32; ++sb) {
            for (int channel = 0; channel < channels; ++channel) {
                int32_t(&codes)[2] = frame.subbands.codes[sb][block];
                // Channel 0 has to go first, because its code for this block is copied here.
                if (channel == 1 && int(sb) >= bound)
                    codes[1] = codes[0];
                else if (const unsigned a = allocation[channel][sb])
                    codes[channel] = int32_t(bits.Read(a + 1)) - (1 << a);
            }
        }
    }
    // One check at the end is enough, since reads behind the data give zeros and touch no memory
    // there.
    return !bits.IsPastEnd();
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
    // The smaller limit wins: an extension of 3 asks for 16, but with a table of 8 subbands
    // nothing is shared.
    const int bound = joint ? std::min(4 * header_.modeExtension + 4, sblimit) : sblimit;
    BitWindow& bits = frame.bits;

    uint8_t allocation[2][32], selection[2][32];
    const auto getQuantiser = [&](int channel, size_t sb) -> const MPAudioQuantClass& {
        return kMPAudioQuantClasses[selector.rows[sb]->classes[allocation[channel][sb]]];
    };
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
            // Factors are read in the order of the parts, and only those not shared: selection 0
            // reads three, 1 one for the first two parts and one for the third, 2 a single one,
            // and 3 one for the first part and one for the other two.
            const float first = tables.scaleFactors[bits.Read(6)];
            const float second = s == 0 || s == 3 ? tables.scaleFactors[bits.Read(6)] : first;
            const float third = s == 0 || s == 1 ? tables.scaleFactors[bits.Read(6)] : second;
            const MPAudioQuantClass& quant = getQuantiser(channel, sb);
            for (size_t part = 0; const float scale : {first, second, third})
                frame.SetQuantiser(sb, channel, part++, scale, quant.factor, quant.offset);
        }
    }

    for (size_t block = 0; block < MPAudioSubbands::kMaxBlocks; block += 3) {
        for (size_t sb = 0; sb < size_t(sblimit); ++sb) {
            int32_t(*const codes)[2] = &frame.subbands.codes[sb][block];
            for (int channel = 0; channel < channels; ++channel) {
                if (!allocation[channel][sb]) continue;
                if (channel == 1 && int(sb) >= bound) {
                    for (int i = 0; i < 3; ++i) codes[i][1] = codes[i][0];
                    continue;
                }
                const MPAudioQuantClass& quant = getQuantiser(channel, sb);
                const int32_t middle = 1 << (quant.sampleBits - 1);
                if (quant.IsGrouped()) {
                    uint32_t code = bits.Read(quant.codeBits);
                    // The three samples are digits to the base of the level count, lowest first.
                    // With 3 levels, code 17 gives 2, 2 and 1, and less the middle of 2 that is 0,
                    // 0 and -1.
                    for (int i = 0; i < 3; ++i, code /= quant.levels)
                        codes[i][channel] = int32_t(code % quant.levels) - middle;
                    // Something is left only if the code was too large for three digits, as 27 to
                    // 31 are with 3 levels.
                    if (code > 0) return false;
                } else {
                    for (int i = 0; i < 3; ++i)
                        codes[i][channel] = int32_t(bits.Read(quant.codeBits)) - middle;
                }
            }
        }
    }
    return !bits.IsPastEnd();
}

template <class Decode>
bool MPAudioVectorState::DecodeFrame(CBitSource& reader, int blocks, void* output,
                                     MPAudioOutputVariant variant, Decode decode) {
    // The zeros matter: layer decoders skip subbands without allocation, and zero codes, factors
    // and offsets make those silent.
    Frame frame{.bits = {reader.data, reader.bitPosition, reader.bitsAvailable}, .subbands = {}};
    if (!decode(frame)) return false;
    reader.bitPosition = frame.bits.GetPosition();

    const size_t count = size_t(blocks) * 32;
    const bool isStereo = header_.channels > 1;
    // The synthesis writes float pairs already, so this case needs no buffer in between.
    if (variant == kMPAudioOutF32 && isStereo) {
        synthesis_.Run(frame.subbands, blocks, static_cast<float*>(output));
        return true;
    }
    float pairs[MPAudioSubbands::kMaxBlocks * 32][2];
    synthesis_.Run(frame.subbands, blocks, pairs[0]);
    auto* out = static_cast<uint8_t*>(output);
    for (size_t i = 0; i < count; ++i) {
        StoreSample(out, pairs[i][0], variant);
        // For mono the index is 0, so the same sample is written again.
        if (isStereo || duplicateMono) StoreSample(out, pairs[i][isStereo], variant);
    }
    return true;
}

bool MPAudioVectorState::DecodeLayer1(CBitSource& reader, void* output, MPAudioOutputVariant variant) {
    if (header_.layerCode != header_.kLayer1 || header_.version == header_.kMPEG25) return false;
    return DecodeFrame(reader, MPAudioSubbands::kBlocksPerPart, output, variant, [this](Frame& frame) {
        return header_.channels > 1 ? DecodeLayer1Frame<2>(frame) : DecodeLayer1Frame<1>(frame);
    });
}

bool MPAudioVectorState::DecodeLayer2(CBitSource& reader, void* output, MPAudioOutputVariant variant) {
    if (header_.layerCode != header_.kLayer2 || header_.version == header_.kMPEG25) return false;
    return DecodeFrame(reader, MPAudioSubbands::kMaxBlocks, output, variant, [this](Frame& frame) {
        return header_.channels > 1 ? DecodeLayer2Frame<2>(frame) : DecodeLayer2Frame<1>(frame);
    });
}

}  // namespace av
