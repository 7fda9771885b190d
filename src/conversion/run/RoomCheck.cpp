#include "conversion/run/RoomCheck.h"

#include "conversion/run/ConversionRun.h"
#include "core/Texts.h"
#include "core/text/ByteCount.h"

#include <algorithm>
#include <map>

namespace {

constexpr double kFileSizeLimit = 4294967296.0;

struct Volume {
    TFSSpec folder;
    double needed = 0;
    std::vector<const KavelAsset*> films, largeFilms;
};

ConversionErrorText DescribeLittleRoom(const Volume& volume, int64_t available) {
    const TCFString name = GetVolumeDisplayName(volume.folder), free = FormatByteCount(available),
                    most = FormatByteCount(int64_t(std::min(volume.needed, 1e18)));
    return {volume.films.size() == 1
                ? GetText(texts::kTooLittleRoom, name, most, free, volume.films[0]->GetDisplayName())
                : GetText(texts::kTooLittleRoomForAll, name, most, free),
            GetText(texts::kTooLittleRoomAdvice)};
}

ConversionErrorText DescribeLargeFilms(const Volume& volume) {
    const TCFString name = GetVolumeDisplayName(volume.folder);
    const size_t count = volume.largeFilms.size();
    return {count == 1 ? GetText(texts::kTooLargeForVolume, name, volume.largeFilms[0]->GetDisplayName())
                       : GetText(texts::kManyTooLargeForVolume, name, std::to_string(count)),
            GetText(texts::kTooLargeForVolumeAdvice)};
}

}  // namespace

std::vector<ConversionErrorText> FindLackOfRoom(const std::vector<PlannedResult>& results,
                                                const ConversionWorld& world) {
    std::map<uint64_t, Volume> volumes;
    const OutputPreferences preferences = world.getOutputPreferences();
    for (const auto& [item, size] : results) {
        const TFSSpec folder = ChooseOutputFolder(*item, preferences).folder;
        if (!folder.IsValid()) continue;  // the run will say so
        Volume& volume = volumes[folder.GetVolumeRefNum()];
        volume.folder = folder;
        volume.needed += size;
        volume.films.push_back(item);
        if (size > kFileSizeLimit) volume.largeFilms.push_back(item);
    }
    std::vector<ConversionErrorText> texts;
    for (const auto& [number, volume] : volumes) {
        const int64_t available = world.getFreeBytes(volume.folder);
        if (double(available) < volume.needed) texts.push_back(DescribeLittleRoom(volume, available));
        if (!volume.largeFilms.empty() && world.hasFileSizeLimit(volume.folder))
            texts.push_back(DescribeLargeFilms(volume));
    }
    return texts;
}
