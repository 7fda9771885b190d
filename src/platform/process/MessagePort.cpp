#include "platform/process/MessagePort.h"

#include "platform/process/ChildProcess.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/un.h>

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <cstring>
#include <utility>

namespace platform {
namespace {

constexpr std::chrono::milliseconds kSlice(250);

/// In the abstract name space.
struct Address {
    sockaddr_un unixAddress = {AF_UNIX, {}};
    socklen_t length;

    explicit Address(const std::string& name) {
        const size_t size = name.copy(unixAddress.sun_path + 1, sizeof unixAddress.sun_path - 1);
        length = socklen_t(offsetof(sockaddr_un, sun_path) + 1 + size);
    }
    const sockaddr* Get() const { return reinterpret_cast<const sockaddr*>(&unixAddress); }
};

/// A message's bytes with room for one descriptor.
struct Envelope {
    iovec bytes;
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
    msghdr header = {};

    explicit Envelope(std::span<const uint8_t> message)
        : bytes{const_cast<uint8_t*>(message.data()), message.size()} {
        header.msg_iov = &bytes;
        header.msg_iovlen = 1;
        header.msg_control = control;
        header.msg_controllen = CMSG_LEN(sizeof(int));
    }
};

Descriptor MakeSocket() {
    return Descriptor(socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
}

bool IsPeer(const Descriptor& socket, int32_t process) {
    ucred peer;
    socklen_t size = sizeof peer;
    return getsockopt(socket.Get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.pid == process &&
           peer.uid == geteuid();
}

/// From now on calls on the socket wait, a receiving one for a slice of time at most.
bool MakeWaiting(const Descriptor& socket) {
    const timeval slice = {0, std::chrono::microseconds(kSlice).count()};
    return fcntl(socket.Get(), F_SETFL, 0) == 0 &&
           setsockopt(socket.Get(), SOL_SOCKET, SO_RCVTIMEO, &slice, sizeof slice) == 0;
}

}  // namespace

std::optional<MessagePort> MessagePort::Connect(const std::string& service, int32_t serverProcess) {
    Descriptor socket = MakeSocket();
    const Address address(service);
    if (connect(socket.Get(), address.Get(), address.length) != 0 || !IsPeer(socket, serverProcess) ||
        !MakeWaiting(socket))
        return {};
    MessagePort port(std::move(socket));
    port.server_ = serverProcess;
    return port;
}

bool MessagePort::Send(std::span<const uint8_t> message, const Descriptor* attachment) {
    Envelope envelope(message);
    if (attachment) {
        const int number = attachment->Get();
        cmsghdr* const rights = CMSG_FIRSTHDR(&envelope.header);
        rights->cmsg_len = CMSG_LEN(sizeof number);
        rights->cmsg_level = SOL_SOCKET;
        rights->cmsg_type = SCM_RIGHTS;
        std::memcpy(CMSG_DATA(rights), &number, sizeof number);
    } else {
        envelope.header.msg_controllen = 0;
    }
    return sendmsg(socket_.Get(), &envelope.header, MSG_NOSIGNAL) == ssize_t(message.size());
}

bool MessagePort::Receive(std::span<uint8_t> message, Descriptor& attachment,
                          std::optional<std::chrono::seconds> patience) {
    attachment = Descriptor();
    Envelope envelope(message);
    ssize_t size;
    std::chrono::nanoseconds waited{}, delay{};
    while ((size = recvmsg(socket_.Get(), &envelope.header, MSG_CMSG_CLOEXEC | MSG_TRUNC)) < 0) {
        if (errno == EINTR) continue;
        if (errno != EAGAIN) return false;
        if (!patience) continue;
        const std::chrono::nanoseconds before = std::exchange(delay, GetChildDelay(server_));
        waited += kSlice - std::clamp<std::chrono::nanoseconds>(delay - before, {}, kSlice);
        if (waited >= *patience) return false;
    }
    if (const cmsghdr* rights = CMSG_FIRSTHDR(&envelope.header); rights && rights->cmsg_type == SCM_RIGHTS) {
        int number;
        std::memcpy(&number, CMSG_DATA(rights), sizeof number);
        attachment = Descriptor(number);
    }
    return size == ssize_t(message.size());
}

std::optional<MessageService> MessageService::Register(const std::string& name, int32_t clientProcess) {
    MessageService service;
    service.socket_ = MakeSocket();
    service.client_ = Descriptor(int(syscall(SYS_pidfd_open, clientProcess, 0)));
    service.clientProcess_ = clientProcess;
    const Address address(name);
    if (getppid() != clientProcess || bind(service.socket_.Get(), address.Get(), address.length) != 0 ||
        listen(service.socket_.Get(), SOMAXCONN) != 0)
        return {};
    return service;
}

std::optional<MessagePort> MessageService::Accept() {
    constexpr int kLookAgain = 500;  // milliseconds, on kernels that can't watch a process
    pollfd events[] = {{socket_.Get(), POLLIN, 0}, {client_.Get(), POLLIN, 0}};
    while (getppid() == clientProcess_ && !events[1].revents) {
        poll(events, std::size(events), client_ ? -1 : kLookAgain);
        Descriptor socket(accept4(socket_.Get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (socket && IsPeer(socket, clientProcess_)) return MessagePort(std::move(socket));
    }
    return {};
}

}  // namespace platform
