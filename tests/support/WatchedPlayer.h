// A player program on a test's desktop, watched through the screen's own memory.
#pragma once

#include "core/ByteReader.h"
#include "platform/sound/AudioOutput.h"
#include "support/NumberedClip.h"
#include "support/TestDesktop.h"

#include <fcntl.h>
#include <sys/mman.h>

/// Moving, grainy pictures under a strip that has a magenta line and the columns of the frame's number.
inline std::string MakeBusyNumberedClip(const std::string& path, const std::string& coding, double seconds,
                                        const std::string& rate, int width, int height) {
    const std::string strip = std::to_string(width) + "x" + std::to_string(height / 8);
    RunFFmpeg(NumberedInputs(seconds, rate, strip) + " -f lavfi -i testsrc2=s=" + std::to_string(width) +
              "x" + std::to_string(height) + ":r=" + rate + ":d=" + std::to_string(seconds) +
              " -filter_complex "
              "'[0]drawbox=h=ih/4:color=magenta:t=fill[strip];[2]hue=s=0.5,noise=alls=8:allf=t[busy];"
              "[busy][strip]overlay' " +
              coding + " " + Quoted(path));
    return path;
}

/// Reads the number of such a clip's frame from the screen, in a microsecond.
class NumberOnScreen {
public:
    /// Waits for the clip to appear.
    explicit NumberOnScreen(const TestDesktop& desktop) {
        const std::string path = desktop / "Xvfb_screen0";
        const size_t size = std::filesystem::file_size(path);
        const int file = open(path.c_str(), O_RDONLY);
        file_ = {static_cast<const uint8_t*>(mmap(nullptr, size, PROT_READ, MAP_SHARED, file, 0)), size};
        close(file);
        const ByteReader header(file_);  // XWD
        width_ = int(header.At(16).BE32());
        height_ = int(header.At(20).BE32());
        rowBytes_ = header.At(48).BE32();
        pixels_ = file_.data() + file_.size() - rowBytes_ * size_t(height_);
        if (!Eventually([this] { return FindStrip(); })) throw std::runtime_error("no clip on the screen");
    }
    ~NumberOnScreen() { munmap(const_cast<uint8_t*>(file_.data()), file_.size()); }

    int Get() const {
        int number = 0;
        for (int bit = 0; bit < kNumberBits; ++bit)
            number |= (At(left_ + (right_ - left_) * (2 * bit + 1) / (2 * kNumberBits), row_)[1] > 127)
                      << bit;
        return number;
    }

    struct Sighting {
        int number;
        int64_t time;  // platform::GetAudioHostTime
    };
    /// Every change, until a number from `last` on or until nothing has changed for ten seconds.
    std::vector<Sighting> WatchUntil(int last) const {
        std::vector<Sighting> seen = {{Get(), platform::GetAudioHostTime()}};
        while (seen.back().number < last && platform::GetAudioHostTime() - seen.back().time < 10'000'000) {
            const int number = Get();
            usleep(500);
            if (number == Get() && number != seen.back().number)
                seen.push_back({number, platform::GetAudioHostTime()});
        }
        return seen;
    }

private:
    const volatile uint8_t* At(int x, int y) const { return pixels_ + size_t(y) * rowBytes_ + size_t(x) * 4; }
    bool IsMagenta(int x, int y) const { return At(x, y)[0] > 200 && At(x, y)[1] < 60 && At(x, y)[2] > 200; }

    bool FindStrip() {
        for (int y = 0; y < height_; ++y) {
            int count = 0;
            for (int x = 0; x < width_; ++x) {
                if (!IsMagenta(x, y)) continue;
                if (count++ == 0) left_ = x;
                right_ = x + 1;
            }
            if (count < 100) continue;
            for (row_ = y; IsMagenta((left_ + right_) / 2, row_);) ++row_;
            row_ += row_ - y;
            return true;
        }
        return false;
    }

    std::span<const uint8_t> file_;
    const uint8_t* pixels_;
    size_t rowBytes_;
    int width_, height_, left_ = 0, right_ = 0, row_ = 0;
};

/// kavel-play, paused at the first frame.
class WatchedPlayer {
public:
    WatchedPlayer(TestDesktop& desktop, const std::string& path, const std::string& size = "960 540") {
        const std::string pipe = desktop / "commands";
        desktop.Run("rm -f " + Quoted(pipe) + " && mkfifo " + Quoted(pipe));
        process = &desktop.Start(Quoted(KAVEL_PLAY) + " " + Quoted(path) + " " + size + " < " + Quoted(pipe));
        commands_.open(pipe);
        screen.emplace(desktop);
        Send("pause\nseek 0");
        EXPECT_TRUE(Eventually([this] { return screen->Get() == 0; }));
    }
    ~WatchedPlayer() {
        commands_.close();
        EXPECT_EQ(process->WaitForEnd(), 0) << process->GetOutput();
    }

    void Send(const std::string& command) { commands_ << command << std::endl; }

    Process* process;
    std::optional<NumberOnScreen> screen;

private:
    std::ofstream commands_;
};
