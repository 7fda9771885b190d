#include "Lib/AV/mpegaudio/MPAudioDecoder.h"
#include "Lib/AV/mpegaudio/MPAudioTables.h"
#include "Lib/AV/mpegaudio/MPAudioVector.h"
#include "core/BitStream.h"
#include "support/Tools.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>

namespace av {

namespace {

using Bytes = std::vector<uint8_t>;
using Samples = std::vector<float>;

/// A frame header of an MPEG-1 or MPEG-2 stream.
struct Format {
    bool low;
    unsigned layer, rateIndex, sampleIndex, mode, extension;

    // Packs the fields as the stream stores them: twelve sync bits, the version bit (set for
    // MPEG-1), the layer as 4 - layer, and a set protection bit, which means that no CRC word
    // follows. Layer 2 of MPEG-1 with rate index 8 and zeros elsewhere gives 0xFFFD8000.
    uint32_t Word() const {
        return 0xFFF00000 | uint32_t(!low) << 19 | (4 - layer) << 17 | 1 << 16 | rateIndex << 12 |
               sampleIndex << 10 | mode << 6 | extension << 4;
    }
};

/// Writes frames with random allocations, scale factors and samples, as full as their bit rate allows.
Bytes WriteRandomFrames(const Format& format, int count, std::mt19937& random) {
    MPAudioVectorHeader header;
    // A combination that the parser refuses yields an empty stream, which the caller has to skip.
    if (!MPAudioVectorParseHeader(header, format.Word())) return {};
    Bytes stream;
    for (int n = 0; n < count; ++n) {
        // Starts out as zeros, so whatever the allocation leaves unused at the end is zero
        // padding.
        Bytes frame(size_t(header.frameLength));
        CBitStream out(frame.data(), frame.size());
        out.PutBits(32, format.Word());
        const bool layer1 = format.layer == 1;
        const int table =
            format.low ? 4 : ChooseMPAudioAllocTable(header.sampleRate, header.bitRate / header.channels);
        const MPAudioAllocSelector& selector = GetMPAudioAllocTable(table);
        const int limit = layer1 ? 32 : selector.sblimit;
        // In joint stereo, mode 1, the subbands from the bound on have one allocation and one set
        // of samples for both channels. Extension 0 puts the bound at 4 and extension 3 at 16, but
        // never above the table's own limit.
        const int bound = format.mode == 1 ? std::min(limit, 4 * int(format.extension) + 4) : limit;

        // Allocate at random as long as there is room.
        int room = header.frameLength * 8 - 32;
        unsigned allocation[2][32] = {};
        for (int sb = 0; sb < limit; ++sb) {
            // Allocation fields are written even for subbands that stay empty, so their bits are
            // taken off before any samples are placed.
            room -= int(layer1 ? 4 : selector.rows[sb]->bits) * (sb < bound ? header.channels : 1);
        }
        for (int tries = 0; tries < 200; ++tries) {
            const int sb = int(random() % unsigned(limit)),
                      channel = int(random() % unsigned(header.channels));
            if (allocation[channel][sb] || (channel == 1 && sb >= bound)) continue;
            const unsigned widest = layer1 ? 14 : (1u << selector.rows[sb]->bits) - 1;
            const unsigned a = 1 + random() % widest;
            const int shared = sb >= bound ? header.channels : 1;
            int bits = 0;
            if (layer1) {
                // Allocation a means samples of a + 1 bits, twelve per subband, and a 6-bit scale
                // factor for each channel. For a = 3 that is 48 + 6 = 54 bits, or 60 in a shared
                // subband.
                bits = 12 * int(a + 1) + 6 * shared;
            } else {
                const MPAudioQuantClass& quant = kMPAudioQuantClasses[selector.rows[sb]->classes[a]];
                // A grouped class packs three samples into one code. The 20 bits are the worst
                // case of a 2-bit selection and three 6-bit scale factors, because the selection
                // is drawn only later; a grouped class with 5-bit codes thus reserves 60 + 20
                // bits.
                bits = 12 * quant.codeBits * (quant.IsGrouped() ? 1 : 3) + 20 * shared;
            }
            // Only this candidate is dropped; a later and smaller one may still fit.
            if (bits > room) continue;
            room -= bits;
            allocation[channel][sb] = a;
            // Both channels need the entry, as each has its own scale factors even where the
            // samples are shared.
            if (shared == 2) allocation[1][sb] = a;
        }
        // Subbands outside, channels inside: this is the order of every section of the frame, so
        // all of them are written through it.
        auto forEach = [&](auto action) {
            for (int sb = 0; sb < limit; ++sb) {
                for (int channel = 0; channel < header.channels; ++channel) action(sb, channel);
            }
        };
        forEach([&](int sb, int channel) {
            if (channel == 0 || sb < bound) {
                out.PutBits(layer1 ? 4 : selector.rows[sb]->bits, allocation[channel][sb]);
            }
        });
        unsigned selection[2][32] = {};
        if (!layer1) {
            forEach([&](int sb, int channel) {
                if (allocation[channel][sb]) out.PutBits(2, selection[channel][sb] = random() % 4);
            });
        }
        forEach([&](int sb, int channel) {
            if (!allocation[channel][sb]) return;
            const int indexes = layer1 ? 1 : std::array{3, 2, 1, 2}[selection[channel][sb]];
            // Indexes run from 15 to 54, short of the 6-bit maximum. A higher index means a
            // smaller factor, so leaving out the low ones keeps the output moderate.
            for (int i = 0; i < indexes; ++i) out.PutBits(6, 15 + random() % 40);
        });
        for (int granule = 0; granule < 12; ++granule) {
            forEach([&](int sb, int channel) {
                const unsigned a = allocation[channel][sb];
                if (!a || (channel == 1 && sb >= bound)) return;
                // The code of all ones is not allowed in Layer I. For a = 3 the remainder of 15
                // gives 0 to 14 and never 15.
                if (layer1) return out.PutBits(a + 1, unsigned(random() % ((2u << a) - 1)));
                const MPAudioQuantClass& quant = kMPAudioQuantClasses[selector.rows[sb]->classes[a]];
                if (quant.IsGrouped()) {
                    // One code stands for a triple of samples: with 3 levels there are 27 triples,
                    // numbered 0 to 26.
                    return out.PutBits(quant.codeBits,
                                       unsigned(random() % (quant.levels * quant.levels * quant.levels)));
                }
                for (int i = 0; i < 3; ++i) out.PutBits(quant.codeBits, unsigned(random() % quant.levels));
            });
        }
        stream.insert(stream.end(), frame.begin(), frame.end());
    }
    return stream;
}

/// Decodes all frames of a stream with the vector decoder, single channels written twice.
Samples DecodeVector(const Bytes& stream) {
    MPAudioVectorHeader header;
    // One state serves the whole stream, since the synthesis filter carries samples over from one
    // frame to the next.
    MPAudioVectorState state(header);
    state.duplicateMono = true;
    Samples all;
    for (size_t place = 0; place + 4 <= stream.size();) {
        if (!MPAudioVectorParseHeader(header, GetBE32(&stream[place]))) break;
        // Each frame gets a buffer of its own, cut short if the stream ends early. A read beyond
        // the frame then leaves the allocation instead of landing unnoticed in the next frame.
        Bytes frame(stream.begin() + long(place),
                    stream.begin() + long(std::min(stream.size(), place + size_t(header.frameLength))));
        CBitSource source(new CBitSourceInlineManager(frame.data(), int32_t(frame.size())));
        source.Prefetch(32);
        // Skips the 32 header bits and, where there is one, the 16-bit CRC word, which this helper
        // doesn't compare.
        source.bitPosition = header.crcPresent ? 48 : 32;
        const size_t before = all.size();
        all.resize(before + size_t(header.samplesPerFrame) * 2);
        const bool decoded = header.layerCode == header.kLayer1
                                 ? state.DecodeLayer1(source, &all[before], kMPAudioOutF32)
                                 : state.DecodeLayer2(source, &all[before], kMPAudioOutF32);
        // A refused frame still takes up its time as silence, so later samples stay in step with
        // the reference.
        if (!decoded) std::fill(all.begin() + long(before), all.end(), 0.0f);
        place += size_t(header.frameLength);
    }
    return all;
}

// Decodes with the portable decoder until a header fails to parse, which also happens when too few
// bytes remain, or until a frame is incomplete. That second check also keeps the remaining size
// from wrapping below zero. Room is made for 1152 pairs, the most a frame of these layers holds,
// and then cut to the returned byte count: 3072 bytes are 768 floats.
Samples DecodePortable(const Bytes& stream) {
    MPAudioDecoderState state;
    MPAudioHeaderInfo info;
    Samples all;
    for (size_t place = 0; MPAudioParseHeader(stream.data() + place, stream.size() - place, info) == noErr;
         place += info.frameBytes) {
        if (place + info.frameBytes > stream.size()) break;
        const size_t before = all.size();
        all.resize(before + 1152 * 2);
        all.resize(before +
                   size_t(state.DecodeFrame({&stream[place], info.frameBytes}, true, &all[before])) / 4);
    }
    return all;
}

/// The accuracy that the standard asks of a full-accuracy decoder.
void ExpectAccurate(const Samples& ours, const Samples& theirs, const std::string& what) {
    // Without a minimum, an empty reference would pass every comparison below.
    ASSERT_GT(theirs.size(), 1000u) << what;
    // Our result may be longer; only the length of the reference is compared.
    ASSERT_GE(ours.size(), theirs.size()) << what;
    double squares = 0, worst = 0;
    for (size_t i = 0; i < theirs.size(); ++i) {
        const double difference = std::abs(double(ours[i]) - double(theirs[i]));
        squares += difference * difference;
        worst = std::max(worst, difference);
    }
    // With full scale at 1, the root mean square error must stay below about 8.8e-6, and no single
    // sample may be off by more than about 6.1e-5.
    EXPECT_LT(std::sqrt(squares / double(theirs.size())), std::pow(2, -15) / std::sqrt(12)) << what;
    EXPECT_LE(worst, std::pow(2, -14)) << what;
}

/// What ffmpeg's floating-point decoders make of the streams, all in one run.
std::vector<Samples> DecodeWithFFmpeg(const std::vector<std::pair<Bytes, unsigned>>& streamsAndLayers) {
    const ScratchFolder folder;
    std::string inputs, outputs;
    for (size_t i = 0; i < streamsAndLayers.size(); ++i) {
        const std::string name = folder / std::to_string(i),
                          layer = std::to_string(streamsAndLayers[i].second);
        WriteWholeFile(name, streamsAndLayers[i].first);
        inputs += " -f mp3 -c:a mp" + layer + "float -i " + name;
        // Each input is mapped to an output of its own, in the order of the vector, so that
        // results can be found by index.
        outputs += " -map " + std::to_string(i) + " -f f32le " + name + ".pcm";
    }
    RunFFmpeg(inputs + outputs);
    std::vector<Samples> decoded;
    for (size_t i = 0; i < streamsAndLayers.size(); ++i) {
        const Bytes bytes = ReadWholeFile(folder / std::to_string(i) + ".pcm");
        Samples& samples = decoded.emplace_back(bytes.size() / 4);
        std::memcpy(samples.data(), bytes.data(), bytes.size());
        // The top two bits of the fourth header byte are the mode, and 3 is a single channel.
        // ffmpeg writes such streams with one value per sample, so each is doubled to match our
        // decoders.
        if (streamsAndLayers[i].first[3] >> 6 != 3) continue;
        Samples pairs;
        for (float sample : samples) pairs.insert(pairs.end(), 2, sample);
        samples = std::move(pairs);
    }
    return decoded;
}

}  // namespace

TEST(MPAudio, Headers) {
    struct Case {
        Bytes bytes;
        OSStatus layer12, any;
        uint32_t frameBytes, samples;
    };
    // Layer II at 128 kbit/s and 44100 Hz takes 144 * 128000 / 44100 = 417 bytes, and 418 with the
    // padding bit. The fourth case is Layer III, which only the general parser accepts. The fifth
    // has rate index 0 and is refused, with both sizes set to zero.
    for (const Case& c :
         {Case{{0xFF, 0xFD, 0x80, 0x04}, 0, 0, 417, 1152}, Case{{0xFF, 0xFD, 0x82, 0x04}, 0, 0, 418, 1152},
          Case{{0xFF, 0xFF, 0x14, 0x04}, 0, 0, 32, 384},
          Case{{0xFF, 0xF3, 0x84, 0x04}, kErrNoUsableStream, 0, 192, 576},
          Case{{0xFF, 0xFD, 0x00, 0x04}, kErrNoUsableStream, kErrNoUsableStream, 0, 0},
          Case{{0xFF, 0xFD, 0x80}, kErrBadParameter, kErrBadParameter, 7, 0}}) {
        MPAudioHeaderInfo info;
        // A marker: input shorter than a header must leave it alone, whereas a complete but
        // unusable header clears it.
        info.frameBytes = 7;
        EXPECT_EQ(MPAudioParseLayer12Header(c.bytes.data(), c.bytes.size(), info), c.layer12);
        EXPECT_EQ(MPAudioParseHeader(c.bytes.data(), c.bytes.size(), info), c.any);
        EXPECT_EQ(info.frameBytes, c.frameBytes);
        EXPECT_EQ(info.samplesPerFrame, c.samples);
    }
    // Layer II allows some rates only with one channel, others only with two.
    MPAudioVectorHeader header;
    const auto accepts = [&](bool low, unsigned rate, unsigned mode) {
        return MPAudioVectorParseHeader(header, Format{low, 2, rate, 0, mode, 0}.Word());
    };
    // For MPEG-1, index 5 is 80 kbit/s, for one channel only; index 4 is 64, for either; index 11
    // is 224, for two channels only. The low sample rates have no such rule.
    EXPECT_FALSE(accepts(false, 5, 0));
    EXPECT_EQ(header.channels, 2);  // some encoders write such frames, and they are decoded all the same
    EXPECT_TRUE(accepts(false, 5, 3));
    EXPECT_TRUE(accepts(false, 4, 0));
    EXPECT_FALSE(accepts(false, 11, 3));
    EXPECT_TRUE(accepts(true, 4, 0));
}

// Every rate, mode and allocation table, with random contents; ffmpeg is the judge.
TEST(MPAudio, DecodesRandomFramesAsAccuratelyAsTheStandardAsks) {
    std::mt19937 random(11);
    std::vector<std::pair<Bytes, unsigned>> streams;
    for (bool low : {false, true}) {
        for (unsigned layer : {1u, 2u}) {
            for (unsigned sampleIndex = 0; sampleIndex < 3; ++sampleIndex) {
                for (unsigned rate = 1; rate < 15; ++rate) {
                    // Braces evaluate their contents from left to right, so the two random draws
                    // have a fixed order with every compiler.
                    const Format format{
                        low, layer, rate, sampleIndex, unsigned(random() % 4), unsigned(random() % 4)};
                    Bytes stream = WriteRandomFrames(format, 6, random);
                    if (!stream.empty()) streams.emplace_back(std::move(stream), layer);
                }
            }
        }
    }
    // 2 * 2 * 3 * 14 = 168 formats are tried. The limit keeps the test from passing when the
    // parser refuses far more than the forbidden pairs of rate and mode.
    EXPECT_GT(streams.size(), 140u);
    const std::vector<Samples> theirs = DecodeWithFFmpeg(streams);
    for (size_t i = 0; i < streams.size(); ++i) {
        const std::string what = "header " + std::to_string(GetBE32(streams[i].first.data()));
        ExpectAccurate(DecodeVector(streams[i].first), theirs[i], what + ", vector");
        ExpectAccurate(DecodePortable(streams[i].first), theirs[i], what + ", portable");
    }
}

TEST(MPAudio, DecodesWhatEncodersWriteAndSilencesDamage) {
    const ScratchFolder folder;
    // Error protection has to be on, because the damage below is noticed only through the CRC
    // word.
    RunFFmpeg(
        "-f lavfi -i 'aevalsrc=0.3*sin(2000*t)|0.3*sin(3000*t*t):d=1' -ar 44100 -c:a libtwolame "
        "-b:a 192k -mode joint_stereo -error_protection 1 -f mp2 " +
        (folder / "t.mp2"));
    Bytes stream = ReadWholeFile(folder / "t.mp2");
    const Samples whole = DecodePortable(stream);
    ExpectAccurate(whole, DecodeWithFFmpeg({{stream, 2}}).front(), "joint stereo");
    ExpectAccurate(DecodeVector(stream), whole, "joint stereo");

    // A frame whose CRC word doesn't fit is silent, and those behind it are whole again.
    MPAudioHeaderInfo info;
    ASSERT_EQ(MPAudioParseHeader(stream.data(), stream.size(), info), noErr);
    // Frame lengths vary by the padding byte, so the second header is parsed too instead of
    // doubling the first length.
    size_t third = info.frameBytes;
    ASSERT_EQ(MPAudioParseHeader(&stream[third], 4, info), noErr);
    third += info.frameBytes;
    // Four header bytes and two CRC bytes come first, so byte 7 lies in the bit allocation, which
    // the CRC covers.
    stream[third + 7] ^= 0x10;
    const Samples damaged = DecodePortable(stream);
    ASSERT_EQ(damaged.size(), whole.size());
    const auto frame = damaged.begin() + 2 * 2304;
    EXPECT_TRUE(std::all_of(frame, frame + 2304, [](float sample) { return sample == 0; }));
    // Only the tail is compared, as the filter's memory of the silent frame still alters the
    // samples right behind it.
    EXPECT_TRUE(std::equal(damaged.end() - 9000, damaged.end(), whole.end() - 9000));
}

TEST(MPAudio, OutputFormats) {
    std::mt19937 random(3);
    for (unsigned mode : {0u, 3u}) {
        const Bytes stream = WriteRandomFrames({false, 2, 8, 1, mode, 0}, 1, random);
        MPAudioVectorHeader header;
        ASSERT_TRUE(MPAudioVectorParseHeader(header, GetBE32(stream.data())));
        const auto decode = [&](MPAudioOutputVariant variant, bool duplicate) {
            // A new state for each call, so every variant starts from the same empty filter.
            MPAudioVectorState state(header);
            state.duplicateMono = duplicate;
            CBitSource source(
                new CBitSourceInlineManager(const_cast<uint8_t*>(stream.data()), int32_t(stream.size())));
            source.Prefetch(32);
            source.bitPosition = 32;
            // 1152 pairs of 4-byte samples are the largest output; the four bytes behind it must
            // keep their 0xEE.
            Bytes out(9216 + 4, 0xEE);
            EXPECT_TRUE(state.DecodeLayer2(source, out.data(), variant));
            return out;
        };
        const Bytes floats = decode(kMPAudioOutF32, true), s16 = decode(kMPAudioOutS16, true);
        const Bytes s16Swapped = decode(kMPAudioOutS16Swapped, true),
                    s32Swapped = decode(kMPAudioOutS32Swapped, true);
        const Bytes single = decode(kMPAudioOutS16, false);
        // Without duplication a single channel has half as many values, so values i and i + 1 of a
        // pair are both checked against i / 2.
        const size_t step = mode == 3 ? 2 : 1;
        for (size_t i = 0; i < 2304; ++i) {
            float value;
            std::memcpy(&value, &floats[4 * i], 4);
            // A value of 1.0 would become 32768, which 16 bits can't hold, so it is held at 32767.
            const auto expected = int16_t(std::clamp(std::lrintf(value * 32768), -32768l, 32767l));
            ASSERT_EQ(int16_t(GetLE16(&s16[2 * i])), expected);
            ASSERT_EQ(int16_t(GetBE16(&s16Swapped[2 * i])), expected);
            // The 32-bit format has 24 fractional bits: 1.0 is 16777216, which leaves room above
            // full scale, so nothing is clamped here.
            ASSERT_EQ(int32_t(GetBE32(&s32Swapped[4 * i])), std::lrintf(value * 16777216));
            ASSERT_EQ(int16_t(GetLE16(&single[2 * (i / step)])), expected);
        }
        EXPECT_EQ(s16[4608], 0xEE);
        EXPECT_EQ(single[4608 / step], 0xEE);
        EXPECT_EQ(floats[9216], 0xEE);
    }
}

// Puts a plausible header before random bytes and decodes with both decoders. Nothing is compared:
// the test passes if they return, and a memory checker would show accesses outside the buffers.
// Frames have 4 to 403 bytes, often fewer than their header announces.
TEST(MPAudio, DamagedFramesStayInTheirBuffers) {
    std::mt19937 random(5);
    for (int round = 0; round < 3000; ++round) {
        const Format format{random() % 2 == 0,      unsigned(1 + random() % 2), unsigned(1 + random() % 14),
                            unsigned(random() % 3), unsigned(random() % 4),     unsigned(random() % 4)};
        Bytes frame(4 + random() % 400);
        for (uint8_t& byte : frame) byte = uint8_t(random());
        // The header goes in with its high byte first. It announces no CRC, so the noise behind it
        // can't be turned away by a checksum.
        for (int i = 0; i < 4; ++i) frame[size_t(i)] = uint8_t(format.Word() >> (24 - 8 * i));
        DecodeVector(frame);
        MPAudioDecoderState state;
        std::vector<float> out(2304);
        state.DecodeFrame(frame, random() % 2, out.data());
    }
}

}  // namespace av
