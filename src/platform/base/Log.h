// The developers' log: lines on standard error, as long as KAVEL_LOG is set.
#pragma once

#include <sstream>
#include <string>

namespace platform {

bool IsLogging();
void WriteLogLine(const std::string& line);

/// One line, behind the name of what this thread works on. Passwords never get here, nor do addresses, which
/// may hold them.
template <class... Words>
void Log(const Words&... words) {
    if (!IsLogging()) return;
    std::ostringstream line;
    (line << ... << words);
    WriteLogLine(line.str());
}

/// Names what its thread works on, such as a film.
class LogSubject {
public:
    explicit LogSubject(std::string name);
    ~LogSubject();
    LogSubject(const LogSubject&) = delete;
    /// Of the calling thread, for those that it starts.
    static std::string Get();

private:
    std::string outer_;
};

}  // namespace platform
