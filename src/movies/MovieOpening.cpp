#include "movies/MovieOpening.h"

#include "core/ByteReader.h"
#include "core/Errors.h"
#include "core/Refusals.h"
#include "movies/DemuxedMovie.h"
#include "movies/MovieHeader.h"

namespace {

/// Null when our own reader doesn't take the file: it is no such file, or one that only the demuxer can
/// index.
std::unique_ptr<Movie> OpenByHeader(const TFSSpec& location, const DataReference& source) try {
    CBigFile file(location);
    file.OpenDataFork();
    const Handle header = ReadMovieHeaderOfFile(file);
    return header ? ParseMovieHeader(header.GetBytes(), source) : nullptr;
} catch (const LException& error) {
    if (error.GetCode() == kErrNoUsableStream) return nullptr;
    throw;
}

}  // namespace

std::unique_ptr<Movie> NewMovieFromDataRef(const DataReference& source) {
    const TFSSpec location = source.GetFile();
    if (const OSStatus status = location.GetStatus()) ThrowLException(status);
    std::unique_ptr<Movie> movie = OpenByHeader(location, source);
    return movie ? std::move(movie) : OpenDemuxedMovie(location, source);
}

std::unique_ptr<Movie> NewMovieForDataRefFromHandle(const Handle& header, const DataReference& source) {
    ByteReader in(header.GetBytes());
    in.Skip(4);  // size
    if (in.BE32() != FourCC("moov")) ThrowLException(Missing("moov"));
    return ParseMovieHeader(in.Rest(), source);
}
