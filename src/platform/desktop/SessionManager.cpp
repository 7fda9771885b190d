#include "platform/desktop/SessionManager.h"

#include "platform/base/MainLoop.h"
#include "platform/base/PatientThread.h"

#include <X11/SM/SMlib.h>
#undef Bool
#undef False
#undef Status
#undef True

#include <QCoreApplication>
#include <QSocketNotifier>
#include <cstdlib>
#include <string>
#include <utility>

namespace platform {
namespace {

/// Belongs to the main thread once it is connected, and is there until the process ends.
struct SessionClient {
    const std::function<bool()> mayEnd;
    SmcConn manager = nullptr;
    bool isDismissed = false;

    static SessionClient& From(SmPointer client) { return *static_cast<SessionClient*>(client); }

    /// False without a session manager. Where it hangs, this never returns.
    bool Connect();
    void Introduce();
    void Listen();
    void Ask();
};

bool SessionClient::Connect() {
    // The library's own handlers end the process.
    IceSetErrorHandler([](IceConn, int, int, unsigned long, int, int, IcePointer) {});
    IceSetIOErrorHandler([](IceConn) {});
    SmcSetErrorHandler([](SmcConn, int, int, unsigned long, int, int, SmPointer) {});

    SmcCallbacks calls{};
    calls.save_yourself.client_data = calls.die.client_data = this;
    calls.save_yourself.callback = [](SmcConn manager, SmPointer client, int, int isEnd, int questions, int) {
        // The library can't hear anything else before such a call has returned.
        const auto ask = [](SmcConn, SmPointer asked) { CallOnMainLoop([asked] { From(asked).Ask(); }); };
        if (!isEnd || questions != SmInteractStyleAny ||
            !SmcInteractRequest(manager, SmDialogNormal, ask, client))
            SmcSaveYourselfDone(manager, true);
    };
    calls.die.callback = [](SmcConn, SmPointer client) { From(client).isDismissed = true; };
    calls.save_complete.callback = calls.shutdown_cancelled.callback = [](SmcConn, SmPointer) {};
    char* id = nullptr;
    manager = SmcOpenConnection(
        nullptr, nullptr, SmProtoMajor, SmProtoMinor,
        SmcSaveYourselfProcMask | SmcDieProcMask | SmcSaveCompleteProcMask | SmcShutdownCancelledProcMask,
        &calls, nullptr, &id, 0, nullptr);
    std::free(id);
    return manager;
}

/// The desktop names who has kept the session. At the next login it starts those again whose windows were
/// open, and so needs no command for that.
void SessionClient::Introduce() {
    const auto tell = [this](std::string name, std::string type, std::string value) {
        SmPropValue content{int(value.size()), value.data()};
        SmProp property{name.data(), type.data(), 1, &content};
        SmProp* list = &property;
        SmcSetProperties(manager, 1, &list);
    };
    tell(SmProgram, SmARRAY8, QCoreApplication::applicationName().toStdString());
    tell(SmRestartStyleHint, SmCARD8, {char(SmRestartNever)});
}

void SessionClient::Listen() {
    auto* const socket =
        new QSocketNotifier(IceConnectionNumber(SmcGetIceConnection(manager)), QSocketNotifier::Read);
    QObject::connect(socket, &QSocketNotifier::activated, [this, socket] {
        const auto result = IceProcessMessages(SmcGetIceConnection(manager), nullptr, nullptr);
        if (result == IceProcessMessagesSuccess && !isDismissed) return;
        // The compositor closes our windows next.
        socket->setEnabled(false);
        socket->deleteLater();
        SmcCloseConnection(std::exchange(manager, nullptr), 0, nullptr);
    });
}

void SessionClient::Ask() {
    const bool isKept = !mayEnd();
    if (!manager) return;
    SmcInteractDone(manager, isKept);
    SmcSaveYourselfDone(manager, true);
}

}  // namespace

void AskForSessionManager(std::function<bool()> mayEnd) {
    constexpr PatientThread::Patience kPatience(1'000'000);
    static auto* const connector = new PatientThread("session", [] {});  // it may never end
    auto* const client = new SessionClient{std::move(mayEnd)};
    const auto connect = [client] {
        if (!client->Connect()) return;
        CallOnMainLoop([client] {
            client->Introduce();
            client->Listen();
        });
    };
    connector->Do(connect, kPatience);
}

}  // namespace platform
