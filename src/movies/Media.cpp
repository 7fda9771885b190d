/*
 * Answers questions about a media's samples from one of two places: the sample table, or the
 * numbers stored with a demuxed stream, which win when they are set. The table is shared and
 * constant, so a change is made to a copy that then takes its place. Reading a sample leads from
 * the media time to a table entry, from there to its description, and from that to the data
 * reference whose file holds the bytes.
 */
#include "movies/Media.h"

#include "core/ByteReader.h"
#include "core/Errors.h"
#include "platform/codecs/Demuxer.h"

#include <algorithm>
#include <cstring>

namespace {

/// A field of a description's fixed part, which is in host order.
template <class Number>
Number ReadField(const Handle& description, size_t offset) {
    Number value = 0;
    // A field that reaches past the end reads as 0, which the callers take for missing. The copy
    // also works at offsets that aren't aligned for the type.
    if (offset + sizeof value <= description.GetSize())
        std::memcpy(&value, description.GetData() + offset, sizeof value);
    return value;
}

}  // namespace

Media::Media(OSType type, int32_t timeScale, DataReference data)
    : type_(type), timeScale_(timeScale), data_{std::move(data)}, samples_(std::make_shared<SampleTable>()) {
    // GetTimeCode divides by it.
    if (timeScale < 1) ThrowLException(kErrBadParameter);
}

int32_t Media::AddDataReference(DataReference reference) {
    data_.push_back(std::move(reference));
    // The new count is also the new reference's index, as they count from 1.
    return GetDataReferenceCount();
}

// There is always a first one to fall back on: the constructor puts it in, and no method takes any
// out.
const DataReference& Media::GetDataReference(int32_t index) const {
    // Some descriptions name none, or one that another file had.
    return index < 1 || index > GetDataReferenceCount() ? data_.front() : data_[size_t(index) - 1];
}

Handle Media::GetSampleDescription(int32_t index) const {
    return index >= 1 && index <= GetSampleDescriptionCount()
               ? samples_->GetSampleDescriptions()[size_t(index) - 1]
               : Handle();
}

int32_t Media::GetSampleDescriptionCount() const {
    return int32_t(samples_->GetSampleDescriptions().size());
}

void Media::SetSampleDescription(int32_t index, const Handle& description) {
    // Other movies may hold the same table. If the change throws, this media keeps the old one; if
    // it succeeds, references from an earlier GetSamples may dangle.
    auto changed = std::make_shared<SampleTable>(*samples_);
    changed->SetSampleDescription(index, description);
    samples_ = std::move(changed);
}

OSType Media::GetFormat() const {
    return ReadField<uint32_t>(GetSampleDescription(), 4);
}

void Media::AddSampleReferences(std::span<const SampleReference> references, const Handle& description,
                                std::span<const int64_t> displayOffsets) {
    if (!displayOffsets.empty() && displayOffsets.size() != references.size())
        ThrowLException(kErrBadParameter);
    auto changed = std::make_shared<SampleTable>(*samples_);
    // The offsets belong to the new entries alone, which begin at this index.
    const size_t first =
        changed->AddEntriesFromSampleRefs(references, changed->AddSampleDescription(description));
    changed->SetEntriesDisplayOffsets(first, displayOffsets);
    samples_ = std::move(changed);
}

int64_t Media::GetSampleCount() const {
    return demuxed_ ? demuxed_->sampleCount : samples_->GetSampleCount();
}

int64_t Media::GetDuration() const {
    return demuxed_ ? demuxed_->duration : samples_->GetDuration();
}

int64_t Media::GetDisplayStartTime() const {
    return demuxed_ ? demuxed_->startTime : samples_->GetDisplayStartTime();
}

// A demuxed stream has a single duration, so here it equals GetDuration.
int64_t Media::GetDisplayDuration() const {
    return demuxed_ ? demuxed_->duration : samples_->GetDisplayDuration();
}

bool Media::HasCharacteristic(OSType characteristic) const {
    const bool video = type_ == FourCC("vide");
    switch (characteristic) {
        case FourCC("eyes"):
            // Subtitles and captions count as seen, so they widen Movie::GetBox too.
            return video || type_ == FourCC("text") || type_ == FourCC("sbtl") || type_ == FourCC("clcp") ||
                   type_ == FourCC("flsh") || type_ == FourCC("qtz ");
        case FourCC("ears"):
            return type_ == FourCC("soun") || type_ == FourCC("musi");
        case FourCC("vfrr"):
            return video;
        default:
            return false;
    }
}

std::vector<uint8_t> Media::ReadFirstSample() const {
    if (!demuxed_) return ReadSample(0);
    OSStatus status = noErr;
    const auto demuxer = platform::Demuxer::Open(GetDataReference().GetFile().GetPOSIXPath(), {}, &status);
    if (demuxer) demuxer->SelectStreams({demuxed_->index});
    platform::Packet packet;
    // The first test is of Open's status, the later ones of Read's. The loop ends only with an
    // error, so there is one to throw when no packet of this stream came.
    while (status == noErr && (status = demuxer->Read(packet)) == noErr) {
        if (packet.stream == demuxed_->index) return {packet.Data().begin(), packet.Data().end()};
    }
    ThrowLException(status);
}

std::vector<uint8_t> Media::ReadSample(int64_t mediaTime) const {
    const std::optional<size_t> index = samples_->FindEntryShownAt(mediaTime);
    if (!index) ThrowLException(kErrBadParameter);
    const SampleTable::Entry entry = samples_->GetEntry(*index);
    // The reference's index lies at 14, behind size (4), format (4) and six zeros. A description
    // too short for it gives 0, and so the first reference.
    SampleData data(GetDataReference(ReadField<uint16_t>(GetSampleDescription(entry.descriptionIndex), 14)));
    // Checked before the buffer is made, so that a damaged size can't ask for more memory than the
    // file has bytes.
    if (entry.size > data.GetLength()) ThrowLException(kErrEndOfFile);
    std::vector<uint8_t> bytes(size_t(entry.size));
    data.Read(entry.offset, bytes);
    return bytes;
}

std::optional<TimeCode> Media::GetTimeCode(int64_t mediaTime) const {
    const bool wide = type_ == FourCC("tc64");
    if ((!wide && type_ != FourCC("tmcd")) || !samples_->GetEntryCount()) return std::nullopt;
    const std::optional<size_t> index = samples_->FindEntryAt(mediaTime);
    const SampleTable::Entry entry = samples_->GetEntry(*index);
    // Behind the 16 common bytes: reserved, flags, time scale, frame duration, frames a second.
    const Handle description = GetSampleDescription(entry.descriptionIndex);
    TimeCode code{0, ReadField<int32_t>(description, 24), ReadField<int32_t>(description, 28)};
    // Both are divisors, here or in GetSeconds.
    if (code.timeScale < 1 || code.frameDuration < 1) return std::nullopt;
    try {
        // A sample that can't be read, or is shorter than its number, means no time code rather
        // than an error for the caller.
        const std::vector<uint8_t> sample = ReadSample(mediaTime);
        ByteReader in(sample);
        code.frameNumber = wide ? int64_t(in.BE64()) : in.BE32();
        if (!in.IsGood()) return std::nullopt;
    } catch (const LException&) {
        return std::nullopt;
    }
    // One sample counts on for as long as it lasts.
    const int64_t framesSince = (mediaTime - entry.time) * code.timeScale / timeScale_ / code.frameDuration;
    code.frameNumber += std::max<int64_t>(framesSince, 0);
    return code;
}
