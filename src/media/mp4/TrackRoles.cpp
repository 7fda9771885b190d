#include "media/mp4/TrackRoles.h"

#include "media/BasicMovieInfo.h"
#include "media/mp4/Atoms.h"

#include <algorithm>
#include <string_view>

namespace {

struct Row {
    std::string_view text;
    TrackRole role;
};
/// Roles of ISO/IEC 23009-1, then characteristics of QuickTime files.
constexpr Row kRoles[] = {
    {"description", {kAudioDescription, kSubtitlesForDeaf}},
    {"commentary", {kAudioCommentary, kSubtitleCommentary}},
    {"caption", {kAudioForHardOfHearing, kSubtitlesForDeaf}},
    {"enhanced-audio-intelligibility", {kAudioForHardOfHearing, 0}},
    {"forced-subtitle", {0, kForcedSubtitles}},
    {"public.accessibility.describes-video", {kAudioDescription, 0}},
    {"public.accessibility.transcribes-spoken-dialog", {0, kSubtitlesForDeaf}},
    {"public.auxiliary-content", {kAudioCommentary, kSubtitleCommentary}},
    {"public.subtitles.forced-only", {0, kForcedSubtitles}},
};

std::string_view AsText(std::span<const uint8_t> bytes) {
    const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    return text.substr(0, text.find('\0'));
}

}  // namespace

TrackRole ReadTrackRole(std::span<const uint8_t> udta) {
    constexpr std::string_view kScheme = "urn:mpeg:dash:role:2011";
    constexpr size_t kVersionAndFlags = 4;
    for (AtomWalker atoms(udta); const std::optional<Atom> atom = atoms.Next();) {
        std::string_view text;
        if (atom->type == FourCC("tagc")) text = AsText(atom->body);
        if (atom->type == FourCC("kind") && atom->body.size() > kVersionAndFlags + kScheme.size()) {
            const std::span<const uint8_t> body = atom->body.subspan(kVersionAndFlags);
            if (AsText(body) == kScheme) text = AsText(body.subspan(kScheme.size() + 1));
        }
        if (const auto* const row = std::ranges::find(kRoles, text, &Row::text); row != std::end(kRoles))
            return row->role;
    }
    return {};
}
