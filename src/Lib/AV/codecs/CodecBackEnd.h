// What the dispatcher asks of a codec.
#pragma once

#include "Lib/AV/codecs/CodecDescription.h"

#include <span>

namespace av {

/// Opened once, closed by its destructor. The operations are those of CodecInstance.h.
class CodecBackEnd {
public:
    CodecBackEnd() = default;
    virtual ~CodecBackEnd() = default;
    CodecBackEnd(const CodecBackEnd&) = delete;

    [[nodiscard]] virtual OSStatus Open(const CodecDescription& description) = 0;
    virtual int32_t ProcessFrame(std::span<const uint8_t> /*input*/, void* /*output*/) { return 0; }
    const CodecContext& GetContext() const { return context_; }

protected:
    CodecContext context_;
};

}  // namespace av
