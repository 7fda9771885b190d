#include "platform/process/ChildProcess.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <charconv>
#include <filesystem>
#include <fstream>

namespace platform {
namespace {

std::vector<char*> MakeList(std::vector<std::string>& texts) {
    std::vector<char*> list;
    for (std::string& text : texts) list.push_back(text.data());
    list.push_back(nullptr);
    return list;
}

// Between fork and exec, where another thread may have held any lock.

void Redirect(int given, int standard) {
    const int source = given >= 0 ? given : open("/dev/null", standard == STDIN_FILENO ? O_RDONLY : O_WRONLY);
    if (source >= 0 && source != standard) dup2(source, standard);
}

void CloseOtherDescriptors() {
    constexpr int kFirst = 3, kUsualLimit = 1024;
    if (close_range(kFirst, ~0u, 0) == 0) return;
    for (int number = kFirst; number < kUsualLimit; ++number) close(number);
}

[[noreturn]] void RunChild(const ChildLaunch& launch, char** arguments, char** environment,
                           std::string& failure) {
    Redirect(launch.input, STDIN_FILENO);
    Redirect(launch.output, STDOUT_FILENO);
    Redirect(launch.error, STDERR_FILENO);
    CloseOtherDescriptors();
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    if (launch.setUp) launch.setUp(environment);
    execve(launch.path.c_str(), arguments, environment);

    char number[16];
    failure.append(number, std::to_chars(number, std::end(number), errno).ptr) += '\n';
    [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, failure.data(), failure.size());
    _exit(127);
}

int Wait(int32_t process, siginfo_t& info, int options) {
    int result;
    do result = waitid(P_PID, id_t(process), &info, WEXITED | options);
    while (result < 0 && errno == EINTR);
    return result;
}

}  // namespace

int32_t StartChild(const ChildLaunch& launch) {
    std::vector<std::string> arguments = launch.arguments,
                             environment = launch.environment.value_or(GetEnvironment());
    std::vector<char*> argumentList = MakeList(arguments), environmentList = MakeList(environment);
    std::string failure = "ERROR: execve \"" + launch.path + "\" returned -1 with errno==";
    failure.reserve(failure.size() + 32);
    const pid_t child = fork();
    if (child == 0) RunChild(launch, argumentList.data(), environmentList.data(), failure);
    return child;
}

void AwaitChild(int32_t process) {
    siginfo_t info;
    Wait(process, info, WNOWAIT);
}

std::optional<ChildEnd> CollectChild(int32_t process) {
    siginfo_t info = {};
    if (Wait(process, info, WNOHANG) < 0) return ChildEnd();
    if (info.si_pid == 0) return {};
    return info.si_code == CLD_EXITED ? ChildEnd{ChildEnd::kExited, info.si_status}
                                      : ChildEnd{ChildEnd::kSignaled};
}

bool IsChildStopped(int32_t process) {
    siginfo_t info = {};
    return Wait(process, info, WSTOPPED | WNOHANG | WNOWAIT) == 0 && info.si_pid != 0 &&
           info.si_code == CLD_STOPPED;
}

std::chrono::nanoseconds GetChildDelay(int32_t process) {
    int64_t sum = 0;
    std::error_code error;
    const std::string threads = "/proc/" + std::to_string(process) + "/task";
    for (std::filesystem::directory_iterator thread(threads, error), end; !error && thread != end;
         thread.increment(error)) {
        int64_t running = 0, waiting = 0;
        std::ifstream(thread->path() / "schedstat") >> running >> waiting;
        sum += waiting;
    }
    return std::chrono::nanoseconds(sum);
}

void KillChild(int32_t process) {
    if (process > 0) kill(process, SIGKILL);
}

int32_t GetProcessID() {
    return getpid();
}

std::vector<std::string> GetEnvironment() {
    std::vector<std::string> entries;
    for (char** entry = environ; *entry; ++entry) entries.emplace_back(*entry);
    return entries;
}

bool MakeExecutable(const std::string& path) {
    constexpr mode_t kExecute = S_IXUSR | S_IXGRP | S_IXOTH;
    struct stat file;
    if (stat(path.c_str(), &file) != 0) return false;
    if ((file.st_mode & kExecute) != kExecute) chmod(path.c_str(), (file.st_mode & ALLPERMS) | kExecute);
    return access(path.c_str(), X_OK) == 0;
}

}  // namespace platform
