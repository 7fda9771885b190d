// Between the samples of movies and the decoders: says what a sample description means to a decoder, and
// turns sample bytes into the packets that it wants.
#pragma once

#include "core/Status.h"
#include "platform/codecs/Decoders.h"

#include <memory>
#include <span>
#include <vector>

class SampleAdapter {
public:
    /// The media type is 'vide' or 'soun'. Null and kErrNoVideoDecoder when no decoder serves the
    /// description.
    static std::unique_ptr<SampleAdapter> Create(OSType mediaType, std::span<const uint8_t> description,
                                                 OSStatus* status = nullptr);
    virtual ~SampleAdapter() = default;

    const platform::CodecParameters& GetParameters() const { return parameters_; }
    /// The unit of the samples' times, for decoders that must know it. Before a decoder is opened.
    void SetTimeBase(platform::Rational timeBase) { parameters_.timeBase = timeBase; }

    void SetSampleRate(int rate) { parameters_.sampleRate = rate; }  // likewise

    /// The packets that a sample completes: itself as a rule, none while a frame goes on in the next sample,
    /// or several. They carry the sample's times; packets after the first in a sample have none. Samples of
    /// constant size (PCM) may come many at a time.
    virtual std::vector<platform::Packet> Convert(const platform::Packet& sample) { return {sample}; }
    virtual std::vector<platform::Packet> Finish() { return {}; }  // at the end of the track
    virtual void Flush() {}                                        // before samples of another place

protected:
    explicit SampleAdapter(platform::CodecParameters parameters) : parameters_(std::move(parameters)) {}
    platform::CodecParameters parameters_;
};

/// The decoder for a description: the program's own where it has registered one for the format (see
/// Components.h), else the platform's.
std::unique_ptr<platform::VideoDecoder> OpenVideoDecoder(const SampleAdapter& adapter, OSType format,
                                                         const platform::VideoDecoderOptions& options,
                                                         OSStatus* status = nullptr);
std::unique_ptr<platform::AudioDecoder> OpenAudioDecoder(const SampleAdapter& adapter, OSType format,
                                                         OSStatus* status = nullptr);
