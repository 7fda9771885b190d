// Plays one file in a bare window, with the player that the preview would take.
//
//     kavel-play FILE [WIDTH HEIGHT]
//
// It reads commands from its standard input, one a line, and ends with that: play, pause, seek SECONDS,
// subtitle INDEX, and shapes, which prints the width over the height of the picture here and in the list.
#include "core/Errors.h"
#include "core/MediaTime.h"
#include "platform/ui/Application.h"
#include "preview/OVGorimPlayerView.h"
#include "preview/index/KavelMPEGParserTask.h"

#include <filesystem>
#include <iostream>
#include <sstream>
#include <thread>

namespace {

void Obey(CKavelPlayer& player, const std::string& line) {
    std::istringstream words(line);
    std::string command;
    double number = 0;
    words >> command >> number;
    if (command == "play" || command == "pause") player.SetPaused(command == "pause");
    if (command == "seek") player.Seek(player.GetTimes().start + int64_t(number * kTicksPerSecond));
    if (command == "subtitle") player.SelectSubtitle(int32_t(number));
}

/// Once the film plays. The list knows it only from its analysis, as long as nobody has opened the preview.
void PrintShapes(const TFSSpec& source, CKavelPlayer& player) {
    KavelAsset row;
    if (row.AnalyzeSource(source) != noErr) return;
    const auto print = [&] {
        const platform::Size listed = row.GetPreviewImage(true).GetSize();
        const PlayerTimes times = player.GetTimes();
        if (listed.height == 0 || times.current == times.start) return false;
        std::cout << 1 / player.GetStreamInfo().ratio << ' ' << listed.width / listed.height << std::endl;
        return true;
    };
    while (!RunOnMainThread(print)) LXThread::SleepMilliseconds(10);
}

void Play(const std::string& path, HISize size) {
    KavelAsset item;
    if (const OSStatus status = item.AnalyzeSource(TFSSpec(std::filesystem::absolute(path).string())))
        ThrowLException(status);
    if (item.IsMPEGAnalysed()) {
        KavelMPEGParserTask task(item);
        while (!task.IsDone()) LXThread::SleepMilliseconds(10);
        item.SetStreamInfo(task.GetIndex());
    }
    const OVCocoaPlayerDebugWindowController controller(size);
    controller.GetPlayerView().SetKavelAsset(item);
    CKavelPlayer* const player = controller.GetPlayerView().GetPlayer();
    if (!player) ThrowLException(kErrNoUsableStream);

    std::jthread input([&] {
        for (std::string line; std::getline(std::cin, line);) {
            if (line == "shapes")
                PrintShapes(item.GetSourceSpec(), *player);
            else
                RunOnMainThread([&] { return Obey(*player, line), 0; });
        }
        RunOnMainThread([&] { return controller.GetWindow().QuitModalLoop(), 0; });
    });
    controller.GetWindow().ChangeAttributes(0, platform::kWindowCloseBox);
    controller.GetWindow().RunModalLoop();
}

}  // namespace

int main(int count, char** arguments) {
    if ((count != 2 && count != 4) || !platform::StartApplication("kavel-play", "kavel-play")) {
        std::cerr << "usage, on a display: kavel-play FILE [WIDTH HEIGHT]\n";
        return 2;
    }
    LXThreadsInitialize();
    COneShotMgr::CreateInstance();
    const HISize size =
        count == 4 ? HISize{std::atof(arguments[2]), std::atof(arguments[3])} : HISize{960, 540};
    const bool hasPlayed = CatchAndReport("kavel-play", [&] { Play(arguments[1], size); });
    COneShotMgr::DestroyInstance();
    LXThread::WaitForAll();  // the closed player ends on a thread of its own
    return hasPlayed ? 0 : 1;
}
