#include "platform/base/ReadCancellation.h"

#include <utility>

namespace platform {
namespace {

thread_local const std::atomic<bool>* current = nullptr;

}  // namespace

ReadCancellation::ReadCancellation(const std::atomic<bool>& isCancelled)
    : outer_(std::exchange(current, &isCancelled)) {}

ReadCancellation::~ReadCancellation() {
    current = outer_;
}

bool ReadCancellation::IsCancelled() {
    return current && *current;
}

}  // namespace platform
