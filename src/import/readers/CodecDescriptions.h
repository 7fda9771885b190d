// The extensions that sample descriptions get from a container's private bytes of a codec. Readers of
// different containers share them.
#pragma once

#include "import/readers/ImporterMovieInfo.h"

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

/// What a codec is called in image descriptions; empty for most.
std::string_view GetCompressorName(OSType codec);

struct PrivateData {
    std::span<const uint8_t> bytes;
    uint16_t streamId = 0;  // of MPEG-4 descriptors
    uint32_t serial = 0;    // of Xiph streams
};

/// 'strf' with the whole Windows bitmap format. A code spelt 'theo' becomes 'XiTh', with its headers; true
/// then.
bool AddBitmapFormat(std::vector<uint8_t>& description, std::span<const uint8_t> format, uint32_t serial);
/// By the description's codec: 'avcC', 'esds', 'XdxT', 'RVex' … A codec that can't do without its private
/// data gets the code of its form without it.
void AddImagePrivateData(std::vector<uint8_t>& description, const PrivateData& data);

/// Whether an audio needs the second version of its description, for its channels or its rate.
bool NeedsSoundDescription2(const ImporterAudioInfo& info);
std::vector<uint8_t> MakeSoundDescription2(const ImporterAudioInfo& info, OSType format);

/// The 'wave' extension of AAC: the original format, and the elementary stream's descriptor.
void AddAACPrivateData(std::vector<uint8_t>& description, const PrivateData& config);
/// The AudioSpecificConfig of ISO/IEC 14496-3.
std::vector<uint8_t> MakeAudioSpecificConfig(int objectType, int sampleRate, int channels);
