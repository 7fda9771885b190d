#include "platform/base/MainLoop.h"

#include "platform/base/Status.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <QEventLoop>
#include <QGuiApplication>
#include <QSocketNotifier>
#include <QThreadPool>
#include <QTimer>
#include <algorithm>
#include <atomic>
#include <chrono>
#include <clocale>
#include <cstdlib>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

namespace platform {
namespace {

using SteadyClock = std::chrono::steady_clock;

/// What other threads want called. They touch nothing of Qt: each call adds one to a counter in the kernel,
/// and the loop makes one call for each that it takes off, so that a loop inside a call goes on with the
/// rest.
class Calls {
public:
    static Calls& Get() {
        static Calls* calls = new Calls;  // threads may still call while the process ends
        return *calls;
    }

    void Add(std::function<void()> call) {
        {
            const std::lock_guard lock(mutex_);
            calls_.push_back(std::move(call));
        }
        const uint64_t one = 1;
        while (write(counter_, &one, sizeof one) < 0 && errno == EINTR) continue;
    }

    void MakeNext() {
        uint64_t one;
        if (read(counter_, &one, sizeof one) < 0) return;
        std::function<void()> call;
        {
            const std::lock_guard lock(mutex_);
            call = std::move(calls_.front());
            calls_.pop_front();
        }
        CatchAndReport("main loop", call);
    }

    int GetDescriptor() const { return counter_; }

private:
    const int counter_ = eventfd(0, EFD_SEMAPHORE | EFD_NONBLOCK | EFD_CLOEXEC);
    std::mutex mutex_;
    std::deque<std::function<void()>> calls_;
};

std::atomic<bool> hasEnded = false;

struct EndCalls {
    std::mutex mutex;
    std::vector<std::function<void()>> calls;
};
EndCalls& GetEndCalls() {
    static EndCalls* calls = new EndCalls;
    return *calls;
}

QtMessageHandler otherMessages;

/// Terminals of root and of services have no runtime folder, and nothing here needs one. Those of other
/// machines bring a locale that isn't installed, and Qt takes one that is.
void DropWarningsAboutTerminals(QtMsgType type, const QMessageLogContext& context, const QString& message) {
    if (!message.startsWith("QStandardPaths:") && !message.startsWith("Detected locale"))
        otherMessages(type, context, message);
}

/// Qt shares work on larger images among the threads of its pool, and waits for ever when none can start. So
/// one starts while there is room, and stays; without windows that is enough. Newer versions have a pool for
/// images alone, and can do without it.
void StartImageThread() {
    qputenv("QT_NO_GUI_THREADPOOL", "1");
    std::thread([] {}).join();  // throws when none can start
    QThreadPool& pool = *QThreadPool::globalInstance();
    pool.setMaxThreadCount(1);
    pool.setExpiryTimeout(-1);
    pool.start([] {});
}

void MakeApplication() {
    static char name[] = "kavel", option[] = "-platform", value[] = "offscreen";
    static char* arguments[] = {name, option, value, nullptr};
    static int count = 3;
    const std::string numbers = std::setlocale(LC_NUMERIC, nullptr);
    otherMessages = qInstallMessageHandler(DropWarningsAboutTerminals);
    new QGuiApplication(count, arguments);  // for the life of the process: anything may stand on it
    StartImageThread();
    qInstallMessageHandler(otherMessages);
    std::setlocale(LC_NUMERIC, numbers.c_str());  // Qt sets the user's, and the program's texts need the dot
}

/// Newer versions of Qt delete it as the process ends, when much that it stands on has gone.
void KeepWhatWaitsForDeletion() {
    QCoreApplication::removePostedEvents(nullptr, QEvent::DeferredDelete);
}

int Milliseconds(SteadyClock::duration span) {
    const auto rounded = std::chrono::ceil<std::chrono::milliseconds>(span).count();
    return int(std::clamp<int64_t>(rounded, 0, INT32_MAX));
}

}  // namespace

void EnsureApplication() {
    static bool isReady = false;
    if (isReady) return;
    isReady = true;
    if (!QCoreApplication::instance()) MakeApplication();
    std::atexit(KeepWhatWaitsForDeletion);
    auto* notifier = new QSocketNotifier(Calls::Get().GetDescriptor(), QSocketNotifier::Read,
                                         QCoreApplication::instance());
    QObject::connect(notifier, &QSocketNotifier::activated, [] { Calls::Get().MakeNext(); });
}

int RunMainLoop() {
    EnsureApplication();
    hasEnded = false;
    const int code = QCoreApplication::exec();
    hasEnded = true;
    std::unique_lock lock(GetEndCalls().mutex);
    const auto calls = GetEndCalls().calls;
    lock.unlock();
    for (const auto& call : calls) CatchAndReport("main loop", call);
    return code;
}

bool HasMainLoopEnded() {
    return hasEnded;
}

void CallWhenMainLoopEnds(std::function<void()> call) {
    const std::lock_guard lock(GetEndCalls().mutex);
    GetEndCalls().calls.push_back(std::move(call));
}

void QuitMainLoop(int code) {
    QCoreApplication::exit(code);
}

void RunMainLoopSlice(double seconds) {
    EnsureApplication();
    if (seconds <= 0) return QCoreApplication::processEvents();
    NestedLoop loop;
    Timer end([&] { loop.Quit(); });
    end.Start(seconds);
    loop.Run();
}

struct NestedLoop::Loop {
    QEventLoop loop;
};

NestedLoop::NestedLoop() {
    EnsureApplication();
    loop_ = std::make_unique<Loop>();
}

NestedLoop::~NestedLoop() = default;

int NestedLoop::Run() {
    return loop_->loop.exec();
}

void NestedLoop::Quit(int code) {
    loop_->loop.exit(code);
}

void CallOnMainLoop(std::function<void()> call) {
    Calls::Get().Add(std::move(call));
}

/// Every firing is a single shot that sets the next one before the call: Qt holds back a repeating timer in
/// loops inside its own call.
struct Timer::Clock {
    explicit Clock(std::function<void()> function)
        : call(std::make_shared<std::function<void()>>(std::move(function))) {
        shot->setSingleShot(true);
        shot->setTimerType(Qt::PreciseTimer);
        QObject::connect(shot, &QTimer::timeout, [this] { Fire(); });
    }
    ~Clock() {
        // Its signal may be under way.
        shot->stop();
        shot->disconnect();
        shot->deleteLater();
    }

    void Fire() {
        if (interval > SteadyClock::duration::zero()) {
            const auto now = SteadyClock::now();
            due += interval;
            if (due <= now) due += ((now - due) / interval + 1) * interval;
            shot->start(Milliseconds(due - now));
        }
        const auto kept = call;  // the timer may be gone after the call
        CatchAndReport("main loop", *kept);
    }

    std::shared_ptr<std::function<void()>> call;
    QTimer* shot = new QTimer;
    SteadyClock::duration interval{};  // 0: fires once
    SteadyClock::time_point due;
};

Timer::Timer(std::function<void()> call) {
    EnsureApplication();
    clock_ = std::make_unique<Clock>(std::move(call));
}

Timer::~Timer() = default;

void Timer::Start(double seconds, bool repeating) {
    const auto span = std::chrono::duration_cast<SteadyClock::duration>(
        std::chrono::duration<double>(std::clamp(seconds, 0.0, 1e9)));
    clock_->interval = repeating ? std::max<SteadyClock::duration>(span, std::chrono::milliseconds(1))
                                 : SteadyClock::duration::zero();
    clock_->due = SteadyClock::now() + span;
    clock_->shot->start(Milliseconds(span));
}

void Timer::Stop() {
    clock_->shot->stop();
}

bool Timer::IsScheduled() const {
    return clock_->shot->isActive();
}

}  // namespace platform
