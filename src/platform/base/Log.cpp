#include "platform/base/Log.h"

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <utility>

namespace platform {
namespace {

thread_local std::string subject;

/// A stranger's texts are no commands for the terminal.
std::string WithoutControls(std::string line) {
    for (size_t i = 0; i < line.size(); ++i) {
        const auto byte = uint8_t(line[i]), next = uint8_t(i + 1 < line.size() ? line[i + 1] : 0);
        const bool isWide = byte == 0xC2 && next < 0xA0;  // it takes two bytes
        if (byte < 0x20 || byte == 0x7F || isWide) line[i] = '?';
        if (isWide) line.erase(i + 1, 1);
    }
    return line;
}

}  // namespace

bool IsLogging() {
    static const bool isSet = std::getenv("KAVEL_LOG") != nullptr;
    return isSet;
}

void WriteLogLine(const std::string& line) {
    const std::string text = WithoutControls(subject.empty() ? line : subject + ": " + line);
    std::fprintf(stderr, "kavel: %s\n", text.c_str());
}

LogSubject::LogSubject(std::string name) : outer_(std::exchange(subject, std::move(name))) {}

LogSubject::~LogSubject() {
    subject = std::move(outer_);
}

std::string LogSubject::Get() {
    return subject;
}

}  // namespace platform
