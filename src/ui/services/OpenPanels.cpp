#include "ui/services/OpenPanels.h"

#include "core/Texts.h"
#include "platform/graphics/ImageFile.h"
#include "platform/ui/Application.h"
#include "platform/ui/Dialogs.h"
#include "ui/core/Utilities.h"

using Kind = platform::FileDialog::Kind;

namespace {

std::vector<TFSSpec> Run(const OpenPanel& panel, Kind kind) {
    platform::FileDialog dialog;
    dialog.kind = kind;
    dialog.title = panel.title.GetUTF8CString();
    dialog.prompt = panel.prompt.GetUTF8CString();
    if (panel.startFolder.IsValid()) dialog.folder = panel.startFolder.GetPOSIXPath();
    if (panel.filter && kind != Kind::kFolder) {
        dialog.filters = {{panel.filter->name.GetUTF8CString(), panel.filter->endings},
                          {GetText(texts::kAllFiles).GetUTF8CString(), {}}};
    }

    const StModalWindow modal(StModalWindow::kPanel);
    std::vector<TFSSpec> chosen;
    for (const std::string& path : dialog.Run()) chosen.emplace_back(path);
    if (panel.filter && panel.filter->accepts && std::erase_if(chosen, std::not_fn(panel.filter->accepts)))
        platform::Beep();
    return chosen;
}

std::optional<TFSSpec> First(const std::vector<TFSSpec>& chosen) {
    return chosen.empty() ? std::nullopt : std::optional(chosen.front());
}

}  // namespace

OpenPanelFilter OVImageFileFilter() {
    return {GetText(texts::kPictureFiles), platform::GetImageFileEndings(), [](const TFSSpec& item) {
                return item.IsFolder() || platform::IsImageFile(item.GetPOSIXPath());
            }};
}

std::vector<TFSSpec> ChooseFilesWithOpenPanel(const OpenPanel& panel) {
    return Run(panel, Kind::kFiles);
}

std::optional<TFSSpec> ChooseFileWithOpenPanel(const OpenPanel& panel) {
    return First(Run(panel, Kind::kFile));
}

std::optional<TFSSpec> ChooseFolderWithOpenPanel(const OpenPanel& panel) {
    return First(Run(panel, Kind::kFolder));
}
