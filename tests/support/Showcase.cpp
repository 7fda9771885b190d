// A window with one of everything, for the tests that drive the view framework from outside. It prints what
// happens to it.
#include "core/threads/LXThread.h"
#include "platform/desktop/Desktop.h"
#include "platform/desktop/Service.h"
#include "platform/ui/Application.h"
#include "ui/attachments/MouseAttachments.h"
#include "ui/attachments/TextFilters.h"
#include "ui/core/TViewPlus.h"
#include "ui/core/TWindow.h"
#include "ui/services/OpenPanels.h"
#include "ui/services/Pasteboard.h"
#include "ui/services/StandardAlerts.h"

#include <iostream>

using namespace platform;

namespace {

constexpr const char* kServiceName = "org.example.Showcase";

constexpr const char* kLayout = R"(<layout>
  <menubar name="MenuBar">
    <menu title="_File">
      <item title="Open…" command="Open" key="Ctrl+O"/>
      <item title="Ask" command="Ask?" key="Ctrl+K"/>
      <separator/>
      <item title="Never" command="Nevr" key="Ctrl+N" disabled="yes" checked="yes"/>
      <item title="Quit" command="quit" key="Ctrl+Q"/>
    </menu>
    <menu title="_Edit">
      <item title="Copy" command="copy" key="Ctrl+C"/>
      <item title="Paste" command="past" key="Ctrl+V"/>
    </menu>
  </menubar>
  <window name="Showcase" title="Showcase" size="420,420" min-size="400,400" resizable="yes" title-strip="40" menubar="yes">
    <text frame="24,8,84,30" title="Title:" align="right" color="second"/>
    <edit id="Titl" frame="120,8,276,30" anchors="left right"/>
    <text frame="24,46,84,30" title="Season:" align="right" color="second"/>
    <edit id="Seas" frame="120,46,72,30"/>
    <text frame="24,84,84,30" title="Kind:" align="right" color="second"/>
    <popup id="Kind" frame="120,84,276,30" command="Kind">
      <item title="Film"/><separator/><item title="Series"/><item title="Rock &amp; Roll"/>
    </popup>
    <text frame="24,122,84,30" title="Notes:" align="right" color="second"/>
    <textarea id="Note" frame="120,122,276,68"/>
    <checkbox id="Keep" frame="120,200,276,20" title="Keep it private" command="Keep"/>
    <progress frame="120,232,276,4" value="40" label="Progress"/>
    <view class="Well" id="Well" frame="120,252,276,96" background="#123456" label="Well" help="Drop &lt;i&gt;here" role="image"/>
    <button frame="196,368,96,32" title="Ask…" command="Ask?" anchors="right bottom"/>
    <button frame="300,368,96,32" title="Save" command="Save" default="yes" anchors="right bottom"/>
  </window>
</layout>)";

void Say(const std::string& line) {
    std::cout << line << std::endl;
}

/// Takes files and pictures, and shows two dots that only a screen reader can press.
class Well : public TViewPlus {
    VIEW_CLASS(Well, "Well", "test", "Well")
    explicit Well(View& view) : TViewPlus(view) {}

    void FinishInitialize(TCarbonEvent&) override {
        SetAcceptedFlavors({kFlavorFile});
        ActivateInterface(kDragAndDrop);
        GetView()->SetFocusable(true);
    }
    void Draw(const Region& dirty, Canvas& canvas) override {
        Say("drawn");
        canvas.FillPath(Path().AddEllipse({20, 20, 40, 40}), kWhite);
        DrawDropFeedback(dirty, canvas);
    }
    int CountAccessibleChildren() const override { return 2; }
    Accessible GetAccessibleChild(int index) override {
        Accessible dot;
        dot.role = Role::kButton;
        dot.name = "Dot " + std::to_string(index + 1);
        dot.frame = {20.0 + 60 * index, 20, 40, 40};
        dot.press = [name = dot.name] { Say("pressed " + name); };
        return dot;
    }
    OSStatus UpdateCommandStatus(const HICommand& command) override {
        if (command.commandID != kCommandCopy && command.commandID != kCommandPaste) return kErrNotHandled;
        EnableMenuCommand(command.commandID, command.commandID == kCommandCopy
                                                 ? bool(picture_)
                                                 : PasteboardHasImage(ReadClipboard()));
        return noErr;
    }
    OSStatus HandleCommand(const HICommand& command, TCarbonEvent& event) override {
        if (command.commandID == kCommandPaste) picture_ = CopyImageFromPasteboard(ReadClipboard());
        if (command.commandID == kCommandCopy) WriteImageToPasteboard(picture_);
        if (command.commandID == kCommandDrop)
            for (const TFSSpec& file : event.Get(kParamDropData)->GetFiles())
                Say("dropped " + file.GetPOSIXPath());
        return kErrNotHandled;
    }

private:
    TCGImage picture_;
};

class ShowcaseWindow : public TWindowPlus {
    void Close() override { QuitMainLoop(); }

    bool ProcessCommand(const HICommand& command, TCarbonEvent&) override {
        const OSType id = command.commandID;
        Say(std::string("command ") + char(id >> 24) + char(id >> 16) + char(id >> 8) + char(id));
        if (id == FourCC("quit")) Close();
        if (id == FourCC("Open"))
            for (const TFSSpec& file :
                 ChooseFilesWithOpenPanel({.title = "Choose", .filter = OVImageFileFilter()}))
                Say("chose " + file.GetPOSIXPath());
        if (id == FourCC("Ask?")) {
            Say("answer " +
                std::to_string(RunStandardAlertWithButtons(
                    {.message = "Is <b>this</b> still wanted?",
                     .explanation = "When you stop now, the conversion ends and its result is incomplete.",
                     .okTitle = "Go On",
                     .cancelTitle = "",
                     .otherTitle = "Stop",
                     .suppressionKey = "ask"})));
        }
        if (id == FourCC("Save")) {
            std::string line = "saved";
            for (HIViewID field :
                 {MakeViewID("Titl"), MakeViewID("Seas"), MakeViewID("Kind"), MakeViewID("Note")})
                line += " [" + FindSubview(field).GetText().GetUTF8CString() + "]";
            Say(line + " " + std::to_string(FindSubview(MakeViewID("Keep")).GetValue()));
        }
        return true;
    }
};

int32_t Note(const PropertyArray& arguments) {
    for (const PropertyValue& word : *arguments[0].As<PropertyArray>())
        Say("noted " + *word.As<std::string>());
    return int32_t(arguments[1].As<PropertyDictionary>()->size());
}

}  // namespace

int main(int count, char** arguments) {
    if (!StartApplication("Showcase", kServiceName)) return 2;
    LXThreadsInitialize();
    COneShotMgr::CreateInstance();
    const auto reveal = [](const PropertyArray& path) {
        ShowInFileManager(*path[0].As<std::string>());
        SetLauncherProgress(0.25);
        return 0;
    };
    const Service service(
        kServiceName,
        {{"Note", {{"words", "as"}, {"options", "a{sv}"}}, Note}, {"Reveal", {{"path", "s"}}, reveal}},
        {{"Version", "s", [] { return "1.0"; }}, {"Missing", "i", [] { return PropertyValue(); }}});
    if (service.GetState() == Service::State::kTaken)
        return Service::Call(kServiceName, "Note",
                             {PropertyArray(arguments + 1, arguments + count),
                              PropertyDictionary{{"again", true}}}) == 1
                   ? 0
                   : 1;

    Well::RegisterClass();
    const Layout layout = Layout::Parse(kLayout);
    layout.InstallMenuBar("MenuBar");
    ShowcaseWindow window;
    window.AttachWindowRef(layout.CreateWindow("Showcase"));
    window.FinishCreate();
    Attach<CEditTextFilterAttachment>(window.FindSubview(MakeViewID("Seas")),
                                      std::make_unique<CIntegerEditTextFilter>());
    Attach<HIViewDragWindowAttachment>(CHIView::GetRoot(window.GetWindowRef()),
                                       HIViewDragWindowAttachment::kDoubleClickCollapses);
    window.Show();
    const CPeriodicalIdleTimer idle(0.1);
    return RunMainLoop();
}
