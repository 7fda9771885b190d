// start-held PROGRAM ARGUMENTS… starts the program, from where HeldProgram.cpp holds it if it does. Under the
// name of a tool, it starts that.
#include "support/HeldProgram.h"

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>

#include <csignal>
#include <string_view>

int main(int count, char** arguments) {
    const auto getName = [](std::string_view path) { return std::string(path.substr(path.rfind('/') + 1)); };
    // The directory is fixed, so a tool's name leads to the real tool and not back here: "xdotool"
    // and "/tmp/bin/xdotool" both give "/usr/bin/xdotool".
    std::string program = "/usr/bin/" + getName(arguments[0]);
    if (getName(program) == "start-held") {
        if (--count == 0) return 127;
        program = *++arguments;
        prctl(PR_SET_PDEATHSIG, SIGTERM);  // also when ctest is killed
    }

    const sockaddr_un address = GetHolderAddress(getName(program));
    const int holder = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
    static StartMessage message;
    message.argumentCount = count;
    for (char** list : {arguments, environ}) {
        for (; *list; ++list) {
            const std::string_view text(*list);
            // The size grows even when a text is left out, so a total that is too large shows in
            // the check below. The message is static and starts zeroed, which ends each copied
            // text with a null.
            if (message.size + text.size() < sizeof message.strings)
                text.copy(message.strings + message.size, text.size());
            message.size += text.size() + 1;
        }
    }
    for (int i = 0; i < 3; ++i) message.descriptors[i] = i;
    message.descriptors[3] = open(".", O_PATH);
    // Whatever goes wrong before the holder has the message, the program is started directly.
    // execv returns only when it fails.
    if (message.size > sizeof message.strings ||
        connect(holder, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        !message.Send(holder)) {
        execv(program.c_str(), arguments);
        perror(program.c_str());
        return 127;
    }
    int status;
    if (recv(holder, &status, sizeof status, 0) != sizeof status) return 127;
    if (!WIFSIGNALED(status)) return WEXITSTATUS(status);
    // Dying of the same signal shows our caller what it would have seen of the program itself.
    raise(WTERMSIG(status));
    return 128 + WTERMSIG(status);  // we ignore that one
}
