// The base of the program's own audio decoder components ('adec'), and their face towards the movie pipeline.
// Operations throw an LException of one of the codes below.
#pragma once

#include "core/ByteReader.h"
#include "core/Status.h"
#include "platform/codecs/Decoders.h"
#include "platform/codecs/Speakers.h"

#include <functional>
#include <optional>
#include <span>
#include <variant>
#include <vector>

namespace av {

inline constexpr OSStatus kErrCodecState = FourCC("!stt");  // not while initialized, or not before
inline constexpr OSStatus kErrCodecPropertySize = FourCC("!siz");
inline constexpr OSStatus kErrCodecFormat = FourCC("!dat");
inline constexpr OSStatus kErrCodecBufferSize = FourCC("!buf");
inline constexpr OSStatus kErrCodecReadOnly = FourCC("nope");
inline constexpr OSStatus kErrCodecUnknownProperty = FourCC("who?");

struct ACFormat {
    static constexpr uint32_t kPackedFloat = 9, kPackedInteger = 12;

    double sampleRate = 0;  // in lists of supported formats 0 is any
    OSType formatID = 0;
    uint32_t flags = 0;
    int32_t framesPerPacket = 0;
    int32_t channels = 0;
    int32_t bitsPerChannel = 0;

    static constexpr ACFormat PCM(bool isFloat, double sampleRate = 0, int32_t channels = 0) {
        return {sampleRate, FourCC("lpcm"), isFloat ? kPackedFloat : kPackedInteger,
                1,          channels,       isFloat ? 32 : 16};
    }
    bool IsFloat() const { return flags == kPackedFloat; }
    bool operator==(const ACFormat&) const = default;
};

struct ACPacketDescription {
    size_t offset = 0, size = 0;
};
struct ACAppended {
    size_t bytes = 0, packets = 0;
};
struct ACProduced {
    enum Status { kSuccess = 2, kSuccessHasMore = 3, kNeedsMoreInput = 4 };
    size_t bytes = 0;
    Status status = kNeedsMoreInput;
    bool isLost = false;  // silence in the place of a damaged frame
};
using ACProperty = std::variant<uint32_t, double, std::string, std::vector<uint32_t>>;
struct ACPropertyInfo {
    size_t size = 0;  // of the value, in bytes
    bool isWritable = false;
};

/// For one thread at a time. Decodes into 16-bit or float samples at the input's rate: 32, 44.1 or 48 kHz.
class ACBaseCodec {
public:
    virtual ~ACBaseCodec() = default;

    const std::vector<ACFormat>& GetSupportedInputFormats() const { return supportedInputs_; }
    static std::vector<ACFormat> GetSupportedOutputFormats() {
        return {ACFormat::PCM(true), ACFormat::PCM(false)};
    }
    const ACFormat& GetInputFormat() const { return input_; }
    const ACFormat& GetOutputFormat() const { return output_; }
    /// The output takes its rate and channel count.
    void SetInputFormat(const ACFormat& format);
    void SetOutputFormat(const ACFormat& format);
    virtual std::vector<uint8_t> GetMagicCookie() const = 0;
    size_t GetMagicCookieSize() const { return GetMagicCookie().size(); }
    virtual void SetMagicCookie(std::span<const uint8_t> cookie) = 0;
    /// In the order of the output's channels.
    virtual std::vector<platform::Speaker> GetSpeakers() const;

    virtual ACProperty GetProperty(OSType id) const;
    ACPropertyInfo GetPropertyInfo(OSType id) const;
    /// Only the bit rate, 'brat', can be set.
    void SetProperty(OSType id, const ACProperty& value);

    /// What isn't given stays as it was set.
    virtual void Initialize(const std::optional<ACFormat>& input, const std::optional<ACFormat>& output,
                            std::span<const uint8_t> cookie);
    void Uninitialize();
    bool IsInitialized() const { return isInitialized_; }

    /// The most bytes of a packet.
    virtual size_t GetInputBufferSize() const = 0;
    /// The bytes that were appended and aren't decoded yet.
    virtual size_t GetUsedInputBufferSize() const = 0;
    /// Without descriptions the bytes are one packet.
    virtual ACAppended AppendInputData(std::span<const uint8_t> data,
                                       std::span<const ACPacketDescription> packets) = 0;
    /// At most one packet's samples.
    virtual ACProduced ProduceOutputPackets(std::span<uint8_t> output) = 0;
    /// Forgets input and output that wait.
    virtual void Reset() = 0;

protected:
    /// Stereo at 44.1 kHz of the first format, into floats.
    explicit ACBaseCodec(std::vector<ACFormat> supportedInputs);
    void RequireInitialized(bool isInitialized) const;
    virtual uint32_t GetFramesPerPacket() const = 0;
    /// Of those that the coding has, in rising order.
    virtual std::span<const uint32_t> GetBitRates() const = 0;
    uint32_t GetBitRate() const { return bitRate_; }
    /// Takes the nearest one; the default for a rate outside their range.
    void ApproachBitRate(uint64_t bitRate);

    // A cookie is a row of atoms around a WAVEFORMATEX.
    /// The extension is what follows cbSize.
    std::vector<uint8_t> MakeCookie(OSType format, uint16_t formatTag, const ACFormat& audio,
                                    std::span<const uint8_t> extension) const;
    struct WaveFormat {
        OSType format = 0;
        uint16_t formatTag = 0;  // 0 when the cookie is cut off
        uint64_t bitRate = 0;
        ByteReader extension;
    };
    WaveFormat ReadCookie(std::span<const uint8_t> cookie) const;

private:
    static constexpr uint32_t kDefaultBitRate = 128000;

    std::vector<ACFormat> supportedInputs_;
    uint32_t bitRate_ = kDefaultBitRate;
    ACFormat input_, output_;
    bool isInitialized_ = false;
};

/// The input format that a packet needs; nothing for one that the component can't decode without a loss.
using ACPacketDescriber = std::function<std::optional<ACFormat>(std::span<const uint8_t> packet)>;

/// For ComponentRecord::openAudioDecoder. Follows changes of format; the packets that the describer refuses
/// go to the platform's decoder for the parameters.
std::unique_ptr<platform::AudioDecoder> MakeComponentAudioDecoder(
    std::unique_ptr<ACBaseCodec> codec, ACPacketDescriber describe,
    const platform::CodecParameters& parameters);

}  // namespace av
