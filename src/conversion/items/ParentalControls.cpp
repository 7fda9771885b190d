#include "conversion/items/ParentalControls.h"

#include "core/AppPreferences.h"
#include "core/Texts.h"

#include <optional>
#include <span>
#include <string_view>

namespace ParentalControls {
namespace {

/// One label of a rating system.
struct Label {
    std::string_view name;
    int32_t age;  // 6 to 18
    TextID displayText;
    std::string_view tag;  // without its annotation; empty when there is no tag
};
constexpr Label kUSMovies[] = {{"G", 6, texts::kRatingG, "mpaa|G|100"},
                               {"PG", 11, texts::kRatingPG, "mpaa|PG|200"},
                               {"PG-13", 13, texts::kRatingPG13, "mpaa|PG-13|300"},
                               {"R", 16, texts::kRatingR, "mpaa|R|400"},
                               {"NC-17", 18, texts::kRatingNC17, "mpaa|NC-17|500"}};
constexpr Label kUSTelevision[] = {{"TV-Y", 6, texts::kRatingTVY, "us-tv|TV-Y|100"},
                                   {"TV-Y7", 7, texts::kRatingTVY7, "us-tv|TV-Y7|200"},
                                   {"TV-G", 10, texts::kRatingTVG, "us-tv|TV-G|300"},
                                   {"TV-PG", 11, texts::kRatingTVPG, "us-tv|TV-PG|400"},
                                   {"TV-14", 14, texts::kRatingTV14, "us-tv|TV-14|500"},
                                   {"TV-MA", 16, texts::kRatingTVMA, "us-tv|TV-MA|600"}};
constexpr Label kCanadaEnglish[] = {{"E", 6, texts::kRatingCanadaE, ""},
                                    {"C", 7, texts::kRatingCanadaC, "ca-tv|C|100"},
                                    {"C8", 8, texts::kRatingCanadaC8, "ca-tv|C8|200"},
                                    {"G", 9, texts::kRatingCanadaG, "ca-tv|G|300"},
                                    {"PG", 11, texts::kRatingCanadaPG, "ca-tv|PG|400"},
                                    {"14+", 14, texts::kRatingCanada14, "ca-tv|14+|500"},
                                    {"18+", 18, texts::kRatingCanada18, "ca-tv|18+|600"}};
constexpr Label kCanadaFrench[] = {{"E", 6, texts::kRatingQuebecE, ""},
                                   {"G", 7, texts::kRatingQuebecG, "ca-tv|C|100"},
                                   {"8 ans+", 8, texts::kRatingQuebec8, "ca-tv|C8|200"},
                                   {"13 ans+", 13, texts::kRatingQuebec13, "ca-tv|14+|500"},
                                   {"16 ans+", 16, texts::kRatingQuebec16, "ca-tv|18+|600"},
                                   {"18 ans+", 18, texts::kRatingQuebec18, "ca-tv|18+|600"}};
// A label that several systems have counts for the first.
constexpr std::span<const Label> kSystems[] = {kUSMovies, kUSTelevision, kCanadaEnglish, kCanadaFrench};

/// What a plain age means in a region: the first row whose age isn't below it.
struct AgeTag {
    int32_t upTo;
    std::string_view tag;
};
constexpr AgeTag kGermany[] = {{6, "de-tv|Ab 6 Jahren|100"},
                               {12, "de-tv|Ab 12 Jahren|200"},
                               {16, "de-tv|Ab 16 Jahren|500"},
                               {18, "de-tv|Ab 18 Jahren|600"}};
constexpr AgeTag kFrance[] = {
    {10, "fr-tv|-10|100"}, {12, "fr-tv|-12|200"}, {16, "fr-tv|-16|500"}, {18, "fr-tv|-18|600"}};
constexpr AgeTag kBritain[] = {{6, "uk-tv|U|100"},
                               {10, "uk-tv|PG|200"},
                               {12, "uk-tv|12|300"},
                               {15, "uk-tv|15|350"},
                               {18, "uk-tv|18|400"}};
constexpr AgeTag kNewZealand[] = {{10, "nz-tv|G|100"},   {12, "nz-tv|PG|200"},  {13, "nz-tv|R13|325"},
                                  {15, "nz-tv|R15|350"}, {16, "nz-tv|R16|375"}, {18, "nz-tv|R18|400"}};
constexpr AgeTag kAustralia[] = {
    {10, "au-tv|G|100"}, {12, "au-tv|PG|200"}, {15, "au-tv|MA15+|375"}, {18, "au-tv|R18+|400"}};

std::string ComputeRegion() {
    const std::string localisation = GetText(texts::kLocalization).GetUTF8CString();
    if (localisation == "de") return "DE";
    if (localisation == "fr") return "FR";
    const std::string locale = GetAppleLocale().GetUTF8CString();  // as in "en_GB"
    const std::string country = locale.size() > 4 ? locale.substr(3, 2) : "";
    for (const char* known : {"GB", "AU", "NZ", "FR", "DE"}) {
        if (country == known) return country;
    }
    return "";
}

std::span<const AgeTag> AgeTagsFor(int64_t guideSourceID, const std::string& region) {
    if (guideSourceID == 101) return region == "NZ" ? std::span<const AgeTag>(kNewZealand) : kAustralia;
    if (guideSourceID != 4 && guideSourceID != 100) return {};
    if (region == "DE") return kGermany;
    if (region == "FR") return kFrance;
    if (region == "GB") return kBritain;
    return {};
}

TCFString WithAnnotation(std::string_view tag, const TCFString& annotation) {
    return tag.empty() ? TCFString() : TCFString(tag) + "|" + annotation;
}

TCFString TagForAge(int32_t age, int64_t guideSourceID, const std::string& region) {
    for (const AgeTag& row : AgeTagsFor(guideSourceID, region)) {
        if (age <= row.upTo) {
            return WithAnnotation(row.tag, TCFString::Format(GetText(texts::kRatingFromAge), age));
        }
    }
    return {};
}

/// The label without what follows a blank or a second hyphen: "TV-PG-D" is "TV-PG".
std::string CleanRatingLabel(const TCFString& text) {
    std::string label = text.GetUTF8CString();
    label = label.substr(0, label.find(' '));
    const size_t hyphen = label.find('-');
    return hyphen == std::string::npos ? label : label.substr(0, label.find('-', hyphen + 1));
}

TCFString TagForLabel(const TCFString& text, int64_t guideSourceID, const std::string& region) {
    std::string name = CleanRatingLabel(text);
    if (name.empty()) return {};
    if (name == "X") name = "NC-17";
    for (const std::span<const Label> system : kSystems) {
        for (const Label& label : system) {
            if (label.name == name) return WithAnnotation(label.tag, GetText(label.displayText));
        }
    }
    const int32_t age = TCFString(name).ToLong();
    return age > 5 ? TagForAge(age, guideSourceID, region) : TCFString();
}

}  // namespace

const std::string& GetRatingRegion() {
    static const std::string region = ComputeRegion();
    return region;
}

TCFString MakeRatingText(int32_t age, const TCFString& tvRating, const TCFString& movieRating,
                         int64_t guideSourceID, const std::string& region) {
    TCFString tag;
    const bool agesCount = guideSourceID != 7 && guideSourceID != 102 && guideSourceID != 103;
    if (age > 0 && agesCount) tag = TagForAge(age, guideSourceID, region);
    if (tag.IsEmpty()) tag = TagForLabel(tvRating, guideSourceID, region);
    if (tag.IsEmpty()) tag = TagForLabel(movieRating, guideSourceID, region);
    return tag;
}

}  // namespace ParentalControls
