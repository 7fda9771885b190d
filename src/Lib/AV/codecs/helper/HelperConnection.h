// One decoder's session with a helper.
#pragma once

#include "Lib/AV/codecs/helper/HelperService.h"
#include "platform/process/SharedMemory.h"

#include <map>

namespace av {

struct HelperPicture {
    HelperReply reply = {};
    std::shared_ptr<const platform::SharedMemory> region;  // none without a picture; outlasts the helper

    /// Null unless all these rows lie inside the region: the helper has read a stranger's file.
    const uint8_t* GetPlane(int plane, int64_t bytesPerRow, int64_t rows, int64_t rowBytes) const;
};

/// For one thread at a time. A helper that doesn't answer for some seconds is ended, and counts as dead;
/// after kErrHelperDied the connection is of no more use. Requests come with their family's own fields filled
/// in.
class HelperConnection {
public:
    explicit HelperConnection(HelperService& service);
    ~HelperConnection();

    OSStatus CheckIn(const HelperRequest& request);
    /// Of the first `length` bytes of the input; none drains.
    OSStatus Decode(HelperRequest request, const std::shared_ptr<platform::SharedMemory>& input,
                    size_t length, HelperPicture& picture);
    /// The picture that the decoder refers to at present.
    OSStatus FetchPicture(HelperPicture& picture);

private:
    OSStatus Exchange(OSType operation, HelperRequest request, const platform::Descriptor* attachment,
                      HelperPicture& picture);
    OSStatus MapReplyRegion(const platform::Descriptor& attachment, HelperPicture& picture);

    HelperService& service_;
    std::optional<HelperService::Link> link_;
    const int32_t token_;
    bool isCheckedIn_ = false, wasDelayed_ = false;
    std::shared_ptr<platform::SharedMemory> sharedInput_;  // the one that the helper has mapped
    std::map<uint64_t, std::shared_ptr<const platform::SharedMemory>> regions_;
};

}  // namespace av
