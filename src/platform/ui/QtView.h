// Views and windows as Qt sees them; for sources in platform/ only.
#pragma once

#include "platform/ui/Window.h"

#include <QBasicTimer>
#include <QWidget>

namespace platform {

/// Owns a view's widget, and turns what happens to that into the view's events.
class ViewPeer : public QObject {
public:
    /// A plain widget, which the view's handlers paint.
    ViewPeer();
    /// One of Qt's controls, which gets the mouse itself.
    explicit ViewPeer(QWidget* control);
    ~ViewPeer() override;

    QWidget* GetWidget() const { return widget_; }
    bool IsQtControl() const { return isQtControl_; }
    /// Null for a widget that is no view's, or whose view has died.
    static View* FindView(const QObject* widget);

private:
    friend class View;
    void Bind(View& view);
    bool eventFilter(QObject* watched, QEvent* event) override;
    void timerEvent(QTimerEvent* event) override;
    bool Paint(const QRegion& dirty);

    QWidget* widget_;
    View* view_ = nullptr;
    bool isQtControl_;
    bool isAnimated_ = false;
    QBasicTimer nextFrame_;
};

inline QWidget* GetWidget(const View& view) {
    return view.GetPeer().GetWidget();
}

QWidget* GetWidget(const Window& window);

/// Has the mouse events of a native child window go to the views of the window that `host` lies in, for as
/// long as the child lives. The host must outlive it.
void RouteMouseOfChild(QWindow& child, View& host);

}  // namespace platform
