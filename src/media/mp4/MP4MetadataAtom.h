// The 'meta' atom that players read titles, show data, descriptions, cover art and ratings from: built, read
// and edited in one block of memory.
#pragma once

#include "core/Status.h"
#include "core/text/TCFString.h"
#include "platform/base/PropertyList.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

/// What the movie-information property list says; people are newline-separated lists.
struct MP4MovieInfo {
    int64_t fileSize = 0;
    TCFString flavor;
    bool highDefinition = false;
    TCFString screenFormat, soundtrack;
    TCFString cast, codirectors;
    TCFString copyWarning;
    TCFString directors, producers, screenwriters;
    TCFString studio;
};

/// A 'meta' atom of version 0 with an item list, whole within the bytes and of at most 256 MB. Not one that
/// numbers its items by 'keys': no tag would be found or understood in there, and what cameras note in it,
/// such as the place, has no business in a result.
bool IsValidMetaAtom(std::span<const uint8_t> bytes);

class MP4MetadataAtom {
public:
    enum DataClass : uint32_t {
        kUTF8 = 1,
        kUTF16 = 2,  // read only
        kJPEG = 13,
        kPNG = 14,
        kSigned = 21,
        kUnsigned = 22,  // read only
        kBMP = 27,
    };
    struct Value {
        uint32_t dataClass;
        std::span<const uint8_t> bytes;
    };

    MP4MetadataAtom();
    /// A copy of the atom when it is valid, else an empty one.
    explicit MP4MetadataAtom(std::span<const uint8_t> atom);

    std::span<const uint8_t> GetAtom() const { return atom_; }

    // A key of four bytes names a plain item; a longer one, with a name, a freeform item.
    void SetItem(std::string_view key, std::string_view name, uint32_t dataClass,
                 std::span<const uint8_t> value);
    std::optional<Value> FindItemData(std::string_view key, std::string_view name = {}) const;
    TCFString GetItemText(std::string_view key, std::string_view name = {}) const;
    bool GetIntegerItem(std::string_view key, int64_t& out) const;
    void SetStringTag(std::string_view key, const TCFString& text);
    TCFString GetStringTag(std::string_view key) const;

    // For movies (media kind 0) title and show name stand the other way round than for shows.
    void SetShowName(const TCFString& text);
    TCFString GetShowName() const;
    void SetEpisodeID(const TCFString& text);
    TCFString GetEpisodeID() const { return GetStringTag("tven"); }
    TCFString GetEpisodeTitle() const;
    void SetTitle(const TCFString& text) {
        SetStringTag(
            "\xA9"
            "nam",
            text);
    }
    TCFString GetTitle() const;
    TCFString GetArtist() const {
        return GetStringTag(
            "\xA9"
            "ART");
    }
    void SetTVShow(const TCFString& text) { SetStringTag("tvsh", text); }
    TCFString GetTVShow() const { return GetStringTag("tvsh"); }
    void SetComment(const TCFString& text) {
        SetStringTag(
            "\xA9"
            "cmt",
            text);
    }
    TCFString GetComment() const {
        return GetStringTag(
            "\xA9"
            "cmt");
    }
    void SetDescription(const TCFString& text) { SetStringTag("desc", text); }
    TCFString GetDescription() const { return GetStringTag("desc"); }
    void SetLongDescription(const TCFString& text) { SetStringTag("ldes", text); }
    TCFString GetLongDescription() const { return GetStringTag("ldes"); }
    void SetNetwork(const TCFString& text) { SetStringTag("tvnn", text); }
    void SetEpisodeNumber(int32_t number) { SetNumber("tves", number, 4); }
    int32_t GetEpisodeNumber() const { return GetNumber("tves"); }
    void SetSeason(int32_t number) { SetNumber("tvsn", number, 4); }
    int32_t GetSeason() const { return GetNumber("tvsn"); }
    void SetMediaKind(int32_t kind) { SetNumber("stik", kind, 1); }
    int32_t GetMediaKind() const { return GetNumber("stik"); }
    void SetReleaseDate(double absoluteTime);
    /// PNG, JPEG and BMP; anything else is left out.
    void SetCoverArt(std::span<const uint8_t> picture);
    void SetRating(const TCFString& tag);
    TCFString GetRating() const;
    void SetMovieInfo(const MP4MovieInfo& info);
    void SetMovieInfoPlist(const platform::PropertyValue& plist);
    void SetMovieInfoXML(std::span<const uint8_t> xml);

private:
    void SetNumber(std::string_view key, int32_t number, size_t bytes);
    int32_t GetNumber(std::string_view key) const;

    std::vector<uint8_t> atom_;
};
