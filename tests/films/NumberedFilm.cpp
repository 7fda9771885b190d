// Makes and reads films that tell what became of them: every picture carries its number, and the pitch of the
// sound is that of the second.
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <csignal>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <set>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

namespace {

constexpr char kUsage[] = R"(numbered-film pictures SECONDS  writes the pictures as YUV4MPEG2
numbered-film sound SECONDS     writes the sound as WAV
numbered-film measure FILE [FRAME-RATE]
                                one line: distinct pictures, unreadable ones, seconds of tone, of silence and of
                                noise, the largest offset of the pictures from the sound in seconds, and how often
                                a picture follows one of a higher number; then a line "number time" for each picture
numbered-film list FILE         which pictures and seconds of sound are in FILE, and when
numbered-film read FILE         the same for programs: a line "number time" for each picture (-1: unreadable), then one
                                with the second that each 20th of a second of sound is from (-1: silence, -2: noise)
numbered-film shown FILE        only the lines for pictures
)";

constexpr int kFrameRate = 25;
constexpr int kSampleRate = 48000;
// Second 40 sounds like second 0, so the sound tells a time only modulo 40 seconds, and
// comparisons with it have to wrap.
constexpr int kPitches = 40;  // then they begin again

// The number's bits are bright and dark blocks in the middle of the picture.
constexpr int kColumns = 6, kRows = 4;
// The blocks fill the middle 80% each way: in a 320x240 picture, x from 32 to 287 and y from 24 to
// 215. Writing and reading share these fractions, so the picture may be scaled in between.
constexpr double kMargin = 0.1, kBlocks = 1 - 2 * kMargin;

constexpr int kUnreadable = -1;            // instead of a picture's number
constexpr int kSilence = -1, kNoise = -2;  // instead of a pitch

/// 16 bits of number and 8 that check them.
int MakeCode(int number) {
    // The constant keeps a black picture from passing as number 0: its code would be 0, but
    // MakeCode(0) is 90. An all-white one fails too, as number 65535 needs the check 122, not 255.
    const int check = (number * 73 + (number >> 8) * 151 + 0x5A) & 0xFF;
    return number << 8 | check;
}

// Runs from 300 Hz for second 0 to 2640 Hz for second 39, which stays below half of
// kReadSampleRate. A change of the step or of kPitches must keep that.
double GetFrequency(int second) {
    return 300 + 60 * (second % kPitches);
}

void WritePictures(double seconds) {
    constexpr int kWidth = 320, kHeight = 240;
    std::printf("YUV4MPEG2 W%d H%d F%d:1 Ip A1:1 C420jpeg\n", kWidth, kHeight, kFrameRate);
    std::vector<uint8_t> luma(kWidth * kHeight), chroma(kWidth / 2 * kHeight / 2);
    uint32_t random = 1;
    // The 24 blocks hold numbers up to 65535, about 43 minutes at 25 pictures a second; a longer
    // film would repeat its numbers.
    const int count = int(std::lround(seconds * kFrameRate));
    for (int number = 0; number < count; ++number) {
        const int code = MakeCode(number);
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                // Turns the pixel's centre into block units, where 0 to kColumns is the coded
                // area. For x = 32 this gives about 0.01, so column 0; for x = 31 it is negative
                // and belongs to the border.
                const double column = ((x + 0.5) / kWidth - kMargin) / kBlocks * kColumns;
                const double row = ((y + 0.5) / kHeight - kMargin) / kBlocks * kRows;
                int value;
                if (column > 0 && column < kColumns && row > 0 && row < kRows) {
                    // The top left block is the highest bit, 23, and the bottom right one bit 0.
                    // ReadNumber collects the bits in the same order.
                    const int bit = kColumns * kRows - 1 - (int(row) * kColumns + int(column));
                    value = code >> bit & 1 ? 205 : 50;
                } else {  // a pattern that moves
                    value = ((x + number * 2) / 8 + (y + number) / 8) % 2 ? 148 : 108;
                }
                // A fixed seed and wrapping unsigned arithmetic give the same noise on each run.
                // The top three bits add -4 to 3, too little to carry a block across the reading
                // threshold of 127.
                random = random * 1103515245 + 12345;
                luma[y * kWidth + x] = uint8_t(value + int(random >> 29) - 4);
            }
        }
        for (size_t i = 0; i < chroma.size(); ++i)
            chroma[i] = uint8_t(116 + (number / 4 + i / (kWidth / 2) / 8) % 24);
        std::fputs("FRAME\n", stdout);
        std::fwrite(luma.data(), 1, luma.size(), stdout);
        std::fwrite(chroma.data(), 1, chroma.size(), stdout);
        // The second chroma plane is the inverse of the first. Inverting in place is fine because
        // the next picture fills the buffer anew.
        for (uint8_t& value : chroma) value = 255 - value;
        std::fwrite(chroma.data(), 1, chroma.size(), stdout);
    }
}

// Lowest byte first, as WAV wants it. A negative sample arrives as its two's complement, so -2
// becomes FE FF.
void WriteLE(uint32_t value, int bytes) {
    for (; bytes > 0; --bytes, value >>= 8) std::putchar(value & 0xFF);
}

void WriteSound(double seconds) {
    constexpr int kChannels = 2, kFrameSize = 2 * kChannels;
    const auto count = uint32_t(std::lround(seconds * kSampleRate));
    std::fputs("RIFF", stdout);
    // The size counts what follows this field: 36 bytes of remaining headers and the samples. One
    // second gives 36 + 48000 * 4 = 192036.
    WriteLE(36 + count * kFrameSize, 4);
    std::fputs("WAVEfmt ", stdout);
    WriteLE(16, 4);
    WriteLE(1, 2);  // PCM
    WriteLE(kChannels, 2);
    WriteLE(kSampleRate, 4);
    WriteLE(kSampleRate * kFrameSize, 4);
    WriteLE(kFrameSize, 2);
    WriteLE(16, 2);  // bits per sample
    std::fputs("data", stdout);
    WriteLE(count * kFrameSize, 4);
    double phase = 0;
    for (uint32_t i = 0; i < count; ++i) {
        // The phase is summed up instead of computed from i, so the wave runs on without a jump,
        // and thus without a click, when the frequency changes.
        phase += 2 * M_PI * GetFrequency(int(i / kSampleRate)) / kSampleRate;
        const int sample = int(9000 * std::sin(phase));
        for (int channel = 0; channel < kChannels; ++channel) WriteLE(uint32_t(sample), 2);
    }
}

/// Takes an output of ffmpeg.
class Output {
public:
    // Without the close-on-exec flag the descriptor survives execvp, which lets ffmpeg write to it
    // by the number in GetURL. The destructor closes it, hence no copies.
    Output() : file_(memfd_create("output", 0)) {}
    Output(const Output&) = delete;
    Output& operator=(const Output&) = delete;
    ~Output() { close(file_); }

    std::string GetURL() const { return "pipe:" + std::to_string(file_); }
    std::string Read() const {
        // Call this after Decode has returned. The child shares the file offset and leaves it at
        // the end, so the size comes from lseek and the bytes from pread at 0. A failure of either
        // gives an empty string.
        std::string bytes(size_t(std::max<off_t>(lseek(file_, 0, SEEK_END), 0)), '\0');
        const ssize_t size = pread(file_, bytes.data(), bytes.size(), 0);
        bytes.resize(size_t(std::max<ssize_t>(size, 0)));
        return bytes;
    }

private:
    int file_;
};

/// `outputs` are ffmpeg's options, separated by spaces.
void Decode(const std::string& file, const std::string& outputs) {
    std::vector<std::string> words;
    // Tapes may begin with silence, and their sound is announced only when it comes.
    const std::string probing = file.ends_with(".dv") ? "-probesize 1000M " : "";
    // A film begins for ffmpeg with the first of those streams that it uses, so it uses all.
    std::istringstream before(
        "ffmpeg -nostdin -v quiet -threads 2 -analyzeduration 1000M -dts_delta_threshold 1000 " + probing +
        "-i"),
        after("-map 0:v:0? -map 0:a:0? -c:v copy -f null - " + outputs);
    for (std::string word; before >> word;) words.push_back(word);
    // Added as one word, so a path with spaces stays whole; no shell is involved.
    words.push_back(file);
    for (std::string word; after >> word;) words.push_back(word);
    std::vector<char*> arguments;
    // The pointers lead into the strings of words, so words must be complete before this loop and
    // stay unchanged until execvp.
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    const pid_t child = fork();
    if (child == 0) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);  // who waits for us may lose patience
        execvp(arguments[0], arguments.data());
        // _exit leaves alone the stdio buffers copied from the parent, which would otherwise be
        // written twice. The code 127 tells the parent that execvp failed.
        _exit(127);
    }
    int status = 0;
    // Other exit codes of ffmpeg are accepted, so a damaged film still yields whatever could be
    // decoded.
    if (child < 0 || waitpid(child, &status, 0) < 0 || (WIFEXITED(status) && WEXITSTATUS(status) == 127)) {
        std::fputs("ffmpeg doesn't start\n", stderr);
        std::exit(1);
    }
}

struct Picture {
    int number;
    double time;
};

// At this size each block is 8x8 pixels: 60 * 0.8 / 6 and 40 * 0.8 / 4.
constexpr int kReadWidth = 60, kReadHeight = 40;

int ReadNumber(const uint8_t* picture) {
    int code = 0;
    for (int row = 0; row < kRows; ++row) {
        for (int column = 0; column < kColumns; ++column) {
            const int x = int(kReadWidth * (kMargin + kBlocks * (column + 0.5) / kColumns));
            const int y = int(kReadHeight * (kMargin + kBlocks * (row + 0.5) / kRows));
            int sum = 0;
            // Averages 3x3 pixels around the block's centre, which keeps away from edges blurred
            // by scaling and compression. The first block spans x 6 to 13 and y 4 to 11, and its
            // centre is near (10, 8).
            for (int dy = -1; dy <= 1; ++dy)
                for (int dx = -1; dx <= 1; ++dx) sum += picture[(y + dy) * kReadWidth + x + dx];
            code = code << 1 | (sum / 9 > 127);
        }
    }
    return MakeCode(code >> 8) == code ? code >> 8 : kUnreadable;
}

std::vector<Picture> ReadPictures(const std::string& file) {
    const Output list, bytes;
    const std::string smallPictures =
        " -map 0:v:0 -fps_mode passthrough -vf scale=" + std::to_string(kReadWidth) + ":" +
        std::to_string(kReadHeight) + ",format=gray ";
    // One run of ffmpeg writes both outputs through the same filter, so the nth line of the list
    // belongs to the nth picture in the bytes. Passthrough keeps ffmpeg from repeating or dropping
    // pictures to even out the rate.
    Decode(file, smallPictures + "-enc_time_base 1:1000 -f framecrc " + list.GetURL() + smallPictures +
                     "-f rawvideo " + bytes.GetURL());

    std::vector<double> times;
    double unit = 0.001;
    std::istringstream lines(list.Read());
    for (std::string line; std::getline(lines, line);) {
        int numerator, denominator;
        long long decodeTime, time;
        // The time base line comes before the pictures and sets the unit. With "#tb 0: 1/1000", a
        // line starting "0, 40, 40" gives 0.04 s; the second number is the presentation time.
        if (std::sscanf(line.c_str(), "#tb 0: %d/%d", &numerator, &denominator) == 2)
            unit = double(numerator) / denominator;
        else if (std::sscanf(line.c_str(), "0, %lld, %lld", &decodeTime, &time) == 2)
            times.push_back(double(time) * unit);
    }

    constexpr size_t kSize = kReadWidth * kReadHeight;
    const std::string pixels = bytes.Read();
    std::vector<Picture> pictures;
    // Stops at the shorter of the two lists, so a picture cut off at the end is left out.
    for (size_t i = 0; i < times.size() && (i + 1) * kSize <= pixels.size(); ++i)
        pictures.push_back({ReadNumber(reinterpret_cast<const uint8_t*>(&pixels[i * kSize])), times[i]});
    return pictures;
}

constexpr int kReadSampleRate = 8000;
// A window lasts 0.05 s, so 20 make a second. Each pitch is a multiple of 20 Hz and fits a whole
// number of waves into it, which keeps neighbouring pitches from leaking into each other.
constexpr size_t kWindow = 400;  // samples
constexpr double kWindowSeconds = double(kWindow) / kReadSampleRate;

int ReadPitch(const int16_t* samples) {
    double energy = 0;
    for (size_t i = 0; i < kWindow; ++i) energy += double(samples[i]) * samples[i];
    const double level = std::sqrt(energy / kWindow);
    if (level <= 300) return kSilence;
    int loudest = kNoise;
    double most = 0;
    // Correlates the window with a sine and cosine of each pitch; taking both makes the result
    // independent of the phase.
    for (int pitch = 0; pitch < kPitches; ++pitch) {
        const double step = 2 * M_PI * GetFrequency(pitch) / kReadSampleRate;
        double real = 0, imaginary = 0;
        for (size_t i = 0; i < kWindow; ++i) {
            real += samples[i] * std::cos(step * double(i));
            imaginary += samples[i] * std::sin(step * double(i));
        }
        const double amount = std::hypot(real, imaginary) / kWindow;
        if (amount > most) most = amount, loudest = pitch;
    }
    // A pure tone of amplitude 9000 has a level of about 6364 and an amount of 4500, a ratio of
    // 0.7. Below 0.3 no single pitch dominates, and the window counts as noise.
    return most < level * 0.3 ? kNoise : loudest;
}

/// The pitch of each window.
std::vector<int> ReadSound(const std::string& file) {
    const Output output;
    // The resampler fills gaps with silence and starts at time 0, so a window's index times 0.05 s
    // is its time in the film. A remainder shorter than a window is dropped below.
    Decode(file, "-map 0:a:0 -af aresample=8000:async=1:first_pts=0 -ac 1 -f s16le " + output.GetURL());
    const std::string bytes = output.Read();
    const auto* samples = reinterpret_cast<const int16_t*>(bytes.data());
    std::vector<int> pitches;
    for (size_t i = 0; i + kWindow <= bytes.size() / 2; i += kWindow)
        pitches.push_back(ReadPitch(samples + i));
    return pitches;
}

bool IsNextPitch(int pitch, int next) {
    // Silence and noise have no successor, and pitch 39 is followed by 0.
    return pitch >= 0 && next == (pitch + 1) % kPitches;
}

/// Compares them where the pitch changes, for there the sound tells its time exactly.
double FindLargestOffset(const std::vector<Picture>& pictures, const std::vector<int>& pitches,
                         double frameRate) {
    double largest = 0;
    for (size_t i = 1; i < pitches.size(); ++i) {
        if (!IsNextPitch(pitches[i - 1], pitches[i]) || pitches[i] == 0) continue;
        const double time = double(i) * kWindowSeconds;
        // Searches from the end for the last picture that has begun by then; the millisecond
        // allows for rounded times.
        const auto shown = std::find_if(pictures.rbegin(), pictures.rend(),
                                        [&](const Picture& picture) { return picture.time <= time + 0.001; });
        // An unreadable picture, or one that began more than 0.1 s earlier, says nothing about the
        // offset here.
        if (shown == pictures.rend() || shown->number == kUnreadable || time - shown->time > 0.1) continue;
        // Positive when the pictures are ahead of the sound. The middle of the picture is
        // compared, so picture 75 at the change to pitch 3 gives 75.5 / 25 - 3 = 0.02. The
        // remainder removes whole rounds of pitches: picture 1025 with pitch 1 gives 40.02, which
        // becomes 0.02 as well.
        const double offset = std::remainder((shown->number + 0.5) / frameRate - pitches[i], kPitches);
        if (std::abs(offset) > std::abs(largest)) largest = offset;
    }
    return largest;
}

void PrintPictures(const std::vector<Picture>& pictures) {
    for (const Picture& picture : pictures) std::printf("%d %.4f\n", picture.number, picture.time);
}

void Measure(const std::string& file, double frameRate) {
    const std::vector<Picture> pictures = ReadPictures(file);
    const std::vector<int> pitches = ReadSound(file);
    std::set<int> numbers;
    for (const Picture& picture : pictures) numbers.insert(picture.number);
    numbers.erase(kUnreadable);
    const auto unreadable = std::count_if(pictures.begin(), pictures.end(), [](const Picture& picture) {
        return picture.number == kUnreadable;
    });
    int turns = 0;
    for (size_t i = 1; i < pictures.size(); ++i)
        turns += pictures[i].number != kUnreadable && pictures[i].number < pictures[i - 1].number;
    const auto silent = std::count(pitches.begin(), pitches.end(), kSilence);
    const auto noisy = std::count(pitches.begin(), pitches.end(), kNoise);
    const auto tones = std::ptrdiff_t(pitches.size()) - silent - noisy;
    std::printf("%zu %td %.2f %.2f %.2f %.2f %d\n", numbers.size(), unreadable,
                double(tones) * kWindowSeconds, double(silent) * kWindowSeconds,
                double(noisy) * kWindowSeconds, FindLargestOffset(pictures, pitches, frameRate), turns);
    PrintPictures(pictures);
}

void List(const std::string& file) {
    const std::vector<Picture> pictures = ReadPictures(file);
    std::printf("%zu pictures\n", pictures.size());
    for (size_t begin = 0, end; begin < pictures.size(); begin = end) {
        const int first = pictures[begin].number;
        // A run of readable pictures must count up by one, while unreadable ones just repeat. So
        // 7, 8, 9, 12 prints as 7-9 and 12-12, and a repeated picture begins a new run.
        const int step = first == kUnreadable ? 0 : 1;
        for (end = begin + 1; end < pictures.size(); ++end)
            if (pictures[end].number != first + step * int(end - begin)) break;
        std::printf("  %.2f-%.2f s: ", pictures[begin].time, pictures[end - 1].time);
        if (first == kUnreadable)
            std::printf("%zu unreadable\n", end - begin);
        else
            std::printf("%d-%d\n", first, pictures[end - 1].number);
    }

    const std::vector<int> pitches = ReadSound(file);
    std::printf("%.2f s of sound\n", double(pitches.size()) * kWindowSeconds);
    for (size_t begin = 0, end; begin < pitches.size(); begin = end) {
        for (end = begin + 1; end < pitches.size(); ++end)
            if (pitches[end] != pitches[end - 1] && !IsNextPitch(pitches[end - 1], pitches[end])) break;
        std::printf("  %.2f-%.2f s: ", double(begin) * kWindowSeconds, double(end) * kWindowSeconds);
        if (pitches[begin] < 0)
            std::puts(pitches[begin] == kSilence ? "silence" : "noise");
        else
            std::printf("seconds %d-%d\n", pitches[begin], pitches[end - 1]);
    }
}

void Read(const std::string& file) {
    PrintPictures(ReadPictures(file));
    for (const int pitch : ReadSound(file)) std::printf("%d ", pitch);
    std::puts("");
}

}  // namespace

int main(int count, char** arguments) {
    // A wrong number of arguments leaves the command empty, which matches nothing below and ends
    // in the usage text and exit code 2.
    const std::string_view command = count == 3 || count == 4 ? arguments[1] : "";
    if (command == "pictures") {
        WritePictures(std::atof(arguments[2]));
    } else if (command == "sound") {
        WriteSound(std::atof(arguments[2]));
    } else if (command == "measure") {
        Measure(arguments[2], count == 4 ? std::atof(arguments[3]) : kFrameRate);
    } else if (command == "list") {
        List(arguments[2]);
    } else if (command == "read") {
        Read(arguments[2]);
    } else if (command == "shown") {
        PrintPictures(ReadPictures(arguments[2]));
    } else {
        std::fputs(kUsage, stderr);
        return 2;
    }
}
