// The version, the credits, and two gauges: the speed of the conversion and the load of the processor.
#pragma once

/// A new one each time. The second about window has needles without dials, and an engine.
void ShowAboutWindow(bool secondWindow);
void CloseAboutWindows();
