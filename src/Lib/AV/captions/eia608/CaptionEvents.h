// What the caption decoder tells whoever keeps the caption screen.
#pragma once

#include "core/Status.h"

#include <cstddef>
#include <optional>

struct Notification;

namespace av {

/// In text mode the channels are reported as 16 times these: T1 to T4.
enum CaptionChannel : int32_t { kCC1 = 2, kCC2 = 4, kCC3 = 8, kCC4 = 16 };

constexpr int kCaptionRows = 15, kCaptionColumns = 32;

/// The miscellaneous control codes of EIA-608, and two that only events have.
enum CaptionCode : int32_t {
    kResumeCaptionLoading = 0x20,
    kBackspace = 0x21,
    kDeleteToEndOfRow = 0x24,
    kRollUp2 = 0x25,
    kRollUp3 = 0x26,
    kRollUp4 = 0x27,
    kFlashOn = 0x28,
    kResumeDirectCaptioning = 0x29,
    kTextRestart = 0x2A,
    kResumeTextDisplay = 0x2B,
    kEraseDisplayedMemory = 0x2C,
    kCarriageReturn = 0x2D,
    kEraseNonDisplayedMemory = 0x2E,
    kEndOfCaption = 0x2F,
    kTextRestartEvent = 0x30,
    kPreambleEvent = 0x31,
};

struct CaptionCell {
    static constexpr char16_t kAttributeSpace = 1;  // shown as a space; its attributes hold behind it
    static constexpr char16_t kFullBlock = u'█';

    char16_t character = 0;       // 0: empty
    uint8_t row = 0, column = 0;  // from 1
    int32_t color = 0;            // white, green, blue, cyan, red, yellow, magenta
    uint8_t underline = 0, flash = 0, italic = 0, unused = 0;

    bool operator==(const CaptionCell&) const = default;
};

struct CaptionEraseRequest {
    int32_t row = 0, column = 0;
    uint8_t toEnd = 0, unused[3] = {};  // to the end of the row, or the one cell
    int32_t channel = 0;
};

/// Travels as the bytes of a notification.
struct tClosedCaptionEventData {
    static constexpr OSType kTag = FourCC("gorm");
    enum Kind : OSType {
        kCharacter = FourCC("CCd_"),
        kErase = FourCC("CCea"),
        kControl = FourCC("CCc_"),
        kReset = FourCC("CCrr"),
    };

    OSType tag = kTag;
    Kind kind = kReset;
    CaptionCell cell = {};
    CaptionEraseRequest erase = {};
    int32_t code = 0;
    int32_t channel = 0;
    int32_t reference = 0;  // whom it is for
    int64_t time = 0;       // continuous time
};
static_assert(sizeof(tClosedCaptionEventData) == 56 && offsetof(tClosedCaptionEventData, erase) == 20 &&
              offsetof(tClosedCaptionEventData, code) == 36);

inline constexpr const char* kClosedCaptionNotification = "GorimClosedCaptionEvent";

/// From any thread; the observers hear it on the main thread, in this order.
void PostCCEvent(const tClosedCaptionEventData& event);
std::optional<tClosedCaptionEventData> ReadCCEvent(const Notification& notification);

}  // namespace av
