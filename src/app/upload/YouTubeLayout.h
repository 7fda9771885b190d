// What layouts/YouTube.xml calls its controls; each sends its own id.
#pragma once

#include "core/FourCC.h"

/// A property of the popup for categories.
constexpr OSType kCategoryTerms = FourCC("TERM");

namespace ids {

enum : OSType {
    kUploadTabs = FourCC("Tabs"),

    kAccountPopup = FourCC("Acct"),
    kNewAccountButton = FourCC("NewA"),
    kRemoveAccountButton = FourCC("RemA"),
    kUploadTitle = FourCC("Titl"),
    kUploadDescription = FourCC("Desc"),
    kUploadKeywords = FourCC("Keyw"),
    kCategoryPopup = FourCC("Catg"),
    kPrivateBox = FourCC("Priv"),
    kUploadCancelButton = FourCC("not!"),
    kUploadOKButton = FourCC("ok  "),

    // The form for a new account.
    kUserName = FourCC("User"),
    kPassword = FourCC("Pass"),
    kTermsBox = FourCC("Term"),
    kSignUpButton = FourCC("Sign"),
    kBackButton = FourCC("Back"),
    kAddAccountButton = FourCC("AddA"),
};

}  // namespace ids
