#include "movies/DataReference.h"

#include "core/BitStream.h"
#include "core/Errors.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr size_t kMemoryHeader = 13;  // no handle, no name, and the header of a 'data' atom

}  // namespace

DataReference DataReference::ForFile(const TFSSpec& file, uint32_t attributes) {
    std::vector<uint8_t> alias;
    if (const OSStatus status = file.MakeAlias(alias)) ThrowLException(status);
    return {FourCC("alis"), Handle(std::move(alias)), attributes};
}

DataReference DataReference::ForMemory(std::span<const uint8_t> bytes) {
    std::vector<uint8_t> block(kMemoryHeader + bytes.size());
    CBitStream header(block.data() + 5, 8);
    header.PutBits(32, uint32_t(bytes.size() + 8));
    header.PutBits(32, FourCC("data"));
    std::copy(bytes.begin(), bytes.end(), block.begin() + kMemoryHeader);
    return {FourCC("hndl"), Handle(std::move(block))};
}

TFSSpec DataReference::GetFile() const {
    if (type == FourCC("alis")) return TFSSpec::FromAlias(handle.GetBytes());
    if (type != FourCC("url ")) return {};
    const auto* text = reinterpret_cast<const char*>(handle.GetData());
    return TFSSpec(std::string(text, strnlen(text ? text : "", handle.GetSize())));
}

SampleData::SampleData(const DataReference& reference) {
    if (reference.type == FourCC("hndl")) {
        memory_ = reference.handle;
        if (memory_.GetSize() < kMemoryHeader) ThrowLException(kErrBadParameter);
        length_ = GetLength();
        return;
    }
    if (reference.type != FourCC("alis") && reference.type != FourCC("url "))
        ThrowLException(kErrBadParameter);
    const TFSSpec file = reference.GetFile();
    if (!file.IsValid()) ThrowLException(kErrNotFound);
    file_ = std::make_unique<CBigFile>(file);
    file_->OpenDataFork();
    length_ = GetLength();
}

int64_t SampleData::GetLength() {
    return file_ ? file_->GetLength() : int64_t(memory_.GetSize() - kMemoryHeader);
}

void SampleData::Read(int64_t offset, std::span<uint8_t> bytes) {
    if (file_) return file_->ReadAt(bytes.data(), bytes.size(), offset);
    const std::span<const uint8_t> data = memory_.GetBytes().subspan(kMemoryHeader);
    if (offset < 0 || size_t(offset) > data.size() || bytes.size() > data.size() - size_t(offset))
        ThrowLException(kErrEndOfFile);
    std::copy_n(data.begin() + offset, bytes.size(), bytes.begin());
}
