// One picture: coded at first, with what its parser learnt, and later with the decoded picture attached.
#pragma once

#include "Lib/AV/core/frames/AVUserData.h"
#include "Lib/AV/mpegvideo/records/MDPlaneLayout.h"

namespace av {

class AVFrameVideo;
class AVImageBuffer;

/// Deinterlace modes for small and large pictures, and two fractions for the picture processing.
using AVVideoSettings = MDOutputMode;
/// The mode in which the display makes a picture of each field.
constexpr int32_t kDeinterlaceByWeave = 5;

struct AVVideoGeometry {
    int32_t width = -1, height = -1;
    double pixelRatio = -1;  // height / width of a pixel

    bool IsValid() const { return width >= 0 && height >= 0 && pixelRatio >= 0; }
    /// Height / width of the displayed picture.
    double GetDisplayAspect() const { return width > 0 ? pixelRatio * height / width : 0; }
    void SetDisplayAspect(double aspect) { pixelRatio = height > 0 ? aspect * width / height : 1; }
    bool operator==(const AVVideoGeometry&) const = default;
};

enum AVPictureType : int32_t { kPictureUnknown, kPictureI, kPictureP, kPictureB, kPictureNotCoded };

/// What a picture is to the seek that is under way. What refers to a lost key picture is always passed over.
enum class AVSeekRole {
    None,
    PassedOver,  // never shown: decoded only for the pictures that refer to it, and its buffer may stay empty
    Primer,      // never shown either, but the weave compares the next picture with it
    Candidate,   // the seek may end with it
};

enum AVColorSpace : int32_t { kColorBT601 = 16, kColorBT709, kColorBT601Full, kColorBT709Full };

enum AVAspectOverride : int32_t { kAspectAsCoded, kAspect4To3, kAspect14To9, kAspect16To9, kAspect9To4 };

/// H.264 and H.263 have each other's numbers among the frame types.
enum AVVideoIndex : int32_t {
    kVideoNone,
    kVideoMPEG12,
    kVideoMPEG4,
    kVideoH264,
    kVideoH263,
    kVideoVC1,
    kVideoYUV
};

/// What selects a decoder.
struct AVCodingInfo {
    AVVideoIndex videoIndex = kVideoNone;
    bool hasFieldPictures = false;
    bool isHighProfile = false;  // of H.264
    bool operator==(const AVCodingInfo&) const = default;
};

/// What a frame needs of its decoded picture; the base of AVImageBuffer.
class AVDecodedPicture : public virtual CCountedObject {
public:
    virtual const AVPictureInfo& GetPictureInfo() const = 0;
    virtual void SetTag(AVColorSpace colorSpace) = 0;
    /// The frame that carried the picture lets go of it.
    virtual void OnFrameReleased() = 0;
};

/// Measures how long frames take to decode. It holds no reference to a frame, and outlives those that name
/// it.
class AVFrameTimer {
public:
    virtual ~AVFrameTimer() = default;
    virtual void Start(AVFrameVideo& frame) = 0;
    /// Microseconds spent waiting for input.
    virtual void AddExcluded(int64_t microseconds) = 0;
    virtual void Stop() = 0;
    /// From the destructor of a frame that still names this timer.
    virtual void StopFor(AVFrameVideo& frame) = 0;
};

class AVFrameVideo : public AVFrame {
public:
    ~AVFrameVideo() override;

    virtual AVPictureType GetPictureType() const = 0;
    const char* GetPictureTypeLetter() const;
    virtual AVVideoGeometry GetGeometry() const = 0;
    virtual double GetFrameRate() const = 0;  // 0 or less: unknown
    virtual bool ForbidsOverscan() const { return false; }
    virtual bool IsTopFieldFirst() const { return true; }
    virtual bool IsInterlaced() const { return false; }
    virtual bool IsDroppable() const { return true; }
    /// Other pictures decode the same without it.
    virtual bool IsDisposable() const { return false; }
    virtual int32_t GetTemporalReference() const { return 0; }
    /// The decoded picture asks for kDeinterlaceByWeave.
    bool UsesWeave() const;

    // From the parser
    AVCodingInfo GetCodingInfo() const { return notes_.codingInfo; }
    void SetCodingInfo(const AVCodingInfo& info) { notes_.codingInfo = info; }
    bool IsFieldCoded() const { return notes_.codingInfo.hasFieldPictures; }
    AVColorSpace GetColorSpace() const { return notes_.colorSpace; }
    void SetColorSpace(AVColorSpace colorSpace) { notes_.colorSpace = colorSpace; }
    /// The number of pictures before this one in its second of the movie; -1 unknown.
    int64_t GetFrameInSecond() const { return notes_.frameInSecond; }
    void SetFrameInSecond(int64_t count) { notes_.frameInSecond = count; }
    const TCounted<AVUserData>& GetUserData() const { return userData_; }
    void SetUserData(TCounted<AVUserData> userData) { userData_ = std::move(userData); }

    // From the decoder. A clone has no picture and no timer.
    void SetImageBuffer(TCounted<AVDecodedPicture> picture, AVAspectOverride aspect = kAspectAsCoded);
    template <class Buffer = AVImageBuffer>
    Buffer* GetImageBuffer() const {
        return static_cast<Buffer*>(picture_.get());
    }
    double GetDisplayAspect() const { return notes_.displayAspect; }  // height / width
    int32_t GetDisplayWidth() const { return notes_.displayWidth; }
    int32_t GetDisplayHeight() const { return notes_.displayHeight; }
    AVAspectOverride GetAspectOverride() const { return notes_.aspectOverride; }
    void SetDecoderTimer(AVFrameTimer* timer) { timer_ = timer; }
    int64_t GetDecodeTime() const { return decodeTime_; }  // microseconds
    void SetDecodeTime(int64_t time) { decodeTime_ = time; }
    int64_t GetResetSeed() const { return notes_.resetSeed; }
    void SetResetSeed(int64_t seed) { notes_.resetSeed = seed; }
    int32_t GetDecodeIndex() const { return notes_.decodeIndex; }
    void SetDecodeIndex(int32_t generation) { notes_.decodeIndex = generation; }
    AVSeekRole GetSeekRole() const { return notes_.seekRole; }
    void SetSeekRole(AVSeekRole role) { notes_.seekRole = role; }
    bool IsPassedOver() const { return notes_.seekRole == AVSeekRole::PassedOver; }
    /// Shows one field, and lasts half as long as the frame that it was made of.
    bool IsSingleField() const { return notes_.isSingleField; }
    void SetSingleField(bool single) { notes_.isSingleField = single; }

    // Kept for consumers
    /// The window waits for the screen's refresh before it shows the picture.
    bool GetSyncToRefresh() const { return true; }
    /// Decoder adapters take it for their decode mode.
    int32_t GetPictureTag() const { return notes_.pictureTag; }
    void SetPictureTag(int32_t tag) { notes_.pictureTag = tag; }
    int64_t GetPictureValue() const { return notes_.pictureValue; }
    void SetPictureValue(int64_t value) { notes_.pictureValue = value; }

protected:
    AVFrameVideo(AVFrameType type, AVVideoIndex index) : AVFrame(type) {
        notes_.codingInfo.videoIndex = index;
    }
    AVFrameVideo(const AVFrameVideo& other);

private:
    void ComputeDisplayGeometry(const AVPictureInfo& info);

    struct Notes {
        AVCodingInfo codingInfo;
        AVColorSpace colorSpace = kColorBT601;
        AVAspectOverride aspectOverride = kAspectAsCoded;
        double displayAspect = 0;
        int32_t displayWidth = 0, displayHeight = 0, decodeIndex = 0, pictureTag = 0;
        int64_t resetSeed = 0, frameInSecond = -1, pictureValue = 0;
        bool isSingleField = false;
        AVSeekRole seekRole = AVSeekRole::None;
    } notes_;
    TCounted<AVUserData> userData_;
    TCounted<AVDecodedPicture> picture_;
    std::atomic<AVFrameTimer*> timer_ = nullptr;
    std::atomic<int64_t> decodeTime_ = 0;
};

/// A picture that the host hands over already decoded.
class AVFrameVideoYUV : public AVFrameVideo {
public:
    AVFrameVideoYUV() : AVFrameVideo(kFrameYUV, kVideoYUV) {}
    TCounted<AVFrame> Clone() const override { return MakeCounted<AVFrameVideoYUV>(*this); }

    AVPictureType GetPictureType() const override { return kPictureI; }
    AVVideoGeometry GetGeometry() const override { return geometry_; }
    double GetFrameRate() const override { return -1; }
    bool IsTopFieldFirst() const override { return isTopFieldFirst_; }
    bool IsInterlaced() const override { return isInterlaced_; }
    int32_t GetTemporalReference() const override { return 1; }

    void SetGeometry(const AVVideoGeometry& geometry) { geometry_ = geometry; }
    void SetTopFieldFirst(bool first) { isTopFieldFirst_ = first; }
    void SetInterlaced(bool interlaced) { isInterlaced_ = interlaced; }

private:
    AVVideoGeometry geometry_;
    bool isTopFieldFirst_ = true, isInterlaced_ = true;
};

}  // namespace av
