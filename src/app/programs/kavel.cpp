// The program with the window.
#include "app/mainwindow/KavelMainWindow.h"
#include "app/shell/KavelScripting.h"
#include "core/Errors.h"
#include "core/SystemInfo.h"
#include "core/Texts.h"
#include "core/files/UnseenLocation.h"
#include "platform/process/Descriptor.h"
#include "platform/process/Termination.h"
#include "platform/ui/Application.h"

#include <csignal>
#include <cstdio>
#include <filesystem>

namespace {

int Run(const std::vector<TFSSpec>& documents) {
    // When the application cannot be started, for want of a display, the only message goes to
    // stderr, and status 1 is returned before a KavelApp exists.
    if (!platform::StartApplication(GetApplicationName().GetUTF8CString(), kApplicationID)) {
        std::fprintf(stderr, "%s\n", GetText(texts::kNoDisplay).GetUTF8CString().c_str());
        return 1;
    }
    KavelApp application;
    const KavelScripting scripting(application);
    // A successful hand-over ends this process with 0 before Initialize, so the documents are not
    // opened here as well.
    if (scripting.HandOver(documents)) return 0;
    application.Initialize();
    application.OpenDocuments(documents);
    const int status = application.Run();
    application.WillTerminate();
    // Threads may tidy up. One that has held the main window up for long never will.
    const KavelMainWindow* const window = application.GetMainWindow();
    // The limit is 1 while the main window is encoding, else 8, also when there is no window.
    platform::EndWithin(window && window->IsEncoding() ? 1 : 8);
    return status;
}

}  // namespace

int main(int count, char** arguments) {
    // Must come before anything opens a file: a new file takes the lowest free descriptor, so with
    // stdout closed, later printf output could land in it.
    platform::FillClosedStreams();
    platform::CatchTerminationSignals();
    // A full disk and a closed connection are errors of the write that meets them.
    std::signal(SIGXFSZ, SIG_IGN);
    std::signal(SIGPIPE, SIG_IGN);
    std::vector<TFSSpec> documents;
    for (const std::string argument : std::span(arguments + 1, size_t(count - 1))) {
        if (argument == "--version") {
            std::printf("Kavel %s\n", GetBundleVersionCString());
            return 0;
        }
        // Arguments are read in order, and the first option or empty one ends the program. A file
        // named -a.mov has to be given as ./-a.mov.
        if (argument.empty() || argument.starts_with('-')) {
            const bool wasAsked = argument == "--help" || argument == "-h";
            std::fprintf(wasAsked ? stdout : stderr, "%s\n",
                         GetText(texts::kWindowUsage).GetUTF8CString().c_str());
            return wasAsked ? 0 : 2;
        }
        // Relative paths are resolved against the working directory; file: addresses pass
        // unchanged.
        documents.push_back(LocateUnseen(
            argument.starts_with("file:") ? argument : std::filesystem::absolute(argument).string()));
    }
    // Stays 1 when Run throws, since the assignment is then never reached.
    int status = 1;
    CatchAndReport("main", [&] { status = Run(documents); });
    LXThread::WaitForAll();
    platform::EndBySignal();
    return status;
}
