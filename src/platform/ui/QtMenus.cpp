// Our menus on the screen: Qt's menus mirror them.
#include "platform/base/MainLoop.h"
#include "platform/graphics/QtGraphics.h"
#include "platform/graphics/QtImage.h"
#include "platform/ui/Application.h"
#include "platform/ui/Controls.h"
#include "platform/ui/Internals.h"
#include "platform/ui/QtView.h"
#include "platform/ui/Theme.h"

#include <QApplication>
#include <QHelpEvent>
#include <QKeyEvent>
#include <QMenu>
#include <QMenuBar>
#include <QPainter>
#include <QProxyStyle>
#include <QStyleOptionMenuItem>

namespace platform {
namespace {

using ChoiceFunction = std::function<void(Menu& menu, int item)>;

QKeySequence ToKeySequence(Shortcut shortcut) {
    if (!shortcut.character) return {};
    const Modifiers modifiers = shortcut.modifiers;
    const int keys = ToQtKey(shortcut.character) | (modifiers & kCommandKey ? int(Qt::CTRL) : 0) |
                     (modifiers & kShiftKey ? int(Qt::SHIFT) : 0) |
                     (modifiers & kOptionKey ? int(Qt::ALT) : 0) |
                     (modifiers & kControlKey ? int(Qt::META) : 0);
    return keys;
}

/// Arrows as they stand on their keys; the other names are the toolkit's, in the user's language.
QString NameKeys(const QKeySequence& keys) {
    QString name = keys.toString(QKeySequence::NativeText);
    const Qt::Key key = keys.isEmpty() ? Qt::Key_unknown : keys[0].key();
    if (key < Qt::Key_Left || key > Qt::Key_Down) return name;
    name.chop(QKeySequence(key).toString(QKeySequence::NativeText).size());
    return name + QStringView(u"←↑→↓")[key - Qt::Key_Left];
}

QString WithoutMarks(const std::string& text) {
    return QString::fromStdString(text).replace('&', "&&").replace('\t', ' ');
}

constexpr int kMenuItemInset = 13;  // of texts, from both ends of their item
constexpr int kMaxMenuTextWidth = 600;

/// Keys are only shown here: the keyboard's own way fires them, in every window.
class MenuMirror : public QMenu {
public:
    MenuMirror(Menu& menu, Appearance appearance, ChoiceFunction chosen, bool asksForStatus, QWidget* parent)
        : QMenu(parent),
          menu_(&menu),
          appearance_(appearance),
          chosen_(std::move(chosen)),
          asksForStatus_(asksForStatus) {
        watcher_ = EventHandler(menu, {kEventMenuChanged}, [this](Event&) {
            Mirror();
            return kEventNotHandled;
        });
        connect(this, &QMenu::aboutToShow, this, [this] {
            if (asksForStatus_) UpdateCommandStatus(*menu_, GetUserFocusEventTarget());
        });
        Mirror();
    }

    const Menu& GetMenu() const { return *menu_; }

    /// The mark is a picture, since the style's own is made of few pixels. It takes the place of the item's
    /// icon.
    void Mark(QAction& action) const {
        Canvas canvas({16, 16}, GetScreenDensity());
        DrawCheckMark(canvas, {}, GetThemeColor(ThemeColor::kText, appearance_));
        SetIcon(action, canvas.TakeImage());
        action.setCheckable(true);
        action.setChecked(true);
    }

private:
    /// The whole text of an item that is too long for the menu.
    bool event(QEvent* event) override {
        if (event->type() != QEvent::ToolTip) return QMenu::event(event);
        const auto& help = static_cast<const QHelpEvent&>(*event);
        const QAction* const action = actionAt(help.pos());
        std::string text = action ? menu_->GetItem(int(actions().indexOf(action)) + 1).text : "";
        if (action && action->text() == WithoutMarks(text)) text.clear();
        ShowHelpText(*this, help, text, appearance_);
        return true;
    }
    void showEvent(QShowEvent* event) override {
        QMenu::showEvent(event);
        wasPressed_ = false;
        // Brings the chosen item into sight where the menu is higher than the screen.
        const int arrow = style()->pixelMetric(QStyle::PM_MenuScrollerHeight, nullptr, this);
        if (activeAction() && actionGeometry(activeAction()).bottom() > height() - arrow)
            setActiveAction(activeAction());
    }
    void keyPressEvent(QKeyEvent* event) override {
        QMenu::keyPressEvent(event);
        if (event->key() == Qt::Key_Escape) LeaveMenuBar();
    }
    void mousePressEvent(QMouseEvent* event) override {
        // Nobody has chosen the item that has come under the mouse.
        if (rect().contains(event->position().toPoint()) && IsDoubleClick(*event)) return;
        wasPressed_ = true;
        QMenu::mousePressEvent(event);
        LeaveMenuBar();
    }
    void mouseMoveEvent(QMouseEvent* event) override {
        // Qt would take the end of the click that has opened the menu for a choice if the hand trembles.
        if (StaysAtLastClick(*event) && event->buttons()) return;
        QMenu::mouseMoveEvent(event);
    }
    void mouseReleaseEvent(QMouseEvent* event) override {
        // Newer versions of Qt do so even if it doesn't.
        if (!wasPressed_ && rect().contains(event->position().toPoint()) && StaysAtLastClick(*event)) return;
        QMenu::mouseReleaseEvent(event);
    }

    /// The style sheet's engine would begin all keys at one place and draw a blurred triangle, so
    /// `paintEvent` does both. The tab keeps the keys' column.
    void initStyleOption(QStyleOptionMenuItem* option, const QAction* action) const override {
        QMenu::initStyleOption(option, action);
        if (const auto tab = option->text.indexOf('\t'); tab >= 0) option->text.truncate(tab + 1);
        if (action->menu()) option->menuItemType = QStyleOptionMenuItem::Normal;
    }

    void paintEvent(QPaintEvent* event) override {
        QMenu::paintEvent(event);
        if (actions().isEmpty()) return;
        QPainter painter(this);
        painter.setClipRect(GetItemsArea());
        for (QAction* action : actions()) {
            if (!action->isVisible()) continue;
            const Color color = GetThemeColor(
                action->isEnabled() ? ThemeColor::kSecondText : ThemeColor::kDisabledText, appearance_);
            const QRect item = actionGeometry(action).adjusted(0, 0, -kMenuItemInset, 0);
            if (action->menu()) {
                const Point tip{item.right() + 1.0, item.top() + item.height() / 2.0};
                Canvas(NativePainter{painter})
                    .StrokePath(Path().MoveTo(tip + Point{-4, -4}).LineTo(tip).LineTo(tip + Point{-4, 4}),
                                color, 1.5);
            } else {
                painter.setPen(ToQt(color));
                painter.drawText(item, Qt::AlignRight | Qt::AlignVCenter, NameKeys(action->shortcut()));
            }
        }
    }

    /// Without the arrows of a menu that is higher than the screen.
    QRect GetItemsArea() const {
        const auto measure = [this](QStyle::PixelMetric metric) {
            return style()->pixelMetric(metric, nullptr, this);
        };
        const int edge = measure(QStyle::PM_MenuPanelWidth) + measure(QStyle::PM_MenuVMargin),
                  arrow = measure(QStyle::PM_MenuScrollerHeight);
        QRect area = rect().adjusted(0, edge, 0, -edge);
        if (actionGeometry(actions().first()).top() < area.top()) area.setTop(area.top() + arrow);
        if (actionGeometry(actions().last()).bottom() > area.bottom()) area.setBottom(area.bottom() - arrow);
        return area;
    }

    /// Once its last menu has closed without a choice.
    void LeaveMenuBar() const {
        QWidget* host = parentWidget();
        while (qobject_cast<QMenu*>(host)) host = host->parentWidget();
        if (QApplication::activePopupWidget() || !qobject_cast<QMenuBar*>(host)) return;
        if (const View* bar = ViewPeer::FindView(host)) bar->GetWindow()->GetPeer().TakeKeysFromMenuBar();
    }

    void Mirror() {
        while (actions().size() > menu_->CountItems()) {
            QAction* last = actions().last();
            SetSubmenu(*last, nullptr);
            removeAction(last);
            last->deleteLater();
        }
        for (int item = int(actions().size()) + 1; item <= menu_->CountItems(); ++item)
            connect(addAction(QString()), &QAction::triggered, this, [this, item] { chosen_(*menu_, item); });
        for (int item = 1; item <= menu_->CountItems(); ++item)
            Mirror(menu_->GetItem(item), *actions()[item - 1]);
    }

    void Mirror(const MenuItem& item, QAction& action) {
        action.setText(fontMetrics().elidedText(WithoutMarks(item.text), Qt::ElideMiddle, kMaxMenuTextWidth));
        action.setShortcutContext(Qt::WidgetShortcut);
        action.setShortcut(ToKeySequence(item.shortcut));
        action.setShortcutVisibleInContextMenu(true);
        action.setSeparator(item.isSeparator);
        action.setEnabled(item.isEnabled);
        action.setVisible(!item.isHidden);
        if (item.isChecked) {
            Mark(action);
        } else {
            action.setCheckable(false);
            SetIcon(action, item.icon);
        }
        SetSubmenu(action, item.submenu.get());
    }

    static void SetIcon(QAction& action, const Image& icon) {
        if (!icon && action.icon().isNull()) return;
        action.setIcon(icon ? QIcon(QPixmap::fromImage(ShareAsQImage(icon).copy())) : QIcon());
        action.setIconVisibleInMenu(true);
    }

    void SetSubmenu(QAction& action, Menu* submenu) {
        auto* shown = static_cast<MenuMirror*>(action.menu());
        if ((shown ? &shown->GetMenu() : nullptr) == submenu) return;
        action.setMenu<QMenu*>(submenu ? new MenuMirror(*submenu, appearance_, chosen_, asksForStatus_, this)
                                       : nullptr);
        if (shown) shown->deleteLater();
    }

    Ref<Menu> menu_;
    Appearance appearance_;
    ChoiceFunction chosen_;
    bool asksForStatus_;
    bool wasPressed_ = false;  // since it opened
    EventHandler watcher_;
};

/// Underlines the letters for Alt only while that is down.
class MenuBarStyle : public QProxyStyle {
public:
    explicit MenuBarStyle(QMenuBar& bar) : QProxyStyle("Fusion"), bar_(bar) {
        setParent(&bar);
        qGuiApp->installEventFilter(this);
    }

private:
    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* answer) const override {
        return hint == SH_UnderlineShortcut ? isAltDown_
                                            : QProxyStyle::styleHint(hint, option, widget, answer);
    }

    /// A submenu leaves the frame of its selected item visible.
    int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override {
        return metric == PM_SubMenuOverlap ? 0 : QProxyStyle::pixelMetric(metric, option, widget);
    }

    bool eventFilter(QObject*, QEvent* event) override {
        const QEvent::Type type = event->type();
        const bool isAlt = (type == QEvent::KeyPress || type == QEvent::KeyRelease) &&
                           static_cast<QKeyEvent*>(event)->key() == Qt::Key_Alt;
        if (isAlt || (isAltDown_ && type == QEvent::WindowDeactivate)) {
            isAltDown_ = type == QEvent::KeyPress;
            bar_.update();
        }
        return false;
    }

    QMenuBar& bar_;
    bool isAltDown_ = false;
};

class MenuBarView : public View {
public:
    static Ref<View> Create(Appearance appearance) { return Adopt(new MenuBarView(appearance)); }

private:
    explicit MenuBarView(Appearance appearance)
        : View(std::make_unique<ViewPeer>(new QMenuBar), kKindMenuBar), appearance_(appearance) {
        GetBar().setNativeMenuBar(false);
        GetBar().setStyle(new MenuBarStyle(GetBar()));
        GetBar().setStyleSheet(MakeMenuStyleSheet(appearance));
        watcher_ = EventHandler(GetMenuBar(), {kEventMenuChanged}, [this](Event&) {
            Mirror();
            return kEventNotHandled;
        });
        Mirror();
    }

    QMenuBar& GetBar() const { return static_cast<QMenuBar&>(*GetWidget(*this)); }

    EventStatus HandleByDefault(Event& event) override {
        if (event.GetType() != kEventMenuBarOpen || GetBar().actions().isEmpty()) return kEventNotHandled;
        GetBar().setActiveAction(GetBar().actions().first());
        return kEventHandled;
    }

    void Mirror() {
        for (QAction* action : GetBar().actions()) action->menu()->deleteLater();
        GetBar().clear();
        // The command waits until Qt has closed the menu and given the focus back.
        const auto chosen = [](Menu& menu, int item) {
            NoteModifiers(FromQtModifiers(QGuiApplication::keyboardModifiers()));
            CallOnMainLoop([held = Ref<Menu>(&menu), item] { ChooseMenuBarItem(*held, item); });
        };
        for (int number = 1; number <= GetMenuBar().CountItems(); ++number) {
            const MenuItem& item = GetMenuBar().GetItem(number);
            if (!item.submenu) continue;
            QMenu* menu = new MenuMirror(*item.submenu, appearance_, chosen, true, &GetBar());
            menu->setTitle(WithoutMarks(item.text).replace('_', '&'));
            GetBar().addMenu(menu)->setEnabled(item.isEnabled);
        }
        constexpr double kHeight = 28;
        SetFrame(Rect::At(GetFrame().GetOrigin(), {double(GetBar().sizeHint().width()), kHeight}));
    }

    Appearance appearance_;
    EventHandler watcher_;
};

}  // namespace

Ref<View> CreateMenuBarView(Appearance appearance) {
    return MenuBarView::Create(appearance);
}

std::optional<Command> Menu::Choose(View& view, Point point, int item, double minimumWidth) {
    const Ref<Window> window = view.GetWindow();
    if (!window || items_.empty()) return {};
    const Ref<View> held = &view;
    Ref<Menu> chosenMenu;
    int chosenItem = 0;
    MenuMirror mirror(
        *this, window->GetAppearance(),
        [&](Menu& menu, int number) { chosenMenu = &menu, chosenItem = number; }, false, GetWidget(view));
    mirror.setStyleSheet(MakeMenuStyleSheet(window->GetAppearance()));
    mirror.setMinimumWidth(int(minimumWidth));
    const QWidget& widget = *GetWidget(*window);
    QPoint place = widget.mapToGlobal(ToQt(view.ConvertTo(nullptr, point)).toPoint());
    if (QAction* current = mirror.actions().value(item - 1)) {
        mirror.Mark(*current);
        mirror.setActiveAction(current);
        mirror.ensurePolished();
        // It lies on the button where the screen has room for all items. Qt would scroll the first ones away.
        const QRect screen = widget.screen()->availableGeometry();
        const int lowest = screen.bottom() + 1 - mirror.sizeHint().height();
        place.setY(
            std::max(std::min(place.y() - mirror.actionGeometry(current).top(), lowest), screen.top()));
    }
    CancelClick();  // the menu takes the release
    mirror.exec(place);
    NoteModifiers(FromQtModifiers(QGuiApplication::keyboardModifiers()));
    if (!chosenMenu) return {};
    return Command{.commandID = chosenMenu->GetItem(chosenItem).commandID,
                   .menu = chosenMenu.get(),
                   .menuItem = chosenItem};
}

}  // namespace platform
