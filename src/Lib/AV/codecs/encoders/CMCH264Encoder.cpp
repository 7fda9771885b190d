/*
 * Drives a vendor's H.264 library whose functions are looked up by name at run time. Start has the
 * library fill in its defaults, lays the plan over them, creates the encoder and reads its
 * parameter sets. From then on Encode only pushes pictures: the results come back through the
 * callbacks of CMCOutput, which gathers bytes into an access unit until its times arrive, and then
 * calls Write. Write puts in the changed SPS, joins field pairs and passes the frame to AddOutput.
 */
#include "Lib/AV/codecs/encoders/CMCH264Encoder.h"

#include "Lib/AV/codecs/CodecBundle.h"
#include "core/Errors.h"
#include "media/bitstream/H264AnnexB.h"
#include "platform/base/ApplicationFolder.h"

#include <algorithm>
#include <bit>
#include <thread>
#include <utility>

namespace av {
namespace {

// The pointers may be used only when isLoaded is true. Binding stops at the first name that is
// missing, which leaves the later pointers null.
struct EntryPoints {
    decltype(h264OutVideoDefaults)* defaults = nullptr;
    decltype(h264OutVideoChkSettings)* check = nullptr;
    decltype(h264OutVideoNew)* create = nullptr;
    decltype(h264OutVideoInit)* init = nullptr;
    decltype(h264OutVideoGetParSets)* getParameterSets = nullptr;
    decltype(h264OutVideoPutFrameV)* putFrame = nullptr;
    decltype(h264OutVideoFlush)* flush = nullptr;
    decltype(h264OutVideoDone)* done = nullptr;
    decltype(h264OutVideoFree)* free = nullptr;
    bool isLoaded = false;

    EntryPoints() {
        const CodecLibrary library = CodecLibrary::Private("mc_enc_avc.framework", platform::GetMainBundle());
        isLoaded =
            library.Bind("h264OutVideoDefaults", defaults) &&
            library.Bind("h264OutVideoChkSettings", check) && library.Bind("h264OutVideoNew", create) &&
            library.Bind("h264OutVideoInit", init) &&
            library.Bind("h264OutVideoGetParSets", getParameterSets) &&
            library.Bind("h264OutVideoPutFrameV", putFrame) && library.Bind("h264OutVideoFlush", flush) &&
            library.Bind("h264OutVideoDone", done) && library.Bind("h264OutVideoFree", free) &&
            library.Has({"h264OutVideoPerformance", "h264OutVideoPutFrame", "h264OutVideoGetMaxBitrate",
                         "h264OutVideoUpdateSettings", "h264OutVideoGetVBVState"});
    }
};

// The first call loads the library, and the language lets only one thread do it. A failure is kept
// as well, so later calls don't try again.
const EntryPoints& GetLibrary() {
    static const EntryPoints library;
    return library;
}

struct Level {
    int32_t level_idc, maxBitRate, maxBufferSize;  // in 1000 bits
};
/// ITU-T H.264, table A-1
constexpr Level kLevels[] = {
    {10, 64, 175},      {11, 192, 500},     {12, 384, 1000},    {13, 768, 2000},      {20, 2000, 2000},
    {21, 4000, 4000},   {22, 4000, 4000},   {30, 10000, 10000}, {31, 14000, 14000},   {32, 20000, 20000},
    {40, 20000, 25000}, {41, 50000, 62500}, {42, 50000, 62500}, {50, 135000, 135000}, {51, 240000, 240000}};

// Takes the first level whose limit lies strictly above the rate: 3999999 gives level 21, but
// 4000000 gives 30, as 21 and 22 both end there. The search stops one short of the end, so a rate
// above all limits gets the last level.
const Level& FindLevel(int32_t bitRate) {
    return *std::find_if(kLevels, std::end(kLevels) - 1,
                         [&](const Level& level) { return level.maxBitRate * 1000 > bitRate; });
}

/// What the HRD parameters can say: 16 significant bits, above the lowest ones.
int32_t CutToSignificantBits(int64_t value, int lowBits) {
    // Rounds down, so the result never exceeds a positive request; a negative one becomes 0. With
    // 6 low bits, 2000000 passes unchanged as 31250 * 64, while 5000000 has 23 bits, loses 7 and
    // becomes 4999936.
    const auto positive = uint32_t(std::clamp<int64_t>(value, 0, INT32_MAX));
    const int shift = std::max(lowBits, int(std::bit_width(positive)) - 16);
    return int32_t(positive >> shift << shift);
}

int32_t GetSearchRange(int32_t level, int32_t scale) {
    // The scale counts in 1024ths. At level 31, a scale of 512 gives 256, 1024 gives 511 because
    // of the upper bound, and 0 gives 10.
    const int64_t range = level < 11 ? 64 : level <= 20 ? 128 : level <= 30 ? 256 : 512;
    return int32_t(std::clamp<int64_t>(range * scale / 1024, 10, range - 1));
}

}  // namespace

OSStatus LoadMCH264EncoderLibrary() {
    return GetLibrary().isLoaded ? noErr : kErrNotFound;
}

// Expects settings that already hold the library's defaults: fields not set here keep them, and
// countsBufferInBytes is read from them.
void ApplyEncoderPlan(const CodecDescription& description, const EncoderPlan& plan,
                      VendorEncoderSettings& settings) {
    using enum VendorEncoderSettings::Interlacing;
    const CodecEncoderParameters& wanted = description.encoder;
    const int32_t mode = plan.isSmall ? 0 : description.fields.interlaced;
    // The description's numbers and the library's are swapped, 2 against 1 for field pictures, so
    // the mode can't simply be copied.
    settings.interlacing = mode == 2 ? kFieldPictures : mode == 1 ? kInterlacedFrames : kProgressive;
    settings.isTopFieldFirst = settings.interlacing != kProgressive;
    settings.width = description.width & ~1;
    // Interlaced heights go down to a multiple of 4, which leaves each field an even number of
    // lines for 4:2:0 chroma: 486 becomes 484.
    settings.height = description.height & (settings.interlacing != kProgressive ? ~3 : ~1);
    settings.frameRate = plan.frameRate;
    settings.frameRateNumerator = plan.frameRateFraction.numerator;
    settings.frameRateDenominator = plan.frameRateFraction.denominator;
    settings.sarWidth = plan.aspect.sar_width;
    settings.sarHeight = plan.aspect.sar_height;
    settings.bFrames = plan.bFrames;
    settings.keyFrameInterval = plan.keyFrameInterval;
    settings.idrInterval = plan.hasSingleIDR ? INT32_MAX : plan.keyFrameInterval;

    const Level& level = FindLevel(wanted.averageBitRate);
    settings.level = std::max(plan.isSmall ? 30 : 31, level.level_idc);
    settings.isMainProfile = !plan.isSmall;
    // The buffer is scaled by the level found for the rate, not by the raised one: 25000000 falls
    // in level 41 and gives 25000000 * 62500 / 50000 = 31250000 bits. The product needs 64 bits.
    const int64_t bufferBits = int64_t(wanted.averageBitRate) * level.maxBufferSize / level.maxBitRate;
    settings.bufferSize = CutToSignificantBits(settings.countsBufferInBytes ? bufferBits / 8 : bufferBits, 4);
    settings.bitRate = CutToSignificantBits(wanted.averageBitRate, 6);
    settings.peakBitRate = CutToSignificantBits(std::max(wanted.averageBitRate, wanted.peakBitRate), 6);
    settings.searchRange = GetSearchRange(settings.level, wanted.searchRangeScale);
    if (settings.level >= 40 || settings.height >= 720) {
        settings.slicesFollowRows = 1;
        settings.sliceCount = 4;
    }
    settings.hasTimingInfo = wanted.hasTimingInfo;
    settings.fixedFrameRate = wanted.fixedFrameRate;
    settings.vendorValue = wanted.vendorValue;
}

// The library knows only plain function pointers, so the lambdas capture nothing and find their
// object through `owner`. That address is why the object must not be copied or moved.
CMCOutput::CMCOutput(Writer write) : write_(std::move(write)) {
    static constexpr uint32_t kCapacity = 8 << 20;
    stream_.owner = this;
    stream_.freeSpace = stream_.chunkSize = [](VendorStream*) { return kCapacity; };
    // The first of two ways to write: the library borrows this buffer, fills it and confirms the
    // size. The pointer holds only until the next request, which may move the bytes.
    stream_.request = [](VendorStream* stream, uint32_t size) -> uint8_t* {
        if (size > kCapacity) return nullptr;
        Of(stream).requested_.resize(size);
        return Of(stream).requested_.data();
    };
    // Goes on through feed, so both ways of writing end in unit_. The size is limited to what was
    // lent.
    stream_.confirm = [](VendorStream* stream, uint32_t size) {
        const std::vector<uint8_t>& bytes = Of(stream).requested_;
        return stream->feed(stream, bytes.data(), std::min(size, uint32_t(bytes.size())));
    };
    stream_.feed = [](VendorStream* stream, const uint8_t* bytes, uint32_t length) {
        Of(stream).unit_.insert(Of(stream).unit_.end(), bytes, bytes + length);
        return length;
    };
    stream_.information = [](VendorStream* stream, uint32_t, uint32_t id, void* record, uint32_t size) {
        if (record && size == sizeof(VendorUnitInfo))
            Of(stream).Inform(id, *static_cast<VendorUnitInfo*>(record));
        return 0u;
    };
    // Nothing to release here, as the stream is a member of its owner.
    stream_.close = [](VendorStream*, int32_t) {};
    stream_.free = [](VendorStream*) {};
}

// Type and times can come together or apart. A type alone is only remembered; times close the
// access unit, so the type has to arrive before them. Times without any bytes write nothing.
void CMCOutput::Inform(uint32_t id, const VendorUnitInfo& info) {
    if (id == kVendorUnitType || id == kVendorUnitTypeAndTimes) info_.frameType = info.frameType;
    if (id != kVendorUnitTimes && id != kVendorUnitTypeAndTimes) return;
    info_.presentationTime = info.presentationTime;
    info_.decodeTime = info.decodeTime;
    if (!unit_.empty()) write_(std::exchange(unit_, {}), info_);
}

// Without an encoder the library may not even be loaded, so its pointers must not be touched.
// Members are destroyed after this body, which keeps output_ alive for the library's threads
// during the wait.
CMCH264Encoder::~CMCH264Encoder() {
    if (!encoder_) return;
    GetLibrary().done(encoder_, 1);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));  // the library doesn't wait for its threads
    GetLibrary().free(encoder_);
}

OSStatus CMCH264Encoder::Start(const CodecDescription& description, const EncoderPlan& plan) {
    const EntryPoints& library = GetLibrary();
    if (!library.isLoaded) return kErrEncoderNotLoaded;
    VendorEncoderSettings settings = {};
    library.defaults(&settings, plan.isSmall ? 0 : 2,
                     plan.frameRate == 25 || plan.frameRate == 50 || plan.frameRate == 12.5);
    ApplyEncoderPlan(description, plan, settings);
    library.check(LookUpVendorService, &settings, 3, nullptr);
    // Read after the check, which gets the settings writable.
    pairsFields_ = settings.interlacing == VendorEncoderSettings::kFieldPictures;

    encoder_ = library.create(LookUpVendorService, &settings, 0, -1, 0, 0);
    // Both forms of refusal become null, the only one that the destructor tests for.
    if (reinterpret_cast<intptr_t>(encoder_) == -1) encoder_ = nullptr;
    constexpr uint8_t kReserved[64] = {};
    // When init fails, encoder_ is kept for the destructor to free, while Encode and Finish do
    // nothing.
    isRunning_ = encoder_ && library.init(encoder_, output_.GetStream(), 0, kReserved) == 0;
    return isRunning_ ? ReadParameterSets() : kErrBadParameter;
}

OSStatus CMCH264Encoder::ReadParameterSets() {
    std::vector<uint8_t> sets(1024);
    auto length = int32_t(sets.size());
    if (const OSStatus status = GetLibrary().getParameterSets(encoder_, sets.data(), &length)) return status;
    sets.resize(std::min(size_t(length), sets.size()));

    const CodecEncoderParameters& wanted = context_.description.encoder;
    H264StreamInfo info;
    // Without timing, or with sets that can't be parsed, the library's own sets go into the record
    // and ownSPS_ stays empty, which turns off the replacement in Write.
    if (!wanted.hasTimingInfo || ParseH264AccessUnit(sets, info) != noErr) {
        avcC_ = BuildAVCCFromAnnexB(sets);
        return noErr;
    }
    info.sps.vui_parameters_present_flag = info.sps.timing_info_present_flag = true;
    info.sps.num_units_in_tick = uint32_t(wanted.numUnitsInTick);
    info.sps.time_scale = uint32_t(wanted.timeScale);
    info.sps.fixed_frame_rate_flag = wanted.fixedFrameRate != 0;
    // The library goes on writing its own SPS into the stream, so its exact bytes are kept for
    // Write to search for.
    ownSPS_ = info.sps.nalUnit;
    rewrittenSPS_ = WriteH264SequenceParameterSet(info.sps);
    avcC_ = BuildAVCCFromStreamInfo(info);
    return noErr;
}

void CMCH264Encoder::Encode(const CodecPicturePlanes& picture) {
    const uint8_t* const planes[] = {picture.y, picture.cb, picture.cr};
    const int32_t rowBytes[] = {int32_t(picture.yRowBytes), int32_t(picture.cbRowBytes),
                                int32_t(picture.crRowBytes)};
    if (!isRunning_) return;
    if (const OSStatus status = GetLibrary().putFrame(encoder_, planes, rowBytes,
                                                      IsInputPacked() ? FourCC("UYVY") : FourCC("I420")))
        ThrowLException(status);
}

void CMCH264Encoder::Finish() {
    if (isRunning_) GetLibrary().flush(encoder_);
}

void CMCH264Encoder::Write(std::vector<uint8_t> accessUnit, const VendorUnitInfo& info) {
    EncodedFrame frame = {std::move(accessUnit), info.frameType == 1, info.presentationTime, info.decodeTime};
    if (frame.isKeyFrame) {
        // An empty ownSPS_ matches as an empty range, so nothing is replaced. Otherwise the new
        // SPS goes in where the old one was erased; their lengths may differ.
        if (const auto own = std::ranges::search(frame.bytes, ownSPS_); !own.empty())
            frame.bytes.insert(frame.bytes.erase(own.begin(), own.end()), rewrittenSPS_.begin(),
                               rewrittenSPS_.end());
    }
    if (!pairsFields_) return AddOutput(std::move(frame));
    if (!firstField_) {
        firstField_ = std::move(frame);
        return;
    }
    // The pair keeps the first field's times and key flag, so a key field followed by a predicted
    // one still counts as a key frame.
    firstField_->bytes.insert(firstField_->bytes.end(), frame.bytes.begin(), frame.bytes.end());
    AddOutput(*std::exchange(firstField_, {}));
}

}  // namespace av
