// The desktop's dialogs for choosing files and folders.
#pragma once

#include "core/files/TFSSpec.h"
#include "core/text/TCFString.h"

#include <functional>
#include <optional>

/// The dialog shows the files with these endings, or on request all; `accepts` checks the choice afterwards.
struct OpenPanelFilter {
    TCFString name;
    std::vector<std::string> endings;  // "mp4"
    std::function<bool(const TFSSpec&)> accepts;
};

/// Folders, and files that are pictures by their content.
OpenPanelFilter OVImageFileFilter();

struct OpenPanel {
    TCFString title = {};
    std::optional<OpenPanelFilter> filter = {};
    TFSSpec startFolder = {};
    TCFString prompt = {};  // the title of the button that accepts
};

// Nothing when the user cancels. What the filter refuses is left out, with a beep.
std::vector<TFSSpec> ChooseFilesWithOpenPanel(const OpenPanel& panel);
std::optional<TFSSpec> ChooseFileWithOpenPanel(const OpenPanel& panel);
std::optional<TFSSpec> ChooseFolderWithOpenPanel(const OpenPanel& panel);
