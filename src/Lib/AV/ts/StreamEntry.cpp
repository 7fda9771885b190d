/*
 * Walks the entries once and keeps the best score: 100 for an equal PID, 10 for the language, 1
 * for the key, so a stronger criterion outweighs all weaker ones together.
 */
#include "Lib/AV/ts/StreamEntry.h"

#include <algorithm>

namespace av {

int SelectPreferredStream(std::span<const AVStreamPIDEntry> items, const AVStreamPIDEntry& preference,
                          std::span<const int32_t> allowedKeys) {
    int best = -1, bestScore = -1;
    for (size_t i = 0; i < items.size(); ++i) {
        const AVStreamPIDEntry& item = items[i];
        const bool samePID = item.pid == preference.pid;
        if (samePID && preference.pid > 0) return int(i);
        if (std::find(allowedKeys.begin(), allowedKeys.end(), item.key) == allowedKeys.end()) continue;
        // Equal PIDs get this far only when both are 0 or negative.
        const int score = (samePID ? 100 : 0) +
                          (preference.language != 0 && preference.language == item.language ? 10 : 0) +
                          (preference.key == item.key ? 1 : 0);
        // Starting from -1 lets an allowed entry that scores 0 win, and the strict comparison
        // keeps the first of equals.
        if (score > bestScore) {
            best = int(i);
            bestScore = score;
        }
    }
    return best;
}

}  // namespace av
