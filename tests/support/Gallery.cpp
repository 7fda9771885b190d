// A window with each of the framework's own views, for tests from outside; it prints what happens to them.
//
//     kavel-gallery [SKIN FOLDER]
//     kavel-gallery --scroll        prints the processor seconds that one step of scrolling 10,000 rows takes
#include "platform/ui/Application.h"
#include "platform/ui/Layout.h"
#include "support/TestTable.h"
#include "ui/draw/SkinImages.h"
#include "ui/skin/KavelSpeedometer.h"
#include "ui/skin/ProgressBars.h"
#include "ui/skin/T6Button.h"
#include "ui/skin/T6Picture.h"
#include "ui/skin/TOdometerView.h"
#include "ui/table/TTableHeaderView.h"
#include "ui/text/TBoxedStaticText.h"
#include "ui/text/TFilePathView.h"
#include "ui/text/TTextView.h"

#include <cstdio>
#include <ctime>

using namespace platform;

namespace {

// The "Gallery" window is made once by `main`. "Row" serves as a pattern that `MakeTable` fills
// into the table's cells, so its height of 40 has to agree with `SetRowHeight`. The groups "List"
// and "Text" are empty here and receive the table and the text view later. Code finds views by ids
// such as "Pict" or "Gaug", and the reporter in `main` compares the commands "Add!" and "KiLL", so
// a change to one of these strings is needed in both places.
constexpr std::string_view kLayout = R"(<layout>
  <window name="Gallery" title="Gallery" size="640,400">
    <view class="com.ostrev.hif.T6Button" id="AddB" frame="11,11,120,32" title="button_add" command="Add!">
      <text id="AddB:1" frame="40,0,70,32" title="Add" color="#FFFFFF"/>
    </view>
    <view class="com.ostrev.hif.TOdometerView" frame="140,6,86,41" value="214"/>
    <view class="com.ostrev.hif.TBoxedStaticText" frame="236,11,300,32" value="4096"
          title="A title that is much too long for its box, and so fades out at the right"/>
    <view class="com.ostrev.hif.T6Picture" id="Gaug" frame="544,4,88,88"/>
    <view class="com.ostrev.hif.TFilePathView" id="Path" frame="11,56,525,28"/>
    <group id="List" frame="11,96,618,224" anchors="all"/>
    <group id="Text" frame="11,330,618,60"/>
  </window>
  <window name="Row" size="618,40">
    <view class="com.ostrev.hif.T6Picture" id="Pict" frame="130,4,56,32"/>
    <text frame="194,2,120,18" title="A walk over the hills"/>
    <text frame="194,18,120,16" title="00:29:11" color="second" font="12"/>
    <checkbox frame="320,12,16,16" label="Wide"/>
    <popup id="Sett" frame="344,6,150,28" value="1" label="Format"><item title="HD 1080p"/></popup>
    <view class="com.ostrev.hif.T6Button" frame="500,4,32,32" title="button_info" label="Info"/>
    <view class="com.ostrev.hif.T6Button" frame="532,4,32,32" title="button_upload" label="Upload"/>
    <view class="com.ostrev.hif.T6Button" frame="564,4,32,32" title="button_remove" label="Remove" command="KiLL"/>
    <progress id="Prog" frame="194,35,300,4" value="40" label="Progress"/>
  </window>
</layout>)";

// Flushes after each line, because standard output into a pipe is otherwise held back until its
// buffer is full, and a waiting test would see nothing.
void Say(const std::string& line) {
    std::puts(line.c_str());
    std::fflush(stdout);
}

HugeEntryTable& MakeTable(const CHIView& holder, const Layout& layout) {
    const CHIView view = HugeEntryTable::Create();
    HugeEntryTable& table = *HugeEntryTable::FromHIView(view);
    view->SetAccessibleName("Films");
    Attach<HIScrollbarCustomDrawAttachment>(FindScrollBarSubview(PutInScrollView(holder, view)));
    // Painted once, outside the callback, so that filling a cell costs no drawing of a new
    // picture.
    StCGBitmapContext frame(640, 360);
    frame.GetContext().FillGradient(Path().AddRect({0, 0, 640, 360}),
                                    {{0, 0}, {0, 360}, {{0, {90, 160, 220}}, {1, {30, 110, 60}}}});
    // Captures the layout and the picture by value, since the table keeps this function after
    // `MakeTable` has returned. "Row" goes in first, because the lines after it look up views
    // which that creates.
    table.fillCell = [layout, picture = frame.CopyImage(true)](const CHIView& cell) {
        layout.FillView("Row", *cell);
        T6Picture::FromHIView({cell, MakeViewID("Pict")})->SetImage(picture, true, true, false);
        Attach<HIPopupButtonCustomDrawAttachment>(CHIView(cell, MakeViewID("Sett")), FourCC("PUAt"),
                                                  "popupleft", "popupmiddle", "popupright")
            .SetTextColor(kBlack);
        Attach<HIProgressbarCustomDrawAttachment>(CHIView(cell, MakeViewID("Prog")));
    };
    table.SetRowHeight(40);
    table.AddColumn({FourCC("name"), TTableColumn::kText, 120, true, false, "Name", 80, true});
    table.AddColumn({FourCC("rest"), FourCC("none"), 487, true, false, "Details"});
    table.SetSortColumn(FourCC("name"), false, false);
    table.CreateHeaderView();
    FillTable(table, 10000);
    return table;
}

/// Through the scroll bar, and with the painting.
double MeasureScrolling(TTableView& table, int pointsPerStep) {
    // With 300 steps, 13 points each make 3,900 points and 1,300 each make 390,000. Together that
    // is 393,900, less than the 400,000 points of 10,000 rows of 40, so both runs fit one after
    // the other without the bar reaching its end.
    constexpr int kSteps = 300;
    ScrollBar& bar = *table.GetScrollView()->As<ScrollView>()->GetVerticalBar();
    // `std::clock` counts the processor time of the whole process, so time spent waiting does not
    // enter the result.
    const std::clock_t start = std::clock();
    for (int step = 0; step < kSteps; ++step) {
        bar.SetValue(bar.GetValue() + pointsPerStep);
        // Draws within the step, so that painting is part of the measured time, before the main
        // loop gets its turn.
        bar.Render();
        RunMainLoopSlice(0);
    }
    return double(std::clock() - start) / CLOCKS_PER_SEC / kSteps;
}

}  // namespace

int main(int count, char** arguments) {
    if (!StartApplication("Gallery", "kavel-gallery")) return 2;
    LXThreadsInitialize();
    COneShotMgr::CreateInstance();
    const std::string argument = count > 1 ? arguments[1] : "";
    // Only an absolute path counts as a skin folder, which keeps `--scroll` from being taken for
    // one.
    if (argument.starts_with('/')) SetSkinFolder(argument);
    // Has to come before `CreateWindow`, as the layout names these five classes only by strings.
    for (const auto registerClass :
         {T6Button::RegisterClass, T6Picture::RegisterClass, TOdometerView::RegisterClass,
          TBoxedStaticText::RegisterClass, TFilePathView::RegisterClass})
        registerClass();

    const Layout layout = Layout::Parse(kLayout);
    const Ref<Window> window = layout.CreateWindow("Gallery");
    const CHIView content = &window->GetContentView();
    TViewPlus::ApplyNibPropertiesInTree(content);
    CHIView(content, MakeViewID("Path")).SetTitle(TCFString(std::getenv("HOME")) + "/Videos/A film.mp4");
    // The gauge is no view itself: its image is handed to the picture view "Gaug", whose frame has
    // the same 88 by 88 points.
    KavelSpeedometer gauge;
    gauge.SetSize(88, 88);
    gauge.SetRotationCenter(254, 208);
    gauge.SetIndicatorRotation(-0.8f);
    T6Picture::FromHIView({content, MakeViewID("Gaug")})->SetImage(gauge.GetImage(), false, false, false);
    const CHIView text = TTextView::Create();
    PutInScrollView({content, MakeViewID("Text")}, text);
    TTextView::FromHIView(text)->SetText("One\nTwo\nThree\nFour\nFive");
    HugeEntryTable& table = MakeTable({content, MakeViewID("List")}, layout);

    // Lives on the stack of `main`, and so listens for as long as the main loop runs.
    const EventHandler reporter(*window, {kEventCommandProcess}, [&](Event& event) {
        const Command command = event.Get(kParamCommand);
        if (command.commandID == FourCC("Add!")) Say("added");
        if (command.commandID == FourCC("KiLL"))
            Say("remove " + std::to_string(command.view->GetSuperview()->GetID().id));
        // For a button in a row, the superview above is the cell, so "remove" is followed by the
        // cell's id. A drop prints its target instead.
        if (command.commandID == kCommandDrop)
            Say("dropped before " + std::to_string(event.Get(kParamDropData)->dropTarget));
        // Only listens: the command goes on to whatever else handles it.
        return kEventNotHandled;
    });
    window->Show();
    if (argument == "--scroll") {
        // Makes the window 600 points taller, and with it the list, which is anchored on all
        // sides: 224 points become 824, or about 20 rows to paint in place of 5 or 6.
        window->SetContentBounds({0, 0, 640, 1000});
        // Gives resizing and the first painting half a second, so that they are not measured as
        // scrolling.
        RunMainLoopSlice(0.5);
        std::printf("%f %f\n", MeasureScrolling(table, 13), MeasureScrolling(table, 1300));
        return 0;
    }
    // Created only after the branch for `--scroll`, so the timer adds nothing to those figures.
    const CPeriodicalIdleTimer idle(0.1);
    return RunMainLoop();
}
