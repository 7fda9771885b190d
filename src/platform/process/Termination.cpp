#include "platform/process/Termination.h"

#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstdlib>

namespace platform {
namespace {

constexpr int kPatience = 8;  // seconds; unfinished files are deleted within a moment

std::atomic<int> request = 0;  // the first signal
static_assert(std::atomic<int>::is_always_lock_free);

void NoteSignal(int signal) {
    int none = 0;
    if (request.compare_exchange_strong(none, signal))
        alarm(kPatience);
    else if (signal == SIGINT)  // others often come in pairs
        EndBySignal();
}

void EndNow(int) {
    // A thread that a dead disk holds in the kernel keeps the process, and with it the window on the screen
    // and the name on the bus, unless those connections end.
    constexpr int kFiles = 1024;
    for (int file = 0; file < kFiles; ++file) shutdown(file, SHUT_RDWR);
    EndBySignal();
    _exit(EXIT_SUCCESS);
}

}  // namespace

void CatchTerminationSignals() {
    std::signal(SIGALRM, EndNow);
    std::signal(SIGINT, NoteSignal);
    std::signal(SIGTERM, NoteSignal);
    if (std::signal(SIGHUP, NoteSignal) == SIG_IGN) std::signal(SIGHUP, SIG_IGN);  // under nohup
}

bool IsTerminationRequested() {
    return request != 0;
}

void EndBySignal() {
    const int signal = request;
    if (signal == 0) return;
    std::signal(signal, SIG_DFL);
    // Inside its own handler a signal is held back.
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, signal);
    std::raise(signal);
    pthread_sigmask(SIG_UNBLOCK, &signals, nullptr);
}

void EndWithin(int seconds) {
    std::signal(SIGALRM, EndNow);
    alarm(unsigned(seconds));
}

}  // namespace platform
