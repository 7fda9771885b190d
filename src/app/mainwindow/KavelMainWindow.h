// The main window: it owns the rows, shows them, and lets the person add, arrange and convert them. The rules
// of adding and converting are SourceAdder's and ConversionRun's. Rows count from 1.
#pragma once

#include "app/mainwindow/Gauges.h"
#include "app/mainwindow/OdometerBar.h"
#include "app/mainwindow/TKavelTable.h"
#include "app/panels/KavelInfoWindow.h"
#include "core/LBroadcaster.h"
#include "core/text/TCFString.h"
#include "media/sources/CameraVolumeDiscover.h"

struct TextID;

/// Sent to the application whenever IsEncoding or GetLastError answers something else.
constexpr OSType kCommandRunStateChanged = FourCC("RunC");

class KavelFeedbackListener {
public:
    /// Seconds of material that are converted in a second.
    virtual void SetFeedbackValue(double speedFactor) = 0;

protected:
    ~KavelFeedbackListener() = default;
};

class KavelMainWindow : public OVCarbonSafeWindow,
                        private KavelTableOwner,
                        private KavelInfoWindowOwner,
                        private ConversionRunClient,
                        private CameraVolumeDiscoverNotificationClient,
                        private LListener {
public:
    KavelMainWindow();
    ~KavelMainWindow() override;
    /// Null when there is none.
    static KavelMainWindow* Get();

    int GetItemCount() const { return int(rows_.size()); }
    KavelAssetGroup* GetGroup(int row) const { return table_->GetGroup(row); }
    bool IsEncoding() const { return isConverting_; }
    bool IsRunByPerson() const { return isConverting_ && isRunByPerson_; }
    bool IsEditingRow() const { return isEditingRow_; }
    /// Not adding, converting, editing or asking: a script or a second start may change the rows.
    bool IsFreeForRequests() const;
    /// Those that will be added when it is free; a run says so.
    void ShowWaitingDocuments(const std::vector<TFSSpec>& documents);
    /// The last run's status, as ConversionRunClient::RunEnded has it.
    OSStatus GetLastError() const { return lastError_; }
    KavelFeedbackListener* GetFeedbackListener() const { return feedbackListener_; }
    void SetFeedbackListener(KavelFeedbackListener* listener) { feedbackListener_ = listener; }

    // MainWindowRows.cpp
    /// SourceAdder's status, kErrBusy or kErrCancelled. Serves the main loop meanwhile.
    OSStatus AddFiles(const std::vector<TFSSpec>& locations, int row, bool showsMessages) override;
    void SetItemPreset(int row, int32_t code);
    void SetItemOutput(int row, const TFSSpec& output, bool replace);
    /// The first rows; 0 for all.
    void ClearList(int count);
    bool CanClearList() const { return !IsBusy() && !rows_.empty(); }
    bool IsJoinMode() const { return GetItemCount() > 1 && table_->IsJoinMode(); }
    void SetJoinMode(bool joins);
    bool IsEventsMode() const { return isEventsMode_; }
    void SetEventsMode(bool groups);

    // MainWindowRun.cpp
    /// Returns at once. Without error dialogs the person is asked nothing, and what an alert would say goes
    /// to standard error.
    void StartEncoding(bool showsErrorDialogs, bool isByPerson = true);
    /// True when what was written so far is kept.
    bool StopEncoding();
    /// For an end that nobody attends: no alert will keep the program open.
    void StopForQuitting();
    void SetShowPreviews(bool shows);

    // MainWindowCommands.cpp
    /// Asks the person about what would be lost, and ends a run.
    bool MayQuit();
    bool WouldQuittingLoseEdits() const;

private:
    enum FitFlags { kMayGrow = 1, kMayShrink = 2 };
    static constexpr int kPatienceForKeptFile = 60;  // seconds; a large one on a slow disk takes its time
    static constexpr platform::Key<TFSSpec> kCameraVolume{FourCC("avcH")};  // on the items of the camera menu

    // KavelMainWindow.cpp
    bool IsBusy() const { return isConverting_ || isReporting_ || table_->IsLocked() || isEditingRow_; }
    void CreateTitleBar();
    /// Locks the list. A long wait shows the busy indicator, if asked to.
    void SetBusy(bool busy, bool showsIndicator);
    /// Brings texts, buttons and gauges up to date; after every change of the rows or of the run.
    void FinishEncodingUI();
    TCFString DescribeList() const;
    void RowsChanged(int fitFlags);
    void FitWindowToRows(int flags, double heightLimit = 0);
    void RevealItem(int row);
    bool IsRevealingItem() const override { return revealGuard_; }
    bool IsRowDone(int row) const override { return isConverting_ && run_->IsRowDone(size_t(row - 1)); }
    bool HasRowFailed(int row) const override { return isConverting_ && run_->HasRowFailed(size_t(row - 1)); }
    void HandleMessage(int32_t message, void* parameter) override;
    void GroupSettingsChanged(KavelAssetGroup&) override { table_->RefreshRows(); }
    void CameraVolumesChanged(bool appeared) override;
    void RebuildCameraMenu();

    // MainWindowRows.cpp
    OSStatus AddSources(const std::vector<TFSSpec>& locations, int row, bool showsMessages,
                        bool isFromCamera);
    void ChooseAndAddFiles();
    void ChooseAndAddFolder();
    void AddFromCamera(const HICommand& command);
    void RemoveRow(int row);
    // For the person, who may have put work into the rows.
    void AskAndClearList();
    void AskAndRemoveRow(int row);
    void ShowInfoSheet();
    void FollowSelection();
    void EditSelectedRow();

    // MainWindowCommands.cpp
    std::optional<bool> IsCommandEnabled(OSType command) const;
    bool UpdateCommandStatus(const HICommand& command) override;
    bool ProcessCommand(const HICommand& command, TCarbonEvent&) override;
    void PerformCommand(const HICommand& command);
    OSStatus HandleApplicationCommand(TCarbonEvent& event);
    void EncoderDevicesChanged();
    void Close() override;
    bool ConfirmQuitWithEditedMarkers() const;
    bool ConfirmQuitDuringRun() const;

    // MainWindowRun.cpp
    void EnterRunLayout();
    void LeaveRunLayout();
    void ShowWait(const TCFString& reason);
    void DescribeJob();
    TKavelTableCell* RevealCell(size_t index);
    void PointAtRow(int row);
    bool ShowsAlerts() const { return showsErrorDialogs_ && !isQuitting_; }
    void ShowMessage(const TCFString& message, const TCFString& explanation);
    void Report(const ConversionReport& report) override { reports_.push_back(report); }
    void ShowReports();
    bool AskWhetherToGoOn(const TCFString& message, const TCFString& explanation) override;
    bool MayUnlockKeyring() override;
    void WaitingForDisk(const TCFString& name) override;
    void JobStarted(size_t index, const TFSSpec&) override;
    void ProgressChanged(const ConversionProgress& progress) override;
    void JobEnded(size_t, const TFSSpec& output, OSStatus status) override;
    void UploadChanged(size_t index, const UploadProgress& progress) override;
    void RunEnded(OSStatus status, const std::vector<bool>& areRowsDone) override;
    TCFString DescribeResults() const;

    ConversionRun::Rows rows_;
    TKavelTable* table_ = nullptr;  // belongs to its view
    std::optional<MainWindowGauges> gauges_;
    std::optional<OdometerBar> odometers_;
    std::unique_ptr<KavelInfoWindow> infoWindow_;
    KavelFeedbackListener* feedbackListener_ = nullptr;
    ::TEventHandler<KavelMainWindow> applicationHandler_{this, &KavelMainWindow::HandleApplicationCommand};
    HISize minimumSize_;           // of the content, outside a run
    double heightBesideList_ = 0;  // likewise
    double busySince_ = 0;
    int32_t deviceCount_;  // at the last change
    TimerTask deviceTimer_{[this] { FinishEncodingUI(); }};
    bool isEventsMode_, isEditingRow_ = false, revealGuard_ = true;

    std::unique_ptr<ConversionRun> run_;     // the present or the last one
    std::optional<double> heightBeforeRun_;  // while the window has the layout of a run
    std::vector<ConversionReport> reports_;  // shown at the end, so that the run needn't wait for the person
    std::vector<TFSSpec> resultFolders_;     // of the run, each once
    // Above the list, until something changes.
    TCFString resultsDescription_, missedFolderDescription_;
    int resultCount_ = 0;
    OSStatus lastError_ = noErr;
    double lastSpeedFactor_ = 0;
    bool isReporting_ = false;  // after a run; nobody may start another one inside its alert
    bool isConverting_ = false, isRunByPerson_ = true, showsErrorDialogs_ = true, isQuitting_ = false;
    bool isWaitingForDisk_ = false, isAddingHeld_ = false;  // by a disk, and the window says so
};
