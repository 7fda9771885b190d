// How long a preview picture holds the main thread, against the tenth of a second that it may.
#include "Bench.h"
#include "conversion/items/SourceAdder.h"
#include "platform/base/MainLoop.h"
#include "support/Tools.h"

namespace {

BENCHMARK_RATIO("poster/main-thread") {
    constexpr double kAllowed = 0.1;
    const ScratchFolder folder;
    RunFFmpeg(
        "-f lavfi -i color=0x101010:s=1920x1080:r=50:d=9,noise=alls=12:allf=t -c:v libx264 -preset veryfast "
        "-b:v 10M -x264-params keyint=infinite:scenecut=0 " +
        (folder / "dark.mp4"));
    std::vector<TFSSpec> files = {TFSSpec(folder / "dark.mp4")};
    for (const char* name : {"dark.ts", "dark.mkv"}) {
        RunFFmpeg("-i " + (folder / "dark.mp4") + " -c copy " + (folder / name));
        files.emplace_back(folder / name);
    }
    RunFFmpeg("-i " + (folder / "dark.mp4") + " -r 25 -flags +ildct+ilme -bf 2 -c:v mpeg2video -b:v 20M " +
              (folder / "dark.mpg"));
    files.emplace_back(folder / "dark.mpg");
    SourceAdder::Rows rows;
    SourceAdder().AddFiles(files, rows);
    double longest = 0;
    for (const auto& row : rows) {
        KavelAsset& item = *row->GetAsset(0);
        const double start = GetWallSeconds();
        longest = std::max(longest, Seconds([&] { item.GetPreviewImage(true); }, 1));
        while (item.HasPreview())
            longest = std::max(longest, Seconds([] { platform::RunMainLoopSlice(0.005); }, 1));
        if (!item.GetPreviewImage(false)) throw std::runtime_error("no picture");
        std::printf("# %s: there after %.2f s\n", item.GetSourceSpec().GetNameBytes().c_str(),
                    GetWallSeconds() - start);
    }
    return kAllowed / longest;
}

}  // namespace
