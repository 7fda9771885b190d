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

/// The beginning of scripts that answer by HTTPS: they go on with a kind of Handler and `serve` it. Clients
/// have to trust the folder's "cert.pem".
inline const std::string kHTTPSHandler = R"py(
import http.server, ssl, subprocess

class Handler(http.server.BaseHTTPRequestHandler):
    def log_message(self, *_): pass
    def read(self): return self.rfile.read(int(self.headers['Content-Length']))
    def answer(self, status, text):
        self.send_response(status)
        self.send_header('Content-Length', str(len(text)))
        self.end_headers()
        self.wfile.write(text)

def serve(handler):
    subprocess.run(['openssl', 'req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-keyout', 'key.pem', '-out', 'cert.pem',
                    '-subj', '/CN=127.0.0.1', '-addext', 'subjectAltName=IP:127.0.0.1'], check=True, capture_output=True)
    server = http.server.ThreadingHTTPServer(('127.0.0.1', 0), handler)
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    context.load_cert_chain('cert.pem', 'key.pem')
    server.socket = context.wrap_socket(server.socket, server_side=True)
    print(server.server_port, flush=True)
    server.serve_forever()
)py";

/// Serves the folder "served". Its users have the password "p w:/@ß"; "full" fails after the last byte,
/// "slow" takes a byte a second, and "anonymous" may do everything. "guest" may only add files, and learns
/// nothing about those that are there. Certificate and key are "both.pem", if there is one.
inline constexpr const char* kFTPServer = R"(
import os
from pyftpdlib import authorizers, handlers, servers

class Transfer(handlers.ThrottledDTPHandler):
    def __init__(self, socket, channel):
        self.read_limit = 1 if channel.username == 'slow' else 0
        super().__init__(socket, channel)
    def handle_close(self):
        if self.cmd_channel.username == 'full':
            self._resp = ('552 The disk is full.', lambda *_: None)
            self.close()
        else:
            super().handle_close()

class Handler(handlers.TLS_FTPHandler if os.path.exists('both.pem') else handlers.FTPHandler):
    certfile = 'both.pem'
    authorizer = authorizers.DummyAuthorizer()
    dtp_handler = Transfer
    def ftp_STOR(self, file, mode='w'):
        if self.username == 'guest' and os.path.exists(file):
            self.respond('553 Could not create file.')
        else:
            return super().ftp_STOR(file, mode)

for user in ('käthe', 'full', 'slow'):
    Handler.authorizer.add_user(user, 'p w:/@ß', 'served', perm='elradfmw')
Handler.authorizer.add_user('guest', 'p w:/@ß', 'served', perm='ew')
Handler.authorizer.add_anonymous('served', perm='elradfmw')
server = servers.FTPServer(('127.0.0.1', 0), Handler)
print(server.address[1], flush=True)
server.serve_forever()
)";
