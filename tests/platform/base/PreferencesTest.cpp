#include "platform/base/Preferences.h"
#include "support/Tools.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <functional>

using namespace platform;

namespace {

const std::string kDomain = "org.test.Preferences";

class Preferences : public testing::Test {
protected:
    void SetUp() override { setenv("XDG_CONFIG_HOME", folder_.GetPath().c_str(), 1); }
    void TearDown() override { unsetenv("XDG_CONFIG_HOME"); }

    static pid_t StartProcess(const std::function<void()>& work) {
        const pid_t process = fork();
        if (process == 0) {
            work();
            _exit(0);
        }
        return process;
    }

    static PropertyValue Stored(const std::string& key) {
        const auto list = ParsePropertyList(ReadWholeFile(GetPreferencesPath(kDomain)));
        const PropertyValue* value = list ? list->Find(key) : nullptr;
        return value ? *value : PropertyValue();
    }

    ScratchFolder folder_;
};

TEST_F(Preferences, AreOnTheDiskAtOnce) {
    EXPECT_TRUE(GetPreference(kDomain, "a").IsEmpty());
    EXPECT_TRUE(SetPreference(kDomain, "a", "x"));
    EXPECT_TRUE(SetPreference(kDomain, "b", 5));
    EXPECT_EQ(Stored("a"), PropertyValue("x"));
    EXPECT_TRUE(SetPreference(kDomain, "a", {}));
    EXPECT_TRUE(Stored("a").IsEmpty());
    EXPECT_EQ(GetPreference(kDomain, "b"), PropertyValue(5));
}

TEST_F(Preferences, ProcessesWriteSideBySide) {
    constexpr int kKeys = 60;
    GetPreference(kDomain, "a-0");  // this process has read the file before the others write
    std::vector<pid_t> processes;
    for (const std::string name : {"a-", "b-", "c-"}) {
        processes.push_back(StartProcess([&] {
            for (int i = 0; i < kKeys; ++i) SetPreference(kDomain, name + std::to_string(i), i);
        }));
    }
    for (const pid_t process : processes) waitpid(process, nullptr, 0);
    EXPECT_TRUE(SynchronizePreferences(kDomain));
    for (const std::string name : {"a-", "b-", "c-"}) {
        for (int i = 0; i < kKeys; ++i)
            EXPECT_EQ(GetPreference(kDomain, name + std::to_string(i)), PropertyValue(i));
    }
}

TEST_F(Preferences, SurviveAKilledProcess) {
    for (int round = 0; round < 20; ++round) {
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        const pid_t process = StartProcess([&] {
            for (int64_t i = 1;; ++i) {
                SetPreference(kDomain, "last", PropertyArray{i, std::string(100'000, 'x')});
                if (write(ends[1], &i, sizeof i) < 0) return;
            }
        });
        usleep(useconds_t(5000 + 1700 * round));
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
        close(ends[1]);
        int64_t promised = 0, number = 0;
        while (read(ends[0], &number, sizeof number) == sizeof number) promised = number;
        close(ends[0]);
        if (promised == 0) continue;
        const PropertyValue stored = Stored("last");
        ASSERT_TRUE(stored.As<PropertyArray>());
        EXPECT_GE(*stored.As<PropertyArray>()->at(0).As<int64_t>(), promised);
    }
}

TEST_F(Preferences, ABrokenFileIsSetAside) {
    const std::string path = GetPreferencesPath(kDomain);
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    const std::vector<uint8_t> broken = {'<', 'p', 'l'};
    WriteWholeFile(path, broken);
    EXPECT_TRUE(GetPreference(kDomain, "a").IsEmpty());
    EXPECT_EQ(ReadWholeFile(path + ".damaged-1"), broken);
    EXPECT_TRUE(SetPreference(kDomain, "a", 1));

    WriteWholeFile(path, broken);  // while this process runs
    EXPECT_TRUE(SetPreference(kDomain, "b", 2));
    EXPECT_EQ(ReadWholeFile(path + ".damaged-2"), broken);
    EXPECT_EQ(Stored("b"), PropertyValue(2));
}

TEST_F(Preferences, HoldWithoutADisk) {
    std::ofstream(folder_ / "file");
    setenv("XDG_CONFIG_HOME", (folder_ / "file").c_str(), 1);
    EXPECT_FALSE(SetPreference(kDomain, "a", 1));
    EXPECT_EQ(GetPreference(kDomain, "a"), PropertyValue(1));
    std::filesystem::remove(folder_ / "file");
    EXPECT_TRUE(SynchronizePreferences(kDomain));
    EXPECT_EQ(Stored("a"), PropertyValue(1));
}

}  // namespace
