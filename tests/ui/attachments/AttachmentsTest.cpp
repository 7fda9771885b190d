#include "platform/gl/VideoView.h"
#include "ui/attachments/HIViewFadeAttachment.h"
#include "ui/attachments/MouseAttachments.h"
#include "ui/attachments/TextFilters.h"
#include "ui/core/Stage.h"
#include "ui/core/TViewPlus.h"

using namespace platform;

namespace {

using Attachments = Stage;
using Fade = HIViewFadeAttachment;

TEST_F(Attachments, TheBinderMovesStretchesAndCentres) {
    struct Case {
        int32_t move, size;
        Rect expected;
    };
    for (const auto& [move, size, expected] :
         {Case{1, -1, {10, 14, 20, 20}}, Case{0, 1, {10, 10, 20, 24}}, Case{1, 0, {10, 14, 20, 16}},
          Case{2, 3, {18, 10, 20, 24}}, Case{12, 0, {14, 12, 20, 20}}}) {
        const CHIView group = Add(View::Create({0, 0, 100, 100})),
                      view = Add(View::Create({10, 10, 20, 20}), group.Get());
        view.BindToSuperview(3, 3);
        view.BindToSuperview(move, size);
        group.SetFrame({5, 5, 105, 103});  // odd steps, whose halves must add up
        group.SetFrame({5, 5, 108, 104});
        EXPECT_EQ(view.GetFrame(), expected) << move << " " << size;
    }
    const CHIView leader = Add(View::Create({0, 0, 9, 9})), label = Add(View::Create({20, 0, 9, 9}));
    label.BindToSuperview(0, -1, leader);
    leader.SetFrame({3, 4, 50, 50});
    EXPECT_EQ(label.GetFrame(), (Rect{23, 4, 9, 9}));
}

TEST_F(Attachments, AFadeShowsASnapshotTurnsBackAndSendsItsCommand) {
    window->SetBackground(kWhite);
    const CHIView view = Add(View::Create({0, 0, 50, 50}));
    view->SetBackground(kBlack);
    const auto gray = [&] { return TakeScreenshot(*window).GetPixel(25, 25).red; };
    Fade::FadeView(view, Fade::kFadeIn, 100, FourCC("Now "));
    EXPECT_EQ(TakeLog(), "Now  ");

    Fade::FadeView(view, Fade::kFadeOut, 100, FourCC("Out "));
    ASSERT_TRUE(WaitUntil([&] { return !view.IsVisible() && gray() > 0; }));
    EXPECT_LT(gray(), 128);
    Fade::FadeView(view, Fade::kFadeIn, 0.1, FourCC("In  "));
    ASSERT_TRUE(WaitUntil([&] { return view.IsVisible(); }));
    EXPECT_EQ(log, "Out  In   ");
    EXPECT_EQ(window->GetContentView().GetSubviews().size(), 1u);

    // What is turned back during its delay never shows.
    view.Hide();
    Fade::FadeView(view, Fade::kFadeIn, 0.1, 0, 100);
    Fade::FadeView(view, Fade::kFadeOut, 100);
    EXPECT_EQ(window->GetContentView().GetSubviews().size(), 1u);
}

TEST_F(Attachments, TrackingFollowsTheMouseAndTheView) {
    struct Target : CMouseTrackingTarget {
        void MouseEntered(TCarbonEvent&, int32_t) override { log += "in "; }
        void MouseExited(TCarbonEvent&, int32_t) override { log += "out "; }
        void AdjustTrackingRegion(Region& region, int32_t) override { region = region.Inset(10, 10); }
        std::string log;
    } target;
    View& content = window->GetContentView();
    user::Do({user::Move(content, Point{5, 5})});
    CHIView group = Add(View::Create({0, 0, 400, 300})),
            view = Add(View::Create({0, 0, 100, 100}), group.Get());
    Attach<HIMouseTrackingAttachment>(view, &target);
    user::Do({user::Move(content, Point{6, 6}), user::Move(content, Point{50, 50})});
    VideoView film(content, VideoView::Mode::kGL, [] {});
    for (const Rect& bounds : {Rect{200, 0, 50, 50}, Rect()}) {
        film.SetBounds(bounds);
        Settle();
    }
    group.MoveBy(100, 0);
    group.MoveBy(-100, 0);
    group.Hide();
    EXPECT_EQ(std::exchange(target.log, ""), "in out in out ");

    Add(View::Create())->SetID(HIMouseTrackingAttachment::kOverlayID);
    group.Show();
    view.SetFrame({0, 0, 40, 40});
    EXPECT_EQ(target.log, "out ");
    view.RemoveFromSuperview(true);
}

TEST_F(Attachments, ANumberFieldTakesWhatItsFilterAllows) {
    const auto typed = [&](const std::string& keys,
                           const std::function<void(CIntegerEditTextFilter&)>& prepare) {
        const CHIView field = Add(EditText::Create({0, 0, 200, 30}));
        auto filter = std::make_unique<CIntegerEditTextFilter>();
        prepare(*filter);
        Attach<CEditTextFilterAttachment>(field, std::move(filter));
        field.SetFocus();
        user::Type(keys);
        user::Type('v', kCommandKey);
        user::Commit("ü");
        return field.GetText().GetUTF8CString();
    };
    WriteTextToClipboard("5");
    EXPECT_EQ(typed("-1a.u2\x01\x7F", [](auto&) {}), "12");  // Home and Delete work
    EXPECT_EQ(typed("1234", [](auto& filter) { filter.SetRequirements(false, 3); }), "123");
    EXPECT_EQ(typed("-1000", [](auto& filter) { filter.SetRange(0, 100); }), "100");
}

TEST_F(Attachments, ValidationSaysWhatIsWrong) {
    CIntegerEditTextFilter number;
    number.SetRange(-10, 100);
    number.SetRequirements(true, 3);
    for (const auto& [text, message] : std::initializer_list<std::pair<const char*, const char*>>{
             {"", "Please enter something here."},
             {"1x", "Please enter a number."},
             {"101", "Please enter a number from -10 to 100."},
             {"0001", "Please enter no more than 3 characters."}}) {
        user::Do(
            {[&] { EXPECT_FALSE(number.Validate(text)); },
             [&] { EXPECT_EQ(Window::GetFront()->GetContentView().GetSubviews()[1]->GetText(), message); },
             user::Answer("OK")});
    }
    EXPECT_TRUE(number.Validate("-10"));

    CEMailEditTextFilter mail(false);
    EXPECT_TRUE(mail.Validate("a_b+c@example.com"));
    for (const char* wrong : {"a.b@example", "a@b@example.com", "a@ex_ample.com", "a b@example.com",
                              "ä@example.com", "example.com"})
        EXPECT_FALSE(mail.Validate(wrong)) << wrong;
}

TEST_F(Attachments, TextChangesAreRefusedOrAnnouncedHoweverTheyCome) {
    for (const auto style : {EditText::Style::kLine, EditText::Style::kArea}) {
        const CHIView field = Add(EditText::Create({0, 0, 200, 60}, style));
        auto& changes = Attach<HIViewTextChangeAttachment>(field, FourCC("Chng"), true, true);
        changes.SetAllowsColon(true);
        changes.SetRejectsLeadingZero(true);
        field.SetText("none of the user's");
        field.SetText("");
        field.SetFocus();
        user::Type("010x\r");
        for (const char* text : {":3a", ":30"}) {
            WriteTextToClipboard(text);
            user::Type('v', kCommandKey);
        }
        user::Commit("-");
        user::Commit("7");
        user::Do({user::Key(kKeyHome), user::Key('0')});
        EXPECT_EQ(field.GetText().GetUTF8CString(), "10:307");
        EXPECT_EQ(TakeLog(), "Chng Chng Chng Chng ");
    }
}

}  // namespace
