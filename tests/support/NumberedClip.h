// Clips whose pictures carry their number and that beep once a second, and the way to read both back.
#pragma once

#include "support/Tools.h"

#include <cmath>
#include <cstring>
#include <span>

constexpr int kNumberBits = 10;

/// Black and white columns over the whole height, the lowest bit first, so that scaling changes nothing; a
/// beep of 50 ms begins at every whole second.
inline std::string NumberedInputs(double seconds, const std::string& rate, const std::string& size,
                                  int first = 0) {
    const std::string length = std::to_string(seconds);
    std::string bits;
    for (int bit = 0; bit < kNumberBits; ++bit) {
        const std::string at = std::to_string(bit), count = std::to_string(kNumberBits);
        bits += ",drawbox=x=iw*" + at + "/" + count + ":y=0:w=iw/" + count +
                ":h=ih:color=white:t=fill:enable='mod(floor((n+" + std::to_string(first) + ")/" +
                std::to_string(1 << bit) + "),2)'";
    }
    return "-f lavfi -i \"color=black:size=" + size + ":rate=" + rate + ":duration=" + length + bits +
           "\" -f lavfi -i \"aevalsrc='0.5*lt(mod(t,1),0.05)*sin(2*PI*1000*t)':s=48000:d=" + length + "\"";
}

inline std::string MakeNumberedClip(const std::string& path, const std::string& coding, double seconds = 4,
                                    const std::string& rate = "25", const std::string& size = "320x180",
                                    int first = 0) {
    RunFFmpeg(NumberedInputs(seconds, rate, size, first) + " " + coding + " " + Quoted(path));
    return path;
}

/// The numbers of all pictures in the order in which they are shown. The filter cuts the numbered part out,
/// where the picture has more than that.
inline std::vector<int> ReadNumbers(const std::string& path, const std::string& filter = "null") {
    const std::string pixels = RunCommand("ffmpeg -v error -nostdin -i " + Quoted(path) + " -map 0:v:0 -vf " +
                                          Quoted(filter) + ",scale=" + std::to_string(kNumberBits) +
                                          ":1:flags=area,format=gray -fps_mode passthrough -f rawvideo -");
    std::vector<int> numbers;
    for (size_t at = 0; at + kNumberBits <= pixels.size(); at += kNumberBits) {
        int number = 0;
        for (int bit = 0; bit < kNumberBits; ++bit) number |= (uint8_t(pixels[at + bit]) > 127) << bit;
        numbers.push_back(number);
    }
    return numbers;
}

/// Notes when the beeps begin, in seconds.
class BeepFinder {
public:
    /// Samples of one channel, or those of several side by side. They may leave gaps.
    void Add(double time, std::span<const float> samples, double samplesPerSecond) {
        for (size_t i = 0; i < samples.size(); ++i) {
            if (std::abs(samples[i]) < 0.1f) continue;
            const double now = time + double(i) / samplesPerSecond;
            if (beeps.empty() || std::abs(now - lastLoud_) > 0.1) beeps.push_back(now);
            lastLoud_ = now;
        }
    }
    std::vector<double> beeps;

private:
    double lastLoud_ = 0;
};

/// When the beeps begin, in seconds.
inline std::vector<double> ReadBeeps(const std::string& path) {
    constexpr int kRate = 48000;
    const std::string bytes =
        RunCommand("ffmpeg -v error -nostdin -i " + Quoted(path) + " -map 0:a:0 -ac 1 -ar 48000 -f f32le -");
    std::vector<float> audio(bytes.size() / sizeof(float));
    std::memcpy(audio.data(), bytes.data(), audio.size() * sizeof(float));
    BeepFinder finder;
    finder.Add(0, audio, kRate);
    return finder.beeps;
}

/// first, first + step, … below end.
inline std::vector<int> Count(int first, int end, int step = 1) {
    std::vector<int> numbers;
    for (int number = first; number < end; number += step) numbers.push_back(number);
    return numbers;
}

inline void ExpectBeeps(const std::string& path, const std::vector<double>& expected) {
    const std::vector<double> beeps = ReadBeeps(path);
    ASSERT_EQ(beeps.size(), expected.size()) << path;
    for (size_t i = 0; i < beeps.size(); ++i) EXPECT_NEAR(beeps[i], expected[i], 0.005) << path;
}
