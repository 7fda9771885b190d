// What ffprobe says of an elementary stream's pictures, whatever its version.
#pragma once

#include "support/Tools.h"

/// The pictures as `-show_frames` prints them, in the order of showing. "packet" is the number of its packet.
inline std::vector<ProbeRow> ProbeCodedPictures(const std::string& path) {
    std::map<std::string, std::string> numbers;  // by places in the file
    for (const ProbeRow& packet : ::Probe(path, "-show_entries packet=pos"))
        numbers.emplace(packet.at("pos"), std::to_string(numbers.size()));
    std::vector<ProbeRow> pictures = ::Probe(path, "-show_frames");
    std::erase_if(pictures, [](const ProbeRow& row) { return !row.contains("pict_type"); });
    for (ProbeRow& picture : pictures) picture["packet"] = numbers.at(picture.at("pkt_pos"));
    return pictures;
}

/// Frames a second, from the length of the first: for some codecs newer versions give the rate of the fields,
/// and the average is a guess.
inline double ProbeFrameRate(const std::string& path) {
    const auto read = [&](const std::string& section, const std::string& key) {
        return ::Probe(path, "-select_streams v -show_entries " + section + "=" + key).at(0).at(key);
    };
    const auto divide = [](const std::string& ratio) {
        return std::stod(ratio) / std::stod(ratio.substr(ratio.find('/') + 1));
    };
    const std::string duration = read("packet", "duration");
    return duration == "N/A" ? divide(read("stream", "r_frame_rate"))
                             : 1 / (std::stod(duration) * divide(read("stream", "time_base")));
}
