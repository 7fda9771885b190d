/*
 * Translates between stream keys, format indexes, frame types, codec ids and audio indexes with
 * one constant table. Each lookup searches a single column from the top and stops at the first
 * match, so the order of the rows decides what a shared value maps back to. Without a match the
 * caller gets null or a neutral value.
 */
#include "Lib/AV/core/frames/AVStreamFormatTable.h"

#include "Lib/AV/core/frames/AVFrameAudio.h"
#include "Lib/AV/ts/StreamEntry.h"

#include <algorithm>

namespace av {
namespace {

// Second keys for H.264 and ADTS. GetRow finds their rows, but a search by format index or frame
// type stops at the row before, so KeyOfFormatIndex doesn't return them.
constexpr int32_t kStreamH264Alternative = 31, kStreamADTSAlternative = 32;

// Moving a row can change results: kFrameAC3, kFramePCM and kFrameAAC each stand in several rows,
// and ListAudioKeys hands out its keys in this order.
constexpr AVStreamFormatRow kRows[] = {
    {kStreamMPEGVideo, 1, 2, kFrameMPEG12, kVideoMPEG12, kAudioNone},
    {kStreamMPEG4Video, 2, 3, kFrameMPEG4, kVideoMPEG4, kAudioNone},
    {kStreamH264, 3, 16, kFrameH264, kVideoH264, kAudioNone},
    {kStreamH264Alternative, 3, 16, kFrameH264, kVideoH264, kAudioNone},
    {kStreamH263, 4, 17, kFrameH263, kVideoH263, kAudioNone},
    {kStreamVC1, 5, 18, kFrameWMV, kVideoVC1, kAudioNone},
    {kStreamMPEGAudio, 6, kAudioCodecMPEG2, kFrameMPEGAudio, kVideoNone, kAudioMPEG},
    {kStreamAC3, 7, kAudioCodecAC3, kFrameAC3, kVideoNone, kAudioAC3},
    {kStreamEAC3, 8, kAudioCodecEAC3, kFrameAC3, kVideoNone, kAudioEAC3},
    {kStreamDTS, 9, kAudioCodecDTS, kFrameDTS, kVideoNone, kAudioDTS},
    {kStreamMLP, 10, kAudioCodecMLP, kFrameMLP, kVideoNone, kAudioMLP},
    {kStreamDRA, 11, kAudioCodecDRA, kFrameDRA, kVideoNone, kAudioDRA},
    {kStreamS302M, 12, kAudioCodecS302M, kFramePCM, kVideoNone, kAudioS302M},
    {kStreamHDMVLPCM, 13, kAudioCodecBluRayLPCM, kFramePCM, kVideoNone, kAudioBluRayLPCM},
    {kStreamDVDLPCM, 14, kAudioCodecDVDLPCM, kFramePCM, kVideoNone, kAudioDVDLPCM},
    {kStreamHDDVDLPCM, 15, kAudioCodecHDDVDLPCM, kFramePCM, kVideoNone, kAudioHDDVDLPCM},
    {kStreamADTS, 16, kAudioCodecADTS, kFrameAAC, kVideoNone, kAudioADTS},
    {kStreamADTSAlternative, 16, kAudioCodecADTS, kFrameAAC, kVideoNone, kAudioADTS},
    {kStreamLATM, 17, kAudioCodecLATM, kFrameAAC, kVideoNone, kAudioLATM},
};

template <class Value>
const AVStreamFormatRow* FindRow(Value AVStreamFormatRow::*column, Value value) {
    const AVStreamFormatRow* row = std::ranges::find(kRows, value, column);
    return row != std::end(kRows) ? row : nullptr;
}

}  // namespace

const AVStreamFormatRow* AVStreamFormatTable::GetRow(int32_t key) {
    return FindRow(&AVStreamFormatRow::key, key);
}

const AVStreamFormatRow* AVStreamFormatTable::GetRowOfFormatIndex(int32_t formatIndex) {
    return FindRow(&AVStreamFormatRow::formatIndex, formatIndex);
}

// kFrameAC3 gives kAudioAC3 even if the stream was E-AC-3, and kFramePCM gives kAudioS302M
// whichever PCM coding it came from. Video types give kAudioNone, just like unknown ones.
AVAudioIndex AVStreamFormatTable::AudioIndexOfFrameType(AVFrameType type) {
    const AVStreamFormatRow* row = FindRow(&AVStreamFormatRow::frameType, type);
    return row ? row->audioIndex : kAudioNone;
}

int32_t AVStreamFormatTable::CodecIdOfFrameType(AVFrameType type) {
    const AVStreamFormatRow* row = FindRow(&AVStreamFormatRow::frameType, type);
    return row ? row->codecId : 0;
}

int32_t AVStreamFormatTable::KeyOfFormatIndex(int32_t formatIndex) {
    const AVStreamFormatRow* row = GetRowOfFormatIndex(formatIndex);
    return row ? row->key : kStreamUnspecified;
}

std::vector<int32_t> AVStreamFormatTable::ListAudioKeys() {
    std::vector<int32_t> keys;
    for (const AVStreamFormatRow& row : kRows) {
        // Video rows carry kAudioNone, which keeps them out; both ADTS keys are listed.
        if (row.audioIndex != kAudioNone) keys.push_back(row.key);
    }
    return keys;
}

}  // namespace av
