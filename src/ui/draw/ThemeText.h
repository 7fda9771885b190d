// Draws and measures text in the theme's fonts.
#pragma once

#include "core/text/TCFString.h"
#include "platform/ui/Theme.h"

struct ThemeTextStyle {
    platform::ThemeFontID font = platform::kThemeSystemFont;
    bool isActive = true;                 // else it is drawn gray
    platform::Canvas* context = nullptr;  // not needed for measuring
    platform::TextAlign justification = platform::TextAlign::Left;
    bool wraps = false;
    double wrapWidth = 0;  // for MeasureThemeTextHeight
    platform::Color color = platform::kBlack;
};

/// One line that begins, is centered or ends at x; shortened to the width unless that is 0. Answers where the
/// baseline ends.
platform::Point DrawThemeTextLine(const TCFString& text, const ThemeTextStyle& style, double x,
                                  double baseline, double width = 0,
                                  platform::Truncation place = platform::Truncation::End);
void DrawThemeTextInBox(const TCFString& text, const ThemeTextStyle& style, const platform::Rect& box,
                        platform::Truncation place = platform::Truncation::None);
TCFString TruncatedThemeText(const TCFString& text, const ThemeTextStyle& style, platform::Truncation place,
                             double width);

struct ThemeTextSize {
    double width, height, ascent;  // whole points
};
/// Unwrapped.
ThemeTextSize MeasureThemeText(const TCFString& text, const ThemeTextStyle& style);
/// Wrapped as the style says.
double MeasureThemeTextHeight(const TCFString& text, const ThemeTextStyle& style);
