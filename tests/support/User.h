// A user at windows inside the test's own process, without a display. The input takes the way of real input.
#pragma once

#include "platform/ui/Window.h"
#include "support/Printers.h"

#include <gtest/gtest.h>

/// Has windows, one-shots and preferences of its own. Disposes of the windows that a test leaves.
class WindowTest : public testing::Test {
protected:
    WindowTest();
    ~WindowTest() override;
};

/// For suites that have another base; before anything uses the main loop.
void StartTestApplication();
/// Serves what is waiting in the main loop, painting and deleting included.
void Settle();
/// Serves the main loop until the condition holds; false when it never does.
[[nodiscard]] bool WaitUntil(const std::function<bool()>& holds);
/// Shows the window and waits until it is active.
void Present(platform::Window& window);
/// What is on the window's screen now; nothing is painted for it.
platform::Image TakeScreenshot(const platform::Window& window);

namespace user {

using Step = std::function<void()>;

/// A press that starts tracking, or a key that opens a dialog, returns only when that has ended. So each step
/// is taken from the main loop when the one before has returned or waits. Returns when all have returned.
///
///     user::Do({user::Press(*button), [&] { EXPECT_EQ(button->GetHilite(), kPartButton); },
///     user::Release()});
void Do(std::vector<Step> steps);

// Points lie in the view's coordinates; without one, its middle is meant.
Step Move(platform::View& view, std::optional<platform::Point> point = {});
Step Press(platform::View& view, std::optional<platform::Point> point = {}, platform::Modifiers modifiers = 0,
           platform::MouseButton button = platform::MouseButton::kPrimary);
/// A press at the same place: without a pause (in seconds) so soon that it counts with the last one.
Step PressAgain(double pause = 0);
Step Release();
/// To the menu that is open, else to the active window. kKey… or a letter; a held one is being repeated.
Step Key(char32_t character, platform::Modifiers modifiers = 0, bool isHeld = false);
/// Holds the next steps back until the condition holds.
Step Await(std::function<bool()> holds);
/// Waits for a modal window, and clicks its button with that title.
Step Answer(std::string buttonTitle);
/// Waits for a menu, and chooses the item with that text, which must be in sight.
Step Choose(std::string itemText);

/// Tells the windows that the screen has another size.
void ChangeScreen();
/// As desktops do that take a hidden window out of its frame.
void MoveHidden(platform::Window& window, platform::Point by);
/// Rests the mouse on it until its help text shows, and answers how large that is.
platform::Size SeeHelp(platform::View& view);
void Click(platform::View& view, std::optional<platform::Point> point = {},
           platform::Modifiers modifiers = 0);
void DoubleClick(platform::View& view, std::optional<platform::Point> point = {});
void Drag(platform::View& view, platform::Point from, platform::Point to);
void Type(char32_t character, platform::Modifiers modifiers = 0);
void Type(const std::string& text);
/// As an input method does: without keys.
void Commit(const std::string& text);
/// Positive notches scroll towards the top.
void Wheel(platform::View& view, double notches);
/// As from another program; true when the drop was accepted. `whileOver` runs before the drop.
bool DropFiles(platform::View& view, const std::vector<std::string>& paths,
               std::optional<platform::Point> point = {}, const Step& whileOver = {});

}  // namespace user
