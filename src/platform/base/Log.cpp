#include "platform/base/Log.h"

#include "platform/base/Printable.h"

#include <cstdio>
#include <cstdlib>
#include <utility>

namespace platform {
namespace {

thread_local std::string subject;

}  // namespace

bool IsLogging() {
    static const bool isSet = std::getenv("KAVEL_LOG") != nullptr;
    return isSet;
}

void WriteLogLine(const std::string& line) {
    const std::string text = MakePrintable(subject.empty() ? line : subject + ": " + line);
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
