// The dialog that makes, changes and removes the person's own presets.
#pragma once

#include "contract/KavelEncoder.h"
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
    int32_t SaveDestination(int32_t replacedID);
    bool IsNameFree(const TCFString& name) const;
    bool Validate();
    void Save();
    void Remove();

    const KavelSettings original_;
    const bool isUsedByOtherRows_;
    NumberPopup aspect_, frameRate_, profile_, audioBitRate_, subtitles_;
    std::optional<KavelSettings> result_;
};
