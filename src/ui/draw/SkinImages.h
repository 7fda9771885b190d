// The pictures of the skin, by file name. Main thread only.
#pragma once

#include "core/TCGImage.h"
#include "core/text/TCFString.h"

/// A picture of the application's resources, decoded once and then kept; empty when it is missing. The name
/// may begin with folders. "name.png" is looked for in Resources/Skin and in Resources, each time as
/// "name.svg" first.
TCGImage GetCachedBundleImage(const TCFString& name, const TCFString& subfolder = TCFString());

/// The same, decoded anew and not kept.
TCGImage LoadBundlePNGImage(const TCFString& name);

/// From now on pictures come from this folder in place of the application's resources; the cache starts
/// empty.
void SetSkinFolder(const std::string& path);
