// The support library: a bundle among the encoder component's resources that decodes everything for which no
// other back-end is chosen.
#pragma once

#include "Lib/AV/codecs/CodecBackEnd.h"

extern "C" {
/// The handle is the library's context; null for a description that it can't serve.
av::CodecContext* MPEG4LibInit(const av::CodecDescription* description);
/// As CodecInstanceProcessFrame.
int64_t MPEG4LibDecode(av::CodecContext* handle, const uint8_t* input, int32_t length, void* output);
int32_t MPEG4LibClose(av::CodecContext* handle);
/// The library has no encoder: kErrBadParameter.
int64_t MPEG4LibEncode(av::CodecContext* handle, const uint8_t* input, int32_t length, void* output);
/// Starts anew, for another place in the stream.
int32_t MPEG4LibFlush(av::CodecContext* handle);
/// Above 0, codecs that don't open are told on stderr.
void MPEG4LibSetLogLevel(int32_t level);
}

namespace av {

/// Once per process; kErrNotFound when the bundle or one of its six entry points is missing.
OSStatus LoadMPEG4Library();

class MPEG4LibraryBackEnd : public CodecBackEnd {
public:
    ~MPEG4LibraryBackEnd() override;
    OSStatus Open(const CodecDescription& description) override;
    int32_t ProcessFrame(std::span<const uint8_t> input, void* output) override;

private:
    CodecContext* handle_ = nullptr;
};

}  // namespace av
