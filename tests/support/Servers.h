// Servers that the tests talk to.
#pragma once

#include "support/Tools.h"

#include <signal.h>

/// A server in Python that prints its port and ends with the test.
class Server {
public:
    Server(const std::string& script, const ScratchFolder& folder) {
        WriteWholeFile(folder / "server.py", {script.begin(), script.end()});
        const std::string command =
            "cd " + Quoted(folder.GetPath()) + " && exec " + kPython + " server.py 2>server.log";
        pipe_ = popen(("echo $$; " + command).c_str(), "r");
        char line[100];
        process_ = std::atoi(fgets(line, sizeof line, pipe_));
        port = std::atoi(fgets(line, sizeof line, pipe_) ? line : "0");
        EXPECT_GT(port, 0);
    }
    ~Server() {
        kill(process_, SIGKILL);
        pclose(pipe_);
    }
    int port = 0;

private:
    FILE* pipe_;
    pid_t process_;
};

/// Serves the folder "served". Its users have the password "p w:/@ß"; "full" fails after the last byte,
/// "slow" takes 300 KB a second, and "anonymous" may do everything.
inline constexpr const char* kFTPServer = R"(
from pyftpdlib import authorizers, handlers, servers

class Transfer(handlers.ThrottledDTPHandler):
    def __init__(self, socket, channel):
        self.read_limit = 300_000 if channel.username == 'slow' else 0
        super().__init__(socket, channel)
    def handle_close(self):
        if self.cmd_channel.username == 'full':
            self._resp = ('552 The disk is full.', lambda *_: None)
            self.close()
        else:
            super().handle_close()

class Handler(handlers.FTPHandler):
    authorizer = authorizers.DummyAuthorizer()
    dtp_handler = Transfer

for user in ('käthe', 'full', 'slow'):
    Handler.authorizer.add_user(user, 'p w:/@ß', 'served', perm='elradfmw')
Handler.authorizer.add_anonymous('served', perm='elradfmw')
server = servers.FTPServer(('127.0.0.1', 0), Handler)
print(server.address[1], flush=True)
server.serve_forever()
)";
