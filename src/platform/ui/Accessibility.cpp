// Our views as screen readers see them. Qt asks for a widget's interface once, so the interface asks the view
// each time.
#include "platform/base/MainLoop.h"
#include "platform/graphics/QtGraphics.h"
#include "platform/ui/Internals.h"
#include "platform/ui/QtView.h"

#include <QAccessibleWidget>
#include <QMenu>
#include <QPointer>

namespace platform {
namespace {

QAccessible::Role ToQtRole(Role role) {
    switch (role) {
        case Role::kNone:
            return QAccessible::Client;
        case Role::kGroup:
            return QAccessible::Grouping;
        case Role::kButton:
            return QAccessible::Button;
        case Role::kLink:
            return QAccessible::Link;
        case Role::kCheckBox:
            return QAccessible::CheckBox;
        case Role::kPopup:
            return QAccessible::ComboBox;
        case Role::kText:
            return QAccessible::StaticText;
        case Role::kImage:
            return QAccessible::Graphic;
        case Role::kList:
            return QAccessible::List;
        case Role::kListItem:
            return QAccessible::ListItem;
        case Role::kColumnHeader:
            return QAccessible::ColumnHeader;
        case Role::kSlider:
            return QAccessible::Slider;
        case Role::kScrollBar:
            return QAccessible::ScrollBar;
        case Role::kProgress:
            return QAccessible::ProgressBar;
    }
    return QAccessible::NoRole;
}

bool HasValue(Role role) {
    return role == Role::kSlider || role == Role::kScrollBar || role == Role::kProgress;
}

QString GetText(const Accessible& accessible, QAccessible::Text which) {
    if (which == QAccessible::Name) return QString::fromStdString(accessible.name);
    return which == QAccessible::Description ? QString::fromStdString(accessible.description) : QString();
}

QAccessible::State AddState(QAccessible::State state, const Accessible& accessible) {
    state.checkable = accessible.role == Role::kCheckBox;
    state.checked = accessible.isChecked;
    state.selectable = accessible.role == Role::kListItem;
    state.selected = accessible.isSelected;
    state.hasPopup = accessible.role == Role::kPopup;
    return state;
}

Accessible Describe(const QObject* widget) {
    View* view = ViewPeer::FindView(widget);
    return view ? view->Describe() : Accessible();
}

/// Later: the caller waits for its answer, and a press may open a dialog.
void CallIfEnabled(const QObject* widget, std::function<void(View&)> call) {
    const Ref<View> view = ViewPeer::FindView(widget);
    if (!view) return;
    CallOnMainLoop([view, call = std::move(call)] {
        const Window* window = view->GetWindow();
        if (window && view->IsEnabled() && view->IsVisible() && !IsBlocked(*window)) call(*view);
    });
}

/// Something that a view draws itself.
class ElementInterface : public QAccessibleInterface, public QAccessibleActionInterface {
public:
    ElementInterface(QWidget* widget, size_t index) : widget_(widget), index_(index) {}

    bool isValid() const override { return widget_; }
    QObject* object() const override { return nullptr; }
    QWindow* window() const override { return widget_ ? widget_->window()->windowHandle() : nullptr; }
    QAccessibleInterface* parent() const override { return QAccessible::queryAccessibleInterface(widget_); }
    QAccessibleInterface* child(int) const override { return nullptr; }
    QAccessibleInterface* childAt(int, int) const override { return nullptr; }
    int childCount() const override { return 0; }
    int indexOfChild(const QAccessibleInterface*) const override { return -1; }
    QString text(QAccessible::Text which) const override { return GetText(Get(), which); }
    void setText(QAccessible::Text, const QString&) override {}
    QAccessible::Role role() const override { return ToQtRole(Get().role); }
    QAccessible::State state() const override {
        QAccessible::State state;
        state.invisible = !widget_ || !widget_->isVisible();
        return AddState(state, Get());
    }
    QRect rect() const override {
        const View* view = ViewPeer::FindView(widget_);
        const Rect frame = Get().frame;
        return view ? ToQt(Rect::At(view->ConvertToGlobal(frame.GetOrigin()), frame.GetSize())).toRect()
                    : QRect();
    }

    void* interface_cast(QAccessible::InterfaceType type) override {
        return type == QAccessible::ActionInterface ? static_cast<QAccessibleActionInterface*>(this)
                                                    : nullptr;
    }
    QStringList actionNames() const override {
        return Get().press ? QStringList{pressAction()} : QStringList();
    }
    QStringList keyBindingsForAction(const QString&) const override { return {}; }
    void doAction(const QString&) override {
        CallIfEnabled(widget_, [index = index_](View& view) {
            const auto children = view.Describe().children;
            if (index < children.size() && children[index].press) children[index].press();
        });
    }

private:
    Accessible Get() const {
        auto children = Describe(widget_).children;
        return index_ < children.size() ? std::move(children[index_]) : Accessible();
    }

    QPointer<QWidget> widget_;
    size_t index_;
};

/// Its children are the view's elements, then its subviews, then the menu that it has open.
class ViewInterface : public QAccessibleWidget, public QAccessibleValueInterface {
public:
    using QAccessibleWidget::QAccessibleWidget;
    ~ViewInterface() override {
        for (QAccessible::Id id : elements_) QAccessible::deleteAccessibleInterface(id);
    }

    QAccessible::Role role() const override { return ToQtRole(Describe(widget()).role); }
    QString text(QAccessible::Text which) const override { return GetText(Describe(widget()), which); }
    QAccessible::State state() const override {
        QAccessible::State state = QAccessibleWidget::state();
        state.focusable = GetView() && GetView()->IsFocusable();
        return AddState(state, Describe(widget()));
    }

    int childCount() const override {
        return CountElements() + QAccessibleWidget::childCount() + (GetOpenMenu() ? 1 : 0);
    }
    QAccessibleInterface* child(int index) const override {
        const int count = CountElements();
        if (index == count + QAccessibleWidget::childCount()) return GetOpenMenu();
        if (index < 0 || index >= count) return QAccessibleWidget::child(index - count);
        while (int(elements_.size()) <= index)
            elements_.push_back(
                QAccessible::registerAccessibleInterface(new ElementInterface(widget(), elements_.size())));
        return QAccessible::accessibleInterface(elements_[index]);
    }
    int indexOfChild(const QAccessibleInterface* child) const override {
        for (size_t index = 0; index < elements_.size(); ++index)
            if (QAccessible::accessibleInterface(elements_[index]) == child) return int(index);
        if (child && child == GetOpenMenu()) return childCount() - 1;
        const int index = QAccessibleWidget::indexOfChild(child);
        return index < 0 ? index : CountElements() + index;
    }
    QAccessibleInterface* childAt(int x, int y) const override {
        View* view = GetView();
        if (!view) return nullptr;
        Event question(kEventAccessibleChildAtPoint);
        question.Set(kParamMouse, view->ConvertFromGlobal({double(x), double(y)}));
        if (view->Send(question) == kEventHandled) return child(question.Get(kParamPosition));
        for (int index = childCount() - 1; index >= 0; --index) {
            QAccessibleInterface* candidate = child(index);
            if (!candidate->state().invisible && candidate->rect().contains(x, y)) return candidate;
        }
        return nullptr;
    }

    QStringList actionNames() const override {
        View* view = GetView();
        if (!view) return {};
        QStringList names;
        if (view->IsPressable() || view->GetCommandID() || view->HasHandler(kEventAccessiblePress))
            names << pressAction();
        if (view->IsFocusable()) names << setFocusAction();
        return names;
    }
    void doAction(const QString& name) override {
        if (name == pressAction())
            return CallIfEnabled(widget(), [](View& view) { view.Send(Event(kEventAccessiblePress)); });
        CallIfEnabled(widget(), [](View& view) {
            WindowPeer::SetShowsFocus(true);
            if (!view.HasFocus()) view.GetWindow()->SetFocus(&view);
        });
    }

    void* interface_cast(QAccessible::InterfaceType type) override {
        if (type == QAccessible::ValueInterface && HasValue(Describe(widget()).role))
            return static_cast<QAccessibleValueInterface*>(this);
        return QAccessibleWidget::interface_cast(type);
    }
    QVariant currentValue() const override { return GetView() ? GetView()->GetValue() : 0; }
    QVariant minimumValue() const override { return GetView() ? GetView()->GetMinimum() : 0; }
    QVariant maximumValue() const override { return GetView() ? GetView()->GetMaximum() : 0; }
    QVariant minimumStepSize() const override { return 1; }
    void setCurrentValue(const QVariant& value) override {
        if (role() == QAccessible::ProgressBar) return;
        CallIfEnabled(widget(), [number = value.toInt()](View& view) {
            view.SetValue(number);
            view.SendHit(kPartIndicator);
        });
    }

private:
    View* GetView() const { return ViewPeer::FindView(widget()); }
    QAccessibleInterface* GetOpenMenu() const {
        return QAccessible::queryAccessibleInterface(
            widget()->findChild<QMenu*>({}, Qt::FindDirectChildrenOnly));
    }
    int CountElements() const { return int(Describe(widget()).children.size()); }

    mutable std::vector<QAccessible::Id> elements_;
};

QAccessibleInterface* MakeInterface(const QString&, QObject* object) {
    if (const View* view = ViewPeer::FindView(object))
        return view->GetPeer().IsQtControl() ? nullptr : new ViewInterface(static_cast<QWidget*>(object));
    for (const auto& window : Window::GetAll()) {
        if (GetWidget(*window) != object) continue;
        const bool isDialog =
            window->GetClass() == WindowClass::kSheet || window->GetModality() != Modality::kNone;
        return new QAccessibleWidget(GetWidget(*window),
                                     isDialog ? QAccessible::Dialog : QAccessible::Window);
    }
    return nullptr;
}

bool IsHeard(const View& view) {
    return QAccessible::isActive() && GetWidget(view)->isVisible() && !view.GetPeer().IsQtControl();
}

}  // namespace

void InstallAccessibleInterfaces() {
    QAccessible::installFactory(MakeInterface);
}

void AnnounceValue(View& view) {
    if (!IsHeard(view)) return;
    const Role role = view.Describe().role;
    if (HasValue(role)) {
        QAccessibleValueChangeEvent event(GetWidget(view), view.GetValue());
        QAccessible::updateAccessibility(&event);
    } else if (role == Role::kCheckBox) {
        QAccessible::State changed;
        changed.checked = true;
        QAccessibleStateChangeEvent event(GetWidget(view), changed);
        QAccessible::updateAccessibility(&event);
    } else if (role == Role::kPopup) {
        view.AccessibleChanged();
    }
}

void View::AnnounceAsCurrent() {
    if (!IsHeard(*this)) return;
    QAccessibleEvent event(GetWidget(*this), QAccessible::Focus);
    QAccessible::updateAccessibility(&event);
}

void View::AccessibleChanged(std::optional<int> focusedChild) {
    if (!IsHeard(*this)) return;
    for (const auto type : {QAccessible::NameChanged, QAccessible::DescriptionChanged}) {
        QAccessibleEvent event(GetWidget(*this), type);
        QAccessible::updateAccessibility(&event);
    }
    if (!focusedChild) return;
    QAccessibleInterface* child =
        QAccessible::queryAccessibleInterface(GetWidget(*this))->child(*focusedChild);
    if (!child) return;
    QAccessibleEvent event(child, QAccessible::Focus);
    QAccessible::updateAccessibility(&event);
}

}  // namespace platform
