// Things that are deleted inside their own events, timers and loops. The address sanitizer is the judge.
#include "ui/attachments/HIViewFadeAttachment.h"
#include "ui/core/Stage.h"
#include "ui/core/TViewPlus.h"
#include "ui/core/TWindow.h"
#include "ui/services/StandardAlerts.h"

using namespace platform;

namespace {

int living = 0;
struct Counted {
    Counted() { ++living; }
    ~Counted() { --living; }
};

class CountedView : public TViewPlus, Counted {
    VIEW_CLASS(CountedView, "CountedView", "test", "Cntd")
    explicit CountedView(View& view) : TViewPlus(view) {}
    void FinishInitialize(TCarbonEvent&) override {
        SetAcceptedFlavors({kFlavorFile});
        ActivateInterface(kDragAndDrop);
        ActivateInterface(kMouseTracking);
    }
    Part HitTest(HIPoint) override { return kPartButton; }
};

struct CountedAttachment : HIViewAttachment, Counted {
    CountedAttachment(const CHIView& view, OSType key) : HIViewAttachment(view, key) {
        AddEventType(kEventControlHit);
    }
    OSStatus HandleEvent(TCarbonEvent&) override {
        Detach();
        return kErrNotHandled;
    }
};

struct CountedWindow : TWindowPlus, Counted {
    static Window& Open() {
        auto made = std::make_unique<CountedWindow>();
        made->AttachWindowRef(Window::Create(WindowClass::kDocument, {200, 200}));
        Window& window = *made->GetWindowRef();
        KeepUntilClosed(std::move(made));
        Present(window);
        return window;
    }
    bool ProcessCommand(const HICommand&, TCarbonEvent&) override { return Close(), true; }
};

class Lifetime : public Stage {
protected:
    void TearDown() override {
        Settle();
        EXPECT_EQ(living, 0);
    }

    /// Only the window holds it.
    View& AddCounted(View* superview = nullptr) {
        return *Add(CountedView::Create({0, 0, 100, 100}), superview);
    }
    /// Removes all views, and serves the main loop as an alert would.
    EventStatus ClearAndWait() {
        View& content = window->GetContentView();
        while (!content.GetSubviews().empty()) content.GetSubviews()[0]->RemoveFromSuperview();
        RunMainLoopSlice(0.01);
        return kEventNotHandled;
    }
};

TEST_F(Lifetime, AViewAndItsAncestorsGoInsideEachOfItsEvents) {
    for (const EventType type :
         {kEventMouseEntered, kEventMouseMoved, kEventControlClick, kEventControlHiliteChanged,
          kEventControlHit, kEventCommandProcess, kEventControlSetFocusPart, kEventRawKeyDown,
          kEventTextInput, kEventMouseWheel, kEventControlDragEnter, kEventControlDragWithin,
          kEventControlDragLeave, kEventControlDragReceive}) {
        SCOPED_TRACE(std::to_string(type >> 32) + " " + std::to_string(uint32_t(type)));
        View& view = AddCounted(&AddCounted());
        view.SetCommandID(FourCC("Test"));
        view.SetFocusable(true);
        On(view, type, [this](Event&) { return ClearAndWait(); });
        View& content = window->GetContentView();
        user::Do({user::Move(content), user::Move(content, Point{50, 50})});
        user::Click(content, Point{50, 50});
        user::Type(kKeyTab);
        user::Type('a');
        user::Wheel(content.GetSubviews().empty() ? content : view, 1);
        user::DropFiles(content, {"/a"}, Point{50, 50});
        EXPECT_TRUE(WaitUntil([] { return living == 0; }));
    }
}

TEST_F(Lifetime, AControlGoesWhileItIsWorked) {
    View& content = window->GetContentView();
    const auto clear = [this] { ClearAndWait(); };
    AddCounted();
    user::Do({user::Press(content, Point{50, 50}), clear, user::Move(content), user::Release()});

    Add(PopupButton::Create({0, 0, 100, 100}))
        ->GetMenu()
        .AppendItem({.text = "One", .commandID = FourCC("One ")});
    user::Do({user::Press(content, Point{50, 50}), clear, user::Release(), user::Key(kKeyEscape)});

    for (const auto style : {EditText::Style::kLine, EditText::Style::kArea}) {
        for (const EventType type : {kEventTextShouldChange, kEventTextDidChange}) {
            for (const bool byKey : {true, false}) {
                View& field = *Add(EditText::Create({0, 0, 100, 100}, style));
                On(field, type, [this](Event&) { return ClearAndWait(); });
                user::Click(field);
                user::Do({[&] { byKey ? user::Key('a')() : user::Commit("a"); }});
                EXPECT_TRUE(content.GetSubviews().empty());
            }
        }
    }
    EXPECT_EQ(log, "");
}

TEST_F(Lifetime, AttachmentsGoOnceWithTheirViewOrByThemselves) {
    const CHIView outer = &AddCounted();
    CHIView view = &AddCounted(outer.Get());
    Attach<CountedAttachment>(outer, 3);
    auto& first = Attach<CountedAttachment>(view, 1);
    Attach<CountedAttachment>(view, 2);
    EXPECT_EQ(HIViewAttachment::Find(view, 1), &first);
    EXPECT_EQ(HIViewAttachment::Find(view, 3), nullptr);
    EXPECT_EQ(HIViewAttachment::Find<HIViewFadeAttachment>(view, 1), nullptr);
    view->SendHit();
    EXPECT_EQ(living, 3);

    Attach<CountedAttachment>(view, 1);
    HIViewFadeAttachment::FadeView(view, HIViewFadeAttachment::kFadeOut, 100);
    ASSERT_TRUE(WaitUntil([&] { return !view.IsLatentlyVisible(); }));
    view.RemoveFromSuperview(true);
    EXPECT_EQ(living, 2);
    EXPECT_FALSE(outer.GetFirstSubview()) << "the snapshot stays";
    RunMainLoopSlice(0.1);
    outer.RemoveFromSuperview();
}

TEST_F(Lifetime, AWindowGoesInsideItsClickItsKeyAndItsLoops) {
    const auto open = [this]() -> View& {
        Window& opened = CountedWindow::Open();
        AddCounted(&opened.GetContentView());
        const auto button = AddButton({0, 0, 100, 100}, "Push", &opened.GetContentView());
        opened.SetDefaultButton(button);
        return *button;
    };
    const auto close = [] { Window::GetFront()->Send(Event(kEventWindowClose)); };
    user::Click(open());
    open();
    user::Type(kKeyReturn);
    user::Do({user::Press(open()), close, user::Release()});
    open();
    user::Do({[] { Window::GetFront()->RunModalLoop(); }, close});
    Window* parent = open().GetWindow();
    user::Do({[] { RunStandardAlert(kAlertWarning, "Still here"); },
              [&] { parent->Send(Event(kEventWindowClose)); }, user::Answer("OK")});
    EXPECT_EQ(Window::GetAll().size(), 1u);
}

TEST_F(Lifetime, AOneShotDeletesItselfInsideItsFiring) {
    struct Shot : CCarbonOneShot, Counted {
        explicit Shot(std::unique_ptr<Shot>& holder) : CCarbonOneShot(0.01), holder(holder) {}
        void Fire() override { holder.reset(); }
        std::unique_ptr<Shot>& holder;
    };
    std::unique_ptr<Shot> shot = std::make_unique<Shot>(shot);
    shot->Restart();
    EXPECT_TRUE(WaitUntil([&] { return !shot; }));
}

}  // namespace
