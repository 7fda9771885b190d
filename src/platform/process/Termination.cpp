#include "platform/process/Termination.h"

#include <poll.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <utility>

namespace platform {
namespace {

constexpr int kPatience = 8;  // seconds; unfinished files are deleted within a moment

std::atomic<int> request = 0;  // the first signal
static_assert(std::atomic<int>::is_always_lock_free);

int parentConnection = -1;  // with the process that waits for this one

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
    AnnounceEnd(EXIT_FAILURE);
    constexpr int kFiles = 1024;
    for (int file = 0; file < kFiles; ++file) shutdown(file, SHUT_RDWR);
    EndBySignal();
    _exit(EXIT_SUCCESS);
}

/// Until the child has ended, or says that it would.
[[noreturn]] void EndWithChild(pid_t child, int connection) {
    constexpr int kMillisecond = 1000, kTries = 1000;
    // They come in only while it waits: one that came right before would be slept over.
    sigset_t signals, usual;
    sigfillset(&signals);
    pthread_sigmask(SIG_SETMASK, &signals, &usual);
    pollfd end{connection, POLLIN, 0};
    bool isTold = false;
    do {
        if (IsTerminationRequested() && !std::exchange(isTold, true)) {
            usleep(50 * kMillisecond);  // a terminal's signals reach the child, too, and have to be first
            kill(child, SIGTERM);
            alarm(kPatience + 2);  // it tidies up
        }
    } while (ppoll(&end, 1, nullptr, &usual) < 0);
    pthread_sigmask(SIG_SETMASK, &usual, nullptr);
    int status = EXIT_FAILURE, result = 0;
    recv(connection, &status, sizeof status, 0);
    for (int i = 0; i < kTries; ++i) {
        if (waitpid(child, &result, WNOHANG) == child) {
            status = WEXITSTATUS(result);
            // A shell tells what has killed its process.
            if (WIFSIGNALED(result) && !IsTerminationRequested()) request = WTERMSIG(result);
            break;
        }
        usleep(kMillisecond);
    }
    EndBySignal();
    _exit(status);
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

void GoOnInChild() {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return;
    const pid_t parent = getpid(), child = fork();
    if (child > 0) {
        close(ends[1]);
        EndWithChild(child, ends[0]);
    }
    close(ends[0]);
    parentConnection = ends[1];
    if (child < 0) return;  // the program does without
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (getppid() != parent) _exit(EXIT_FAILURE);
}

void AnnounceEnd(int status) {
    if (parentConnection < 0) return;
    send(parentConnection, &status, sizeof status, MSG_NOSIGNAL);
    for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) close(stream);  // somebody may read
}

}  // namespace platform
