#include "import/subtitles/SCCFile.h"

#include "core/MediaTime.h"

#include <charconv>
#include <optional>

namespace {

constexpr int64_t kTicksPerFrame = 3003;
constexpr size_t kMaxBytes = 1024;  // of one line
constexpr uint8_t kNothing = 0x80;  // a pair of these says nothing, with its parity

/// "00:00:01:15" or "00:00:01;15" and a blank behind it.
std::optional<int64_t> ParseTimeCode(std::string_view line) {
    if (line.size() < 11 || (line.size() > 11 && line[11] != ' ' && line[11] != '\t')) return std::nullopt;
    int parts[4];
    for (size_t i = 0; i < 4; ++i) {
        const char* const digits = line.data() + 3 * i;
        if (std::from_chars(digits, digits + 2, parts[i]).ptr != digits + 2) return std::nullopt;
        if (i < 3 && digits[2] != ':' && !(i == 2 && digits[2] == ';')) return std::nullopt;
    }
    return int64_t(parts[0] * 3600 + parts[1] * 60 + parts[2]) * kTicksPerSecond + parts[3] * kTicksPerFrame;
}

std::vector<uint8_t> ParsePairs(std::string_view text) {
    std::vector<uint8_t> bytes;
    while (bytes.size() < kMaxBytes) {
        text.remove_prefix(std::min(text.size(), text.find_first_not_of(" \t")));
        uint16_t pair = 0;
        if (text.size() < 4 || std::from_chars(text.data(), text.data() + 4, pair, 16).ptr != text.data() + 4)
            break;
        bytes.push_back(uint8_t(pair >> 8));
        bytes.push_back(uint8_t(pair));
        text.remove_prefix(4);
    }
    if (bytes.empty()) bytes = {kNothing, kNothing};
    return bytes;
}

}  // namespace

std::vector<SCCCaption> ReadSCCFile(std::string_view text) {
    std::vector<SCCCaption> captions;
    const size_t first = text.find_first_not_of(" \t\n");
    if (first == text.npos || text.compare(first, 18, "Scenarist_SCC V1.0") != 0) return captions;
    for (size_t start = 0, end; (end = text.find('\n', start)) != text.npos; start = end + 1) {
        std::string_view line = text.substr(start, end - start);
        line.remove_prefix(std::min(line.size(), line.find_first_not_of(" \t")));
        const std::optional<int64_t> time = ParseTimeCode(line);
        if (!time) continue;
        std::vector<uint8_t> bytes = ParsePairs(line.substr(11));
        if (captions.empty() && *time > 0) captions.push_back({0, 0, {kNothing, kNothing}});
        if (captions.empty() || *time > captions.back().time) {
            if (!captions.empty()) captions.back().duration = *time - captions.back().time;
            captions.push_back({*time, 0, std::move(bytes)});
        } else {
            captions.back().bytes.insert(captions.back().bytes.end(), bytes.begin(), bytes.end());
        }
    }
    if (!captions.empty()) captions.back().duration = int64_t(captions.back().bytes.size()) * kTicksPerFrame;
    return captions;
}
