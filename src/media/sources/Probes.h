// Is this source one of ours? The probes read the first blocks only; content decides, never the name. Tried
// in this order, the first hit counts. All answer false for folders, missing and unreadable files.
#pragma once

#include "core/files/CBigFile.h"

#include <memory>
#include <optional>

struct VideoCDProbe {
    int32_t trackNumber;
};
/// A track of a Video CD or Super Video CD.
std::optional<VideoCDProbe> ProbeVideoCD(const TFSSpec& location, CBigFile* openFile = nullptr);

struct ProgramStreamProbe {
    bool isMPEG2;      // the video is MPEG-2
    bool isScrambled;  // several packets say so
};
std::optional<ProgramStreamProbe> ProbeProgramStream(const TFSSpec& location, CBigFile* openFile = nullptr);

struct TransportStreamProbe {
    bool isRecording;  // made by the TV recorder
};
/// Packets of 188, 192 or 204 bytes.
std::optional<TransportStreamProbe> ProbeTransportStream(const TFSSpec& location,
                                                         CBigFile* openFile = nullptr);

struct ElementaryStreamProbe {
    OSType codec;  // 'h264', 'mp4v', 'mpv ' or 'WVC1'
};
std::optional<ElementaryStreamProbe> ProbeElementaryStream(const TFSSpec& location,
                                                           CBigFile* openFile = nullptr);

/// What the first of the four probes above that hits has found; the others are empty.
struct MPEGSourceProbe {
    std::optional<VideoCDProbe> videoCD;
    std::optional<ProgramStreamProbe> program;
    std::optional<TransportStreamProbe> transport;
    std::optional<ElementaryStreamProbe> elementary;

    explicit operator bool() const { return videoCD || program || transport || elementary; }
};
MPEGSourceProbe ProbeMPEGSource(const TFSSpec& location, CBigFile* openFile = nullptr);

bool ProbeASFFile(const TFSSpec& location);
bool ProbeQuickTimeFile(const TFSSpec& location);
/// Such a file that breaks off before its header, which many have at their end.
bool ProbeHeaderlessQuickTimeFile(const TFSSpec& location);
