#include "platform/desktop/Desktop.h"

#include "platform/graphics/Canvas.h"
#include "platform/graphics/QtImage.h"

#include <gio/gio.h>

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDesktopServices>
#include <QFileIconProvider>
#include <QGuiApplication>
#include <QUrl>
#include <set>

namespace platform {
namespace {

Image applicationIcon, launcherImage;

void ShowIcon() {
    const Image& image = launcherImage ? launcherImage : applicationIcon;
    QGuiApplication::setWindowIcon(image ? QIcon(QPixmap::fromImage(ShareAsQImage(image).copy())) : QIcon());
}

/// From the path's own bytes, which need not be UTF-8.
QByteArray ToFileURI(const std::string& path) {
    return "file://" + QByteArray::fromStdString(path).toPercentEncoding("/");
}

/// Null when the desktop doesn't have it: GSettings ends the program over that.
GVariant* ReadSetting(const char* schemaName, const char* key) {
    GSettingsSchemaSource* const schemas = g_settings_schema_source_get_default();
    GSettingsSchema* const schema =
        schemas ? g_settings_schema_source_lookup(schemas, schemaName, true) : nullptr;
    if (!schema) return nullptr;
    GVariant* value = nullptr;
    if (g_settings_schema_has_key(schema, key)) {
        GSettings* const settings = g_settings_new(schemaName);
        value = g_settings_get_value(settings, key);
        g_object_unref(settings);
    }
    g_settings_schema_unref(schema);
    return value;
}

/// Beside a sharp screen, another's windows would be twice as large as it, since X knows one scale for all.
bool HasGnomeSeveralScales() {
    constexpr int kPatience = 1000;  // milliseconds
    const char* const name = "org.gnome.Mutter.DisplayConfig";
    GDBusConnection* const bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    if (!bus) return false;
    g_dbus_connection_set_exit_on_close(bus, FALSE);
    GVariant* const state = g_dbus_connection_call_sync(
        bus, name, "/org/gnome/Mutter/DisplayConfig", name, "GetCurrentState", nullptr,
        G_VARIANT_TYPE("(ua((ssss)a(siiddada{sv})a{sv})a(iiduba(ssss)a{sv})a{sv})"),
        G_DBUS_CALL_FLAGS_NO_AUTO_START, kPatience, nullptr, nullptr);
    g_object_unref(bus);
    if (!state) return false;
    std::set<double> scales;
    GVariant* const screens = g_variant_get_child_value(state, 2);
    for (gsize i = 0; i < g_variant_n_children(screens); ++i) {
        GVariant* const screen = g_variant_get_child_value(screens, i);
        double scale = 1;
        g_variant_get_child(screen, 2, "d", &scale);
        scales.insert(scale);
        g_variant_unref(screen);
    }
    g_variant_unref(screens);
    g_variant_unref(state);
    return scales.size() > 1;
}

}  // namespace

bool IsGnomeWithSharpX() {
    if (!qgetenv("XDG_CURRENT_DESKTOP").contains("GNOME") || qEnvironmentVariableIsEmpty("DISPLAY"))
        return false;
    bool stretches = false;
    if (GVariant* const features = ReadSetting("org.gnome.mutter", "experimental-features")) {
        const char** const names = g_variant_get_strv(features, nullptr);
        stretches = g_strv_contains(names, "scale-monitor-framebuffer");
        g_free(names);
        g_variant_unref(features);
    }
    return !stretches && !HasGnomeSeveralScales();
}

double GetGnomeTextScale() {
    GVariant* const factor = qgetenv("XDG_CURRENT_DESKTOP").contains("GNOME")
                                 ? ReadSetting("org.gnome.desktop.interface", "text-scaling-factor")
                                 : nullptr;
    if (!factor) return 1;
    const double scale = g_variant_get_double(factor);
    g_variant_unref(factor);
    return std::max(scale, 1.0);
}

double GetXfceScale() {
    // Who has told the toolkit the scale of each screen has the right one already.
    if (!qgetenv("XDG_CURRENT_DESKTOP").contains("XFCE") ||
        !qEnvironmentVariableIsEmpty("QT_SCREEN_SCALE_FACTORS"))
        return 1;
    constexpr int kPatience = 1000;  // milliseconds
    const char* const name = "org.xfce.Xfconf";
    GDBusConnection* const bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    if (!bus) return 1;
    g_dbus_connection_set_exit_on_close(bus, FALSE);
    GVariant* const answer = g_dbus_connection_call_sync(
        bus, name, "/org/xfce/Xfconf", name, "GetProperty",
        g_variant_new("(ss)", "xsettings", "/Gdk/WindowScalingFactor"), G_VARIANT_TYPE("(v)"),
        G_DBUS_CALL_FLAGS_NO_AUTO_START, kPatience, nullptr, nullptr);
    g_object_unref(bus);
    if (!answer) return 1;
    GVariant* value = nullptr;
    g_variant_get(answer, "(v)", &value);
    const gint32 factor = g_variant_is_of_type(value, G_VARIANT_TYPE_INT32) ? g_variant_get_int32(value) : 1;
    g_variant_unref(value);
    g_variant_unref(answer);
    return std::max(factor, 1);
}

void SetApplicationIcon(const Image& icon) {
    applicationIcon = icon;
    ShowIcon();
}

void SetLauncherImage(const Image& image) {
    launcherImage = image;
    ShowIcon();
}

void SetLauncherProgress(std::optional<double> fraction) {
    auto signal = QDBusMessage::createSignal("/launcher", "com.canonical.Unity.LauncherEntry", "Update");
    signal << "application://" + QGuiApplication::desktopFileName() + ".desktop"
           << QVariantMap{{"progress", std::clamp(fraction.value_or(0), 0.0, 1.0)},
                          {"progress-visible", fraction.has_value()}};
    QDBusConnection::sessionBus().send(signal);
}

void ShowInFileManager(const std::string& path) {
    const QString manager = "org.freedesktop.FileManager1";
    auto call =
        QDBusMessage::createMethodCall(manager, "/org/freedesktop/FileManager1", manager, "ShowItems");
    call << QStringList{QString::fromLatin1(ToFileURI(path))} << QString();
    const QDBusPendingCall pending = QDBusConnection::sessionBus().asyncCall(call);
    const auto openFolder = [folder = path.substr(0, std::max<size_t>(1, path.rfind('/')))] {
        OpenWithDesktop(folder);
    };
    if (pending.isFinished() && pending.isError()) return openFolder();
    QObject::connect(new QDBusPendingCallWatcher(pending, qGuiApp), &QDBusPendingCallWatcher::finished,
                     [openFolder](QDBusPendingCallWatcher* watcher) {
                         if (watcher->isError()) openFolder();
                         watcher->deleteLater();
                     });
}

void OpenWithDesktop(const std::string& path) {
    QDesktopServices::openUrl(QUrl::fromEncoded(ToFileURI(path)));
}

Image GetFileIcon(const std::string& path, int size) {
    const double density = GetScreenDensity();
    const QIcon icon = QFileIconProvider().icon(QFileInfo(QFile::decodeName(path.c_str())));
    const QImage picture = icon.pixmap(QSize(size, size), density).toImage();
    return picture.isNull() ? Image() : FromQImage(picture).WithDensity(double(picture.width()) / size);
}

}  // namespace platform
