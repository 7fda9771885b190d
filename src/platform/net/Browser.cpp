// Opens an address in the person's browser; Transfer.h has the function.
#include "platform/base/MainLoop.h"
#include "platform/net/Transfer.h"

#include <QDesktopServices>
#include <QUrl>

bool platform::OpenInBrowser(const std::string& address) {
    EnsureApplication();
    const QUrl url(QString::fromStdString(address));
    return url.scheme() == "https" && QDesktopServices::openUrl(url);
}
