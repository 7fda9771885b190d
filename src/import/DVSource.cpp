#include "import/DVSource.h"

#include "core/ByteReader.h"
#include "core/Errors.h"

#include <algorithm>

namespace {

constexpr size_t kBlockSize = 80, kMaxFrameSize = 144000;
enum Section { kAuxiliary = 2, kAudio = 3 };
enum Pack : uint8_t { kAudioSource = 0x50, kVideoSource = 0x60, kVideoSourceControl = 0x61 };

/// Calls action(section, block) for each block of the first frame until it answers true.
template <class Action>
void ForEachBlock(std::span<const uint8_t> frame, Action action) {
    frame = frame.first(std::min(frame.size(), kMaxFrameSize));
    for (; frame.size() >= kBlockSize; frame = frame.subspan(kBlockSize)) {
        if (action(frame[0] >> 5, frame.data())) return;
    }
}

void ReadAudioSource(const uint8_t* pack, DVFrameInfo& info) {
    constexpr int32_t kRates[] = {48000, 44100, 32000}, kBits[] = {16, 12, 20};
    const unsigned rate = pack[4] >> 3 & 7, bits = pack[4] & 7;
    if (rate > 2 || bits > 2 || !(pack[1] & 0x40) || !(pack[3] & 0x80)) return;
    info.sampleRate = kRates[rate];
    info.bitsPerSample = kBits[bits];
    info.is625Lines = pack[3] >> 5 & 1;
}

/// False when the pack makes no sense.
bool ReadSourceControl(const uint8_t* pack, DVFrameInfo& info) {
    const unsigned display = pack[2] & 7, broadcastSystem = pack[3] & 3;
    if (!(pack[4] & 0x80) || broadcastSystem > 1) return false;
    const bool extended = broadcastSystem == 1 || display > 2;
    if (broadcastSystem == 0 && extended && !info.is625Lines) return false;
    info.wideScreen = extended ? display == 7 : display == 2;
    info.interlaced = pack[3] >> 4 & 1;
    info.fieldOrder = !(pack[3] & 0x40);
    return true;
}

}  // namespace

bool IsDVCodecType(OSType codec) {
    for (OSType known :
         {FourCC("dvc "), FourCC("dvcp"), FourCC("dvpn"), FourCC("dvpp"), FourCC("dv5n"), FourCC("dv5p")}) {
        if (codec == known) return true;
    }
    return false;
}

bool IsDVFile(const TFSSpec& source) {
    constexpr int64_t kTwoFrames = 288000;
    const TCFString name = source.GetName();
    if ((!name.EndsWithNoCase(".dv") && !name.EndsWithNoCase(".dif")) || source.GetForkSize() < kTwoFrames)
        return false;
    uint8_t start[256] = {};
    try {
        CBigFile file(source);
        file.OpenDataFork();
        file.ReadAt(start, sizeof start, 0);
    } catch (const LException&) {
        return false;
    }
    ByteReader in(start);
    const OSType type = in.At(4).BE32();
    for (OSType atom :
         {FourCC("free"), FourCC("ftyp"), FourCC("mdat"), FourCC("moov"), FourCC("skip"), FourCC("wide")}) {
        if (type == atom) return false;
    }
    // A header block and two of subcode.
    return in.BE24() == 0x1F0700 && in.At(80).BE24() == 0x3F0700 && in.At(160).BE24() == 0x3F0701;
}

std::optional<DVFrameInfo> ParseDVFrameInfo(std::span<const uint8_t> frame) {
    DVFrameInfo info;
    ForEachBlock(frame, [&](int section, const uint8_t* block) {
        if (section != kAudio || block[3] != kAudioSource) return false;
        ReadAudioSource(block + 3, info);
        return true;
    });
    bool understood = false;
    ForEachBlock(frame, [&](int section, const uint8_t* block) {
        if (section != kAuxiliary) return false;
        for (const uint8_t* pack = block + 3; pack + 5 <= block + kBlockSize; pack += 5) {
            if (pack[0] == kVideoSource) info.is625Lines = pack[3] >> 5 & 1;
            if (pack[0] != kVideoSourceControl) continue;
            understood = ReadSourceControl(pack, info);
            return true;
        }
        return false;
    });
    return understood ? std::optional(info) : std::nullopt;
}

std::optional<DVFrameInfo> GetDVMovieFrameInfo(const Movie& movie) try {
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
        const Track& track = movie.GetTrack(i);
        if (!track.HasMedia() || track.GetMedia().GetType() != FourCC("vide") ||
            !IsDVCodecType(track.GetMedia().GetFormat())) {
            continue;
        }
        return ParseDVFrameInfo(track.GetMedia().ReadFirstSample());
    }
    return std::nullopt;
} catch (const LException&) {
    return std::nullopt;
}
