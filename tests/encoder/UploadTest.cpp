/*
 * Runs the converter program twice on the same clip, with a preset that sends the result to a
 * local FTP server. Each round stores a destination and a preset named after the user, then starts
 * the program in the scratch folder. The anonymous round must upload beside the file already
 * there, and the other must fail with an error that mentions FTP.
 */
#include "core/AppPreferences.h"
#include "core/SystemInfo.h"
#include "encoder/presets/PresetStore.h"
#include "support/Servers.h"

TEST(Upload, ThePresetSendsTheFilmOn) {
    const ScratchFolder folder;
    std::filesystem::create_directories(folder / "served/in");
    const Server server(kFTPServer, folder);
    const std::vector<uint8_t> earlier{1, 2, 3};
    WriteWholeFile(folder / "served/in/film.mp4", earlier);
    MakeClip(folder / "film.mkv", "-c:v libx264 -c:a aac", 1);
    const std::string program =
        CBundle::GetMain()->GetFolder().GetPOSIXPath() + "/Contents/Linux/kavel-convert";
    if (!std::filesystem::exists(program)) GTEST_SKIP() << "sanitizer builds hold no programs";
    // Set before anything is stored, and inherited by the program that std::system starts.
    setenv("XDG_CONFIG_HOME", (folder / "config").c_str(), 1);
    for (const char* user : {"anonymous", "nobody"}) {
        KavelParams params = GetAllPresets()[0].params;
        params.uploadDestinationID =
            StoreDestination({.host = "127.0.0.1", .user = user, .port = server.port, .folder = "in"});
        StoreCustomPreset(user, params);
        const int status = std::system(("cd " + Quoted(folder.GetPath()) + " && " + Quoted(program) +
                                        " --preset " + user + " film.mkv >out 2>errors")
                                           .c_str());
        const std::vector<uint8_t> errors = ReadWholeFile(folder / "errors");
        const std::string text(errors.begin(), errors.end());
        if (std::string(user) == "anonymous") {
            EXPECT_EQ(status, 0) << text;
            EXPECT_EQ(ReadWholeFile(folder / "served/in/film.mp4"), earlier) << "nobody asked to replace it";
            // The name film.mp4 is taken on the server, so the upload must arrive whole under a
            // numbered one.
            EXPECT_EQ(ReadWholeFile(folder / "served/in/film[1].mp4"), ReadWholeFile(folder / "film.mp4"));
        } else {
            EXPECT_EQ(WEXITSTATUS(status), 1);
            EXPECT_NE(text.find("FTP"), std::string::npos) << text;
        }
    }
    unsetenv("XDG_CONFIG_HOME");
}
