// Converts movies in a terminal, with the same parts that the window uses.
#include "conversion/ConversionRun.h"
#include "conversion/FollowUps.h"
#include "conversion/SourceAdder.h"
#include "conversion/SourceDescriptions.h"
#include "core/Languages.h"
#include "core/MediaTime.h"
#include "core/Texts.h"
#include "platform/base/MainLoop.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <string>
#include <string_view>

namespace {

constexpr const char* kUsage = R"(Usage: kavel-convert [options] FILE…

  --to FOLDER            where the results go; the current folder by default
  --preset CODE|NAME     the kind of output; --presets lists them
  --presets              list the presets and stop
  --encoder HW|QT|MC     USB encoder, fast or thorough software encoder
  --replace              overwrite a result of the same name
  --join                 all files become one result
  --audio N|LANG         choose a sound track; --info lists them
  --subtitle N|LANG|off  choose subtitles
  --cut FROM-TO          leave this range out (seconds or h:mm:ss); may be given several times
  --info                 print what the sources hold and stop
)";

enum ExitStatus { kAllConverted = 0, kSomethingFailed = 1, kWrongUsage = 2 };

struct UsageError {
    std::string text;
};

struct Options {
    std::vector<TFSSpec> files;
    TFSSpec folder;
    std::string preset, audio, subtitle;
    OSType encoder = 0;
    GorimMarkers cuts;
    bool listPresets = false, replace = false, join = false, info = false;
};

std::atomic<bool> interrupted = false;

void Print(FILE* out, const TCFString& text) {
    std::fprintf(out, "%s\n", text.GetUTF8CString().c_str());
}

TFSSpec Locate(const std::string& path) {
    if (path.starts_with("/") || path.starts_with("file://")) return TFSSpec(path);
    char* const current = realpath(".", nullptr);
    const std::string absolute = std::string(current ? current : "") + "/" + path;
    free(current);
    return TFSSpec(absolute);
}

/// "90.5", "1:30" or "1:02:03" in ticks of 90 kHz.
int64_t ParseTime(std::string_view text) {
    double seconds = 0;
    for (size_t start = 0; start <= text.size();) {
        const size_t end = std::min(text.find(':', start), text.size());
        double part = 0;
        const auto [rest, error] = std::from_chars(text.data() + start, text.data() + end, part);
        if (error != std::errc() || rest != text.data() + end || part < 0 || part > 1e6) {
            throw UsageError{"“" + std::string(text) + "” is no time; write seconds or h:mm:ss."};
        }
        seconds = seconds * 60 + part;
        start = end + 1;
    }
    return std::llround(seconds * kTicksPerSecond);
}

GorimMarker ParseCut(const std::string& text) {
    const size_t dash = text.find('-');
    if (dash == std::string::npos) throw UsageError{"--cut wants a range such as 0:30-1:15."};
    const GorimMarker cut = {ParseTime(std::string_view(text).substr(0, dash)),
                             ParseTime(std::string_view(text).substr(dash + 1))};
    if (cut.end <= cut.start) throw UsageError{"The range “" + text + "” ends before it begins."};
    return cut;
}

Options ParseOptions(int count, char** arguments) {
    Options options;
    options.folder = Locate(".");
    bool onlyFiles = false;
    for (int i = 1; i < count; ++i) {
        const std::string argument = arguments[i];
        const auto value = [&]() -> std::string {
            if (++i >= count) throw UsageError{argument + " needs a value."};
            return arguments[i];
        };
        if (onlyFiles || !argument.starts_with("--"))
            options.files.push_back(Locate(argument));
        else if (argument == "--")
            onlyFiles = true;
        else if (argument == "--to")
            options.folder = Locate(value());
        else if (argument == "--preset")
            options.preset = value();
        else if (argument == "--presets")
            options.listPresets = true;
        else if (argument == "--replace")
            options.replace = true;
        else if (argument == "--join")
            options.join = true;
        else if (argument == "--audio")
            options.audio = value();
        else if (argument == "--subtitle")
            options.subtitle = value();
        else if (argument == "--cut")
            options.cuts.Add(ParseCut(value()));
        else if (argument == "--info")
            options.info = true;
        else if (argument == "--help")
            std::exit((std::fputs(kUsage, stdout), kAllConverted));
        else if (argument == "--encoder") {
            const std::string name = value();
            if (name != "HW" && name != "QT" && name != "MC") throw UsageError{"--encoder is HW, QT or MC."};
            options.encoder = name == "HW" ? FourCC("TcHW") : name == "QT" ? FourCC("TcQT") : FourCC("TcMC");
        } else {
            throw UsageError{"There is no option " + argument + "."};
        }
    }
    options.cuts.Normalize();
    if (options.files.empty() && !options.listPresets) throw UsageError{"Which files?"};
    if (!options.folder.IsFolder())
        throw UsageError{"There is no folder " + options.folder.GetPOSIXPath() + "."};
    if (!options.info && !options.listPresets && !options.folder.IsWritable()) {
        throw UsageError{"The folder " + options.folder.GetPOSIXPath() +
                         " takes no new files; choose another one with --to."};
    }
    return options;
}

std::string CodeText(int32_t code) {
    if (IsCustomPresetNumber(code)) return "";
    return {char(code >> 24), char(code >> 16), char(code >> 8), char(code)};
}

void ListPresets() {
    for (const KavelSettings& preset : GetEncoderPresets()) {
        std::printf("%-4s  %s\n", CodeText(preset.code).c_str(), preset.name.GetUTF8CString().c_str());
    }
}

int32_t FindPreset(const std::string& text) {
    for (const KavelSettings& preset : GetEncoderPresets()) {
        if (CodeText(preset.code) == text || preset.name.Compare(text, TCFString::kIgnoreCase) == 0)
            return preset.code;
    }
    throw UsageError{"There is no preset “" + text + "”; --presets lists them."};
}

/// The index of the track that a number (from 1) or a language names; -1 for none.
template <class Entries>
int32_t FindTrack(const Entries& entries, int32_t count, const std::string& text) {
    bool isNumber = false;
    const int32_t number = TCFString(text).ToLong(10, &isNumber);
    if (isNumber) return number >= 1 && number <= count ? number - 1 : -1;
    uint32_t language = 0;
    for (char c : text) language = language << 8 | uint8_t(std::tolower(uint8_t(c)));
    if (text.size() == 2) language = ISO639TwoToThreeLetter(language);
    for (int32_t i = 0; i < count; ++i) {
        const uint32_t other = entries[size_t(i)].language;
        if (other != 0 && NormalizeLanguageCode(other) == NormalizeLanguageCode(language)) return i;
    }
    return -1;
}

/// False when a track that was asked for isn't there.
bool ChooseTracks(KavelAsset& item, const Options& options) {
    const BasicMovieInfo& info = item.GetMovieInfo();
    const auto missing = [&](const char* kind, const std::string& wanted) {
        std::fprintf(stderr, "%s has no %s “%s”; --info lists what it has.\n",
                     item.GetSourceSpec().GetName().GetUTF8CString().c_str(), kind, wanted.c_str());
        return false;
    };
    if (!options.audio.empty()) {
        const int32_t index = FindTrack(info.audio, info.audioCount, options.audio);
        if (index < 0) return missing("sound track", options.audio);
        item.SelectAudioTrack(index, false);
    }
    if (options.subtitle == "off") {
        item.SelectSubtitle(-1, false);
    } else if (!options.subtitle.empty()) {
        const int32_t index = FindTrack(info.subtitles, info.subtitleCount, options.subtitle);
        if (index < 0) return missing("subtitles", options.subtitle);
        item.SelectSubtitle(index, false);
    }
    return true;
}

void PrintInfo(const KavelAsset& item) {
    const BasicMovieInfo& info = item.GetMovieInfo();
    const auto line = [](const std::string& key, const TCFString& value) {
        std::printf("%s: %s\n", key.c_str(), value.GetUTF8CString().c_str());
    };
    line("file", item.GetSourceSpec().GetPath());
    line("name", item.GetDisplayName());
    line("duration", TCFString::Format("%.2f", item.GetDuration()));
    line("video", item.GetDescriptionText());
    for (int32_t i = 0; i < info.audioCount; ++i) {
        line("audio " + std::to_string(i + 1), DescribeAudioEntry(info.audio[size_t(i)]) +
                                                   (i == item.GetSelectedAudioTrack() ? " (chosen)" : ""));
    }
    for (int32_t i = 0; i < info.subtitleCount; ++i) {
        line("subtitle " + std::to_string(i + 1), DescribeSubtitleEntry(info.subtitles[size_t(i)]) +
                                                      (i == item.GetSelectedSubtitle() ? " (chosen)" : ""));
    }
    if (item.GetProgramNumber() != 0)
        line("title or program", TCFString::Format("%d", item.GetProgramNumber()));
    std::printf("\n");
}

/// Shows a run in the terminal.
class Terminal : public ConversionRunClient {
public:
    explicit Terminal(const SourceAdder::Rows& rows) : rows_(rows) {}

    bool HasEnded() const { return ended_; }
    size_t GetRowsDone() const { return rowsDone_; }
    OSStatus GetStatus() const { return status_; }
    void Begin() { ended_ = false; }

    void ShowMessage(const TCFString& message, const TCFString& explanation) override {
        ClearLine();
        const TCFString name =
            current_ < rows_.size() ? rows_[current_]->GetAsset(0)->GetSourceSpec().GetName() + ": " : "";
        Print(stderr, name + JoinSentences(message, explanation));
    }
    bool AskWhetherToGoOn(const TCFString& message, const TCFString& explanation) override {
        ShowMessage(message, explanation);
        return false;
    }
    void JobStarted(size_t row, const TFSSpec&) override { current_ = row; }
    void ProgressChanged(const ConversionProgress& progress) override {
        TCFString line = rows_[progress.row]->GetAsset(0)->GetDisplayName() +
                         TCFString::Format("  %d %%", int(progress.done * 100));
        if (progress.framesPerSecond > 0) line += TCFString::Format("  %d fps", progress.framesPerSecond);
        if (progress.secondsLeft) line += "  " + FormatDuration(*progress.secondsLeft, true) + " left";
        ShowLine(line);
    }
    void JobEnded(size_t, const TFSSpec& output, OSStatus status) override {
        ClearLine();
        if (status != noErr) return;
        std::printf("%s\n", output.GetPOSIXPath().c_str());
        std::fflush(stdout);
    }
    bool StartFollowUp(KavelAsset& item, const TFSSpec& output, bool last) override {
        const bool isStarted = followUps_.Start(item, output, last);
        ReportFollowUp();
        return isStarted;
    }
    bool IsFollowUpActive() override {
        const UploadProgress& progress = followUps_.GetProgress();
        if (progress.isActive)
            ShowLine(TCFString::Format("Uploading  %d %%", int(progress.GetFraction() * 100)));
        else
            ReportFollowUp();
        return progress.isActive;
    }
    void CancelFollowUp() override { followUps_.Cancel(); }
    bool HasFollowUpFailed() const { return hasFollowUpFailed_; }
    void RunEnded(OSStatus status, size_t rowsDone) override {
        status_ = status;
        rowsDone_ = rowsDone;
        current_ = rowsDone + 1;
        ended_ = true;
    }

private:
    void ReportFollowUp() {
        const TCFString failure = followUps_.GetFailure();
        ClearLine();
        if (failure.IsEmpty()) return;
        Print(stderr, failure);
        hasFollowUpFailed_ = true;
    }
    void ShowLine(const TCFString& line) {
        if (!isTerminal_ || line == shown_) return;
        ClearLine();
        std::fputs(line.GetUTF8CString().c_str(), stderr);
        std::fflush(stderr);
        shown_ = line;
    }
    void ClearLine() {
        if (!shown_.IsEmpty()) std::fputs("\r\x1b[K", stderr);
        shown_ = {};
    }

    const SourceAdder::Rows& rows_;
    const bool isTerminal_ = isatty(STDERR_FILENO);
    TCFString shown_;
    size_t current_ = 0, rowsDone_ = 0;
    OSStatus status_ = noErr;
    bool ended_ = false, hasFollowUpFailed_ = false;
    FollowUps followUps_;
};

/// Runs until every row was tried; one that fails doesn't keep the others waiting. True when all are
/// converted.
bool Convert(SourceAdder::Rows& rows, const Options& options) {
    bool all = true;
    Terminal terminal(rows);
    while (!rows.empty() && !interrupted) {
        ConversionRun run(rows, terminal);
        run.joinMode = options.join;
        run.showPreviews = false;
        terminal.Begin();
        run.StartEncoding();
        while (!terminal.HasEnded()) {
            platform::RunMainLoopSlice(0.05);
            if (interrupted) run.StopEncoding(false);
        }
        if (terminal.GetRowsDone() == rows.size()) break;
        all = false;
        if (options.join) break;
        rows.erase(rows.begin(), rows.begin() + long(terminal.GetRowsDone()) + 1);
    }
    return all && !interrupted && !terminal.HasFollowUpFailed();
}

int Main(const Options& options) {
    if (options.listPresets) {
        ListPresets();
        return kAllConverted;
    }
    const int32_t preset = options.preset.empty() ? 0 : FindPreset(options.preset);
    if (options.encoder) SetEncoderChoice(options.encoder);

    SourceAdder adder;
    adder.cancelled = [] { return interrupted.load(); };
    SourceAdder::Rows rows;
    bool all = true;
    std::vector<TFSSpec> files = options.files;
    std::erase_if(files, [&](const TFSSpec& file) {
        if (file.Exists()) return false;
        std::fprintf(stderr, "There is no file %s.\n", file.GetPOSIXPath().c_str());
        return !(all = false);
    });
    if (files.empty()) return kSomethingFailed;
    if (adder.AddFiles(files, rows) != noErr) all = false;
    for (const SourceNotAdded& entry : adder.GetNotAdded()) Print(stderr, SourceAdder::Describe(entry));
    if (all && rows.empty()) {
        Print(stderr, GetText(texts::kNoFilmsFound));
        all = false;
    }

    std::erase_if(rows, [&](const std::unique_ptr<KavelAssetGroup>& row) {
        for (const auto& item : row->GetAssets()) {
            if (!ChooseTracks(*item, options)) return !(all = false);
            if (preset) item->SelectPreset(preset);
            if (options.cuts.GetCount() > 0) item->SetCutRanges(options.cuts);
            if (item->GetDuration() > 0 && item->GetEffectiveDuration() <= 0) {
                std::fprintf(stderr, "The cuts leave nothing of %s.\n",
                             item->GetSourceSpec().GetName().GetUTF8CString().c_str());
                return !(all = false);
            }
            item->SetOutputSpec(options.folder);
            item->SetReplaceOutput(options.replace);
        }
        return false;
    });
    if (options.info) {
        for (const auto& row : rows) {
            for (const auto& item : row->GetAssets()) PrintInfo(*item);
        }
        return all ? kAllConverted : kSomethingFailed;
    }
    if (options.join && !all) {
        std::fputs("Nothing was joined, because a part would be missing.\n", stderr);
        return kSomethingFailed;
    }
    return Convert(rows, options) && all ? kAllConverted : kSomethingFailed;
}

}  // namespace

int main(int count, char** arguments) {
    std::signal(SIGINT, [](int) { interrupted = true; });
    std::signal(SIGTERM, [](int) { interrupted = true; });
    LXThreadsInitialize();
    COneShotMgr::CreateInstance();
    int status;
    try {
        status = Main(ParseOptions(count, arguments));
    } catch (const UsageError& error) {
        std::fprintf(stderr, "%s\n%s", error.text.c_str(), error.text == "Which files?" ? kUsage : "");
        status = kWrongUsage;
    } catch (const LException& exception) {
        const ConversionErrorText text = DescribeConversionError(exception.GetCode());
        Print(stderr, JoinSentences(text.message, text.explanation));
        status = kSomethingFailed;
    }
    COneShotMgr::DestroyInstance();
    LXThread::WaitForAll();
    return status;
}
