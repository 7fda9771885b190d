#include "core/ByteWriter.h"
#include "core/Errors.h"
#include "core/files/TFSSpec.h"
#include "platform/base/Volumes.h"
#include "support/FaultyDisk.h"
#include "support/Tools.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <sstream>

namespace {

void Touch(const TFSSpec& location) {
    std::ofstream(location.GetPOSIXPath()) << location.GetNameBytes();
}

/// Does the rest of a scope as an ordinary user, whom the folder then belongs to.
class AsOrdinaryUser {
public:
    explicit AsOrdinaryUser(const ScratchFolder& folder) {
        constexpr uid_t nobody = 65534;
        if (!isRoot_) return;
        EXPECT_EQ(chown(folder.GetPath().c_str(), nobody, nobody), 0);
        EXPECT_EQ(seteuid(nobody), 0);
    }
    ~AsOrdinaryUser() {
        if (isRoot_ && seteuid(0) != 0) std::abort();
    }

private:
    const bool isRoot_ = geteuid() == 0;
};

}  // namespace

TEST(TFSSpec, AnyNameOpensAndComesBackFromURLsAndAliases) {
    const ScratchFolder scratch;
    const TFSSpec folder(scratch.GetPath().string());
    std::string long255;
    while (long255.size() < 255) long255 += "ä%[1]日";
    long255.resize(252);
    long255 += "日";
    for (const std::string& name :
         {long255, std::string(255, 'x'), std::string("\xFF\xFE no UTF-8"), std::string("a:b\n\"%41?#.mkv"),
          std::string("file:"), std::string(" "), std::string("-rf *"), std::string("\\")}) {
        const TFSSpec item = folder.Child(std::string_view(name));
        EXPECT_FALSE(item.Exists());
        Touch(item);
        EXPECT_TRUE(item.Exists()) << name;
        EXPECT_EQ(item.GetForkSize(), int64_t(name.size()));
        EXPECT_EQ(TFSSpec(item.GetPOSIXPath()), item);
        EXPECT_EQ(TFSSpec(TCFURL(item)), item) << TCFURL(item).GetText();
        std::vector<uint8_t> alias;
        EXPECT_EQ(item.MakeAlias(alias), noErr);
        EXPECT_EQ(TFSSpec::FromAlias(alias), item);
        EXPECT_FALSE(item.GetName().IsEmpty());
    }
    EXPECT_EQ(folder.Child(std::string_view("\xFF!")).GetName(), TCFString("\uFFFD!"));
    for (const char* name : {"", ".", "..", "a/b"})
        EXPECT_FALSE(folder.Child(std::string_view(name)).IsValid());
}

TEST(TFSSpec, PathsAndURLsNameAPlaceOrNothing) {
    const ScratchFolder scratch;
    const std::string root = scratch.GetPath();
    std::filesystem::create_directories(root + "/real/inner");
    std::filesystem::create_symlink(root + "/real/inner", root + "/link");
    struct Case {
        std::string text, path;  // an empty path: names no place
    };
    for (const Case& each : std::vector<Case>{
             {"/", "/"},
             {root + "//real/./inner/", root + "/real/inner"},
             {root + "/real/new", root + "/real/new"},
             {root + "/link/../new", root + "/real/new"},
             {root + "/../../../../../..", "/"},
             {"file://" + root + "/a%20b%2541", root + "/a b%41"},
             {"file://localhost" + root + "/x", root + "/x"},
             {root + "/a://b", ""},
             {root + "/missing/new", ""},
             {"file://elsewhere" + root, ""},
             {"file://" + root + "/%4", ""},
             {"http://localhost" + root, ""},
             {"relative", ""},
             {"", ""},
         }) {
        EXPECT_EQ(TFSSpec(each.text).GetPOSIXPath(), each.path) << each.text;
    }
    EXPECT_FALSE(TFSSpec(static_cast<const char*>(nullptr)).IsValid());
    EXPECT_THROW(TFSSpec(TCFURL{}), LException);
    EXPECT_THROW(TFSSpec(TFSSpec(root + "/new"), "name"), LException);

    TFSSpec parent;
    EXPECT_TRUE(TFSSpec(root + "/new").TryGetParentFSRef(parent));
    EXPECT_EQ(parent, TFSSpec(root));
    EXPECT_FALSE(TFSSpec("/").TryGetParentFSRef(parent));
    EXPECT_TRUE(TFSSpec("/").IsVolumeRoot());
    EXPECT_EQ(TFSSpec("/").Child(std::string_view("etc")), TFSSpec("/etc"));
}

TEST(TFSSpec, UniqueNamesStayWithin255Bytes) {
    const ScratchFolder scratch;
    const TFSSpec folder(scratch.GetPath().string());
    struct Case {
        std::string taken, unique;
    };
    for (const Case& each : std::vector<Case>{
             {"Film.m4v", "Film[1].m4v"},
             {"Mr. Bean", "Mr. Bean[1]"},
             {".m4v", ".m4v[1]"},
             {std::string(255, 'a'), std::string(252, 'a') + "[1]"},
             {std::string(251, 'a') + ".m4v", std::string(248, 'a') + "[1].m4v"},
             // The cut would fall into the "ä".
             {std::string(247, 'a') + "ä...m4v", std::string(247, 'a') + "[1].m4v"},
         }) {
        const TFSSpec item = folder.Child(std::string_view(each.taken));
        EXPECT_EQ(item.MakeUniqueName(), item);
        Touch(item);
        EXPECT_EQ(item.MakeUniqueName().GetNameBytes(), each.unique);
    }
    const TFSSpec link = folder.Child(std::string_view("dangling"));
    std::filesystem::create_symlink("/nowhere/at/all", link.GetPOSIXPath());
    EXPECT_EQ(link.MakeUniqueName().GetNameBytes(), "dangling[1]");

    const TFSSpec full = folder.Child(std::string_view(std::string(251, 'b') + ".mp4"));
    Touch(full);
    const auto numbered = [&](int number) {
        const std::string tail = "[" + std::to_string(number) + "].mp4";
        return folder.Child(std::string_view(std::string(255 - tail.size(), 'b') + tail));
    };
    for (int number = 1; number < 9999; ++number) Touch(numbered(number));
    EXPECT_EQ(full.MakeUniqueName(), numbered(9999));
    Touch(numbered(9999));
    try {
        full.MakeUniqueName();
        ADD_FAILURE() << "no name is left";
    } catch (const LException& error) {
        EXPECT_EQ(error.GetCode(), kErrExists);
    }
}

TEST(TFSSpec, AliasFindsARenamedItem) {
    const ScratchFolder scratch;
    const AsOrdinaryUser user(scratch);
    const TFSSpec folder(scratch.GetPath().string());
    const TFSSpec shelf = folder.Child(std::string_view("shelf")),
                  film = shelf.Child(std::string_view("film"));
    shelf.CreateFolder();
    Touch(film);
    Touch(shelf.Child(std::string_view("other")));
    std::vector<uint8_t> alias;
    ASSERT_EQ(film.MakeAlias(alias), noErr);

    const TFSSpec renamed = shelf.SetName("renamed shelf").Child(std::string_view("renamed film"));
    std::filesystem::rename(film.GetPOSIXPath(), shelf.GetPOSIXPath() + "/renamed film");
    EXPECT_EQ(TFSSpec::FromAlias(alias), shelf.Child(std::string_view("renamed film")));
    std::filesystem::rename(shelf.GetPOSIXPath(), folder.GetPOSIXPath() + "/renamed shelf");
    EXPECT_EQ(TFSSpec::FromAlias(alias), renamed);
    std::filesystem::remove(renamed.GetPOSIXPath());
    Touch(renamed);
    EXPECT_FALSE(TFSSpec::FromAlias(alias).IsValid()) << "another file with the number of the old one";

    // What is mounted beside it is no part of its disk, and may not answer.
    const StalledDisk mounted("/proc", false);
    constexpr std::string_view kLost = "/lost film";
    const auto file = std::span(alias).first(32);
    EXPECT_FALSE(
        TFSSpec::FromAlias(ByteWriter().Bytes(file).LE32(kLost.size()).Text(kLost).Take()).IsValid());

    // Something that doesn't exist yet, as a job hands over its output.
    const TFSSpec output = folder.Child(std::string_view("output"));
    ASSERT_EQ(output.MakeAlias(alias), noErr);
    EXPECT_EQ(TFSSpec::FromAlias(alias), output);
    EXPECT_EQ(output.Child(std::string_view("deeper")).MakeAlias(alias), kErrNotFound);

    ASSERT_EQ(folder.MakeAlias(alias), noErr);
    for (size_t length = 0; length < alias.size(); ++length)
        EXPECT_FALSE(TFSSpec::FromAlias({alias.data(), length}).IsValid());
}

TEST(TFSSpec, DeletesTreesButNothingElse) {
    const ScratchFolder scratch;
    const AsOrdinaryUser user(scratch);
    const TFSSpec folder(scratch.GetPath().string());
    const std::string root = folder.GetPOSIXPath();
    std::filesystem::create_directories(root + "/tree/locked/inner");
    std::filesystem::create_directories(root + "/kept");
    Touch(TFSSpec(root + "/kept/file"));
    Touch(TFSSpec(root + "/tree/locked/file"));
    std::filesystem::create_directory_symlink(root + "/kept", root + "/tree/link");
    chmod((root + "/tree/locked/inner").c_str(), 0);
    chmod((root + "/tree/locked").c_str(), 0500);
    const TFSSpec tree(root + "/tree");
    EXPECT_EQ(tree.DeleteTree(), noErr);
    EXPECT_FALSE(tree.Exists());
    EXPECT_TRUE(TFSSpec(root + "/kept/file").Exists());
    EXPECT_EQ(tree.DeleteTree(), kErrNotFound);
    chmod(root.c_str(), 0500);
    if (geteuid() != 0) {
        EXPECT_FALSE(folder.IsWritable());
        EXPECT_EQ(TFSSpec(root + "/kept").DeleteTree(), kErrAccessDenied);
    }
    chmod(root.c_str(), 0700);
    EXPECT_TRUE(folder.IsWritable());
}

TEST(TFSSpec, MovesFilesAcrossVolumesAndReplacesNone) {
    const ScratchFolder scratch;
    const TFSSpec folder(scratch.GetPath().string());
    for (const std::string& other :
         {scratch / "other", std::string("/dev/shm/kavel-test-" + std::to_string(getpid()))}) {
        const TFSSpec place(other);
        place.CreateFolder();
        const TFSSpec source = folder.Child(std::string_view("source")),
                      taken = place.Child(std::string_view("a.mp4"));
        Touch(source);
        Touch(taken);
        EXPECT_TRUE(MoveFileWithFallback(source, taken));
        EXPECT_FALSE(source.Exists());
        EXPECT_EQ(ReadWholeFile(taken.GetPOSIXPath()).size(), 5u);
        EXPECT_EQ(ReadWholeFile(place.Child(std::string_view("a[1].mp4")).GetPOSIXPath()).size(), 6u);
        EXPECT_FALSE(MoveFileWithFallback(source, taken));
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(other), {}), 2)
            << "nothing half done remains";
        EXPECT_EQ(place.DeleteTree(), noErr);
    }
}

TEST(Volumes, AreReadFromTheMountTable) {
    std::istringstream table(
        "22 1 8:2 / / rw,noatime shared:1 - ext4 /dev/sda2 rw,errors=remount-ro\n"
        "90 22 8:17 / /media/u/My\\040Stick rw - vfat /dev/sdb1 rw\n"
        "91 22 8:18 / /media/u/Disc ro,nosuid master:3 shared:2 - udf /dev/sr0 ro\n"
        "92 22 0:50 / /media/u/Big rw - fuseblk /dev/sdc1 rw\n"
        "broken line\n");
    const auto volumes = platform::ParseMountTable(table);
    ASSERT_EQ(volumes.size(), 4u);
    EXPECT_EQ(volumes[1].mountPoint, "/media/u/My Stick");
    EXPECT_TRUE(volumes[1].HasFileSizeLimit() && volumes[1].HasRestrictedNames());
    EXPECT_TRUE(volumes[3].HasRestrictedNames() && !volumes[3].HasFileSizeLimit());
    EXPECT_TRUE(volumes[2].isReadOnly && !volumes[1].isReadOnly && !volumes[0].HasRestrictedNames());

    const ScratchFolder scratch;
    std::istringstream shown(RunCommand("df --output=target " + Quoted(scratch.GetPath())));
    std::string line, mountPoint;
    while (std::getline(shown, line)) mountPoint = line;
    EXPECT_EQ(platform::FindVolume(scratch / "not/there/yet").mountPoint, mountPoint);
    EXPECT_GT(GetVolumeFreeBytes(TFSSpec(scratch / "new")), 0);
}

TEST(UserFolders, FollowTheXDGUserDirectories) {
    const ScratchFolder home;
    std::filesystem::create_directories(home / "config");
    std::ofstream(home / "config/user-dirs.dirs") << "XDG_VIDEOS_DIR=\"$HOME/My Films\"\n";
    const std::string oldHome = getenv("HOME") ? getenv("HOME") : "/";
    setenv("HOME", home.GetPath().c_str(), 1);
    setenv("XDG_CONFIG_HOME", (home / "config").c_str(), 1);
    EXPECT_FALSE(GetMoviesFolder(false).IsValid());
    EXPECT_EQ(GetMoviesFolder(true).GetPOSIXPath(), home / "My Films");
    EXPECT_EQ(GetDesktopFolder().GetPOSIXPath(), home / "Desktop");
    EXPECT_FALSE(FindFolder(FourCC("none"), true).IsValid());
    setenv("HOME", oldHome.c_str(), 1);
    unsetenv("XDG_CONFIG_HOME");
}
