#include "core/Errors.h"
#include "media/mp4/SampleDescription.h"
#include "movies/Movie.h"

#include <gtest/gtest.h>

namespace {

const Handle kDescription(MakeImageDescription({.codec = FourCC("avc1"), .width = 320, .height = 240}));

/// Pictures of 40 ms in decoding order I P b b, in a clock of milliseconds.
Media& AddVideo(Movie& movie, size_t count) {
    Media& media = movie.NewTrack(320, 240, 0).NewMedia(FourCC("vide"), 1000, DataReference::ForMemory({}));
    std::vector<SampleReference> references;
    std::vector<int64_t> offsets;
    for (size_t i = 0; i < count; ++i) {
        references.push_back(
            {int64_t(i) * 100, 100, 40, 1, int16_t(i % 12 == 1 || i == 0 ? 0 : SampleReference::kNotSync)});
        offsets.push_back(i % 3 == 1 ? 120 : 0);
    }
    offsets[0] = 40;
    media.AddSampleReferences(references, kDescription, offsets);
    return media;
}

TEST(Movie, EditsLayTheMediaOut) {
    Movie movie;
    const Media& media = AddVideo(movie, 100);
    Track& track = movie.GetTrack(0);
    EXPECT_EQ(media.GetDisplayStartTime(), 40);
    track.InsertMedia(0, 40, 1000);
    EXPECT_EQ(track.GetDuration(), 600);
    track.InsertEmptySegment(0, 300);          // moves it on
    track.InsertMedia(1200, 2000, 1000, 2.0);  // behind a gap, twice as fast
    struct Case {
        int64_t trackTime, mediaTime;
    };
    for (const auto& [trackTime, mediaTime] : {Case{0, -1},
                                               {299, -1},
                                               {300, 40},
                                               {600, 540},
                                               {899, 1038},
                                               {900, -1},
                                               {1200, 2000},
                                               {1350, 2500},
                                               {1500, -1}})
        EXPECT_EQ(track.TrackTimeToMediaTime(trackTime), mediaTime) << trackTime;
    EXPECT_EQ(track.GetNextSampleTime(0), 300);

    track.DeleteSegment(600, 600);  // half of the first part and the gap
    EXPECT_EQ(track.GetDuration(), 900);
    EXPECT_EQ(track.TrackTimeToMediaTime(600), 2000);
    track.DeleteSegment(0, 100000);
    EXPECT_EQ(movie.GetDuration(), 0);
    EXPECT_THROW(track.InsertMedia(0, -1, 100), LException);
}

TEST(Movie, CopiesShareSamplesAndNothingElse) {
    Movie movie;
    AddVideo(movie, 10);
    Track& text = movie.NewTrack(100, 20, 0, 7);
    text.NewMedia(FourCC("sbtl"), 1000, DataReference::ForMemory({}));
    text.MakeAlternateOf(movie.GetTrack(0));
    text.AddReference(FourCC("chap"), 1);
    Movie copy(movie);
    ASSERT_TRUE(copy.FindTrack(7));
    EXPECT_EQ(copy.FindTrack(7)->GetReferences(FourCC("chap")), std::vector<Track*>{&copy.GetTrack(0)});
    EXPECT_EQ(copy.FindTrack(7)->GetAlternateGroup(), copy.GetTrack(0).GetAlternateGroup());
    EXPECT_EQ(&copy.GetTrack(0).GetMedia().GetSamples(), &movie.GetTrack(0).GetMedia().GetSamples());
    copy.FindTrack(7)->SetEnabled(false);
    copy.GetTrack(0).GetMedia().AddSampleReferences(std::vector{SampleReference{0, 1, 1}}, kDescription);
    EXPECT_TRUE(text.IsEnabled());
    EXPECT_EQ(movie.GetTrack(0).GetMedia().GetSampleCount(), 10);
    EXPECT_EQ(movie.NewTrack(0, 0, 1).GetID(), 8u);
    EXPECT_THROW(movie.NewTrack(0, 0, 1, 7), LException);
}

TEST(Movie, FindsSamplesByTheTimeTheyAreShownAt) {
    Movie movie;
    const SampleTable& samples = AddVideo(movie, 100).GetSamples();
    for (size_t i = 0; i < samples.GetEntryCount(); ++i) {
        const SampleTable::Entry entry = samples.GetEntry(i);
        EXPECT_EQ(samples.FindEntryShownAt(entry.GetDisplayTime()), i);
        EXPECT_EQ(samples.FindEntryShownAt(entry.GetDisplayTime() + 39), i);
        const SampleTable::Entry key = samples.GetEntry(*samples.FindSyncEntryFor(entry.GetDisplayTime()));
        EXPECT_TRUE(key.IsSync());
        EXPECT_LE(key.GetDisplayTime(), entry.GetDisplayTime());
        EXPECT_GT(key.GetDisplayTime() + 12 * 40, entry.GetDisplayTime());
    }
    EXPECT_FALSE(SampleTable().FindEntryAt(0));
}

TEST(Movie, TablesHoldPlacesFarApart) {
    SampleTable samples;
    samples.AddSampleDescription(kDescription);
    const std::vector<SampleReference> references = {
        {int64_t(1) << 40, 10, 1 << 30, 8, 0},
        {5, 20, 1 << 30, 4, 0},
        {int64_t(1) << 41, INT32_MAX, 7, 1, SampleReference::kNotSync}};
    samples.AddEntriesFromSampleRefs(references);
    int64_t time = 0;
    for (size_t i = 0; i < references.size(); ++i) {
        const SampleTable::Entry entry = samples.GetEntry(i);
        EXPECT_EQ(entry.offset, references[i].offset);
        EXPECT_EQ(entry.size, references[i].size);
        EXPECT_EQ(entry.duration, references[i].duration);
        EXPECT_EQ(entry.count, references[i].count);
        EXPECT_EQ(entry.flags, references[i].flags);
        EXPECT_EQ(entry.time, time);
        time += entry.GetLength();
    }
    EXPECT_EQ(samples.GetSampleCount(), 13);
    EXPECT_EQ(samples.GetDuration(), time);
    EXPECT_THROW(samples.AddEntriesFromSampleRefs(std::vector{SampleReference{-1, 1, 1}}), LException);
}

}  // namespace
