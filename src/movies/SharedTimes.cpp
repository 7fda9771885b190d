#include "movies/SharedTimes.h"

#include <algorithm>
#include <cmath>

bool SpreadSharedTimes(std::span<int64_t> times, int32_t timeScale, double frameRate) {
    const int64_t moment = GetSharedMoment(timeScale);
    const auto findNext = [&](auto first) {
        const auto last = std::adjacent_find(
            first, times.end(), [&](int64_t time, int64_t next) { return next - time > moment; });
        return last == times.end() ? last : last + 1;
    };
    std::vector<double> steps;
    bool areShared = false;
    for (auto first = times.begin(), next = first; first != times.end(); first = next) {
        next = findNext(first);
        areShared |= next - first > 1;
        if (next != times.end()) steps.push_back(double(*next - *first) / double(next - first));
    }
    if (!areShared) return false;

    double usualStep = timeScale / frameRate;
    if (!steps.empty()) {
        const auto middle = steps.begin() + ptrdiff_t(steps.size() / 2);
        std::ranges::nth_element(steps, middle);
        usualStep = *middle;
    }
    constexpr double kLongest = 2;  // times the usual: behind some lies a pause
    for (auto first = times.begin(), next = first; first != times.end(); first = next) {
        next = findNext(first);
        const double step = next == times.end() ? usualStep
                                                : std::min(double(*next - *first) / double(next - first),
                                                           kLongest * usualStep);
        const int64_t start = *first;
        for (int i = 0; first != next; ++i) *first++ = start + std::llround(i * step);
    }
    return true;
}

std::optional<SpreadSamples> SpreadSharedTimes(const SampleTable& samples, int32_t timeScale) {
    const size_t count = samples.GetEntryCount();
    std::vector<int64_t> times;
    for (size_t i = 0; i < count; ++i) times.push_back(samples.GetEntry(i).GetDisplayTime());
    std::ranges::sort(times);
    const int64_t firstTime = count ? times.front() : 0, lastTime = count ? times.back() : 0;
    constexpr double kUsualRate = 25;
    if (!SpreadSharedTimes(times, timeScale, kUsualRate)) return std::nullopt;

    auto spread = std::make_shared<SampleTable>();
    for (const Handle& description : samples.GetSampleDescriptions())
        spread->AddSampleDescription(description);
    SampleReference reference;
    for (size_t i = 0; i < count; ++i) {
        const SampleTable::Entry entry = samples.GetEntry(i);
        const int32_t previous = reference.duration;
        reference = entry;
        reference.duration =
            i + 1 < count ? int32_t(std::clamp<int64_t>(times[i + 1] - times[i], 0, INT32_MAX)) : previous;
        spread->AddEntriesFromSampleRefs({&reference, 1}, entry.descriptionIndex);
    }
    return SpreadSamples{spread, firstTime, lastTime};
}
