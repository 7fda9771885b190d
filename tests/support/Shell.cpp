#include "support/Shell.h"

#include "platform/graphics/QtImage.h"

#include <QDesktopServices>
#include <QGuiApplication>
#include <QTextBrowser>
#include <utility>

namespace {

constexpr const char* kSchemes[] = {"file", "http", "https"};

}  // namespace

OpenedAddresses::OpenedAddresses() {
    // Qt calls a handler by its name. Without moc, a signal that takes an address has to be borrowed.
    auto browser = std::make_unique<QTextBrowser>();
    QObject::connect(browser.get(), &QTextBrowser::anchorClicked,
                     [this](const QUrl& address) { addresses_ += address.toEncoded().toStdString() + " "; });
    for (const char* scheme : kSchemes)
        QDesktopServices::setUrlHandler(scheme, browser.get(), "anchorClicked");
    receiver_ = std::move(browser);
}

OpenedAddresses::~OpenedAddresses() {
    for (const char* scheme : kSchemes) QDesktopServices::unsetUrlHandler(scheme);
}

std::string OpenedAddresses::Take() {
    return std::exchange(addresses_, {});
}

platform::Image GetShownIcon() {
    const QIcon icon = QGuiApplication::windowIcon();
    return icon.isNull() ? platform::Image()
                         : platform::FromQImage(icon.pixmap(QSize(128, 128), 1).toImage());
}
