/*
 * Splits a video stream at its start codes into units and joins these into pictures. ParseBuffer
 * passes a unit to HandleUnit once the next start code shows where it ends. Headers noted for the
 * coming picture gather in next_, while current_ is the picture whose bytes are still arriving.
 * BeginPicture cuts the current one just before the first of those headers and makes the new one
 * current. Finished pictures go to timer_, which delivers them through the parser.
 */
#include "Lib/AV/core/parsers/AVParserVideoBase.h"

#include "core/BitStream.h"
#include "core/MediaTime.h"

#include <algorithm>

namespace av {
namespace {

/// Two pictures of the largest size that level 4.2 of H.264 allows.
constexpr size_t kVideoCapacity = 16 << 20;
// The prefix of three bytes and the code byte that tells the unit's type.
constexpr size_t kStartCodeSize = 4;
constexpr size_t kMaxUserDataEntries = 64;
constexpr size_t kMaxSequenceHeaders = 4096;

}  // namespace

AVParserVideoBase::AVParserVideoBase(const AVParserParams& params)
    : AVParser(params, kVideoCapacity),
      timer_(tracker_, params.clampsTimeJumps,
             [this](TCounted<AVFrame> frame) { Deliver(std::move(frame)); }) {}

void AVParserVideoBase::ResetState() {
    timer_.Reset();
    isSynced_ = false;
    // The reset has already consumed the buffer, so the search starts with the next byte to come.
    // The saved sequence headers are kept, for a key picture that comes without its own.
    scanOffset_ = GetOffset();
    unitOffset_.reset();
    current_ = {};
    lostKeys_.Restart();
    latestCount_ = INT64_MIN;
    next_ = {};
}

size_t AVParserVideoBase::FindUnit(std::span<const uint8_t> bytes, size_t start) const {
    return FastFindStartCodePrefix(bytes, start);
}

void AVParserVideoBase::ParseBuffer() {
    while (!IsRestartRequested()) {
        // Fetched anew in each round, since handling a unit may emit a picture and consume its
        // bytes.
        const std::span<const uint8_t> bytes = GetBuffered();
        const int64_t end = GetOffset() + int64_t(bytes.size());
        const int64_t found = GetOffset() + int64_t(FindUnit(bytes, size_t(scanOffset_ - GetOffset())));
        if (found == end) {
            // The search must not go back into a start code already found: with one at 100 and the
            // buffer ending at 103, it stays at 103 rather than 101.
            scanOffset_ = std::max(scanOffset_, end - 2);  // a start code may lie across two packets
            return;
        }
        HandleUnitUpTo(found);
        unitOffset_ = found;
        scanOffset_ = found + 3;
    }
}

void AVParserVideoBase::HandleUnitUpTo(int64_t end) {
    // Taken out first, so that a unit is handled once. One that is shorter than its start code is
    // dropped.
    const std::optional<int64_t> offset = std::exchange(unitOffset_, std::nullopt);
    if (!offset || end - *offset < int64_t(kStartCodeSize)) return;
    const std::span<const uint8_t> bytes = GetBytes(*offset, end);
    HandleUnit({*offset, bytes[3], bytes.subspan(kStartCodeSize)});
}

std::span<const uint8_t> AVParserVideoBase::GetBytes(int64_t from, int64_t to) const {
    // Bytes that are already consumed are left out. The end must not lie before the current
    // offset, or the clamp has no valid range.
    from = std::clamp(from, GetOffset(), to);
    return GetBuffered().subspan(size_t(from - GetOffset()), size_t(to - from));
}

void AVParserVideoBase::Finish(Ending ending) {
    const int64_t end = GetOffset() + int64_t(GetBuffered().size());
    if (!IsRestartRequested()) HandleUnitUpTo(end);
    // If headers of another picture have begun, the current one is whole up to them, even when the
    // stream broke off. Otherwise its end may be missing, and it is emitted only after a complete
    // ending.
    if (next_.offset || ending == Ending::kComplete) EmitPicture(next_.offset.value_or(end));
    timer_.ReleaseAll();
}

void AVParserVideoBase::NoteHeader(int64_t offset) {
    // The first header counts: the new picture's bytes begin there.
    if (!next_.offset) next_.offset = offset;
}

void AVParserVideoBase::NoteSequenceStart(int64_t offset) {
    NoteHeader(offset);
    // Repeated headers before one picture are one random access point, and the callback is asked
    // once.
    if (HasSequenceStart()) return;
    next_.sequenceOffset = offset;
    NoteRandomAccessPoint();
}

void AVParserVideoBase::NoteKeyPicture(int64_t offset) {
    NoteHeader(offset);
    // Without saved headers the picture doesn't become a sequence start. With them it does, and
    // EmitPicture puts them in front of its payload.
    if (HasSequenceStart() || sequenceHeaders_.empty()) return;
    next_.areMissing = true;
    NoteSequenceStart(*next_.offset);
}

void AVParserVideoBase::SaveSequenceHeaders(int64_t end) {
    if (!HasSequenceStart() || next_.areMissing) return;
    const std::span<const uint8_t> bytes = GetBytes(*next_.sequenceOffset, end);
    // Cleared even if the new headers are too large, so that outdated ones aren't put before a
    // later picture.
    sequenceHeaders_.clear();
    if (bytes.size() <= kMaxSequenceHeaders) sequenceHeaders_.assign(bytes.begin(), bytes.end());
}

void AVParserVideoBase::AddUserData(std::span<const uint8_t> bytes) {
    if (next_.userData.size() < kMaxUserDataEntries) next_.userData.emplace_back(bytes.begin(), bytes.end());
}

void AVParserVideoBase::BeginPicture(int64_t offset, TCounted<AVFrameVideo> frame,
                                     const AVPictureOrder& order, double duration, const StreamGap& gap,
                                     bool hasExactNumbers) {
    NoteHeader(offset);
    // Looked up before EmitPicture, which consumes the previous picture and moves the offset.
    const bool followsLoss = FindGap(GetOffset(), offset + 1).has_value(),
               followsGap = followsLoss || gap.isOutOfStep;
    const bool followsJump = HasJump(GetOffset(), offset + 1) && gap.missingTime != 0.0;
    // Must come before the new headers are saved: the previous picture may still need the old ones
    // in front of it.
    EmitPicture(*next_.offset);
    SaveSequenceHeaders(offset);
    const std::optional<int64_t> predicted = timer_.Predict(order),
                                 stamp = TakeStamp(offset, order, duration);
    Headers headers = std::exchange(next_, {});

    const bool isKey = headers.sequenceOffset.has_value();
    if (frame && isKey) isSynced_ = true;
    // Pictures before the first key picture are left out. Without a current frame, the next
    // EmitPicture just drops their bytes.
    if (!frame || !isSynced_) return;
    const bool lacksPictures =
        followsGap && stamp && predicted &&
        BelongsToLostGroup(double(*stamp), double(*predicted), double(tracker_.GetLastTime()), duration);
    // Summed from durations rather than stamps, so the time doesn't leap with the stream.
    decodedSeconds_ += duration / kTicksPerSecond;
    const LostKeyPictures::Place place =
        lostKeys_.Add({.time = decodedSeconds_,
                       .isKey = isKey,
                       .lacksKey = (followsLoss && gap.isOutOfStep && hasExactNumbers) ||
                                   (followsGap && !isKey && (lacksPictures || followsJump)),
                       .lacksReference = followsLoss && gap.isDoubtful});
    if (place == LostKeyPictures::Place::kHidden) frame->SetSeekRole(AVSeekRole::PassedOver);
    // The decoder begins anew where pictures are missing. It would take those of another piece for old ones.
    const bool beginsGroup = isKey && frame->GetPictureType() == kPictureI;
    const bool isOtherPiece = beginsGroup && order.count < latestCount_;
    // Pictures within a group may come with a lower count than one before them, so the highest is
    // kept until a group begins.
    latestCount_ = beginsGroup ? order.count : std::max(latestCount_, order.count);
    const bool isElsewhere = followsJump && (followsGap || !hasExactNumbers);
    const bool beginsAnew = place == LostKeyPictures::Place::kBeginsAnew ||
                            (isKey && (lacksPictures || isElsewhere)) || isOtherPiece;
    frame->SetFlags((isKey ? AVFrame::kSequenceStart : 0u) | (beginsAnew ? AVFrame::kDiscontinuity : 0u));
    // Behind the zero that may precede the start code, in the packet before.
    frame->SetIndexTime(GetIndexTime(headers.sequenceOffset.value_or(*headers.offset) + 1));
    current_ = {std::move(frame), order, duration, stamp, std::move(headers.userData)};
    lacksHeaders_ = headers.areMissing;
}

/// A packet that begins between a picture's first header and its picture code is stamped for that picture by
/// the standard, and for the next one by some multiplexers. Without earlier times to tell which, its stamp is
/// of no use.
std::optional<int64_t> AVParserVideoBase::TakeStamp(int64_t offset, const AVPictureOrder& order,
                                                    double duration) {
    if (const std::optional<int64_t> stamp = timeStamps_.Take(*next_.offset)) return stamp;
    // With pictures of 40 ms, a stamp 5 ms from the prediction is used. One that is 40 ms off
    // isn't taken, so it remains for the next picture.
    const std::optional<int64_t> stamp = timeStamps_.Peek(offset), predicted = timer_.Predict(order);
    if (stamp && predicted && double(std::abs(*stamp - *predicted)) > duration / 2) return std::nullopt;
    timeStamps_.Take(offset);
    // Without a prediction the stamp has been removed but isn't used.
    return predicted ? stamp : std::nullopt;
}

void AVParserVideoBase::ContinuePicture(int64_t offset) {
    // What was noted since belongs to the current picture. Its stamp is taken out so that the next
    // picture doesn't get it, and with next_ empty the bytes stay in the current payload.
    timeStamps_.Take(next_.offset.value_or(offset));
    std::ranges::move(next_.userData, std::back_inserter(current_.userData));
    next_ = {};
}

void AVParserVideoBase::EmitPicture(int64_t end) {
    const auto size = size_t(std::max<int64_t>(end - GetOffset(), 0));
    // Nothing to emit: the bytes before the next picture are dropped.
    if (!current_.frame) return Consume(size);
    CutPayload(*current_.frame, size);
    if (lacksHeaders_) current_.frame->PrependPayload(sequenceHeaders_);
    timer_.Add(std::exchange(current_, {}));
}

AVColorSpace AVParserVideoBase::ColorSpaceOf(int32_t matrixCoefficients, bool isFullRange, int32_t height) {
    const bool saysBT601 = matrixCoefficients == 5 || matrixCoefficients == 6;
    // Coefficients other than 1, 5 and 6 leave the choice to the height: 720 lines give BT.709,
    // 576 give BT.601.
    const bool isBT709 = matrixCoefficients == 1 || (!saysBT601 && height >= 720);
    if (isFullRange) return isBT709 ? kColorBT709Full : kColorBT601Full;
    return isBT709 ? kColorBT709 : kColorBT601;
}

}  // namespace av
