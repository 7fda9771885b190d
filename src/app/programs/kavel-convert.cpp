// Converts movies in a terminal, with the same parts that the window uses.
#include "Lib/AV/audio/decode/ACMP2Decoder.h"
#include "Lib/AV/codecs/audio/ACA52Decoder.h"
#include "Lib/YouTube/YouTubeService.h"
#include "conversion/items/SourceAdder.h"
#include "conversion/items/SourceDescriptions.h"
#include "conversion/run/ConversionRun.h"
#include "core/AppPreferences.h"
#include "core/Errors.h"
#include "core/MediaTime.h"
#include "core/SystemInfo.h"
#include "core/Texts.h"
#include "core/text/Languages.h"
#include "import/FormatNames.h"
#include "media/TrackChoice.h"
#include "platform/base/FileCalls.h"
#include "platform/base/MainLoop.h"
#include "platform/process/Descriptor.h"
#include "platform/process/Termination.h"

#include <getopt.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <string>
#include <string_view>

namespace {

enum ExitStatus { kAllConverted = 0, kSomethingFailed = 1, kWrongUsage = 2, kPartsAreMissing = 3 };

struct UsageError {
    TCFString text;
};

struct Options {
    std::vector<std::string> files;
    TFSSpec folder;
    TCFString preset, audio, subtitle;
    OSType encoder = 0;
    GorimMarkers cuts;
    bool help = false, version = false, listPresets = false, replace = false, join = false, info = false;

    bool Converts() const { return !help && !version && !listPresets && !info; }
    bool WantsSubtitles() const {
        return !subtitle.IsEmpty() && subtitle.Compare("off", TCFString::kIgnoreCase) != 0;
    }
};

constexpr struct {
    const char* name;
    OSType choice;
} kEncoders[] = {{"MC", kThoroughEncoder}, {"QT", kFastEncoder}, {"HW", kHardwareEncoder}};

// ---- Printing ----

void Print(FILE* out, const TCFString& text) {
    std::fprintf(out, "%s\n", MakePrintable(text).c_str());
}

/// Camera cards give the same names again and again: the path tells which file is meant.
void PrintAbout(const TFSSpec& file, const TCFString& text) {
    Print(stderr, file.GetPath() + ": " + text);
}

/// At most that many columns; whatever may be a wide character counts as one.
TCFString Shorten(const TCFString& text, int columns) {
    constexpr char16_t kFirstWide = 0x1100;
    const auto isSecondHalf = [&](int32_t i) { return (text[size_t(i)] & 0xFC00) == 0xDC00; };
    int32_t fitting = 0;
    for (int32_t i = 0, used = 0; i < text.GetLength(); ++i) {
        if (isSecondHalf(i)) continue;
        if (used < columns) fitting = i;
        used += text[size_t(i)] < kFirstWide ? 1 : 2;
        if (used > columns) return columns > 0 ? text.SubString(0, fitting) + "…" : "";
    }
    return text;
}

// ---- Options ----

TCFString Shown(std::string_view argument) {
    return TCFString::FromDamagedUTF8(argument);
}

TFSSpec Locate(const std::string& path) {
    std::error_code error;
    return TFSSpec(path.starts_with("file://") ? path : std::filesystem::absolute(path, error).native());
}

/// "90.5", "90,5", "1:30" or "1:02:03" in ticks of 90 kHz.
int64_t ParseTime(std::string text) {
    std::ranges::replace(text, ',', '.');
    double seconds = 0;
    for (size_t start = 0; start <= text.size();) {
        const size_t end = std::min(text.find(':', start), text.size());
        double part = 0;
        const auto [rest, error] = std::from_chars(text.data() + start, text.data() + end, part);
        seconds = seconds * 60 + part;
        if (error != std::errc() || rest != text.data() + end || !(part >= 0 && seconds <= 1e6))
            throw UsageError{GetText(texts::kNoTime, Shown(text))};
        start = end + 1;
    }
    return std::llround(seconds * kTicksPerSecond);
}

GorimMarker ParseCut(std::string_view text) {
    const size_t dash = text.find('-');
    if (dash == text.npos || dash == 0) throw UsageError{GetText(texts::kNoRange)};
    const std::string_view end = text.substr(dash + 1);
    const GorimMarker cut = {ParseTime(std::string(text.substr(0, dash))),
                             end.empty() ? GorimMarkers::kBehindAnyEnd : ParseTime(std::string(end))};
    if (cut.end <= cut.start) throw UsageError{GetText(texts::kBackwardRange, Shown(text))};
    return cut;
}

bool IsSameName(const TCFString& a, const TCFString& b) {
    return a.Compare(b, TCFString::kIgnoreCase) == 0;
}

OSType FindEncoder(const TCFString& name) {
    for (const auto& encoder : kEncoders) {
        if (IsSameName(name, encoder.name)) return encoder.choice;
    }
    throw UsageError{GetText(texts::kNoSuchEncoder)};
}

enum OptionName {
    kTo = 256,
    kPreset,
    kPresets,
    kReplace,
    kJoin,
    kAudio,
    kSubtitle,
    kCut,
    kInfo,
    kEncoder,
    kVersion,
    kHelp
};

constexpr option kOptions[] = {{"to", required_argument, nullptr, kTo},
                               {"preset", required_argument, nullptr, kPreset},
                               {"presets", no_argument, nullptr, kPresets},
                               {"encoder", required_argument, nullptr, kEncoder},
                               {"replace", no_argument, nullptr, kReplace},
                               {"join", no_argument, nullptr, kJoin},
                               {"audio", required_argument, nullptr, kAudio},
                               {"subtitle", required_argument, nullptr, kSubtitle},
                               {"cut", required_argument, nullptr, kCut},
                               {"info", no_argument, nullptr, kInfo},
                               {"version", no_argument, nullptr, kVersion},
                               {"help", no_argument, nullptr, kHelp},
                               {}};

TFSSpec FindFolder(const std::string& path) {
    const TFSSpec folder = Locate(path);
    if (folder.MayBeFolder()) return folder;
    throw UsageError{GetText(folder.Exists() ? texts::kIsNoFolder : texts::kNoSuchFolder, Shown(path))};
}

/// Such a disk may die under the program, and nobody asks it here.
bool LeadsToOtherDisk(const std::string& path) {
    const std::string_view scheme = "file://";
    const std::string location = path.starts_with(scheme) ? path.substr(scheme.size()) : path;
    std::error_code error;
    return !platform::FindOtherDisk(std::filesystem::absolute(location, error)).empty();
}

Options ParseOptions(int count, char** arguments) {
    Options options;
    std::string folder = ".";
    opterr = 0;  // the messages are ours
    for (int name, place = 0; (name = getopt_long(count, arguments, ":h", kOptions, &place)) != -1;) {
        const std::string last = arguments[optind - 1];
        if (name == ':' || (optarg && !*optarg))
            throw UsageError{
                GetText(texts::kOptionNeedsValue, optarg ? "--" + Shown(kOptions[place].name) : Shown(last))};
        switch (name) {
            case kTo:
                folder = optarg;
                break;
            case kPreset:
                options.preset = Shown(optarg);
                break;
            case kPresets:
                options.listPresets = true;
                break;
            case kEncoder:
                options.encoder = FindEncoder(optarg);
                break;
            case kReplace:
                options.replace = true;
                break;
            case kJoin:
                options.join = true;
                break;
            case kAudio:
                options.audio = Shown(optarg);
                break;
            case kSubtitle:
                options.subtitle = Shown(optarg);
                break;
            case kCut:
                options.cuts.Add(ParseCut(optarg));
                break;
            case kInfo:
                options.info = true;
                break;
            case kVersion:
                return (options.version = true), options;
            case 'h':
            case kHelp:
                return (options.help = true), options;
            default:
                // Else optopt is 0, or the name of an option that takes no value.
                const bool isLetter = optopt != 0 && optopt < kTo;  // below 0 in "-é"
                throw UsageError{GetText(texts::kNoSuchOption,
                                         isLetter ? Shown(std::string{'-', char(optopt)}) : Shown(last))};
        }
    }
    options.files.assign(arguments + optind, arguments + count);
    if (std::ranges::count(options.files, "") > 0) throw UsageError{GetText(texts::kEmptyFileName)};
    options.cuts.Normalize();
    if (options.files.empty() && !options.listPresets) throw UsageError{GetText(texts::kWhichFiles)};
    // A folder may hold links to other disks, or such a disk itself.
    const auto mayLeadToOtherDisk = [](const std::string& path) {
        return LeadsToOtherDisk(path) || Locate(path).IsFolder();
    };
    if (LeadsToOtherDisk(folder) || std::ranges::any_of(options.files, mayLeadToOtherDisk))
        platform::GoOnInChild();
    options.folder = FindFolder(folder);
    const OSStatus status = options.folder.GetStatus();
    const bool isAway = status == kErrNoSuchVolume || status == kErrRead;  // it may come back during the run
    if (options.Converts() && !isAway && !options.folder.IsWritable())
        throw UsageError{GetText(texts::kFolderLocked, options.folder.GetPath())};
    return options;
}

std::string CodeText(int32_t code) {
    if (IsCustomPresetNumber(code)) return "";
    return GetFourCCText(code);
}

void PrintHelp() {
    const auto chosen =
        std::ranges::find(kEncoders, GetEncoderChoice(), [](const auto& row) { return row.choice; });
    const TCFString help = GetText(texts::kUsage, GetDefaultPreset().name,
                                   (chosen == std::end(kEncoders) ? kEncoders : chosen)->name);
    std::puts(help.GetUTF8CString().c_str());
}

void ListPresets() {
    const int32_t usual = GetDefaultPreset().code;
    const bool hasVideoService = IsVideoServiceSetUp();
    for (const KavelSettings& preset : GetEncoderPresets()) {
        if (IsVideoSharingPreset(preset) && !hasVideoService) continue;
        std::printf("%-4s  ", CodeText(preset.code).c_str());
        Print(stdout, preset.code == usual ? preset.name + " " + GetText(texts::kDefaultMark) : preset.name);
    }
}

int32_t FindPreset(const TCFString& text) {
    for (const KavelSettings& preset : GetEncoderPresets()) {
        if (IsSameName(CodeText(preset.code), text) || IsSameName(preset.name, text)) return preset.code;
    }
    throw UsageError{GetText(texts::kNoSuchPreset, text)};
}

// ---- Items ----

/// The index of the track that a number (from 1), a language's code or its name means; -1 for none. Among
/// those in one language the usual rule decides.
template <class Track>
int32_t FindTrack(std::span<const Track> tracks, const TCFString& text) {
    bool isNumber = false;
    const int32_t number = text.ToLong(10, &isNumber), count = int32_t(tracks.size());
    if (isNumber) return number >= 1 && number <= count ? number - 1 : -1;
    uint32_t code = 0;
    for (char c : text.GetUTF8CString()) code = code << 8 | uint8_t(std::tolower(uint8_t(c)));
    code = text.GetLength() == 2 ? ISO639TwoToThreeLetter(code) : text.GetLength() == 3 ? code : 0;
    std::vector<Track> matches;
    std::vector<int32_t> places;
    for (int32_t i = 0; i < count; ++i) {
        const uint32_t language = tracks[size_t(i)].language;
        if (language == 0) continue;
        if ((code == 0 || NormalizeLanguageCode(language) != NormalizeLanguageCode(code)) &&
            !IsSameName(CopyLanguageDisplayName(language), text))
            continue;
        matches.push_back(tracks[size_t(i)]);
        places.push_back(i);
    }
    return places.empty() ? -1 : places[size_t(ChooseTrack(std::span<const Track>(matches)))];
}

bool lacksTracks = false;  // that were asked for

/// False when a track that was asked for isn't there, and the film is left out. What was found in a folder or
/// disc goes without it, and a part of a joined film may have none of its kind. Of a title's clips the first
/// one tells.
bool ChooseTracks(KavelAsset& item, bool isFirstClip, const Options& options) {
    const BasicMovieInfo& info = item.GetMovieInfo();
    const auto mayGoOn = [&](int32_t index, int32_t count, TextID missing, const TCFString& wanted) {
        if (index >= 0) return true;
        const auto isItem = [&](const std::string& path) { return Locate(path) == item.GetSourceSpec(); };
        const bool wasNamed = std::ranges::any_of(options.files, isItem);
        const TCFString name = wasNamed ? item.GetSourceSpec().GetName() : item.GetDisplayName();
        if (isFirstClip || wasNamed) PrintAbout(item.GetSourceSpec(), GetText(missing, name, wanted));
        if (options.join) return count == 0;
        lacksTracks = true;
        return !wasNamed;
    };
    if (!options.audio.IsEmpty()) {
        const int32_t index = FindTrack(info.GetAudio(), options.audio);
        if (!mayGoOn(index, info.audioCount, texts::kNoSuchAudio, options.audio)) return false;
        item.SelectAudioTrack(index, false);
    }
    if (options.WantsSubtitles()) {
        const int32_t index = FindTrack(info.GetSubtitles(), options.subtitle);
        if (!mayGoOn(index, info.subtitleCount, texts::kNoSuchSubtitles, options.subtitle)) return false;
        item.SelectSubtitle(index, false);
        item.LetSubtitlesPass();
    } else if (!options.subtitle.IsEmpty()) {
        item.SelectSubtitle(-1, false);
    }
    return true;
}

/// What was asked for has to be in one part of a joined film at least.
bool HasChosenTracks(const SourceAdder::Rows& rows, const Options& options) {
    const auto isInOne = [&](int32_t (KavelAsset::*getCount)() const) {
        return std::ranges::any_of(rows, [&](const auto& row) {
            return std::ranges::any_of(row->GetAssets(),
                                       [&](const auto& item) { return ((*item).*getCount)() > 0; });
        });
    };
    return (options.audio.IsEmpty() || isInOne(&KavelAsset::GetAudioTrackCount)) &&
           (!options.WantsSubtitles() || isInOne(&KavelAsset::GetSubtitleCount));
}

/// The keys are for scripts, and the same in every language.
void PrintInfo(const KavelAsset& item) {
    const BasicMovieInfo& info = item.GetMovieInfo();
    const auto line = [](const TCFString& key, const TCFString& value, bool isChosen = false) {
        Print(stdout, key + ": " + value + (isChosen ? " " + GetText(texts::kChosenMark) : ""));
    };
    line("file", item.GetSourceSpec().GetPath());
    line("name", item.GetDisplayName());
    line("duration", TCFString::Format("%.2f", item.GetDuration()));
    line("video", item.GetDescriptionText());
    for (int32_t i = 0; i < info.audioCount; ++i) {
        line("audio " + std::to_string(i + 1), DescribeAudioEntry(info.audio[size_t(i)]),
             i == item.GetSelectedAudioTrack());
    }
    for (int32_t i = 0; i < info.subtitleCount; ++i) {
        line("subtitle " + std::to_string(i + 1), DescribeSubtitleEntry(info.subtitles[size_t(i)]),
             i == item.GetSelectedSubtitle());
    }
    if (item.GetProgramNumber() != 0)
        line("title or program", TCFString::Format("%d", item.GetProgramNumber()));
    std::printf("\n");
}

// ---- Converting ----

/// Shows a run in the terminal.
class Terminal : public ConversionRunClient {
public:
    explicit Terminal(const SourceAdder::Rows& rows) : rows_(rows) {}

    // In any run.
    bool HasFailed() const { return hasFailed_; }
    bool ArePartsMissing() const { return arePartsMissing_; }
    void ShowWaitForDisk(bool isWaiting) {
        if (isWaiting)
            ShowWait(GetText(texts::kWaitingForDisk));
        else
            ClearLine();
    }

    bool AskWhetherToGoOn(const TCFString& message, const TCFString& explanation) override {
        Print(stderr, Compose({message, JoinSentences(explanation, GetText(texts::kGoesOn))}));
        return true;
    }
    bool MayUnlockKeyring() override { return isatty(STDIN_FILENO); }
    void Report(const ConversionReport& report) override {
        ClearLine();
        PrintAbout(report.file, Compose(report.text));
        arePartsMissing_ |= report.kind == ConversionReport::kLoss && !report.text.isHint;
    }
    void WaitingForDisk(const TCFString& name) override {
        ShowWait(GetText(texts::kWaitingForDiskWith, name));
    }
    void ProgressChanged(const ConversionProgress& progress) override {
        TCFString figures = TCFString::Format("  %d %%", int(progress.done * 100));
        if (progress.framesPerSecond > 0) figures += "  " + CopyFrameRateLabel(progress.framesPerSecond);
        if (progress.secondsLeft)
            figures += "  " + GetText(texts::kTimeLeft, FormatDuration(*progress.secondsLeft, true));
        ShowLine(rows_[progress.row]->GetAsset(0)->GetDisplayName(), figures);
    }
    void JobEnded(size_t, const TFSSpec& output, OSStatus status) override {
        ClearLine();
        if (status != noErr) return;
        // A script needs the bytes as they are.
        std::puts((isatty(STDOUT_FILENO) ? MakePrintable(output.GetPath()) : output.GetPOSIXPath()).c_str());
        std::fflush(stdout);
    }
    void UploadChanged(size_t, const UploadProgress& progress) override {
        ShowLine(GetText(texts::kUploading), TCFString::Format("  %d %%", int(progress.GetFraction() * 100)));
    }
    void RunEnded(OSStatus status, const std::vector<bool>&) override {
        ClearLine();
        hasFailed_ |= status != noErr;
    }

private:
    static TCFString Compose(const ConversionErrorText& text) {
        return JoinSentences(text.message, text.explanation.FindAndReplace(GetText(texts::kInPreferences),
                                                                           GetText(texts::kWithToOption)));
    }
    /// To be called again and again. Without a terminal it is told once, when the disk isn't just slow.
    void ShowWait(const TCFString& text) {
        constexpr double kSlow = 10, kLongestGap = 1;  // seconds
        const double now = GetCurrentAbsoluteTime(), last = std::exchange(lastWaitAt_, now);
        if (now > last + kLongestGap) waitBeganAt_ = now;
        const double slowAt = waitBeganAt_ + kSlow;
        if (!isatty(STDERR_FILENO) && last < slowAt && now >= slowAt) Print(stderr, text);
        ShowLine(text, {});
    }
    /// A line that wrapped couldn't be taken back.
    void ShowLine(const TCFString& name, const TCFString& figures) {
        winsize size{};
        if (ioctl(STDERR_FILENO, TIOCGWINSZ, &size) != 0) return;  // no terminal
        const int columns = (size.ws_col > 0 ? size.ws_col : 80) - 1;
        const TCFString line = Shorten(name, columns - figures.GetLength()) + Shorten(figures, columns);
        if (line == shown_) return;
        ClearLine();
        std::fputs(MakePrintable(line).c_str(), stderr);
        shown_ = line;
    }
    void ClearLine() {
        if (!shown_.IsEmpty()) std::fputs("\r\x1b[K", stderr);
        shown_ = {};
    }

    const SourceAdder::Rows& rows_;
    TCFString shown_;
    double waitBeganAt_ = 0, lastWaitAt_ = 0;
    bool hasFailed_ = false, arePartsMissing_ = false;
};

void Convert(ConversionRun& run, const std::vector<TFSSpec>& sources) {
    for (const TFSSpec& source : sources) run.keptFiles.Add(source);
    run.StartEncoding();
    while (run.IsConverting()) {
        platform::RunMainLoopSlice(0.02);
        if (platform::IsTerminationRequested()) run.StopEncoding(false);
    }
}

/// False when a film lacks a track that was asked for.
bool ApplyOptions(const Options& options, int32_t preset, SourceAdder::Rows& rows) {
    const size_t count = std::erase_if(rows, [&](const std::unique_ptr<KavelAssetGroup>& row) {
        for (const auto& item : row->GetAssets()) {
            item->BeginWithPreset(preset);
            const bool isFirstClip = item == row->GetAssets().front();
            if (!ChooseTracks(*item, isFirstClip, options)) return true;
            if (options.cuts.GetCount() > 0) item->SetCutRanges(options.cuts);
            item->SetOutputSpec(options.folder);
            item->SetReplaceOutput(options.replace);
        }
        return false;
    });
    return count == 0 && !lacksTracks;
}

/// Without those that aren't there. Of one that can't be read the adder tells why.
std::vector<TFSSpec> FindFiles(const Options& options) {
    std::vector<TFSSpec> files;
    for (const std::string& path : options.files) {
        if (const TFSSpec file = Locate(path); file.GetStatus() == kErrNotFound)
            Print(stderr, GetText(texts::kNoSuchFile, Shown(path)));
        else
            files.push_back(file);
    }
    return files;
}

/// Or shows what they hold.
ExitStatus ConvertFiles(const Options& options, int32_t preset) {
    std::vector<TFSSpec> files = FindFiles(options);
    SourceAdder::Rows rows;
    Terminal terminal(rows);
    ConversionRun run(rows, terminal);
    run.joinMode = options.join;
    run.showPreviews = false;
    SourceAdder adder;
    adder.cancelled = platform::IsTerminationRequested;
    adder.waitingForDisk = [&](bool isWaiting) { terminal.ShowWaitForDisk(isWaiting); };
    bool all = files.size() == options.files.size(), lacksSound = false;
    bool lacksDevice = options.encoder == kHardwareEncoder;
    // Films of silent disks have a second turn behind all others; joined ones go together.
    for (bool isLastTurn = options.join;; isLastTurn = true) {
        adder.diskPatience = DiskPatience().Get(!isLastTurn);
        rows.clear();
        adder.AddFiles(adder.FindReachable(files), rows);
        files = isLastTurn ? std::vector<TFSSpec>() : adder.TakeSilentSources();
        for (const SourceNotAdded& entry : adder.GetNotAdded()) {
            PrintAbout(entry.source, Describe(entry));
            lacksSound |= entry.reason == SourceNotAdded::kUndecodableAudio;
        }
        all &= GetAddingStatus(adder.GetNotAdded()) == noErr;
        all &= ApplyOptions(options, preset, rows);
        if (platform::IsTerminationRequested()) return kSomethingFailed;

        if (options.info) {
            for (const auto& row : rows) {
                for (const auto& item : row->GetAssets()) PrintInfo(*item);
            }
        } else if (options.join && !(all && HasChosenTracks(rows, options))) {
            Print(stderr, GetText(texts::kNothingJoined));
            return kSomethingFailed;
        } else {
            if (!rows.empty() && std::exchange(lacksDevice, false))
                Print(stderr, GetText(texts::kEncodesWithoutDevice));
            for (const TFSSpec& later : files)
                run.keptFiles.AddSilent(later);  // their disk may answer meanwhile
            Convert(run, adder.GetSeenFiles());
        }
        if (files.empty()) break;
    }
    if (!all || terminal.HasFailed()) return kSomethingFailed;
    const bool arePartsMissing = terminal.ArePartsMissing() || (lacksSound && options.Converts());
    return arePartsMissing ? kPartsAreMissing : kAllConverted;
}

int Main(const Options& options) {
    if (options.encoder) SetEncoderChoice(options.encoder);
    if (options.help) return PrintHelp(), kAllConverted;
    if (options.version) return std::printf("Kavel %s\n", GetBundleVersionCString()), kAllConverted;
    if (options.listPresets) return ListPresets(), kAllConverted;
    // Without a preset not the window's last one: that may send the results to a server.
    const int32_t preset = options.preset.IsEmpty() ? GetDefaultPreset().code : FindPreset(options.preset);

    IgnorePreferredStreams();

    av::RegisterMPEGAudioDecoderComponent();
    av::RegisterAC3DecoderComponent();

    return ConvertFiles(options, preset);
}

}  // namespace

int main(int count, char** arguments) {
    platform::FillClosedStreams();
    platform::CatchTerminationSignals();
    // A full disk and a closed connection are errors of the write that meets them.
    std::signal(SIGPIPE, SIG_IGN);
    std::signal(SIGXFSZ, SIG_IGN);
    LXThreadsInitialize();
    int status = kSomethingFailed;
    const OSStatus error = CatchStatus("kavel-convert", [&] {
        COneShotMgr::CreateInstance();
        try {
            status = Main(ParseOptions(count, arguments));
        } catch (const UsageError& usage) {
            Print(stderr, usage.text);
            status = kWrongUsage;
        }
        if (std::fflush(stdout) == 0 && !std::ferror(stdout)) return;
        Print(stderr, GetText(texts::kCannotPrint));
        status = kSomethingFailed;
    });
    if (error != noErr) Print(stderr, DescribeConversionError(error, {}).explanation);
    COneShotMgr::DestroyInstance();
    // One that waits for a disk which doesn't answer never ends.
    constexpr LXTime kPatience = 8'000'000'000;  // a stopped upload tidies up for up to 6 s
    const bool haveAllEnded = LXThread::WaitForAll(GetCurrentLXTime() + kPatience);
    platform::AnnounceEnd(status);
    platform::EndBySignal();
    if (!haveAllEnded) std::_Exit(status);
    return status;
}
