// Movies of files that only the platform's demuxers read: each track names a stream, and the demuxer finds
// the packets.
#pragma once

#include "movies/Movie.h"
#include "platform/codecs/Demuxer.h"

class CBigFile;

/// Reads headers, and as many packets as it takes to know the streams. Throws kErrNoUsableStream when there
/// is nothing to play.
std::unique_ptr<Movie> OpenDemuxedMovie(const TFSSpec& location, const DataReference& source);

/// The least that an ASF, RealMedia or NUT file has by the word of its header or its index; 0 when they don't
/// know, as while recording.
int64_t GetStatedSize(const platform::Demuxer& demuxer, const TFSSpec& location);

/// For our own readers: one audio stream of their file is left to the demuxer, the one with that many of its
/// format before it. Null when the demuxer doesn't find it.
Track* AddDemuxedAudioTrack(Movie& movie, const TFSSpec& location, OSType format, int ordinal, uint32_t id);

/// The open file with what it gains while it is read, or a part of it, for the platform's demuxer.
platform::ByteSource MakeByteSource(std::shared_ptr<CBigFile> file, int64_t offset = 0,
                                    int64_t length = INT64_MAX);
