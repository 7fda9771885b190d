// What a person waits for in the window. Each ratio is the allowed time by the measured one.
#include "Bench.h"
#include "app/mainwindow/KavelMainWindow.h"
#include "app/shell/KavelApp.h"
#include "core/AppPreferences.h"
#include "platform/ui/Application.h"
#include "support/RunningKavel.h"

namespace {

constexpr const char* kGrainyFilm =
    "-f lavfi -i testsrc2=size=1920x1080:rate=25:duration=12,noise=alls=12:allf=t -f lavfi -i sine=d=12 "
    "-c:v libx264 -preset veryfast -crf 20 ";

/// The longest time for which the main loop didn't come round while the action ran.
double MeasureStall(const char* what, const std::function<void()>& action) {
    double last = GetWallSeconds(), longest = 0;
    const double start = last;
    const auto note = [&] {
        longest = std::max(longest, GetWallSeconds() - std::exchange(last, GetWallSeconds()));
    };
    TimerTask clock(note);
    clock.Start(0.005, true);
    action();
    note();
    std::printf("# %s: %.1f s, the longest stall %.0f ms\n", what, last - start, longest * 1000);
    return longest;
}

void ServeWhile(const std::function<bool()>& holds) {
    while (holds()) platform::RunMainLoopSlice(0.02);
}

double MeasureStalls() {
    const ScratchFolder folder;
    platform::StartApplication("Kavel", kApplicationID);
    std::filesystem::create_directory(folder / "films");
    RunFFmpeg(kGrainyFilm + Quoted(folder / "film.mp4"));
    const char* const endings[] = {".mp4", ".mkv", ".ts"};
    for (const char* ending : endings)
        RunFFmpeg("-i " + Quoted(folder / "film.mp4") + " -c copy " + Quoted(folder / "copy" + ending));
    for (int i = 0; i < 500; ++i)
        std::filesystem::create_hard_link(folder / "copy" + endings[i % 3],
                                          folder / "films/" + std::to_string(i) + endings[i % 3]);

    SetEULAAcceptedForCurrentBuild();
    KavelApp application;
    application.Initialize();
    application.FinishStartup();
    KavelMainWindow& window = *application.GetMainWindow();
    platform::RunMainLoopSlice(0.5);
    TKavelTable& table = *TKavelTable::FromHIView(window.FindSubview(MakeViewID("KaVT")));

    const double stalls[] = {
        MeasureStall("adding 500 files", [&] { window.AddFiles({TFSSpec(folder / "films")}, -1, true); }),
        MeasureStall("scrolling through 40 previews",
                     [&] {
                         for (int row = 100; row < 140; ++row) {
                             table.ScrollRowIntoView(row);
                             ServeWhile([&] { return window.GetGroup(row)->HasPreview(); });
                         }
                     }),
        MeasureStall("converting three", [&] {
            window.ClearList(window.GetItemCount() - 3);
            window.StartEncoding(false);
            ServeWhile([&] { return window.IsEncoding(); });
        })};
    application.WillTerminate();
    return 0.1 / std::ranges::max(stalls);
}

}  // namespace

// The application runs inside a second process of the benchmark, which has the desktop for itself.
BENCHMARK_RATIO("window-stalls") {
    if (std::getenv("KAVEL_BENCH_HAS_DESKTOP")) return MeasureStalls();
    const std::string output =
        TestDesktop().Run("KAVEL_BENCH_HAS_DESKTOP=1 " +
                          Quoted(std::filesystem::canonical("/proc/self/exe")) + " window-stalls");
    std::fputs(output.substr(0, output.rfind("window-stalls")).c_str(), stdout);
    return std::stod(output.substr(output.rfind(' ')));
}

BENCHMARK_RATIO("window-start") {
    RunningKavel desktop;
    desktop.Agree();
    constexpr uint32_t kListColor = 0x17181B;
    double best = 1e9;
    for (int round = 0; round < 7; ++round) {
        const double start = GetWallSeconds();
        Process& kavel = desktop.Launch();
        if (!Eventually([&] { return !desktop.GetScreen().Find(kListColor).IsEmpty(); })) return 0;
        best = std::min(best, GetWallSeconds() - start);
        desktop.Call("Quit");
        kavel.WaitForEnd();
    }
    std::printf("# %.0f ms from the start to the painted window\n", best * 1000);
    return 0.5 / best;
}

// Against the terminal; 0.97 is the least that is allowed.
BENCHMARK_RATIO("window-conversion") {
    RunningKavel desktop;
    desktop.Agree();
    const std::string film = desktop / "film.mp4", out = desktop / "out";
    std::filesystem::create_directory(out);
    RunFFmpeg(kGrainyFilm + Quoted(film));
    desktop.Launch("", "QT_LINUX_ACCESSIBILITY_ALWAYS_ON=0");
    if (!Eventually([&] { return desktop.Get("IsEncoding") == "false"; })) return 0;
    const auto inWindow = [&] {
        desktop.AddFile(film, out, "H720");
        desktop.Call("StartEncoding", "boolean:true");
        // Asking the program would cost it time.
        while (!std::filesystem::remove(out + "/film.mp4")) usleep(5000);
    };
    const auto inTerminal = [&] {
        desktop.Run(RunningKavel::GetProgram("kavel-convert") + " --preset H720 --to " + Quoted(out) + " " +
                    Quoted(film));
        std::filesystem::remove(out + "/film.mp4");
    };
    return CompareSpeed(inWindow, inTerminal, GetWallSeconds, 5);
}
