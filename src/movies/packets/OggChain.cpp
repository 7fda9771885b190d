#include "movies/packets/OggChain.h"

#include "core/MediaTime.h"
#include "core/files/CBigFile.h"
#include "movies/DemuxedMovie.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

namespace {

using platform::DemuxerStream;
using platform::StreamKind;

/// Samples the file in growing steps: within one link no stream is new, and page numbers only rise.
bool SeemsToBeOneLink(CBigFile& file) {
    std::map<uint32_t, uint32_t> lastPages;
    for (int64_t position = 0, length = file.GetLength(); position < length;) {
        for (const OggPageHeader& page : ReadOggPageHeaders(file, position)) {
            const auto [last, isNew] = lastPages.try_emplace(page.serial, page.number);
            if (isNew ? position > 0 || !page.beginsStream : page.number <= last->second) return false;
            last->second = page.number;
        }
        position = std::max(position + kOggWindow, std::min(position + position / 8, length - kOggWindow));
    }
    // A short first link lies in the first window.
    return std::ranges::is_partitioned(ReadOggPageHeaders(file, 0), &OggPageHeader::beginsStream);
}

/// Where the links begin, and the file's end.
std::vector<int64_t> FindLinkBounds(CBigFile& file) {
    std::vector<int64_t> bounds = {0};
    bool isAtBeginning = true;
    for (int64_t position = 0; position < file.GetLength(); position += kOggWindow) {
        for (const OggPageHeader& page : ReadOggPageHeaders(file, position)) {
            if (page.beginsStream && !isAtBeginning) bounds.push_back(position + int64_t(page.offset));
            isAtBeginning = page.beginsStream;
        }
    }
    bounds.push_back(file.GetLength());
    return bounds;
}

int64_t ToTicks(double seconds, platform::Rational timeBase) {
    return std::llround(std::clamp(seconds / timeBase.AsDouble(), -1e18, 1e18));
}

}  // namespace

std::unique_ptr<OggChain> OggChain::Open(const TFSSpec& location) {
    auto chain = std::make_unique<OggChain>();
    chain->file_ = std::make_shared<CBigFile>(location);
    chain->file_->OpenDataFork();
    if (SeemsToBeOneLink(*chain->file_)) return nullptr;
    const std::vector<int64_t> bounds = FindLinkBounds(*chain->file_);
    if (bounds.size() <= 2) return nullptr;
    for (size_t i = 1; i < bounds.size(); ++i) {
        const Link link{bounds[i - 1], bounds[i] - bounds[i - 1]};
        if (const auto demuxer = chain->OpenLink(link))
            chain->AddLink(link, *demuxer);
        else
            chain->damage_.breaksOff = true;
    }
    return chain->links_.empty() ? nullptr : std::move(chain);
}

std::unique_ptr<platform::Demuxer> OggChain::OpenLink(const Link& link) const {
    platform::DemuxerOptions options;
    options.format = "ogg";
    return platform::Demuxer::Open(MakeByteSource(file_, link.offset, link.size), "", options);
}

void OggChain::AddLink(Link link, const platform::Demuxer& demuxer) {
    link.start = seconds_;
    link.shift = seconds_ - double(std::max<int64_t>(demuxer.GetStartMicroseconds(), 0)) / 1e6;
    for (const DemuxerStream& own : demuxer.GetStreams()) {
        const StreamKind kind = own.codec.kind;
        const double tick = own.timeBase.AsDouble();
        if ((kind != StreamKind::Video && kind != StreamKind::Audio) || own.isAttachedPicture || tick <= 0) {
            link.streams.push_back(-1);
            continue;
        }
        const double start = link.shift + double(std::max<int64_t>(own.start, 0)) * tick,
                     end = start + double(std::max<int64_t>(own.duration, 0)) * tick;
        auto stream = std::ranges::find_if(streams_, [&](const DemuxerStream& known) {
            return known.codec.kind == kind && !std::ranges::count(link.streams, known.index);
        });
        if (stream == streams_.end()) {
            stream = streams_.insert(stream, own);
            stream->index = int(streams_.size()) - 1;
            if (kind == StreamKind::Video) stream->timeBase = {1, kTicksPerSecond};
            stream->start = ToTicks(start, stream->timeBase);
            stream->frameCount = 0;
        }
        if (own.frameRate.AsDouble() > stream->frameRate.AsDouble()) stream->frameRate = own.frameRate;
        stream->duration = ToTicks(end, stream->timeBase) - stream->start;
        link.streams.push_back(stream->index);
        seconds_ = std::max(seconds_, end);
    }
    // A broadcast goes on with the next link whenever it likes.
    if (FindOggEndAt(*file_, link.offset + link.size) == OggEnd::kTorn)
        damage_.holes.push_back({link.start, seconds_});
    links_.push_back(std::move(link));
}

bool OggChain::OpenCurrentLink() {
    const Link& link = links_[current_];
    demuxer_ = OpenLink(link);
    if (demuxer_) reader_.emplace(*file_, *demuxer_, link.offset, link.size);
    return demuxer_ != nullptr;
}

void OggChain::CloseCurrentLink() {
    reader_.reset();
    demuxer_.reset();
}

bool OggChain::LacksEnd(int stream) {
    const std::vector<int>& streams = links_[current_].streams;
    return reader_ && reader_->LacksEnd(int(std::ranges::find(streams, stream) - streams.begin()));
}

OSStatus OggChain::Read(platform::Packet& packet) {
    for (;;) {
        if (!reader_ && !OpenCurrentLink()) return platform::kStatusReadError;
        const OSStatus status = reader_->Read(packet);
        if ((status == kErrEndOfFile || status == kErrNoUsableStream) && current_ + 1 < links_.size()) {
            for (const DemuxerStream& stream : streams_)
                if (LacksEnd(stream.index)) cutStreams_.insert(stream.index);
            CloseCurrentLink();
            ++current_;
            continue;
        }
        if (status) return status;
        const Link& link = links_[current_];
        const auto own = size_t(packet.stream);
        if (own >= link.streams.size() || link.streams[own] < 0) continue;
        packet.stream = link.streams[own];
        packet.followsGap |= cutStreams_.erase(packet.stream) > 0;
        const double tick = demuxer_->GetStreams()[own].timeBase.AsDouble();
        const platform::Rational timeBase = streams_[size_t(packet.stream)].timeBase;
        for (int64_t* time : {&packet.pts, &packet.dts})
            if (*time != platform::kNoTime) *time = ToTicks(double(*time) * tick + link.shift, timeBase);
        packet.duration = ToTicks(double(packet.duration) * tick, timeBase);
        if (packet.position >= 0) packet.position += link.offset;
        return noErr;
    }
}

void OggChain::Seek(int stream, int64_t time) {
    const double seconds = double(time) * streams_.at(size_t(stream)).timeBase.AsDouble();
    for (current_ = links_.size() - 1; current_ > 0 && links_[current_].start > seconds;) --current_;
    const Link& link = links_[current_];
    const auto own = size_t(std::ranges::find(link.streams, stream) - link.streams.begin());
    CloseCurrentLink();
    cutStreams_.clear();
    if (seconds <= link.start || own == link.streams.size() || !OpenCurrentLink()) return;
    if (demuxer_->Seek(int(own), ToTicks(seconds - link.shift, demuxer_->GetStreams().at(own).timeBase)))
        CloseCurrentLink();
}

const platform::CodecParameters& OggChain::GetCodec(int stream) const {
    const std::vector<int>& streams = links_[current_].streams;
    return demuxer_->GetStreams().at(size_t(std::ranges::find(streams, stream) - streams.begin())).codec;
}
