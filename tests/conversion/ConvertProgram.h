// Runs kavel-convert as a person does.
#pragma once

#include "core/SystemInfo.h"
#include "support/Tools.h"

#include <gmock/gmock.h>

struct Outcome {
    int status;
    std::string output, errors;
};

inline std::string ReadText(const std::string& path) {
    const std::vector<uint8_t> bytes = ReadWholeFile(path);
    return {bytes.begin(), bytes.end()};
}

/// Shell commands in the folder. Besides `kavel-convert` they know `ff` (ffmpeg), the inputs $V and $A of
/// three seconds, and `edit FILE CODE`: Python that changes the file's bytes, `d`, where `remap(OLD, NEW)`
/// changes all program maps of a transport stream.
inline Outcome RunScript(const ScratchFolder& folder, const std::string& script) {
    const std::string programs = CBundle::GetMain()->GetFolder().GetPOSIXPath() + "/Contents/Linux";
    const std::string command = "cd " + Quoted(folder.GetPath()) + "; PATH=" + Quoted(programs) + R"sh(:$PATH
        V='-f lavfi -i testsrc2=s=176x144:r=25:d=3' A='-f lavfi -i sine=d=3:r=48000'
        ff() { ffmpeg -v error -nostdin -y "$@" || exit 99; }
        edit() { )sh" + kPython +
                                R"sh( -c "import struct
d = bytearray(open('$1', 'rb').read())
def remap(old, new):
    for p in range(0, len(d), 188):
        if d[p + 1:p + 3] != b'\x50\0': continue
        end = p + 4 + d[p + 7]
        d[p:end] = d[p:end].replace(old, new)
        crc = 0xFFFFFFFF
        for byte in d[p + 5:end]:
            crc ^= byte << 24
            for _ in range(8): crc = (crc << 1 ^ (0x104C11DB7 if crc >> 31 else 0))
        struct.pack_into('>I', d, end, crc)
$2
open('$1', 'wb').write(d)" || exit 99; }
        { )sh" + script + "\n} >stdout 2>stderr";
    const int status = std::system(("bash -c " + Quoted(command)).c_str());
    return {WEXITSTATUS(status), ReadText(folder / "stdout"), ReadText(folder / "stderr")};
}

inline Outcome Convert(const ScratchFolder& folder, const std::string& arguments) {
    return RunScript(folder, "kavel-convert " + arguments);
}

/// For tables whose rows are tests of their own, by the row's name.
inline const auto kRowName = [](const auto& info) { return std::string(info.param.name); };
