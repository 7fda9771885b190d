// The dialog that makes, changes and removes the person's own presets.
#pragma once

#include "contract/FTPAccount.h"
#include "core/text/TCFString.h"
#include "ui/core/TWindow.h"

/// It opens with a row's preset. Saving under that preset's name changes it; another name makes a new one.
class CustomPresetDialog : public TWindowPlus {
public:
    CustomPresetDialog(WindowRef owner, const KavelSettings& settings, bool isUsedByOtherRows);

    /// The preset that the row gets; none when the person cancels.
    std::optional<KavelSettings> Run();

private:
    /// A popup whose items stand for numbers. A number that isn't among them gets an item of its own.
    struct NumberPopup {
        CHIView view;
        std::vector<double> numbers;
        TCFString (*describe)(double);

        void Show(double number);
        double Get() const { return numbers[size_t(view.GetValue() - 1)]; }
    };

    bool ProcessCommand(const HICommand& command, TCarbonEvent&) override;
    void Close() override { GetWindow().QuitModalLoop(); }

    CHIView Field(const char (&id)[5]) const { return FindSubview(MakeViewID(id)); }
    void ShowParams(const KavelParams& params);
    KavelParams ReadParams() const;
    void ShowDestination();
    void EnableServerFields();
    KavelUploadDestination ReadDestination() const;
    /// False when the keyring didn't take it.
    bool SavePassword(bool changesOriginal);
    /// Answers the id for the preset. Whoever changes the preset gives up its old destination.
    int32_t SaveDestination(bool changesOriginal);
    void ForgetUnusedPassword();
    bool IsNameFree(const TCFString& name) const;
    bool Validate();
    void Save();
    void Remove();

    const KavelSettings original_;
    const bool isUsedByOtherRows_;
    NumberPopup aspect_, frameRate_, profile_, audioBitRate_, subtitles_;
    FTPAccount originalAccount_;
    TCFString originalPassword_;  // as far as the keyring has told it
    std::optional<KavelSettings> result_;
};
