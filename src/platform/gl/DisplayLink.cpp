#include "platform/gl/DisplayLink.h"

#include "platform/base/MainThreadRelease.h"
#include "platform/ui/QtView.h"

#include <QGuiApplication>
#include <QScreen>
#include <QWidget>
#include <condition_variable>

namespace platform {
namespace {

DisplayID GetID(const QScreen* screen) {
    return screen ? DisplayID(qHash(screen)) | 1 : 0;
}

QList<QScreen*> GetScreens() {
    return qGuiApp ? QGuiApplication::screens() : QList<QScreen*>();
}

}  // namespace

std::vector<DisplayID> GetActiveDisplays() {
    std::vector<DisplayID> displays;
    for (const QScreen* screen : GetScreens()) displays.push_back(GetID(screen));
    return displays;
}

DisplayID GetDisplayOfView(View& view) {
    return GetID(GetWidget(view)->screen());
}

double GetRefreshRate(DisplayID display) {
    for (const QScreen* screen : GetScreens())
        if (GetID(screen) == display) return screen->refreshRate();
    return 0;
}

DisplayWatcher::DisplayWatcher(std::function<void(DisplayID, bool)> changed) {
    if (!qGuiApp) return;
    const auto receiver = std::make_shared<QObject>();
    QObject::connect(qGuiApp, &QGuiApplication::screenAdded, receiver.get(),
                     [changed](QScreen* screen) { changed(GetID(screen), true); });
    QObject::connect(qGuiApp, &QGuiApplication::screenRemoved, receiver.get(),
                     [changed](QScreen* screen) { changed(GetID(screen), false); });
    connection_ = receiver;
}

DisplayWatcher::~DisplayWatcher() {
    ReleaseOnMainThread(std::move(connection_));
}

DisplayLink::DisplayLink(double refreshRate, Tick tick)
    : thread_([refreshRate, tick = std::move(tick)](std::stop_token stop) {
          using Clock = std::chrono::steady_clock;
          SetThreadName("display link");
          const std::chrono::nanoseconds period(int64_t(1e9 / (refreshRate >= 20 ? refreshRate : 60)));
          std::mutex mutex;
          std::unique_lock lock(mutex);
          std::condition_variable_any pause;
          for (Time next = Clock::now(); !stop.stop_requested();
               pause.wait_until(lock, stop, next, [] { return false; })) {
              next += period * (1 + (Clock::now() - next) / period);
              tick(next, stop);
          }
      }) {}

}  // namespace platform
