// The application's service on the session bus: for scripts, and for a second start. docs/manual.en.md tells
// what each method does.
#pragma once

#include "app/shell/KavelApp.h"
#include "platform/desktop/Service.h"

class KavelScripting {
public:
    explicit KavelScripting(KavelApp& application);

    /// True when another process of the program runs, and has taken the documents.
    bool HandOver(const std::vector<TFSSpec>& documents) const;

private:
    using Arguments = platform::PropertyArray;
    using WindowMethod = OSStatus (*)(KavelMainWindow&, const Arguments&);
    using WindowProperty = platform::PropertyValue (*)(const KavelMainWindow&);

    std::vector<platform::Service::Method> ListMethods();
    std::vector<platform::Service::Property> ListProperties();
    std::function<int32_t(const Arguments&)> WithWindow(WindowMethod method);
    std::function<platform::PropertyValue()> WithWindow(WindowProperty property);
    KavelMainWindow* GetWindow();
    OSStatus OpenDocuments(const Arguments& arguments);
    OSStatus Quit();
    OSStatus HandleCommand(TCarbonEvent& event);

    KavelApp& application_;
    platform::Service service_;
    ::TEventHandler<KavelScripting> commandHandler_{this, &KavelScripting::HandleCommand};
};
