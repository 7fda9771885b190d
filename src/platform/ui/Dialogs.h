// The alert and the desktop's file dialogs. Each serves the main loop until it is answered.
#pragma once

#include "platform/ui/Menu.h"

#include <string>
#include <vector>

namespace platform {

struct Alert {
    struct Button {
        std::string title;
        bool isDefault = false, isCancel = false;  // Return and Escape press them
        char32_t letter = 0;                       // with Ctrl
    };
    struct Answer {
        int button;  // from 0, or what `poll` said
        bool isChecked;
    };

    std::string title;           // of the window
    bool isInformation = false;  // else it warns
    std::string message, explanation;
    std::vector<Button> buttons;
    std::string checkBox;      // none when empty
    Window* parent = nullptr;  // else the front window
    /// Asked every 0.2 s; an answer ends the alert.
    std::function<std::optional<int>()> poll;

    Answer Run() const;
};

struct FileDialog {
    enum class Kind { kFiles, kFile, kFolder };
    struct Filter {
        std::string name;
        std::vector<std::string> endings;  // "mp4"; none: all files
    };

    Kind kind = Kind::kFile;
    std::string title, prompt, folder;  // the prompt is the title of the button that accepts
    std::vector<Filter> filters;

    /// The paths; none when the user cancels.
    std::vector<std::string> Run() const;
};

/// "png", "jpg" and all else that ReadImage reads.
std::vector<std::string> GetImageFileEndings();

}  // namespace platform
