/*
 * Checks stored preferences, typed dictionary lookups and what the program finds out about itself
 * and about encoder devices. The preference tests share a fixture that points the configuration
 * and home folders at a scratch folder, then write raw values with SetAppPreference and read them
 * back through the typed getters, so a value of the wrong type can be planted. The dictionary and
 * system tests need no fixture.
 */
#include "core/AppPreferences.h"
#include "core/SystemInfo.h"
#include "core/TCFDictionary.h"
#include "support/Tools.h"

#include <gtest/gtest.h>

namespace {

class AppPreferences : public testing::Test {
protected:
    AppPreferences() {
        // Members are built before the constructor's body runs, so folder_ already has a path
        // here. gtest makes a new fixture for each TEST_F, and the tests rely on that when they
        // expect defaults first.
        setenv("XDG_CONFIG_HOME", folder_.GetPath().c_str(), 1);
        setenv("HOME", folder_.GetPath().c_str(), 1);
    }
    ScratchFolder folder_;
};

TEST_F(AppPreferences, ValuesOfAWrongTypeCountAsMissing) {
    EXPECT_TRUE(GetShowPreviewsDuringEncoding());
    SetAppPreference("ShowPreviewsDuringEncoding", "NO");
    EXPECT_FALSE(GetShowPreviewsDuringEncoding());
    // "NO" was understood as false, but a word that is neither yes nor no brings back the default,
    // true. The number below is stricter: the string "2" is not taken as 2 and gives -1.
    SetAppPreference("ShowPreviewsDuringEncoding", "perhaps");
    EXPECT_TRUE(GetShowPreviewsDuringEncoding());
    SetAppPreference("preferred video format", "2");
    EXPECT_EQ(GetPreferredVideoFormat(), -1);
    SetPreferredVideoFormat(2);
    EXPECT_EQ(GetPreferredVideoFormat(), 2);
}

TEST_F(AppPreferences, ResultsGoWhereThePersonSaid) {
    EXPECT_EQ(GetEncoderDestination(), FourCC("iTun"));
    SetEncoderDestination(OSType(-2));
    EXPECT_EQ(GetEncoderDestination(), OSType(-2));
    // An unknown code is not handed back as stored but replaced by the default, whereas -2 above
    // is an accepted value.
    SetEncoderDestination(FourCC("what"));
    EXPECT_EQ(GetEncoderDestination(), FourCC("iTun"));

    EXPECT_EQ(GetEncoderCustomDestination(), GetMoviesFolder());
    std::filesystem::create_directories(folder_ / "Films");
    SetEncoderCustomDestination(TFSSpec(folder_ / "Films"));
    EXPECT_EQ(GetEncoderCustomDestination(), TFSSpec(folder_ / "Films"));
    // The saved folder is checked when it is read, so deleting it brings back the movies folder.
    std::filesystem::remove(folder_ / "Films");
    EXPECT_EQ(GetEncoderCustomDestination(), GetMoviesFolder());

    std::ofstream(folder_ / "a.mkv");
    // Given a file, the preference yields the folder that holds it.
    SetLastAddFilesDestination(TFSSpec(folder_ / "a.mkv"));
    EXPECT_EQ(GetLastAddFilesDestination(), TFSSpec(folder_.GetPath().string()));
}

TEST_F(AppPreferences, TheLicenceIsAcceptedForOneBuild) {
    EXPECT_FALSE(IsEULAAcceptedForCurrentBuild());
    SetEULAAcceptedForCurrentBuild();
    EXPECT_TRUE(IsEULAAcceptedForCurrentBuild());
    // Acceptance is tied to the build number: one stored for the previous build does not carry
    // over.
    SetAppPreference("LastEULABuildNumber", GetBuildNumber() - 1);
    EXPECT_FALSE(IsEULAAcceptedForCurrentBuild());
}

TEST_F(AppPreferences, AccountsAreExchanged) {
    TCFString account = "new", linked;
    GetLastYouTubeAccounts(account, linked);
    account = "other";
    // The first call found nothing stored, kept "new" for the caller and saved it. This one
    // therefore returns "new" in place of "other".
    GetLastYouTubeAccounts(account, linked);
    EXPECT_EQ(account, "new");
    SetAppPreference("LastYouTubeAccount", 5);
    account = "mine";
    GetLastYouTubeAccounts(account, linked);
    EXPECT_EQ(account, "mine");
}

TEST(TCFDictionary, GivesOnlyWhatFits) {
    TCFDictionary values;
    values.Set("big", int64_t(1) << 40);
    values.Set("real", 2.9);
    values.Set("huge", 1e30);
    values.Set("yes", true);
    int32_t small = 7;
    int64_t large = 7;
    EXPECT_FALSE(values.GetSInt32("big", small));
    // A failed lookup overwrites the output: the earlier 7 becomes 0, because 2^40 does not fit in
    // 32 bits. Callers can't preload a default and ignore the result.
    EXPECT_EQ(small, 0);
    EXPECT_TRUE(values.GetSInt64("big", large));
    EXPECT_EQ(large, int64_t(1) << 40);
    // Fractions are cut off, not rounded, so 2.9 gives 2. 1e30 fails below because it exceeds the
    // 64-bit range, and a boolean does not pass as a number.
    EXPECT_TRUE(values.GetSInt32("real", small));
    EXPECT_EQ(small, 2);
    EXPECT_FALSE(values.GetSInt64("huge", large));
    EXPECT_FALSE(values.GetSInt32("yes", small));
    TCFString text = "old";
    EXPECT_FALSE(values.GetString("real", text));
    EXPECT_TRUE(text.IsEmpty());
}

TEST(SystemInfo, FindsTheApplicationFromItsOwnCode) {
    const auto bundle = CBundle::GetMain();
    ASSERT_TRUE(bundle->GetFolder().IsFolder());
    EXPECT_EQ(GetApplicationName(), "Kavel");
    EXPECT_GT(GetBuildNumber(), 0);
    EXPECT_STREQ(GetBundleVersionCString(), "1.0");
    TFSSpec file;
    EXPECT_EQ(GetBundleResourceFSSpec("Localizable.strings", "en.lproj", file), noErr);
    // The resource exists one level up, yet a path that climbs with ".." is refused, both in the
    // folder argument and in the name.
    EXPECT_EQ(GetBundleResourceFSSpec("Info.plist", "..", file), kErrNotFound);
    EXPECT_EQ(GetBundleResourceFSSpec("../Info.plist", "", file), kErrNotFound);
    EXPECT_EQ(GetBundleResourceFSSpec("nothing", "", file), kErrNotFound);
    EXPECT_EQ(bundle->GetFunctionPointerForName("main"), nullptr);
}

TEST(SystemInfo, KnowsEncoderDevicesByTheirTable) {
    const EncoderUSBModel models[] = {{{1, 0x1111, 1}, false, false},
                                      {{2, 0x1111, 2}, false, false},
                                      {{2, 0x1111, 3}, true, false},
                                      {{2, 0x1111, 9}, false, true}};
    bool flagged = false;
    EXPECT_TRUE(IsEncoderDeviceModel(2, 0x1111, 3, &flagged, models));
    EXPECT_TRUE(flagged);
    // Product 3 is listed under kind 2 only, so the same numbers with kind 1 do not match.
    EXPECT_FALSE(IsEncoderDeviceModel(1, 0x1111, 3, &flagged, models));
    EXPECT_FALSE(IsEncoderDeviceModel(0, 0x1111, 9, nullptr, models));
    EXPECT_TRUE(IsFirmwareModeDevice(0x1111, 9, models));
    EXPECT_EQ(GetFirstEncoderDeviceKind(), 0);
}

TEST(SystemInfo, DecodesMPEG2) {
    EXPECT_TRUE(IsQuickTimeMPEG2PlaybackAvailable());
}

}  // namespace
