// Preloaded into a program, holds it right before `main`. StartHeld.cpp lets it go on from there in a child
// process, as often as it is started, so that its 200 libraries are loaded and linked only once.
#include "support/HeldProgram.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <poll.h>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/wait.h>
extern "C" {
#include <sys/pidfd.h>
}

#include <algorithm>
#include <csignal>
#include <cstring>
#include <map>
#include <string_view>
#include <vector>

namespace {

bool IsTool() {
    return std::string_view(program_invocation_short_name).starts_with("ff");
}

using Main = int (*)(int count, char** arguments, char** environment);
Main heldMain;

/// In a process of its own, as if the client had started it.
int GoOn(int client) {
    static StartMessage message;
    static std::vector<char*>& strings = *new std::vector<char*>;  // what ends the program still reads them
    if (!message.Receive(client)) _exit(127);
    for (char* at = message.strings; at < message.strings + message.size; at += strlen(at) + 1)
        strings.push_back(at);
    strings.push_back(nullptr);
    strings.insert(strings.begin() + message.argumentCount, nullptr);
    environ = &strings[size_t(message.argumentCount) + 1];

    fchdir(message.descriptors[3]);
    for (int i = 0; i < 3; ++i) dup2(message.descriptors[i], i);
    for (const int descriptor : message.descriptors) close(descriptor);
    // Whoever ends the client means this process, and what it has started by then.
    setpgid(0, 0);
    fcntl(client, F_SETOWN, -getpid());
    fcntl(client, F_SETFL, O_ASYNC);
    // Tidying up its libraries takes a tool most of a short run; tests end as usual, which may fail, too.
    const auto leave = [](int status, void*) {
        fflush(nullptr);
        _exit(status);
    };
    if (IsTool()) on_exit(leave, nullptr);
    return heldMain(message.argumentCount, strings.data(), environ);
}

int Hold(int, char**, char**) {
    prctl(PR_SET_PDEATHSIG, SIGTERM);  // also when ./test is killed
    // Shells let what they start in the background ignore these, and so would all that the tests start.
    for (const int ignored : {SIGINT, SIGQUIT}) signal(ignored, SIG_DFL);
    struct Run {
        pid_t process;
        int client;
    };
    std::map<int, Run> running;  // by the process's descriptor
    const sockaddr_un address = GetHolderAddress(program_invocation_short_name);
    const int listener = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
    if (bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address) || listen(listener, 1000))
        return 1;
    for (std::vector<pollfd> polled = {{listener, POLLIN, 0}}; poll(polled.data(), polled.size(), -1) > 0;) {
        const bool isAsked = polled[0].revents;
        std::erase_if(polled, [&](const pollfd& entry) {
            if (entry.fd == listener || !entry.revents) return false;
            const Run run = running.extract(entry.fd).mapped();
            int status = 0;
            waitpid(run.process, &status, 0);
            send(run.client, &status, sizeof status, MSG_NOSIGNAL);
            close(run.client);
            close(entry.fd);
            return true;
        });
        if (!isAsked) continue;
        const int client = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
        const pid_t process = fork();
        if (process == 0) {
            for (const pollfd& entry : polled) close(entry.fd);
            for (const auto& [descriptor, run] : running) close(run.client);
            return GoOn(client);
        }
        if (process < 0) {
            close(client);
            continue;
        }
        const int descriptor = pidfd_open(process, 0);
        running[descriptor] = {process, client};
        polled.push_back({descriptor, POLLIN, 0});
    }
    return 1;
}

}  // namespace

/// The tools see one processor: for small clips more threads cost much and gain nothing, as each processor
/// has a test of its own to run.
extern "C" int sched_getaffinity(pid_t process, size_t size, cpu_set_t* processors) noexcept {
    if (!IsTool())
        return reinterpret_cast<decltype(&sched_getaffinity)>(dlsym(RTLD_NEXT, "sched_getaffinity"))(
            process, size, processors);
    memset(processors, 0, size);
    memset(processors, 1, 1);  // the first bit
    return 0;
}

extern "C" int __libc_start_main(Main main, int count, char** arguments, void (*begin)(), void (*end)(),
                                 void (*endLinker)(), void* stack) {
    heldMain = main;
    const auto start = reinterpret_cast<decltype(&__libc_start_main)>(dlsym(RTLD_NEXT, "__libc_start_main"));
    return start(Hold, count, arguments, begin, end, endLinker, stack);
}
