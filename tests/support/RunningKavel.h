// The real program on a desktop of its own.
#pragma once

#include "core/SystemInfo.h"
#include "platform/base/ApplicationFolder.h"
#include "support/TestDesktop.h"

class RunningKavel : public TestDesktop {
public:
    using TestDesktop::TestDesktop;

    static std::string GetProgram(const std::string& name = "kavel") {
        return Quoted(platform::GetMainBundle() + "/Contents/Linux/" + name);
    }

    /// Preferences, as the XML of their keys and values, with the agreement among them.
    void Agree(const std::string& more = "") const {
        std::filesystem::create_directories(*this / ".config/Kavel");
        std::ofstream(*this / ".config/Kavel/com.ostrev.Kavel.plist")
            << "<plist><dict><key>LastEULABuildNumber</key><integer>" << GetBuildNumber() << "</integer>"
            << more << "</dict></plist>";
    }

    /// Without a sound card.
    Process& Launch(const std::string& arguments = "", const std::string& variables = "") {
        return Start("ALSA_CONFIG_PATH=/dev/null " + variables + " " + GetProgram() + " " + arguments);
    }

    /// The answer's last word. Arguments as dbus-send takes them.
    std::string Call(const std::string& method, const std::string& arguments = "") const {
        return Send("com.ostrev.Kavel." + method + " " + arguments);
    }
    std::string Get(const std::string& property) const {
        return Send("org.freedesktop.DBus.Properties.Get string:com.ostrev.Kavel string:" + property);
    }
    std::string AddFile(const std::string& file, const std::string& folder = "",
                        const std::string& preset = "") const {
        return Call("AddFile", Quoted("string:" + file) + " " + Quoted("string:" + folder) +
                                   " string:" + preset + " string: boolean:false");
    }

private:
    std::string Send(const std::string& message) const {
        return Run(
            "dbus-send --print-reply=literal --reply-timeout=120000 --dest=com.ostrev.Kavel "
            "/com/ostrev/Kavel " +
            message + " 2>&1 | awk '{ last = $NF } END { printf \"%s\", last }'");
    }
};
