// Content ratings: what a recording's programme guide says of a movie's audience, as the tag that players
// read ("system|label|score|annotation").
#pragma once

#include "core/text/TCFString.h"

#include <cstdint>
#include <string>

namespace ParentalControls {

/// The country whose age ratings apply to this person: "DE", "FR", "GB", "AU", "NZ" or empty.
const std::string& GetRatingRegion();

/// The tag for an age in years, a US television rating ("TV-14 (L)") or a US movie rating, whichever says
/// something first; empty when none does. What a plain age means depends on the region. Any thread.
TCFString MakeRatingText(int32_t age, const TCFString& tvRating, const TCFString& movieRating,
                         int64_t guideSourceID, const std::string& region = GetRatingRegion());

}  // namespace ParentalControls
