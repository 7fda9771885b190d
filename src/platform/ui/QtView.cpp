/*
 * Ties a view to its QWidget. Bind() records the pair in a shared table and installs the peer as
 * event filter, which turns paint events into kEventControlDraw and passes a focus that Qt has
 * moved on to the window. Painting an animated view starts a timer, whose tick asks for the next
 * painting, so the two keep each other going.
 */
#include "platform/ui/QtView.h"

#include "platform/graphics/QtGraphics.h"
#include "platform/ui/Controls.h"
#include "platform/ui/Internals.h"

#include <QPaintEvent>
#include <QPainter>
#include <unordered_map>

namespace platform {
namespace {

constexpr int kFrameMilliseconds = 33;

std::unordered_map<const QObject*, View*>& GetViews() {
    static auto* const views = new std::unordered_map<const QObject*, View*>;  // views may outlive main
    return *views;
}

}  // namespace

ViewPeer::ViewPeer() : widget_(new QWidget), isQtControl_(false) {}

ViewPeer::ViewPeer(QWidget* control) : widget_(control), isQtControl_(true) {}

// From the first line on FindView() gives null, though the widget lives until Qt's event loop
// deletes it. Without a parent it can't be deleted along with one before that.
ViewPeer::~ViewPeer() {
    GetViews().erase(widget_);
    widget_->removeEventFilter(this);
    widget_->setParent(nullptr);
    widget_->deleteLater();  // Qt may be inside one of its events
}

void ViewPeer::Bind(View& view) {
    view_ = GetViews()[widget_] = &view;
    widget_->resize(0, 0);
    widget_->installEventFilter(this);
}

View* ViewPeer::FindView(const QObject* widget) {
    const auto known = GetViews().find(widget);
    return known == GetViews().end() ? nullptr : known->second;
}

bool ViewPeer::eventFilter(QObject*, QEvent* event) {
    // True keeps the event from the widget. A draw event that nobody handled gives false, and so
    // lets one of Qt's controls paint itself.
    if (event->type() == QEvent::Paint) return Paint(static_cast<QPaintEvent*>(event)->region());
    // A click into a field, or a screen reader, has moved the focus.
    if (event->type() == QEvent::FocusIn && view_->window_ && !view_->HasFocus() && view_->IsFocusable()) {
        if (!isQtControl_) WindowPeer::SetShowsFocus(true);
        view_->window_->SetFocus(view_);
    }
    return false;
}

bool ViewPeer::Paint(const QRegion& dirty) {
    // Keeps the view alive while its handlers run.
    const Ref<View> view = view_;
    const bool isPlain = view->kind_.kind == kKindGroup && !view->HasHandler(kEventControlDraw);
    if (isPlain && view->background_.alpha == 0) return true;
    if (isAnimated_ && !nextFrame_.isActive()) nextFrame_.start(kFrameMilliseconds, this);

    QPainter painter(widget_);
    painter.translate(view->outset_, view->outset_);
    Canvas canvas(NativePainter{painter});
    if (view->cornerRadius_ > 0) {
        canvas.FillPath(Path().AddRoundedRect(view->GetBounds(), view->cornerRadius_), view->background_);
    } else if (view->background_.alpha != 0) {
        painter.fillRect(ToQt(view->GetBounds()).toAlignedRect(), ToQt(view->background_));
    }
    // Qt counts from the widget's corner, which lies outset_ outside the view's: with an outset of
    // 3, the widget's (3, 3) is the view's (0, 0).
    Region region = FromQt(dirty.translated(-view->outset_, -view->outset_));
    Event event(kEventControlDraw);
    event.Set(kParamCanvas, &canvas);
    event.Set(kParamRegion, &region);
    return view->Send(event) == kEventHandled;
}

void ViewPeer::timerEvent(QTimerEvent*) {
    nextFrame_.stop();  // only painting starts it again, so a view that nobody sees costs nothing
    widget_->update();
}

}  // namespace platform
