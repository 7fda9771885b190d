#include "ui/core/Stage.h"
#include "ui/core/Utilities.h"
#include "ui/services/StandardAlerts.h"

namespace {

class Alerts : public Stage {
protected:
    int Answer(const StandardAlert& alert, std::vector<user::Step> steps) {
        int answer = 0;
        steps.insert(steps.begin(), [&] { answer = RunStandardAlertWithButtons(alert); });
        user::Do(steps);
        return answer;
    }
};

TEST_F(Alerts, EveryButtonHasItsKey) {
    const StandardAlert plain{.message = "Sure?", .cancelTitle = ""};
    StandardAlert careful = plain;
    careful.defaultButton = 2;
    const StandardAlert three{.okTitle = "Save", .cancelTitle = "Skip", .otherTitle = "Delete"};
    const StandardAlert cautious{.okTitle = "Cancel", .cancelTitle = "Convert Anyway"};
    StandardAlert named = three;
    named.harmlessButton = 2;
    const auto close = [] { platform::Window::GetFront()->Send(TCarbonEvent(kEventWindowClose)); };
    const auto stillUp = [] { EXPECT_TRUE(IsCocoaModalUp()); };

    EXPECT_EQ(Answer(plain, {user::Key(kKeyReturn)}), 1);
    EXPECT_EQ(Answer(plain, {user::Key(kKeyEscape)}), 2);
    EXPECT_EQ(Answer(careful, {user::Key(kKeyReturn)}), 2);
    EXPECT_EQ(Answer(careful, {user::Key(kKeyEscape)}), 2);
    EXPECT_EQ(Answer(careful, {user::Key('o', kCommandKey)}), 1);
    EXPECT_EQ(Answer(cautious, {user::Key(kKeyEscape), user::Key('c', kCommandKey)}), 1);
    EXPECT_EQ(Answer(three, {user::Key(kKeyEscape), stillUp, user::Key('s', kCommandKey)}), 2);
    EXPECT_EQ(Answer(three, {user::Key('d', kCommandKey)}), 3);
    EXPECT_EQ(Answer(named, {user::Key(kKeyEscape)}), 2);
    EXPECT_EQ(Answer(named, {close}), 2);
    EXPECT_EQ(Answer(plain, {close}), 2);
    EXPECT_EQ(Answer({.otherTitle = "Help", .parent = window.get()}, {user::Answer("Help")}), 2);
    EXPECT_FALSE(IsCocoaModalWindowUp());
}

TEST_F(Alerts, ASuppressedOneAnswersOKUnseenUntilWarningsAreReset) {
    const StandardAlert alert{.message = "Sure?", .cancelTitle = "", .suppressionKey = "sure"};
    EXPECT_EQ(Answer(alert, {user::Answer("Cancel")}), 2);
    EXPECT_EQ(Answer(alert, {user::Answer("Don’t show this again"), user::Answer("Cancel")}), 2);
    EXPECT_EQ(RunStandardAlertWithButtons(alert), 1);
    OVStandardAlertManager::ResetWarnings();
    EXPECT_EQ(Answer(alert, {user::Answer("Cancel")}), 2);
}

TEST_F(Alerts, AFilterEndsOneAndALongOneStaysOnTheScreen) {
    struct Filter : OVStandardAlertsFilter {
        int GetCode() override { return code += 3; }
        int code = 996;
    } filter;
    const auto fits = [] { EXPECT_LT(platform::Window::GetFront()->GetContentBounds().height, 500); };
    EXPECT_EQ(Answer({.explanation = std::string(500, '\n') + "end", .filter = &filter}, {fits}), 3);
}

}  // namespace
