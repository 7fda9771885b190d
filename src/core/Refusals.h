// What the developers' log says of sources that can't be read.
#pragma once

#include "core/Status.h"

#include <string>

/// "kErrRead", or the number of one without a name.
std::string GetStatusName(OSStatus status);

/// For readers that give up on a source: logs what they missed in it, such as "moov", and answers the status.
OSStatus Missing(const char* what, OSStatus status = kErrNoUsableStream);
/// What this thread's readers have missed last since it was asked; empty for nothing.
std::string TakeMissing();
