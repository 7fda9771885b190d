// The program's service on the session bus: for scripts, and for a second start that hands over its files.
#pragma once

#include "platform/base/PropertyList.h"

#include <functional>
#include <memory>

namespace platform {

/// A name such as "org.example.Tool" is also the interface's, and gives the object's path,
/// "/org/example/Tool". Values are texts ("s"), booleans ("b"), integers ("i"), arrays of texts ("as") and
/// dictionaries of these
/// ("a{sv}"). Calls arrive on the main thread, in nested loops too.
class Service {
public:
    struct Argument {
        std::string name, signature;
    };
    struct Method {
        std::string name;
        std::vector<Argument> arguments;  // a call with others is refused
        /// Its answer goes back as an integer.
        std::function<int32_t(const PropertyArray& arguments)> call;
        /// Asked on another thread. What it answers, if anything, is done before the call, on a thread of its
        /// own: a wait that holds neither the main thread nor other calls.
        std::function<std::function<void()>(const PropertyArray& arguments)> prepare = {};
    };
    struct Property {
        std::string name, signature;
        std::function<PropertyValue()> get;  // the empty value: not available now
    };
    enum class State {
        kOwner,
        kTaken,  // another process has the name
        kNoBus,
    };

    /// After StartApplication. Asks for the name, and gives it back when it ends.
    Service(const std::string& name, std::vector<Method> methods, std::vector<Property> properties);
    ~Service();
    State GetState() const;
    /// Tells those who keep the properties' values which are new since the last call.
    void NotifyChanges();

    /// Calls a method of the process that has the name, and waits a few seconds at most. Nothing on an error.
    static std::optional<int32_t> Call(const std::string& name, const std::string& method,
                                       const PropertyArray& arguments);

private:
    class Object;
    std::unique_ptr<Object> object_;
};

}  // namespace platform
