// Files that each language has its own of.
#pragma once

#include "core/SystemInfo.h"
#include "core/Texts.h"
#include "core/text/TCFString.h"

/// In the language of the texts, else in English; invalid when there is none.
inline TFSSpec FindLocalizedFile(const TCFString& name) {
    for (const TCFString& language : {GetText(texts::kLocalization), TCFString("en")}) {
        if (TFSSpec file; GetBundleResourceFSSpec(name, language + ".lproj", file) == noErr) return file;
    }
    return {};
}
