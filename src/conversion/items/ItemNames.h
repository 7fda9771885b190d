// What a film is called whose file has only a number for a name.
#pragma once

#include "core/files/TFSSpec.h"
#include "core/text/TCFString.h"

/// After the folder of its disc or card ("Holiday #2"); empty for any other source.
TCFString NameAfterDisc(const TFSSpec& source, bool fromCameraVolume);

/// After the folder of a recording that is only numbered. Of others the service's name tells more than dates
/// and numbers, but less than words: empty where the file's name has those. Of several programs in a file
/// only the services' names tell them apart.
TCFString NameRecording(const TCFString& service, const TFSSpec& source, size_t programCount);
