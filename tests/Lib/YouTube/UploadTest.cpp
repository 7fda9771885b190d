// Uploads against real servers on this machine.
#include "Lib/YouTube/FTPClient.h"
#include "Lib/YouTube/YouTubeClient.h"
#include "core/AppPreferences.h"
#include "platform/base/MainLoop.h"
#include "support/Servers.h"

#include <gmock/gmock.h>

#include <map>
#include <random>
#include <set>

using testing::HasSubstr;
using testing::Not;

namespace {

// Turns the main loop in slices of 0.01 seconds, 3000 at most, so that uploads can move on while
// the test waits. The condition is called again after the loop and must bear repetition. A failed
// assertion here leaves this function, not the test that called it.
template <class Condition>
void WaitFor(Condition holds) {
    for (int i = 0; i < 3000 && !holds(); ++i) platform::RunMainLoopSlice(0.01);
    ASSERT_TRUE(holds()) << "half a minute has gone by";
}

// The seed is fixed, so equal sizes give equal bytes, and a test can call this again to get the
// expected content. Different sizes give different vectors, the shorter being the beginning of the
// longer.
std::vector<uint8_t> MakeBytes(size_t size) {
    std::mt19937 random(1);
    std::vector<uint8_t> bytes(size);
    for (uint8_t& byte : bytes) byte = uint8_t(random());
    return bytes;
}

}  // namespace

TEST(FTPUpload, StoresTheFileOrSaysWhyNot) {
    const ScratchFolder folder;
    std::filesystem::create_directories(folder / "served/my films");
    const Server server(kFTPServer, folder);
    const TCFString address = MakeFTPAddress("FTP://127.0.0.1", server.port, "/my films");
    // Spaces, the percent sign, the hash, the question mark and the semicolon have meanings of
    // their own in a URL, and the umlaut takes two bytes in UTF-8. The name has to reach the
    // server unchanged all the same.
    const std::string name = "Größe & Co; 100 % #1?.mp4";
    const std::vector<uint8_t> film = MakeBytes(3'000'000);
    WriteWholeFile(folder / name, film);

    FTPClient client;
    UploadProgress progress;
    // Each start is followed by a second one with the same client, which has to be refused while
    // the first is active and must not disturb it.
    const auto upload = [&](const char* user, const char* password) {
        ASSERT_TRUE(client.StartFTPUpload(TFSSpec(folder / name), address, user, password, false, progress));
        EXPECT_TRUE(client.IsFTPUploading() && progress.isActive);
        EXPECT_FALSE(client.StartFTPUpload(TFSSpec(folder / name), address, user, password, false, progress));
    };
    upload("slow", "p w:/@ß");
    WaitFor([&] { return progress.bytesSent > 0; });
    EXPECT_LT(progress.bytesSent, 1'500'000) << "what waits for a slow line was called sent";
    // Cancelling ends the upload for the client at once, so the next line doesn't wait. The server
    // takes longer to remove the partial file, hence the wait for an empty folder.
    client.CancelFTPUpload();
    EXPECT_TRUE(client.IsFTPUploadDone() && !progress.isActive);
    WaitFor([&] { return std::filesystem::is_empty(folder / "served/my films"); });

    upload("käthe", "wrong");
    WaitFor([&] { return !progress.isActive; });
    // The result of a failed upload is the server's reply code: 530 for a refused login here, 552
    // for exceeded storage below.
    EXPECT_EQ(progress.result, 530);
    EXPECT_FALSE(progress.errorMessage.IsEmpty());

    upload("full", "p w:/@ß");
    WaitFor([&] { return !progress.isActive; });
    EXPECT_EQ(progress.result, 552);

    upload("käthe", "p w:/@ß");
    WaitFor([&] { return !progress.isActive; });
    EXPECT_EQ(progress.result, 0) << progress.errorMessage.GetUTF8CString();
    EXPECT_EQ(progress.bytesSent, int64_t(film.size()));
    EXPECT_EQ(ReadWholeFile(folder / ("served/my films/" + name)), film);

    // Another film of the same name, but 1000 bytes long. As it isn't to replace anything, the
    // first has to stay as it was and this one gets [1] before its extension.
    const std::string other = folder / ("other/" + name);
    std::filesystem::create_directories(folder / "other");
    WriteWholeFile(other, MakeBytes(1000));
    const std::string withoutScheme = std::string(address.GetUTF8CString()).substr(6);
    ASSERT_TRUE(client.StartFTPUpload(TFSSpec(other), withoutScheme, "käthe", "p w:/@ß", false, progress));
    WaitFor([&] { return !progress.isActive; });
    EXPECT_EQ(ReadWholeFile(folder / ("served/my films/" + name)), film);
    EXPECT_TRUE(std::filesystem::exists(folder / "served/my films/Größe & Co; 100 % #1?[1].mp4"));

    // An empty address is refused when starting. A missing file is noticed later: the start
    // succeeds and the failure arrives in the result.
    EXPECT_FALSE(client.StartFTPUpload(TFSSpec(folder / name), "", "a", "b", false, progress));
    ASSERT_TRUE(
        client.StartFTPUpload(TFSSpec(folder / "missing"), address, "käthe", "p w:/@ß", false, progress));
    WaitFor([&] { return !progress.isActive; });
    EXPECT_NE(progress.result, 0);
}

TEST(FTPUpload, LosesNothingThatIsOnTheServer) {
    const ScratchFolder folder;
    std::filesystem::create_directories(folder / "served");
    const Server server(kFTPServer, folder);
    const std::vector<uint8_t> earlier = MakeBytes(1000), film = MakeBytes(2'000'000);
    WriteWholeFile(folder / "film.mp4", film);

    // One row of the table: who uploads, whether the film may replace the one of its name, whether
    // it is cancelled midway, and what the folder has to hold in the end.
    struct Case {
        const char* user;
        bool replaces, isStopped;
        std::map<std::string, std::vector<uint8_t>> served;  // afterwards
    };
    // Where the upload fails or is stopped, the earlier film has to survive even if it was to be
    // replaced. For "guest" a replacement ends like an addition: the old film stays and the new
    // one becomes film[1].mp4.
    for (const Case& c : {Case{"käthe", false, false, {{"film.mp4", earlier}, {"film[1].mp4", film}}},
                          {"käthe", true, false, {{"film.mp4", film}}},
                          {"full", false, false, {{"film.mp4", earlier}}},
                          {"full", true, false, {{"film.mp4", earlier}}},
                          {"slow", true, true, {{"film.mp4", earlier}}},
                          {"guest", false, false, {{"film.mp4", earlier}, {"film[1].mp4", film}}},
                          {"guest", true, false, {{"film.mp4", earlier}, {"film[1].mp4", film}}}}) {
        SCOPED_TRACE(std::string(c.user) + (c.replaces ? " replaces" : " adds"));
        // Each case begins with nothing but the earlier film, so that no result of the case before
        // is counted.
        std::filesystem::remove_all(folder / "served");
        std::filesystem::create_directories(folder / "served");
        WriteWholeFile(folder / "served/film.mp4", earlier);
        FTPClient client;
        UploadProgress progress;
        ASSERT_TRUE(client.StartFTPUpload(TFSSpec(folder / "film.mp4"),
                                          MakeFTPAddress("127.0.0.1", server.port, ""), c.user, "p w:/@ß",
                                          c.replaces, progress));
        if (c.isStopped) {
            // Cancelling waits for the first bytes, so that it interrupts a transfer that is
            // really under way.
            WaitFor([&] { return progress.bytesSent > 0; });
            client.CancelFTPUpload();
        }
        WaitFor([&] { return !progress.isActive; });
        std::map<std::string, std::vector<uint8_t>> served;
        // The server may still be tidying up when the client is done, so the folder is read afresh
        // until the number of files is right. The contents are compared after that; a wrong number
        // fails here when the time is up.
        WaitFor([&] {
            served.clear();
            for (const auto& entry : std::filesystem::directory_iterator(folder / "served"))
                served[entry.path().filename()] = ReadWholeFile(entry.path());
            return served.size() == c.served.size();
        });
        EXPECT_TRUE(served == c.served);
    }
}

TEST(FTPUpload, FilmsOfOneNameThatAreSentAtOnceStayApart) {
    const ScratchFolder folder;
    std::filesystem::create_directories(folder / "served");
    const Server server(kFTPServer, folder);
    constexpr size_t kCount = 6;
    FTPClient clients[kCount];
    UploadProgress progress[kCount];
    std::set<std::vector<uint8_t>> films, served;
    for (size_t i = 0; i < kCount; ++i) {
        const std::string film = folder / (std::to_string(i) + "/film.mp4");
        std::filesystem::create_directories(folder / std::to_string(i));
        // The extra i bytes make each film different, or the set would merge them. The set keeps
        // its elements in place, so the reference from the iterator stays good while the file is
        // written.
        WriteWholeFile(film, *films.insert(MakeBytes(1'000'000 + i)).first);
        ASSERT_TRUE(clients[i].StartFTPUpload(TFSSpec(film), MakeFTPAddress("127.0.0.1", server.port, ""), "",
                                              "", false, progress[i]));
    }
    // Waiting for one upload after the other is enough, because each wait turns the main loop for
    // all of them.
    for (const UploadProgress& each : progress) {
        WaitFor([&] { return !each.isActive; });
        EXPECT_EQ(each.result, 0);
    }
    for (const auto& entry : std::filesystem::directory_iterator(folder / "served"))
        served.insert(ReadWholeFile(entry.path()));
    // Names don't matter here, just contents: a film that was overwritten, cut short or mixed with
    // another makes the two sets differ.
    EXPECT_TRUE(served == films) << served.size();
}

TEST(FTPUpload, SendsThePasswordEncryptedWhereTheServerCan) {
    const ScratchFolder folder;
    std::filesystem::create_directories(folder / "served");
    RunCommand("cd " + Quoted(folder.GetPath()) +
               " && openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=other -keyout key.pem -out cert.pem"
               " 2>/dev/null && cat key.pem cert.pem >both.pem");
    // The logging line goes in front of the server's script so that the commands and replies
    // searched for below are written to the log.
    const Server server(std::string("import logging; logging.basicConfig(level=logging.DEBUG)") + kFTPServer,
                        folder);
    WriteWholeFile(folder / "film.mp4", MakeBytes(100'000));
    FTPClient client;
    UploadProgress progress;
    client.StartFTPUpload(TFSSpec(folder / "film.mp4"), MakeFTPAddress("127.0.0.1", server.port, ""), "käthe",
                          "p w:/@ß", false, progress);
    WaitFor([&] { return !progress.isActive; });
    EXPECT_EQ(progress.result, 0) << progress.errorMessage.GetUTF8CString();
    EXPECT_EQ(ReadWholeFile(folder / "served/film.mp4"), MakeBytes(100'000));
    const std::vector<uint8_t> bytes = ReadWholeFile(folder / "server.log");
    const std::string log(bytes.begin(), bytes.end());
    // For each USER command, the last accepted AUTH TLS before it must come after the last session
    // start before it, so it belongs to the same session. A search without a hit gives npos, which
    // becomes -1 as a signed number, so a login without AUTH fails the comparison.
    for (size_t user = log.find("<- USER"); user != std::string::npos; user = log.find("<- USER", user + 1))
        EXPECT_GT(int64_t(log.rfind("-> 234 AUTH TLS", user)),
                  int64_t(log.rfind("FTP session opened", user)));
}

/// Encrypts its data connections, too, and takes its time with them.
TEST(FTPUpload, ASlowServerThatEncryptsGetsTheWholeFilm) {
    const ScratchFolder folder;
    RunCommand("cd " + Quoted(folder.GetPath()) +
               " && openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=other -keyout key.pem -out cert.pem"
               " 2>/dev/null");
    // Accepts a single control connection and opens a new port for each EPSV. On data connections
    // it does TLS by hand through memory buffers: it pauses 0.1 seconds per round of the handshake
    // and takes 1000 bytes at a time, so the client's data has to wait. NLST gets an empty listing
    // and SIZE a 550, so the name counts as free. What STOR brings goes into the file "received"
    // until the client closes its TLS stream.
    const Server server(R"(
import socket, ssl, time
context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
context.load_cert_chain('cert.pem', 'key.pem')

def receive(connection):
    incoming, outgoing = ssl.MemoryBIO(), ssl.MemoryBIO()
    tls = context.wrap_bio(incoming, outgoing, server_side=True)
    def finish(action, pause=0):
        while True:
            try:
                return action()
            except ssl.SSLWantReadError:
                connection.sendall(outgoing.read())
                time.sleep(pause)
                incoming.write(connection.recv(1000))
    finish(tls.do_handshake, 0.1)
    if command == 'NLST':
        try: tls.unwrap()
        except ssl.SSLWantReadError: connection.sendall(outgoing.read())
        return
    with open('received', 'wb') as file:
        while part := finish(lambda: tls.read(1000)): file.write(part)

control = socket.create_server(('127.0.0.1', 0))
print(control.getsockname()[1], flush=True)
client = control.accept()[0]
client.sendall(b'220 \r\n')
while words := client.recv(1000).decode().split():
    command = words[0]
    reply = {'AUTH': '234 ', 'PWD': '257 "/"', 'USER': '230 ', 'SIZE': '550 ', 'QUIT': '221 '}.get(command, '200 ')
    if command == 'EPSV':
        data = socket.create_server(('127.0.0.1', 0))
        reply = f'229 (|||{data.getsockname()[1]}|)'
    elif command in ('NLST', 'STOR'):
        client.sendall(b'150 \r\n')
        with data.accept()[0] as connection: receive(connection)
        reply = '226 '
    client.sendall(f'{reply}\r\n'.encode())
    if command == 'AUTH': client = context.wrap_socket(client, server_side=True)
)",
                        folder);
    const std::vector<uint8_t> film = MakeBytes(180'000);
    WriteWholeFile(folder / "film.mp4", film);
    FTPClient client;
    UploadProgress progress;
    client.StartFTPUpload(TFSSpec(folder / "film.mp4"), MakeFTPAddress("127.0.0.1", server.port, ""), "", "",
                          false, progress);
    WaitFor([&] { return !progress.isActive; });
    EXPECT_EQ(progress.result, 0) << progress.errorMessage.GetUTF8CString();
    // The comparison covers the end of the film too, which would be missing if the client hung up
    // before the slow reader had got everything.
    EXPECT_EQ(ReadWholeFile(folder / "received"), film);
}

TEST(FTPUpload, IsPassiveUnlessTheDesktopSaysOtherwise) {
    const ScratchFolder folder;
    std::filesystem::create_directories(folder / "served");
    const Server server(std::string("import logging; logging.basicConfig(level=logging.DEBUG)") + kFTPServer,
                        folder);
    // Makes the scratch folder the place for the desktop's settings, so the kio_ftprc written
    // below is the one found.
    setenv("XDG_CONFIG_HOME", folder.GetPath().c_str(), 1);
    WriteWholeFile(folder / "film.mp4", MakeBytes(1000));
    // The order matters: both rounds share one server and its log, so an EPRT from the active
    // round would still be there if the passive one came second.
    for (const std::string setting : {"DisablePassiveMode=false\n", "DisablePassiveMode=true\n"}) {
        WriteWholeFile(folder / "kio_ftprc", {setting.begin(), setting.end()});
        FTPClient client;
        UploadProgress progress;
        client.StartFTPUpload(TFSSpec(folder / "film.mp4"), MakeFTPAddress("127.0.0.1", server.port, ""), "",
                              "", false, progress);
        WaitFor([&] { return !progress.isActive; });
        EXPECT_EQ(progress.result, 0);
        const std::vector<uint8_t> log = ReadWholeFile(folder / "server.log");
        // With EPRT the client names a port of its own for the server to connect to, which is the
        // mark of active mode. It has to appear exactly when passive mode is disabled.
        EXPECT_EQ(std::string(log.begin(), log.end()).find("<- EPRT") != std::string::npos,
                  setting.ends_with("true\n"));
    }
    unsetenv("XDG_CONFIG_HOME");
}

TEST(FTPUpload, AddressesOfWhatPeopleType) {
    EXPECT_EQ(MakeFTPAddress("example.org", 2121, "/videos"), "ftp://example.org:2121/videos");
    // Port 21 is the default of FTP and is left out, as is the unset port 0 below. The slash at
    // the end of the host and the one before the folder become one.
    EXPECT_EQ(MakeFTPAddress("ftp://example.org/", 21, "in"), "ftp://example.org/in");
    EXPECT_EQ(MakeFTPAddress("FTP://example.org/", 2121, ""), "FTP://example.org:2121");
    EXPECT_EQ(MakeFTPAddress("", 2121, "in"), "");
    // Escaping works on UTF-8 bytes, so the accented letter becomes %C3%A9, while the slash
    // between folders stays.
    EXPECT_EQ(MakeFTPAddress("example.org", 0, "my films/é"), "ftp://example.org/my%20films/%C3%A9");
}

namespace {

// Answers by what the title says; writes what it gets into files.
const std::string kVideoService = kHTTPSHandler + R"py(
import time

LOGINS = {'good': b'Auth=token\nYouTubeUser=My Channel\n', 'moved': b'Error=AccountMigrated\n',
          'odd': b'<html>Auth=x</html>', 'plain': b'Auth=token'}

class Service(Handler):
    def do_POST(self):
        body = self.read()
        name = self.path.replace('/', '_')
        open(name + '.headers', 'w').write(str(self.headers))
        open(name + '.body', 'wb').write(body)
        if self.path == '/youtube/accounts/ClientLogin':
            return self.answer(200, LOGINS[body.decode().split('Email=')[1].split('&')[0]])
        title = body.split(b'type="plain">')[1].split(b'<')[0].decode()
        if title == 'too long':
            return self.answer(400, b'<errors><error><domain>yt:validation</domain><code>too_long</code></error></errors>')
        if title == 'busy':
            return self.answer(502, b'busy')
        if title == 'stall':
            time.sleep(60)
        self.answer(201, b'<entry xmlns:media="m" xmlns:yt="y"><media:group><yt:videoid>film42</yt:videoid></media:group></entry>')

serve(Service)
)py";

// Points the clients at a local HTTPS service that chooses its reply by the Email of a login or
// the title of a film. The service saves each request under its path, with underscores for
// slashes, and a later request to the same path overwrites the earlier one.
class VideoService : public testing::Test {
protected:
    VideoService() {
        // The environment is set before the preferences, so whatever they keep in the
        // configuration folder lands in the scratch folder.
        setenv("XDG_CONFIG_HOME", (folder_ / "config").c_str(), 1);
        setenv("CURL_CA_BUNDLE", (folder_ / "cert.pem").c_str(), 1);
        const std::string host = "127.0.0.1:" + std::to_string(server_.port);
        SetAppPreference("YouTubeUploadHost", host);
        SetAppPreference("YouTubeLoginHost", host);
        SetAppPreference("YouTubeDeveloperKey", "key-of-the-program");
        WriteWholeFile(folder_ / "film.mp4", film_);
    }
    ~VideoService() override {
        unsetenv("XDG_CONFIG_HOME");
        unsetenv("CURL_CA_BUNDLE");
    }
    std::string Read(const std::string& name) {
        const std::vector<uint8_t> bytes = ReadWholeFile(folder_ / name);
        return {bytes.begin(), bytes.end()};
    }

    // The folder has to come before the server, which is started in it; both exist by the time the
    // constructor's body asks for the port.
    const ScratchFolder folder_;
    const Server server_{kVideoService, folder_};
    const std::vector<uint8_t> film_ = MakeBytes(2'000'000);
};

}  // namespace

TEST_F(VideoService, TakesTheFilmOrSaysWhyNot) {
    YouTubeClient client;
    UploadProgress progress;
    const auto upload = [&](const char* title) {
        YouTubeParameters parameters{
            .accountName = "anna", .linkedName = "My Channel", .password = "geheim&ß"};
        parameters.category = "Film";
        parameters.title = title;
        // Just the film called "busy" is private, which lets one helper cover both forms of the
        // request. The string_view makes this a comparison of text and not of pointers.
        parameters.isPrivate = std::string_view(title) == "busy";
        client.SetUploadParameters(parameters);
        ASSERT_TRUE(client.StartYouTubeUpload(TFSSpec(folder_ / "film.mp4"), false, progress));
    };
    upload("A & B");
    WaitFor([&] { return !progress.isActive; });
    EXPECT_TRUE(progress.errorMessage.IsEmpty()) << progress.errorMessage.GetUTF8CString();
    EXPECT_EQ(client.GetUploadedVideoID(), "film42");
    // The count includes the description and the separators sent around the film, so it exceeds
    // the size of the file.
    EXPECT_GT(progress.bytesSent, int64_t(film_.size()));
    const std::string body = Read("_feeds_users_My%20Channel_uploads.body"),
                      headers = Read("_feeds_users_My%20Channel_uploads.headers");
    EXPECT_NE(body.find(std::string(film_.begin(), film_.end())), std::string::npos);
    // The description precedes the film, so the first 2000 bytes are searched and the random bytes
    // of the film are mostly kept out. The ampersand has to arrive escaped as &#38;.
    EXPECT_THAT(body.substr(0, 2000), HasSubstr("A &#38; B</media:title>"));
    EXPECT_THAT(body.substr(0, 2000), Not(HasSubstr("<yt:private/>")));
    EXPECT_THAT(headers, HasSubstr("X-Developer-Key: key-of-the-program"));
    EXPECT_THAT(headers, HasSubstr("Authorization: Basic"));

    // Each title makes the service fail in its own way: a 400 with the code too_long, or a plain
    // 502. The second number is the item of the localized text expected for it.
    for (const auto& [title, item] : {std::pair("too long", 14), {"busy", 23}}) {
        upload(title);
        WaitFor([&] { return !progress.isActive; });
        EXPECT_EQ(progress.errorMessage, TCFString::Format(GetLocalizedString(4008, item), 502));
        // The identifier film42 of the upload before must be gone, and a failed export counts as
        // done as well.
        EXPECT_TRUE(client.GetUploadedVideoID().IsEmpty() && client.IsExportOnYouTubeDone());
    }
    // The file holds the latest request, which is the private "busy" one.
    EXPECT_THAT(Read("_feeds_users_My%20Channel_uploads.body").substr(0, 2000), HasSubstr("<yt:private/>"));
    upload("stall");
    // The service reads the whole request and then sleeps for a minute, so the film is sent but no
    // answer has come when the upload is cancelled.
    WaitFor([&] { return progress.bytesSent > int64_t(film_.size()); });
    client.CancelYouTubeExport();
    const UploadProgress cancelled = progress;
    // Gives late callbacks a chance to run; none of them may change the progress after the
    // cancellation.
    platform::RunMainLoopSlice(0.2);
    EXPECT_EQ(progress.bytesSent, cancelled.bytesSent);
    EXPECT_FALSE(progress.isActive || client.IsYouTubeUploading());

    // Without a host the upload is refused when starting, and the reason still reaches the
    // progress.
    SetAppPreference("YouTubeUploadHost", {});
    EXPECT_FALSE(client.StartYouTubeUpload(TFSSpec(folder_ / "film.mp4"), false, progress));
    EXPECT_EQ(progress.errorMessage, GetLocalizedString(4008, 26));
}

TEST_F(VideoService, ChecksAccounts) {
    struct Case {
        const char* user;
        bool isAccepted;
        TCFString linkedName, error;
    };
    YouTubeAccountAuthentication authentication;
    // A reply without YouTubeUser is accepted and leaves the linked name empty. In the "odd" reply
    // Auth= stands inside a line of HTML, which must not pass for a login, so a general text is
    // reported; "moved" reports the service's own word.
    for (const Case& c :
         {Case{"good", true, "My Channel", {}}, Case{"plain", true, {}, {}},
          Case{"moved", false, {}, "AccountMigrated"}, Case{"odd", false, {}, GetLocalizedString(4008, 9)}}) {
        std::optional<YouTubeAccountAuthentication::Outcome> outcome;
        // Starts a check and at once another with the same object. The second has to deliver its
        // own outcome, whatever becomes of the first.
        authentication.CheckAccount("a first check that nobody waits for", "x", nullptr);
        authentication.CheckAccount(c.user, "a&b=c+d ü", [&](const auto& result) { outcome = result; });
        WaitFor([&] { return outcome.has_value(); });
        EXPECT_EQ(outcome->isAccepted, c.isAccepted) << c.user;
        EXPECT_EQ(outcome->linkedName, c.linkedName) << c.user;
        EXPECT_EQ(outcome->error, c.error) << c.user;
        // The characters that separate form fields have to be escaped, or the password would end
        // at its first ampersand: & is %26, = is %3D, + is %2B, and ü is the two bytes %C3%BC.
        EXPECT_THAT(Read("_youtube_accounts_ClientLogin.body"), HasSubstr("&Passwd=a%26b%3Dc%2Bd%20%C3%BC&"));
    }
}

TEST(UploadTexts, HaveNoBracketsAndNoHalfCharacters) {
    EXPECT_EQ(SanitizeUploadText("<b>bold</b>", 60), "'b'bold'/b'");
    // The limit counts UTF-16 units. The emoji takes two, so the text is 5 long: a limit of 4
    // would split the pair, and the whole character goes instead.
    EXPECT_EQ(SanitizeUploadText("abc😀", 4), "abc");
    EXPECT_EQ(SanitizeUploadText("abc😀", 5), "abc😀");
}
