// The system's dialogs for files; Dialogs.h has the class.
#include "platform/base/FileCalls.h"
#include "platform/base/Volumes.h"
#include "platform/ui/Dialogs.h"
#include "platform/ui/Internals.h"
#include "platform/ui/QtView.h"

#include <unistd.h>

#include <QCompleter>
#include <QDir>
#include <QFileDialog>
#include <QImageReader>
#include <algorithm>
#include <memory>
#include <utility>

namespace platform {
namespace {

/// Desktops compare endings by case, and cameras write capitals.
QString ToNameFilter(const FileDialog::Filter& filter) {
    QStringList patterns;
    for (const std::string& ending : filter.endings) {
        const QString pattern = "*." + QString::fromStdString(ending);
        patterns << pattern.toLower() << pattern.toUpper();
    }
    return QString::fromStdString(filter.name) + " (" + (patterns.isEmpty() ? "*" : patterns.join(' ')) + ")";
}

bool DoesAnswer(const std::string& path) {
    return AskDisk(path, [path] { return access(path.c_str(), F_OK); }).has_value();
}

/// A folder on a dead disk would hold the dialog, and with it the window.
QString ChooseStartFolder(const std::string& wanted) {
    return DoesAnswer(wanted) ? QFile::decodeName(wanted.c_str()) : QDir::homePath();
}

/// Qt's own dialog looks at everything in its folder, also at dead disks, and its destructor waits for that.
void Close(std::unique_ptr<QFileDialog> dialog) {
    const auto isSilent = [](const Volume& volume) { return !DoesAnswer(volume.mountPoint); };
    if (std::ranges::none_of(ListVolumes(), isSilent)) return;
    delete dialog->findChild<QCompleter*>();  // its list of names would stay on the screen, and take all keys
    dialog.release()->setParent(nullptr);
}

}  // namespace

std::vector<std::string> FileDialog::Run() const {
    const Ref<Window> parent = Window::GetFront();
    auto dialog = std::make_unique<QFileDialog>(parent ? GetWidget(*parent) : nullptr,
                                                QString::fromStdString(title), ChooseStartFolder(folder));
    dialog->setFileMode(kind == Kind::kFiles  ? QFileDialog::ExistingFiles
                        : kind == Kind::kFile ? QFileDialog::ExistingFile
                                              : QFileDialog::Directory);
    dialog->setOption(QFileDialog::ShowDirsOnly, kind == Kind::kFolder);
    dialog->setOption(QFileDialog::HideNameFilterDetails);
    dialog->setSupportedSchemes({"file"});
    if (!prompt.empty()) dialog->setLabelText(QFileDialog::Accept, QString::fromStdString(prompt));
    QStringList nameFilters;
    for (const Filter& filter : filters) nameFilters << ToNameFilter(filter);
    if (!filters.empty()) dialog->setNameFilters(nameFilters);

    CancelClick();
    std::vector<std::string> paths;
    if (dialog->exec() == QDialog::Accepted)
        for (const QString& path : dialog->selectedFiles())
            paths.push_back(QFile::encodeName(path).toStdString());
    Close(std::move(dialog));
    return paths;
}

std::vector<std::string> GetImageFileEndings() {
    std::vector<std::string> endings;
    for (const QByteArray& format : QImageReader::supportedImageFormats())
        if (!format.startsWith("svg")) endings.push_back(format.toStdString());
    return endings;
}

}  // namespace platform
