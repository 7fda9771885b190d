// Runs kavel-convert as a person does.
#pragma once

#include "core/SystemInfo.h"
#include "support/Tools.h"

#include <gmock/gmock.h>

#include <span>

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

/// Tests for the rows of a table, whose recipes each make a film called in.*. The program takes longer to
/// start than for one of these films, so it gets those of all rows that run, called after their rows.
template <class Row>
class FilmTest : public testing::TestWithParam<Row> {
protected:
    /// The script finds the films in $films, and a folder for the results.
    static void ConvertAll(std::span<const Row> rows, const std::string& script) {
        std::string recipes = "mkdir out";
        const testing::TestSuite& suite = *testing::UnitTest::GetInstance()->current_test_suite();
        for (size_t i = 0; i < rows.size(); ++i)
            if (suite.GetTestInfo(int(i))->should_run())
                recipes += std::string("\nmkdir ") + rows[i].name + "; (cd " + rows[i].name + "; " +
                           rows[i].recipe + "\nfor film in in.*; do mv $film " + rows[i].name +
                           ".${film#in.}; done)";
        folder = std::make_unique<ScratchFolder>();
        outcome = RunScript(*folder, recipes + "\nfilms=$(echo */[A-Z]*.*)\n" + script);
    }
    static void TearDownTestSuite() { folder.reset(); }

    /// The lines, or paragraphs, that tell of the row's film.
    static std::string Select(const std::string& text, const std::string& name,
                              const std::string& end = "\n") {
        std::string selected;
        for (size_t at = 0, next; at < text.size(); at = next) {
            next = std::min(text.find(end, at), text.size() - end.size()) + end.size();
            const std::string part = text.substr(at, next - at);
            if (part.find("/" + name + ".") != std::string::npos) selected += part;
        }
        return selected;
    }

    static inline std::unique_ptr<ScratchFolder> folder;
    static inline Outcome outcome;
};

/// For tables whose rows are tests of their own, by the row's name.
inline const auto kRowName = [](const auto& info) { return std::string(info.param.name); };
