#include "media/mpeg/MPEGStreamInfo.h"
#include "preview/timeline/GorimEditorTimeLineDisplay.h"
#include "support/User.h"

namespace {

using Ranges = std::vector<GorimMarker>;
constexpr int64_t kFrame = 3600;

/// A thousand frames on a track that has a point for each.
class TimeLineTest : public WindowTest, public CGorimEditorTimeLineClient {
protected:
    TimeLineTest() {
        Present(*window);
        Open();
    }

    void Open(const Ranges& ranges = {}) {
        timeLine.reset();
        timeLine.emplace(window.get(), HIRect{0, 0, 1028, 44}, *this);
        timeLine->SetTimes({.end = 1000 * kFrame, .scale = 90000, .frameDuration = kFrame});
        GorimMarkers markers;
        for (const GorimMarker& range : ranges) markers.Add({range.start * kFrame, range.end * kFrame});
        timeLine->SetCutRanges(markers);
    }

    static HIPoint At(double frame, double y = 25) { return {15 + frame, y}; }
    platform::View& View() { return **timeLine; }
    Ranges GetCuts() const {
        Ranges frames = told.GetRanges();
        for (GorimMarker& range : frames) range = {range.start / kFrame, range.end / kFrame};
        return frames;
    }

    const MPEGStreamInfo* GetAccessPointIndex() override { return index.GetEntryCount() ? &index : nullptr; }
    int64_t SnapToFrame(int64_t time) override { return time - time % kFrame; }
    bool IsPlaying() override { return isPlaying; }
    void Pause() override { isPlaying = false; }
    void Play() override { isPlaying = true; }
    void Seek(int64_t time) override { frame = time / kFrame; }
    void CutRangesChanged(const GorimMarkers& ranges) override { told = ranges; }

    const platform::Ref<platform::Window> window =
        platform::Window::Create(platform::WindowClass::kDocument, {1028, 44});
    MPEGStreamInfo index;
    bool isPlaying = false;
    int64_t frame = 0;
    GorimMarkers told;
    std::optional<CGorimEditorTimeLine> timeLine;
};

TEST_F(TimeLineTest, ThePlayheadFollowsTheMouseAndPlayingGoesOnAfterwards) {
    isPlaying = true;
    user::Do({user::Press(View(), At(300)), [&] { EXPECT_EQ(frame, 300); }, user::Move(View(), At(2000)),
              [&] { EXPECT_EQ(frame, 1000); }, user::Move(View(), At(-10)), [&] { EXPECT_EQ(frame, 0); },
              [&] { EXPECT_FALSE(isPlaying); }, user::Release()});
    EXPECT_TRUE(isPlaying);

    for (int64_t key = 0; key <= 1000; key += 12) index.AddEntry({.time = key * kFrame, .flags = 1});
    index.FinishIndex();
    Open();
    user::Drag(View(), At(100), At(500));
    EXPECT_EQ(frame, 492);
}

TEST_F(TimeLineTest, EdgesStopAtTheirNeighborsAndSnapToThePlayhead) {
    const struct {
        double from, to;  // the handles lie just outside their range
        Ranges expected;
    } cases[] = {
        {204, 254, {{100, 251}, {400, 500}}}, {204, 450, {{100, 400}, {400, 500}}},
        {204, 20, {{100, 100}, {400, 500}}},  {396, 296, {{100, 200}, {300, 500}}},
        {396, 50, {{100, 200}, {200, 500}}},  {504, 1010, {{100, 200}, {400, 1000}}},
        {504, 704, {{100, 200}, {400, 700}}},
    };
    for (const auto& test : cases) {
        Open({{100, 200}, {400, 500}});
        timeLine->MovePlayhead(700 * kFrame);
        user::Drag(View(), At(test.from), At(test.to));
        EXPECT_EQ(GetCuts(), test.expected) << test.from << " to " << test.to;
    }
}

TEST_F(TimeLineTest, ANewCutGrowsWithTheStepsOfThePlayhead) {
    Open({{103, 200}});
    timeLine->MovePlayhead(100 * kFrame);
    timeLine->AddCutRangeAtPlayhead();
    timeLine->AddCutRangeAtPlayhead();  // by a double click
    for (int64_t step = 101; step < 110; ++step) timeLine->MovePlayhead(step * kFrame);
    EXPECT_EQ(GetCuts(), (Ranges{{100, 103}, {103, 200}}));
    EXPECT_EQ(frame, 103);

    timeLine->DeleteSelectedRange();
    timeLine->MovePlayhead(50 * kFrame);
    timeLine->AddCutRangeAtPlayhead();
    for (const int64_t step : {49, 48, 47}) timeLine->MovePlayhead(step * kFrame);
    EXPECT_EQ(GetCuts(), (Ranges{{47, 50}, {103, 200}}));

    user::Click(View(), At(150, 5));  // above the range: the playhead goes into it
    timeLine->AddCutRangeAtPlayhead();
    EXPECT_EQ(GetCuts().size(), 2u);
    user::Click(View(), At(150));
    EXPECT_TRUE(timeLine->GetSelectedRange());
    user::Click(View(), At(150), kCommandKey);
    EXPECT_FALSE(timeLine->GetSelectedRange());
}

TEST_F(TimeLineTest, ACutAtTheFilmsStartOrEndLeavesNothingThere) {
    const struct {
        int64_t opensAt;
        bool isChosen;
        int64_t start;
    } cases[] = {{5, false, 0}, {5, true, 5}, {50, false, 50}};
    for (const auto& test : cases) {
        Open();
        isPlaying = test.isChosen;
        timeLine->SetTimes({.current = test.opensAt * kFrame, .end = 1000 * kFrame, .scale = 90000});
        isPlaying = false;
        timeLine->AddCutRangeAtPlayhead();
        EXPECT_EQ(GetCuts(), (Ranges{{test.start, test.start}}));
    }

    const struct {
        int64_t playhead;
        double from, to;
        Ranges expected;
    } drags[] = {{1, 96, -4, {{0, 200}}}, {999, 204, 1003, {{100, 1000}}}};
    for (const auto& drag : drags) {
        Open({{100, 200}});
        timeLine->MovePlayhead(drag.playhead * kFrame);
        user::Drag(View(), At(drag.from), At(drag.to));
        EXPECT_EQ(GetCuts(), drag.expected);
    }
}

TEST_F(TimeLineTest, EveryCutCanBeReachedAndLeftWithoutTheMouse) {
    Open({{0, 10}, {100, 200}, {200, 300}, {400, 400}});
    const auto walk = [&](bool forward, size_t steps) {
        std::vector<std::pair<int64_t, int64_t>> stops;  // the playhead, and where the selected cut begins
        while (stops.size() < steps) {
            timeLine->GoToEdge(forward);
            const std::optional<GorimMarker> selected = timeLine->GetSelectedRange();
            stops.emplace_back(frame, selected ? selected->start / kFrame : -1);
        }
        return stops;
    };
    using Stops = decltype(walk(true, 0));
    EXPECT_EQ(
        walk(true, 8),
        (Stops{{0, 0}, {10, 0}, {100, 100}, {200, 100}, {200, 200}, {300, 200}, {400, 400}, {1000, -1}}));
    EXPECT_EQ(walk(false, 8),
              (Stops{{400, 400}, {300, 200}, {200, 200}, {200, 100}, {100, 100}, {10, 0}, {0, 0}, {0, -1}}));
}

TEST_F(TimeLineTest, AScreenReaderMovesTheFilm) {
    constexpr int32_t kTenthOfASecond = 1;
    const auto set = [&](int32_t value) {  // as the accessibility bus does
        View().SetValue(value);
        View().SendHit(platform::kPartIndicator);
    };
    isPlaying = true;
    set(200);
    EXPECT_EQ(frame, 500);
    EXPECT_TRUE(isPlaying);
    set(View().GetValue() + kTenthOfASecond);
    EXPECT_EQ(frame, 502);
    set(View().GetValue() + kTenthOfASecond);
    EXPECT_EQ(frame, 505);
    set(View().GetValue() - kTenthOfASecond);
    EXPECT_EQ(frame, 502);

    for (int64_t key = 0; key <= 1000; key += 12) index.AddEntry({.time = key * kFrame, .flags = 1});
    index.FinishIndex();
    Open();
    set(kTenthOfASecond);
    EXPECT_EQ(frame, 12) << "a step ends at the next access point";
    set(View().GetValue() - kTenthOfASecond);
    EXPECT_EQ(frame, 0);
}

TEST_F(TimeLineTest, MayEndInTheMiddleOfADragAndMayBeEmpty) {
    Open({{100, 200}});
    platform::View& content = window->GetContentView();
    user::Do({user::Press(View(), At(204)), [&] { timeLine.reset(); }, user::Move(content, At(300)),
              user::Release()});
    EXPECT_EQ(frame, 200);

    Open();
    timeLine->SetTimes({.end = 0});
    user::Drag(View(), At(10), At(500));
    timeLine->AddCutRangeAtPlayhead();
    EXPECT_TRUE(timeLine->CreateOffscreenImage());
}

TEST_F(TimeLineTest, Labels) {
    const auto label = GorimEditorTimeLineDisplay::FormatTimeLabel;
    EXPECT_EQ(label(0, 0, -1), "00:00");
    EXPECT_EQ(label(167 * 90000 + 12 * kFrame, kFrame, -1), "02:47.12");
    EXPECT_EQ(label(324'000'000, kFrame, -1), "01:00:00.00");
    EXPECT_EQ(label(70571, 1502, -1), "00:00.47");  // of 59.94 frames a second
    EXPECT_EQ(label(89999, kFrame, -1), "00:00.24");
    EXPECT_EQ(label(90000, 0, 7), "00:01.07");
}

}  // namespace
