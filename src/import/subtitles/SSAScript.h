// SubStation Alpha (v4.00) and Advanced SubStation (v4.00+) scripts.
#pragma once

#include "import/subtitles/SubtitleCueList.h"

#include <map>
#include <string>
#include <string_view>
#include <vector>

/// A style's or an event's fields by the names of its section's format line.
using SSARecord = std::map<std::string, std::string, std::less<>>;

struct SSAScript {
    std::vector<SSARecord> styles, events;
    int pictureHeight = 288;  // that the sizes of fonts are meant for
    std::string header;       // everything before the events
};
SSAScript ParseSSAScript(std::string_view text);

/// Of what LoadTextLines gives: the script's events as cues in hundredths of a second; answers its header.
std::string ReadSSAFile(std::string_view text, SubtitleCueList& cues);

/// One event in the form that containers carry
/// ("ReadOrder,Layer,Style,Name,MarginL,MarginR,MarginV,Effect,Text") as a cue with the markup of
/// TimedText.h. Drawings are left out.
void AddSSAEvent(std::string_view event, const std::vector<SSARecord>& styles, int64_t start, int64_t end,
                 SubtitleCueList& cues);

/// "h:mm:ss.ff" in units of which a second has that many; the fraction counts as a plain number of them. 0
/// for what is no time.
int64_t ParseSSATime(std::string_view text, int64_t unitsPerSecond, bool allowSign = false);
