// What any application of this framework does: the menu bar, commands, the main loop and its end.
#pragma once

#include "core/Events.h"
#include "core/files/TFSSpec.h"

class TApplication : public HIF::TEventHandler {
public:
    virtual void Initialize();
    /// The program's exit status.
    int Run();

protected:
    TApplication(std::string menuBarName, std::string nibName)
        : menuBarName_(std::move(menuBarName)), nibName_(std::move(nibName)) {}

    // Commands come here last. True ends their way.
    virtual bool UpdateCommandStatus(const HICommand&) { return false; }
    virtual bool ProcessCommand(const HICommand&, TCarbonEvent&) { return false; }

private:
    platform::EventTarget& GetEventTarget() override { return platform::GetApplicationEventTarget(); }
    OSStatus HandleEvent(TCarbonEvent& event) override;

    std::string menuBarName_, nibName_;
};

class TApplicationPlus : public TApplication {
public:
    /// From Initialize to WillTerminate; else null.
    static TApplicationPlus* GetApplication();

    /// FinishStartup follows from the main loop.
    void Initialize() override;
    virtual void FinishStartup() = 0;
    virtual void OpenDocuments(const std::vector<TFSSpec>& documents) = 0;
    void OpenDocument(const TFSSpec& document) { OpenDocuments({document}); }
    virtual void WillTerminate();

protected:
    using TApplication::TApplication;

private:
    std::unique_ptr<CPeriodicalIdleTimer> idleTimer_;
};
