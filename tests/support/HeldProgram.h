// How StartHeld.cpp tells a program that HeldProgram.cpp holds to go on.
#pragma once

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <string>

/// Each program's socket lies under its name in the folder $KAVEL_HELD.
inline sockaddr_un GetHolderAddress(const std::string& program) {
    const char* const folder = getenv("KAVEL_HELD");
    sockaddr_un address = {AF_UNIX, {}};
    ((folder ? folder : "") + ("/" + program)).copy(address.sun_path, sizeof address.sun_path - 1);
    return address;
}

/// One message, with the standard descriptors and that of the current folder.
class StartMessage {
public:
    int argumentCount = 0;
    char strings[150'000];  // the arguments and the environment, each closed by a zero
    size_t size = 0;        // of the strings
    int descriptors[4];

    bool Send(int connection) {
        msghdr message = Describe();
        cmsghdr& header = *CMSG_FIRSTHDR(&message);
        header = {CMSG_LEN(sizeof descriptors), SOL_SOCKET, SCM_RIGHTS};
        std::copy_n(descriptors, 4, reinterpret_cast<int*>(CMSG_DATA(&header)));
        return sendmsg(connection, &message, MSG_NOSIGNAL) > 0;
    }
    bool Receive(int connection) {
        size = sizeof strings;
        msghdr message = Describe();
        const ssize_t received = recvmsg(connection, &message, 0);
        if (received <= 0) return false;
        size = size_t(received) - sizeof argumentCount;
        std::copy_n(reinterpret_cast<int*>(CMSG_DATA(CMSG_FIRSTHDR(&message))), 4, descriptors);
        return true;
    }

private:
    msghdr Describe() {
        parts_[0] = {&argumentCount, sizeof argumentCount};
        parts_[1] = {strings, size};
        return {nullptr, 0, parts_, 2, control_, sizeof control_, 0};
    }

    iovec parts_[2];
    alignas(cmsghdr) char control_[CMSG_SPACE(sizeof descriptors)];
};
