#include "Bench.h"
#include "support/Tools.h"

// Not against a tool: how many times 60 steps a second, by processor time. A table of 10,000 rows shows 21 of
// them, each with nine subviews; a step moves it by 13 points, or by more than a page.
BENCHMARK_RATIO("table-scrolling") {
    double smooth = 0, jumping = 0;
    std::istringstream(RunCommand("QT_QPA_PLATFORM=offscreen " + Quoted(KAVEL_GALLERY) + " --scroll")) >>
        smooth >> jumping;
    std::printf("# %.1f ms a step, %.1f ms a jump\n", smooth * 1000, jumping * 1000);
    return 1 / (60 * std::max(smooth, jumping));
}
