#include "platform/ui/Controls.h"

#include "platform/net/Transfer.h"
#include "platform/ui/Internals.h"
#include "platform/ui/QtView.h"

#include <cmath>
#include <numbers>

namespace platform {
namespace {

using enum ThemeColor;

constexpr double kButtonRadius = 8, kButtonPadding = 16, kCheckBoxSide = 16, kGlyphGap = 8,
                 kPopupArrowRoom = 28;

template <class Control>
Ref<Control> Prepare(Ref<Control> control, const Rect& frame, std::string title = {}) {
    control->SetFrame(frame);
    control->SetTitle(std::move(title));
    return control;
}

Color GetColor(const View& view, ThemeColor color) {
    return GetThemeColor(color, GetAppearance(view));
}

Font GetFont(const View& view, ThemeFontID otherwise = kThemeSystemFont) {
    return view.GetFontStyle().font.value_or(GetThemeFont(otherwise));
}

Color GetTextColor(const View& view) {
    return view.IsEnabled() ? view.GetFontStyle().color.value_or(GetColor(view, kText))
                            : GetColor(view, kDisabledText);
}

void DrawInBox(Canvas& canvas, const TextLayout& line, const Rect& box, TextAlign align) {
    // Letters may reach a little beyond their advance.
    const double room = std::max(0.0, box.width - line.GetWidth() - (align == TextAlign::Right ? 1 : 0));
    const double x = align == TextAlign::Center ? room / 2 : align == TextAlign::Right ? room : 0;
    canvas.DrawText(line, box.x + x, box.y + std::round((box.height - line.GetHeight()) / 2));
}

void DrawLabel(Canvas& canvas, const std::string& text, const Font& font, Color color, const Rect& box,
               TextAlign align = TextAlign::Left) {
    DrawInBox(canvas, TextLayout({{TruncateText(text, font, box.width, Truncation::End), font, color}}), box,
              align);
}

/// A disabled button has no fill, a pressed one a shadow inside its top edge.
void DrawButtonFace(Canvas& canvas, const View& view, ThemeColor fill, ThemeColor edge, bool pressed) {
    const Rect bounds = view.GetBounds();
    Path outline;
    outline.AddRoundedRect(bounds.Inset(0.5, 0.5), kButtonRadius - 0.5);
    if (view.IsEnabled()) canvas.FillPath(outline, GetColor(view, fill));
    if (pressed)
        canvas.FillGradient(outline, {{0, 0}, {0, 5}, {{0, kBlack.WithAlpha(0.22)}, {1, kTransparent}}});
    canvas.StrokePath(outline, GetColor(view, view.IsEnabled() ? edge : kDisabledEdge));
}

EventStatus NameByTitle(const View& view, Event& describe) {
    Accessible& accessible = *describe.Get(kParamAccessible);
    if (accessible.name.empty()) accessible.name = view.GetTitle();
    return kEventHandled;
}

EventStatus AnswerSize(Event& event, Size size) {
    event.Set(kParamSize, {std::ceil(size.width), std::ceil(size.height)});
    return kEventHandled;
}

std::string OnOneLine(std::string text) {
    std::ranges::replace(text, '\n', ' ');
    return text;
}

}  // namespace

Button::Button() : View(std::make_unique<ViewPeer>(), kKindButton), tracking_(*this, {}) {
    SetRole(Role::kButton);
    AddFeatures(kFeatureTracking);
}

Ref<Button> Button::Create(const Rect& frame, std::string title) {
    return Prepare(Adopt(new Button), frame, std::move(title));
}

EventStatus Button::HandleByDefault(Event& event) {
    switch (event.GetType()) {
        case kEventControlDraw:
            Draw(*event.Get(kParamCanvas));
            return kEventHandled;
        case kEventControlBoundsChanged:
            tracking_.Change(GetBounds());
            return kEventHandled;
        case kEventMouseEntered:
        case kEventMouseExited:
            isUnderMouse_ = event.GetType() == kEventMouseEntered;
            Invalidate();
            return kEventHandled;
        case kEventAccessibleDescribe:
            return NameByTitle(*this, event);
        case kEventControlGetOptimalBounds:
            return AnswerSize(event, {MeasureText(GetTitle(), GetFont(*this, kThemeEmphasizedSystemFont)) +
                                          2 * kButtonPadding,
                                      32});
        default:
            return View::HandleByDefault(event);
    }
}

void Button::Draw(Canvas& canvas) {
    const bool isMain = GetWindow() && GetWindow()->GetDefaultButton() == this;
    const bool isPressed = GetHilite() == kPartButton;
    const ThemeColor plain = isPressed ? kButtonPressed : isUnderMouse_ ? kButtonRollover : kButton;
    const ThemeColor main = isPressed       ? kMainButtonPressed
                            : isUnderMouse_ ? kMainButtonRollover
                                            : kMainButton;
    DrawButtonFace(canvas, *this, isMain ? main : plain, isMain ? kMainButtonEdge : kButtonEdge, isPressed);
    DrawLabel(canvas, GetTitle(), GetFont(*this, isMain ? kThemeEmphasizedSystemFont : kThemePushButtonFont),
              isMain && IsEnabled() ? GetColor(*this, kMainButtonText) : GetTextColor(*this),
              GetBounds().Inset(4, 0), TextAlign::Center);
}

void DrawCheckMark(Canvas& canvas, Point corner, Color color) {
    canvas.StrokePath(
        Path().MoveTo(corner + Point{4, 8.3}).LineTo(corner + Point{6.9, 11}).LineTo(corner + Point{12, 5.2}),
        color, 1.8);
}

CheckBox::CheckBox() : View(std::make_unique<ViewPeer>(), kKindCheckBox) {
    SetRole(Role::kCheckBox);
    AddFeatures(kFeatureTracking);
    SetMaximum(1);
    SetFocusRingRadius(4);
}

Ref<CheckBox> CheckBox::Create(const Rect& frame, std::string title) {
    return Prepare(Adopt(new CheckBox), frame, std::move(title));
}

void CheckBox::SendHit(Part part) {
    SetValue(!GetValue());
    View::SendHit(part);
}

EventStatus CheckBox::HandleByDefault(Event& event) {
    switch (event.GetType()) {
        case kEventControlDraw:
            Draw(*event.Get(kParamCanvas));
            return kEventHandled;
        case kEventAccessibleDescribe:
            event.Get(kParamAccessible)->isChecked = GetValue() != 0;
            return NameByTitle(*this, event);
        default:
            return View::HandleByDefault(event);
    }
}

void CheckBox::Draw(Canvas& canvas) {
    const Rect bounds = GetBounds();
    const Rect box{0, std::round((bounds.height - kCheckBoxSide) / 2), kCheckBoxSide, kCheckBoxSide};
    const bool isPressed = GetHilite() == kPartButton;
    Path outline;
    outline.AddRoundedRect(box.Inset(0.5, 0.5), 3.5);
    if (GetValue()) {
        const Color fill = GetColor(*this, !IsEnabled() ? kDisabledText : isPressed ? kSecondText : kText);
        canvas.FillPath(Path().AddRoundedRect(box, 4), fill);
        DrawCheckMark(canvas, box.GetOrigin(), GetColor(*this, kField));
    } else {
        if (IsEnabled()) canvas.FillPath(outline, GetColor(*this, isPressed ? kButtonPressed : kField));
        canvas.StrokePath(outline, GetColor(*this, IsEnabled() ? kFieldEdge : kDisabledEdge));
    }
    const double left = kCheckBoxSide + kGlyphGap;
    if (bounds.width > left)
        DrawLabel(canvas, GetTitle(), GetFont(*this), GetTextColor(*this),
                  {left, 0, bounds.width - left, bounds.height});
}

PopupButton::PopupButton() : View(std::make_unique<ViewPeer>(), kKindPopup) {
    SetRole(Role::kPopup);
    AddFeatures(kFeatureTracking);
    SetMenu(Menu::Create());
}

Ref<PopupButton> PopupButton::Create(const Rect& frame) {
    return Prepare(Adopt(new PopupButton), frame);
}

void PopupButton::SetMenu(Ref<Menu> menu) {
    menu_ = std::move(menu);
    const auto follow = [this] {
        SetMaximum(menu_->CountItems());
        if (GetValue() == 0) SetValue(1);
        Invalidate();
    };
    menuWatcher_ = EventHandler(*menu_, {kEventMenuChanged}, [follow](Event&) {
        follow();
        return kEventNotHandled;
    });
    follow();
}

std::string PopupButton::GetText() const {
    return menu_->GetItem(GetValue()).text;
}

EventStatus PopupButton::HandleByDefault(Event& event) {
    switch (event.GetType()) {
        case kEventControlDraw:
            Draw(*event.Get(kParamCanvas));
            return kEventHandled;
        case kEventControlTrack:
        case kEventAccessiblePress:
            Open();
            return kEventHandled;
        case kEventAccessibleDescribe: {
            Accessible& accessible = *event.Get(kParamAccessible);
            (accessible.name.empty() && GetHelpText().empty() ? accessible.name : accessible.description) =
                GetText();
            return kEventHandled;
        }
        case kEventTextInput:
            if (const char32_t key = event.Get(kParamCharacter);
                (key == kKeyUp || key == kKeyDown) && HasFocus() && GetWindow()->ShowsFocus()) {
                event.Get(kParamModifiers) & kOptionKey ? Open() : Step(key == kKeyUp ? -1 : 1);
                return kEventHandled;
            }
            [[fallthrough]];
        default:
            return View::HandleByDefault(event);
    }
}

void PopupButton::Draw(Canvas& canvas) {
    const bool isOpen = GetHilite() == kPartMenu;
    DrawButtonFace(canvas, *this, isOpen ? kButtonPressed : kButton, kButtonEdge, isOpen);
    const Point arrow{GetBounds().width - 16, GetBounds().height / 2};
    canvas.StrokePath(
        Path().MoveTo(arrow + Point{-4, -2}).LineTo(arrow + Point{0, 2}).LineTo(arrow + Point{4, -2}),
        GetColor(*this, IsEnabled() ? kSecondText : kDisabledText), 1.5);
    DrawLabel(canvas, GetText(), GetFont(*this), GetTextColor(*this), GetTextBox());
}

Rect PopupButton::GetTextBox() const {
    Rect box = GetBounds();
    box.x = kThemePopupInset;
    box.width -= kThemePopupInset + kPopupArrowRoom;
    return box;
}

std::string PopupButton::GetHiddenText() const {
    return MeasureText(GetText(), GetFont(*this)) > GetTextBox().width ? GetText() : "";
}

void PopupButton::Open() {
    const Ref<Menu> menu = menu_;
    SetHilite(kPartMenu);
    const auto choice = menu->Choose(*this, {}, GetValue(), GetBounds().width);
    SetHilite(kPartNone);
    if (choice && GetWindow() && menu == menu_) Choose(*choice);
}

void PopupButton::Step(int direction) {
    for (int number = GetValue() + direction; number >= 1 && number <= menu_->CountItems();
         number += direction) {
        const MenuItem& item = menu_->GetItem(number);
        if (item.isEnabled && !item.isHidden && !item.isSeparator && !item.submenu)
            return Choose({.commandID = item.commandID, .menu = menu_.get(), .menuItem = number});
    }
}

void PopupButton::Choose(const Command& choice) {
    const Ref<Menu> held = choice.menu;
    if (choice.menu == menu_) SetValue(choice.menuItem);
    Event hit(kEventControlHit);
    hit.Set(kParamPart, kPartMenu);
    Send(hit);
    const Code commandID = choice.commandID ? choice.commandID : GetCommandID();
    if (commandID) SendCommand({commandID, this, choice.menu, choice.menuItem});
}

StaticText::StaticText() : View(std::make_unique<ViewPeer>(), kKindStaticText) {
    SetRole(Role::kText);
    SetFocusRingRadius(2);
}

Ref<StaticText> StaticText::Create(const Rect& frame, std::string text) {
    return Prepare(Adopt(new StaticText), frame, std::move(text));
}

void StaticText::SetTruncation(Truncation truncation) {
    truncation_ = truncation;
    Invalidate();
}

void StaticText::SetWraps(bool wraps) {
    wraps_ = wraps;
    Invalidate();
}

void StaticText::SetLink(std::string words, std::string address) {
    linkWords_ = std::move(words);
    linkAddress_ = std::move(address);
    SetRole(linkAddress_.empty() ? Role::kText : Role::kLink);
    Invalidate();
}

bool StaticText::IsClickThrough() const {
    return View::IsClickThrough() || (!GetCommandID() && linkAddress_.empty());
}

std::string StaticText::GetHiddenText() const {
    return !wraps_ && MeasureText(OnOneLine(GetTitle()), GetFont(*this)) > GetBounds().width ? GetTitle()
                                                                                             : "";
}

double StaticText::GetHeightForWidth(double width) const {
    return std::ceil(LayOut(GetTitle(), width).GetHeight());
}

TextLayout StaticText::LayOut(const std::string& text, double width) const {
    const Font font = GetFont(*this);
    const Color color = GetTextColor(*this);
    const TextAlign align = width < TextLayout::kUnlimited ? GetFontStyle().align : TextAlign::Left;
    const size_t link = linkWords_.empty() ? text.npos : text.find(linkWords_);
    if (link == text.npos) return TextLayout({{text, font, color}}, width, align);
    Font underlined = font;
    underlined.underline = true;
    return TextLayout({{text.substr(0, link), font, color},
                       {linkWords_, underlined, GetColor(*this, kLink)},
                       {text.substr(link + linkWords_.size()), font, color}},
                      width, align);
}

void StaticText::Draw(Canvas& canvas) const {
    const Rect bounds = GetBounds();
    if (wraps_) return canvas.DrawText(LayOut(GetTitle(), bounds.width), 0, 0);
    const std::string line = TruncateText(OnOneLine(GetTitle()), GetFont(*this), bounds.width, truncation_);
    DrawInBox(canvas, LayOut(line, TextLayout::kUnlimited), bounds, GetFontStyle().align);
}

EventStatus StaticText::HandleByDefault(Event& event) {
    switch (event.GetType()) {
        case kEventControlDraw:
            Draw(*event.Get(kParamCanvas));
            return kEventHandled;
        case kEventAccessibleDescribe:
            return NameByTitle(*this, event);
        case kEventControlHit:
            if (!linkAddress_.empty()) OpenInBrowser(linkAddress_);
            return kEventHandled;
        case kEventControlGetOptimalBounds: {
            const TextLayout layout = LayOut(GetTitle(), wraps_ ? GetBounds().width : TextLayout::kUnlimited);
            return AnswerSize(event, {layout.GetWidth(), layout.GetHeight()});
        }
        default:
            return View::HandleByDefault(event);
    }
}

ProgressBar::ProgressBar() : View(std::make_unique<ViewPeer>(), kKindProgress) {
    SetRole(Role::kProgress);
    SetClickThrough(true);
    SetMaximum(100);
}

Ref<ProgressBar> ProgressBar::Create(const Rect& frame) {
    return Prepare(Adopt(new ProgressBar), frame);
}

void ProgressBar::SetIndeterminate(bool indeterminate) {
    SetAnimated(isIndeterminate_ = indeterminate);
}

EventStatus ProgressBar::HandleByDefault(Event& event) {
    if (event.GetType() != kEventControlDraw) return View::HandleByDefault(event);
    const double range = double(GetMaximum()) - GetMinimum();
    const double fraction = range > 0 ? (double(GetValue()) - GetMinimum()) / range : 0;
    DrawThemeProgress(*event.Get(kParamCanvas), GetBounds(), GetAppearance(*this),
                      isIndeterminate_ ? -1 : fraction);
    return kEventHandled;
}

BusyIndicator::BusyIndicator() : View(std::make_unique<ViewPeer>(), kKindBusy) {
    SetRole(Role::kImage);
    SetClickThrough(true);
    SetAnimated(true);
}

Ref<BusyIndicator> BusyIndicator::Create(const Rect& frame) {
    return Prepare(Adopt(new BusyIndicator), frame);
}

EventStatus BusyIndicator::HandleByDefault(Event& event) {
    if (event.GetType() != kEventControlDraw) return View::HandleByDefault(event);
    constexpr double kTurn = 2 * std::numbers::pi;
    Canvas& canvas = *event.Get(kParamCanvas);
    const Point middle = GetBounds().GetCenter();
    const double side = std::min(GetBounds().width, GetBounds().height), width = side / 10,
                 radius = side / 2 - width;
    canvas.StrokePath(Path().AddArc(middle, radius, 0, kTurn), GetColor(*this, kTrack), width);
    canvas.StrokePath(Path().AddArc(middle, radius, std::fmod(GetCurrentEventTime(), 1) * kTurn, kTurn / 4),
                      GetColor(*this, kProgress), width);
    return kEventHandled;
}

ImageView::ImageView() : View(std::make_unique<ViewPeer>(), kKindImage) {}

Ref<ImageView> ImageView::Create(const Rect& frame, Image image) {
    const Ref<ImageView> view = Prepare(Adopt(new ImageView), frame);
    view->SetImage(std::move(image));
    return view;
}

void ImageView::SetImage(Image image) {
    image_ = std::move(image);
    Invalidate();
}

void ImageView::SetAlpha(double alpha) {
    alpha_ = alpha;
    Invalidate();
}

void ImageView::SetKeepsAspect(bool keeps) {
    keepsAspect_ = keeps;
    Invalidate();
}

EventStatus ImageView::HandleByDefault(Event& event) {
    if (event.GetType() != kEventControlDraw || !image_) return View::HandleByDefault(event);
    Rect target = GetBounds();
    if (keepsAspect_) {
        const Size size = image_.GetSize();
        const double scale = std::min(target.width / size.width, target.height / size.height);
        target =
            target.Inset((target.width - size.width * scale) / 2, (target.height - size.height * scale) / 2);
    }
    event.Get(kParamCanvas)->DrawImage(image_, target, alpha_);
    return kEventHandled;
}

}  // namespace platform
