#include "platform/ui/Application.h"

#include "platform/base/ApplicationFolder.h"
#include "platform/base/Locale.h"
#include "platform/base/MainLoop.h"
#include "platform/desktop/Desktop.h"
#include "platform/desktop/LaunchFeedback.h"
#include "platform/desktop/SessionBus.h"
#include "platform/desktop/SessionManager.h"
#include "platform/graphics/QtGraphics.h"
#include "platform/ui/Internals.h"

#include <QApplication>
#include <QDir>
#include <QLibraryInfo>
#include <QScreen>
#include <QSessionManager>
#include <QSettings>
#include <QStandardPaths>
#include <QTranslator>
#include <QWindow>
#include <algorithm>
#include <clocale>
#include <cstdio>
#include <filesystem>

namespace platform {
namespace {

class ApplicationTarget : public EventTarget {
    EventStatus HandleByDefault(Event& event) override {
        if (event.GetType() != kEventCommandUpdateStatus) return kEventNotHandled;
        // Whoever can edit has answered before.
        const Code command = event.Get(kParamCommand).commandID;
        for (Code edit :
             {kCommandUndo, kCommandCut, kCommandCopy, kCommandPaste, kCommandClear, kCommandSelectAll})
            if (command == edit) EnableMenuCommand(command, false);
        return kEventNotHandled;
    }
};

QtMessageHandler otherMessages;
QByteArray launchToken;

/// A display that refuses us is no reason for a core dump.
void EndPlainlyOnFailure(QtMsgType type, const QMessageLogContext& context, const QString& message) {
    if (type == QtFatalMsg) {
        std::fprintf(stderr, "%s\n", qPrintable(message));
        std::_Exit(1);
    }
    if (!message.startsWith("QStandardPaths:") && !message.startsWith("Detected locale"))
        otherMessages(type, context, message);
}

/// When the X server goes, Qt calls exit, which destroys what other threads are still using. Under Wayland it
/// ends at once by itself.
void EndAtOnceWithTheDisplay(QtMsgType type, const QMessageLogContext& context, const QString& message) {
    otherMessages(type, context, message);
    if (message.startsWith("The X11 connection broke")) std::_Exit(1);
}

/// As wanted where the largest windows fit on a screen then, else how much smaller everything must be drawn
/// for that. With less than a pixel for a point the toolkit cuts views off.
double GetFittingScale(double wanted) {
    constexpr double kWidth = 800, kHeight = 540;
    double scale = 0;
    for (const QScreen* screen : QGuiApplication::screens())
        scale = std::max({scale, 1 / screen->devicePixelRatio(),
                          std::min(screen->size().width() / kWidth, screen->size().height() / kHeight)});
    return scale > 0 ? std::min(scale, wanted) : wanted;
}

bool IsKDE() {
    return qgetenv("XDG_CURRENT_DESKTOP").contains("KDE");
}

/// How much larger than usual KDE's letters are. The toolkit may have GNOME's there.
double GetKDETextScale() {
    constexpr double kUsualSize = 10;  // in points
    const QSettings settings(QStandardPaths::locate(QStandardPaths::GenericConfigLocation, "kdeglobals"),
                             QSettings::IniFormat);
    return std::max(settings.value("font").toStringList().value(1).toDouble() / kUsualSize, 1.0);
}

/// How much larger the person wants everything than the toolkit draws it by itself. GNOME's text size it
/// knows with X alone, KDE's changes only its letters, which aren't ours, and Xfce's window scale it never
/// hears of.
double GetWantedScale() {
    if (IsKDE()) return GetKDETextScale();
    return QGuiApplication::platformName().startsWith("wayland") ? GetGnomeTextScale() : GetXfceScale();
}

/// Where letters are large and the screen small, the buttons at the windows' edges would lie outside it. The
/// toolkit takes another scale only as it starts.
void CreateApplication(int& count, char** arguments) {
    const char* const startupID = "DESKTOP_STARTUP_ID";
    const QByteArray startup = qgetenv(startupID);
    auto* const application = new QApplication(count, arguments);
    const bool mayEnlarge =
        qEnvironmentVariableIsEmpty("QT_SCALE_FACTOR") && qEnvironmentVariableIsEmpty("QT_FONT_DPI");
    const double fitting = GetFittingScale(mayEnlarge ? GetWantedScale() : 1);
    if (fitting == 1) return;
    // The session bus, once open, tells us of calls only after this, also for the next one.
    QCoreApplication::sendPostedEvents(application, QEvent::MetaCall);
    delete application;
    if (!startup.isEmpty()) qputenv(startupID, startup);  // the first one has taken it
    const QByteArray chosen = qgetenv("QT_SCALE_FACTOR");
    const double scale = chosen.toDouble();
    qputenv("QT_SCALE_FACTOR", QByteArray::number(fitting * (scale > 0 ? scale : 1)));
    new QApplication(count, arguments);
    // For the programs that we start.
    chosen.isNull() ? qunsetenv("QT_SCALE_FACTOR") : qputenv("QT_SCALE_FACTOR", chosen);
}

/// For KDE's file dialog, Qt 6 needs a plugin that is younger than Debian 12. Qt's own shows neither drives
/// nor pictures of the films.
bool LacksFileDialog() {
    const QDir plugins(QLibraryInfo::path(QLibraryInfo::PluginsPath) + "/platformthemes");
    return IsKDE() && plugins.entryList({"KDE*"}).isEmpty();
}

/// An environment variable for the toolkit's start, unless the person has set it. Programs that we start
/// don't get it.
class ToolkitSetting {
public:
    ToolkitSetting(const char* name, const char* value)
        : name_(value && qEnvironmentVariableIsEmpty(name) ? name : nullptr) {
        if (name_) qputenv(name_, value);
    }
    ~ToolkitSetting() {
        if (name_) qunsetenv(name_);
    }
    ToolkitSetting(const ToolkitSetting&) = delete;

private:
    const char* const name_;
};

/// Under Wayland, GNOME has programs draw their own titles, isn't told by Qt which windows are dialogs, and
/// lays those anywhere. With X it sees to both, and brings us forward when a film is opened with us.
void CreateApplicationForDesktop(int& count, char** arguments) {
    const ToolkitSetting platform("QT_QPA_PLATFORM", IsGnomeWithSharpX() ? "xcb;wayland" : nullptr);
    const ToolkitSetting theme("QT_QPA_PLATFORMTHEME", LacksFileDialog() ? "gtk3" : nullptr);
    // Who logs out of GNOME is warned by it. A question of ours would lie behind that, and keep the session
    // waiting for its answer.
    const bool isGnome = qgetenv("XDG_CURRENT_DESKTOP").contains("GNOME");
    const QByteArray manager = qgetenv("SESSION_MANAGER");
    if (isGnome) qunsetenv("SESSION_MANAGER");
    CreateApplication(count, arguments);
    if (isGnome && !manager.isNull()) qputenv("SESSION_MANAGER", manager);
    if (isGnome && QGuiApplication::platformName() == "xcb")
        EndGnomeLaunchFeedback(launchToken.toStdString());
}

/// The toolkit has texts of its own: file dialogs, the names of keys, the menus of text fields.
void TranslateToolkit() {
    static QTranslator* const translator = new QTranslator(qApp);
    for (const std::string& language : GetUserLanguages()) {
        if (!std::filesystem::exists(GetMainBundle() + "/Contents/Resources/" + language + ".lproj"))
            continue;  // they follow the program's own texts
        if (translator->load(QString::fromStdString("qtbase_" + language),
                             QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
            QCoreApplication::installTranslator(translator);
        return;
    }
}

}  // namespace

bool StartApplication(const std::string& name, const std::string& id) {
    if (QCoreApplication::instance()) return qobject_cast<QApplication*>(QCoreApplication::instance());
    if (qEnvironmentVariableIsEmpty("DISPLAY") && qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY") &&
        qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM"))
        return false;
    DoWithoutHangingSessionBus();

    QCoreApplication::setAttribute(Qt::AA_DontCheckOpenGLContextThreadAffinity);
    QCoreApplication::setAttribute(Qt::AA_DontCreateNativeWidgetSiblings);
    QCoreApplication::setApplicationName(QString::fromStdString(name));

    // Under Wayland, windows whose frames the compositor doesn't ask for are taken for covered, and films
    // hide. After Qt's 0.1 s that also met visible ones while conversions kept the compositor waiting.
    if (qEnvironmentVariableIsEmpty("QT_WAYLAND_FRAME_CALLBACK_TIMEOUT"))
        qputenv("QT_WAYLAND_FRAME_CALLBACK_TIMEOUT", "2000");

    static std::string program = id;
    static char* arguments[] = {program.data(), nullptr};
    static int count = 1;
    const std::string numbers = std::setlocale(LC_NUMERIC, nullptr);
    otherMessages = qInstallMessageHandler(EndPlainlyOnFailure);
    const char *const token = "XDG_ACTIVATION_TOKEN", *const olderToken = "DESKTOP_STARTUP_ID";
    launchToken = qgetenv(qEnvironmentVariableIsEmpty(token) ? olderToken : token);
    CreateApplicationForDesktop(count, arguments);  // for the life of the process: anything may stand on it
    qunsetenv(token);                               // the programs that we start would take it for theirs
    qunsetenv(olderToken);
    TakeActivation(GetActivationToken());
    QGuiApplication::setDesktopFileName(QString::fromStdString(id));  // one that was replaced took it along
    QApplication::setStyle("Fusion");
    qInstallMessageHandler(EndAtOnceWithTheDisplay);
    std::setlocale(LC_NUMERIC, numbers.c_str());  // Qt sets the user's, and the program's texts need the dot

    QApplication::setQuitOnLastWindowClosed(false);
    QApplication::setFont(ToQt(GetThemeFont(kThemeSystemFont)));
    TranslateToolkit();
    InstallAccessibleInterfaces();
    EnsureApplication();
    return true;
}

void AskAtSessionEnd(std::function<bool()> mayEnd) {
    // The toolkit hears of it with X alone, and KDE's session manager asks under Wayland, too.
    if (QGuiApplication::platformName().startsWith("wayland") && IsKDE()) {
        AskForSessionManager(std::move(mayEnd));
        return;
    }
    // The windows are closed only later, when no window manager is left and the session can't be kept.
    QObject::connect(qGuiApp, &QGuiApplication::commitDataRequest,
                     [mayEnd = std::move(mayEnd)](QSessionManager& session) {
                         if (session.allowsInteraction() && !mayEnd()) session.cancel();
                     });
}

std::string GetActivationToken() {
    return launchToken.toStdString();
}

void TakeActivation(const std::string& token) {
    if (QGuiApplication::platformName().startsWith("wayland") && !token.empty())
        qputenv("XDG_ACTIVATION_TOKEN",
                QByteArray::fromStdString(token));  // the toolkit takes it from there, once
    if (QGuiApplication::platformName() != "xcb") return;
    // Window managers compare the time of the last click elsewhere with the toolkit's, which stands still
    // while we lie behind others. The X server tells it with each change of a window.
    for (QWindow* const window : QGuiApplication::topLevelWindows()) window->setTitle(window->title());
    QGuiApplication::sync();
}

void EndLaunchWithoutWindow() {
    if (launchToken.isEmpty() || QGuiApplication::platformName() != "xcb") return;
    QWindow unseen;  // the toolkit tells the desktop as it shows the first one
    unseen.setFlags(Qt::ToolTip | Qt::BypassWindowManagerHint);
    unseen.setGeometry(-1, -1, 1, 1);
    unseen.show();
    QGuiApplication::sync();
}

EventTarget& GetApplicationEventTarget() {
    static EventTarget* const target = new ApplicationTarget;  // handlers may outlive main
    return *target;
}

EventTarget& GetEventDispatcherTarget() {
    static EventTarget* const target = new EventTarget;
    return *target;
}

void Beep() {
    QApplication::beep();
}

EventTarget& GetUserFocusEventTarget() {
    Window* window = Window::GetFront();
    if (!window) return GetApplicationEventTarget();
    if (window->GetFocus()) return *window->GetFocus();
    return *window;
}

EventStatus ProcessCommand(Code commandID) {
    return GetUserFocusEventTarget().SendCommand({.commandID = commandID});
}

}  // namespace platform
