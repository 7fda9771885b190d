// Property lists in their binary form, which the program only reads.
#pragma once

#include "platform/base/PropertyList.h"
#include "support/Tools.h"

inline std::vector<uint8_t> WriteBinaryPropertyList(const platform::PropertyValue& value) {
    const ScratchFolder folder;
    WriteWholeFile(folder / "list", platform::WritePropertyListXML(value));
    RunCommand(
        "python3 -c \"\n"
        "import plistlib, sys\n"
        "value = plistlib.load(open(sys.argv[1], 'rb'))\n"
        "plistlib.dump(value, open(sys.argv[1], 'wb'), fmt=plistlib.FMT_BINARY)\" " +
        (folder / "list"));
    return ReadWholeFile(folder / "list");
}
