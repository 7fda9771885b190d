// Whom an upload destination signs in with: the component stores the password under it, the program finds it.
#pragma once

#include "contract/KavelEncoder.h"
#include "core/AppPreferences.h"
#include "core/text/TCFString.h"

constexpr int32_t kMediaSharingDestination = 1;

/// A preference, empty by default: the service's address isn't known here.
inline TCFString GetMediaSharingFTPAddress() {
    return GetAppPreferenceText("MediaSharingFTPAddress");
}

struct FTPAccount {
    TCFString server, user;
    bool operator==(const FTPAccount&) const = default;
};

inline FTPAccount GetFTPAccount(const KavelUploadDestination& destination) {
    if (destination.kind != kMediaSharingDestination) return {destination.host, destination.user};
    return {GetMediaSharingFTPAddress(), destination.user + "@" + destination.host};
}
