#include "core/Errors.h"
#include "media/mp4/SampleDescription.h"
#include "movies/Movie.h"
#include "movies/Pauses.h"

#include <gtest/gtest.h>

namespace {

constexpr int32_t kScale = 1000;
constexpr int64_t kHour = 3600 * kScale, kLength = 100, kKept = 2 * kScale, kPart = 9 * kLength + kKept;

/// Pictures a tenth of a second apart, with a pause behind every tenth.
Track& AddTrack(Movie& movie, OSType type, size_t count, int64_t pause) {
    Track& track = movie.NewTrack(320, 240, 1);
    Media& media = track.NewMedia(type, kScale, DataReference::ForMemory({}));
    std::vector<SampleReference> references;
    for (size_t i = 0; i < count; ++i)
        references.push_back({.size = 100, .duration = i % 10 == 9 ? kLength + pause : kLength});
    media.AddSampleReferences(
        references, Handle(MakeImageDescription({.codec = FourCC("jpeg"), .width = 320, .height = 240})));
    track.InsertMedia(0, 0, media.GetDuration());
    return track;
}

TEST(Pauses, AreLeftOutWhenTheyAddUpToMoreThanADay) {
    Movie movie(kScale);
    const Track& video = AddTrack(movie, FourCC("vide"), 30, 13 * kHour);
    AddTrack(movie, FourCC("soun"), 30, 13 * kHour);
    Track& titles = movie.NewTrack(320, 20, 0);
    titles.NewMedia(FourCC("sbtl"), kScale, DataReference::ForMemory({}));
    titles.InsertMedia(26 * kHour + 2500, 0, kScale);  // half a second into the third part
    Movie busy(movie);
    movie.SetDamage({.holes = {{13 * 3600 + 1.5, 13 * 3600 + 1.7}}});
    LeaveOutPauses(movie);
    EXPECT_NEAR(double(movie.GetDuration()), 3 * kPart, 5);
    EXPECT_NEAR(double(titles.GetEdits().back().start), 2 * kPart + 500, 5);
    EXPECT_NEAR(double(video.TrackTimeToMediaTime(2 * kPart + 500)), 26 * kHour + 2500, 5);
    EXPECT_NEAR(movie.GetDamage().pauseSeconds, 26 * 3600, 5);
    EXPECT_NEAR(movie.GetDamage().holes[0].start, 3.4, 0.01);

    // Whoever listens to music for days sees one picture.
    Track& music = busy.NewTrack(0, 0, 1);
    const std::vector<SampleReference> samples{{.size = 100, .duration = 1, .count = int32_t(40 * kHour)}};
    music.NewMedia(FourCC("soun"), kScale, DataReference::ForMemory({}))
        .AddSampleReferences(samples, Handle(MakeSoundDescription({.format = FourCC("sowt")})));
    music.InsertMedia(0, 0, 40 * kHour);
    const int64_t duration = busy.GetDuration();
    LeaveOutPauses(busy);
    EXPECT_EQ(busy.GetDuration(), duration);
    EXPECT_EQ(busy.GetDamage().pauseSeconds, 0);

    Movie recording(kScale);  // at night nothing moved
    AddTrack(recording, FourCC("vide"), 20, 11 * kHour);
    LeaveOutPauses(recording);
    EXPECT_EQ(recording.GetDuration(), 22 * kHour + 2000);

    AddTrack(recording, FourCC("soun"), 20, 11 * kHour);
    LeaveOutPauses(recording);
    EXPECT_NEAR(double(recording.GetDuration()), 2 * kPart, 5);
    EXPECT_NEAR(recording.GetDamage().pauseSeconds, 11 * 3600, 5);

    Movie flower(kScale);  // a moment of each half hour
    AddTrack(flower, FourCC("vide"), 1000, kHour / 2);
    const int64_t growth = flower.GetDuration();
    LeaveOutPauses(flower);
    EXPECT_EQ(flower.GetDuration(), growth);
}

TEST(Pauses, EditsHoldAndRepeatNoMoreThanFilmsNeed) {
    Movie still(kScale);
    Track& track = AddTrack(still, FourCC("vide"), 10, 0);
    track.AppendEdit(500 * kHour, 500, 1);
    track.AppendEdit(1000, 0, 1000);
    LeaveOutPauses(still);
    EXPECT_NEAR(double(still.GetDuration()), 2000 + kKept, 5);
    EXPECT_EQ(track.TrackTimeToMediaTime(still.GetDuration() - 100), 900);

    Movie loop(kScale);
    Track& repeated = AddTrack(loop, FourCC("vide"), 10, 0);
    for (int i = 0; i < 3600; ++i) repeated.AppendEdit(1000, 0, 1000);
    LeaveOutPauses(loop);
    EXPECT_EQ(loop.GetDuration(), 3'601'000);
    for (int i = 0; i < 100'000; ++i) repeated.AppendEdit(1000, 0, 1000);
    EXPECT_THROW(LeaveOutPauses(loop), LException);
}

}  // namespace
