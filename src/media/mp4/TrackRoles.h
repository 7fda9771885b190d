// What the user data of a track ('udta') say it is for.
#pragma once

#include <cstdint>
#include <span>

/// 0 for an ordinary one.
struct TrackRole {
    uint8_t audioKind = 0;     // AudioKind, if it is audio
    uint8_t subtitleKind = 0;  // SubtitleKind, if it is subtitles
};
TrackRole ReadTrackRole(std::span<const uint8_t> udta);
