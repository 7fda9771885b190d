// Cuts a video stream at its start codes. A subclass reads each unit and says where pictures begin.
#pragma once

#include "Lib/AV/core/parsers/AVParser.h"
#include "Lib/AV/core/parsers/AVPictureTimer.h"
#include "media/mpeg/AccessUnitSplitter.h"
#include "media/mpeg/splitting/LostKeyPictures.h"

namespace av {

class AVParserVideoBase : public AVParser {
public:
    explicit AVParserVideoBase(const AVParserParams& params);
    void SetForward(bool forward) override { timer_.SetForward(forward); }

protected:
    /// From a start code up to the next.
    struct Unit {
        int64_t offset;
        uint8_t code;                   // the byte behind 00 00 01
        std::span<const uint8_t> body;  // behind the code
    };

    virtual void HandleUnit(const Unit& unit) = 0;
    /// Where the next unit begins; the size of the bytes when they hold none.
    virtual size_t FindUnit(std::span<const uint8_t> bytes, size_t start) const;
    void ResetState() override;

    /// A header that belongs to the picture to come.
    void NoteHeader(int64_t offset);
    /// Likewise, and decoding can start with it.
    void NoteSequenceStart(int64_t offset);
    /// Decoding can start with the picture to come, if it gets the last sequence header where it has none.
    void NoteKeyPicture(int64_t offset);
    bool HasSequenceStart() const { return next_.sequenceOffset.has_value(); }
    /// For the picture to come.
    void AddUserData(std::span<const uint8_t> bytes);
    /// The picture before is complete. The offset is that of the code that a time stamp refers to. Without a
    /// frame the picture is skipped. Numbers are exact when they tell a lost reference for sure.
    void BeginPicture(int64_t offset, TCounted<AVFrameVideo> frame, const AVPictureOrder& order,
                      double duration, const StreamGap& gap = {}, bool hasExactNumbers = false);
    /// The headers since BeginPicture were those of its second field.
    void ContinuePicture(int64_t offset);
    /// The bytes of the picture to come, up to the offset.
    std::span<const uint8_t> GetBytes(int64_t from, int64_t to) const;
    AVFrameVideo* GetCurrentFrame() const { return current_.frame.get(); }

    static AVColorSpace ColorSpaceOf(int32_t matrixCoefficients, bool isFullRange, int32_t height);

private:
    void ParseBuffer() override;
    void Finish(Ending ending) override;
    void ReleaseHeldFrames() override { timer_.ReleaseAll(); }
    void HandleUnitUpTo(int64_t end);
    void SaveSequenceHeaders(int64_t end);
    void EmitPicture(int64_t end);
    std::optional<int64_t> TakeStamp(int64_t offset, const AVPictureOrder& order, double duration);

    AVPictureTimer timer_;
    bool isSynced_ = false;
    int64_t scanOffset_ = 0;
    std::optional<int64_t> unitOffset_;  // of the unit whose end is searched
    AVCodedPicture current_;
    bool lacksHeaders_ = false;  // the current picture
    LostKeyPictures lostKeys_;
    double decodedSeconds_ = 0;             // of all pictures so far
    int64_t latestCount_ = INT64_MIN;       // of showing, up to the last picture
    std::vector<uint8_t> sequenceHeaders_;  // the last ones, up to their picture
    struct Headers {
        std::optional<int64_t> offset, sequenceOffset;
        bool areMissing = false;
        std::vector<std::vector<uint8_t>> userData;
    } next_;
};

}  // namespace av
