#include "media/mp4/MP4MetadataAtom.h"

#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "core/Errors.h"
#include "media/mp4/Atoms.h"

#include <algorithm>
#include <chrono>

namespace {

constexpr size_t kMaxAtomSize = 256 << 20;
// UTF-8 bytes. A stranger's longer text would hold the window for as long as it is measured and drawn.
constexpr size_t kMaxTextLength = 4095, kMaxRatingLength = 1023;
constexpr std::string_view kFreeform = "----", kFreeformOwner = "com.apple.iTunes";
constexpr std::string_view kMovieInfoName = "iTunMOVI", kRatingName = "iTunEXTC";

/// A child of an atom: where it begins, and its whole size.
struct Child {
    size_t offset = 0, size = 0;

    size_t End() const { return offset + size; }
};

uint32_t TypeAt(std::span<const uint8_t> bytes, size_t offset) {
    return ByteReader(bytes).At(offset + 4).BE32();
}

/// Calls action(child) for each child between the offsets until it answers true; a malformed one ends the
/// walk.
template <class Action>
std::optional<Child> FindChild(std::span<const uint8_t> bytes, size_t offset, size_t end, Action action) {
    AtomWalker children(bytes.first(end).subspan(offset));
    for (auto atom = children.Next(); atom && atom->headerSize == 8; atom = children.Next()) {
        const Child child{size_t(atom->GetWhole().data() - bytes.data()), atom->GetWhole().size()};
        if (action(child)) return child;
    }
    return std::nullopt;
}

std::optional<Child> FindChildOfType(std::span<const uint8_t> bytes, size_t offset, size_t end,
                                     uint32_t type) {
    return FindChild(bytes, offset, end,
                     [&](const Child& child) { return TypeAt(bytes, child.offset) == type; });
}

std::optional<Child> FindItemList(std::span<const uint8_t> atom) {
    return FindChildOfType(atom, 12, atom.size(), FourCC("ilst"));
}

/// Whether the child of that type holds exactly the text behind its version and flags.
bool ChildHolds(std::span<const uint8_t> atom, const Child& item, const char (&type)[5],
                std::string_view text) {
    const auto child = FindChildOfType(atom, item.offset + 8, item.End(), FourCC(type));
    if (!child || child->size != text.size() + 12) return false;
    return std::equal(text.begin(), text.end(), atom.begin() + long(child->offset) + 12,
                      [](char a, uint8_t b) { return uint8_t(a) == b; });
}

std::optional<Child> FindItem(std::span<const uint8_t> atom, const Child& list, std::string_view key,
                              std::string_view name) {
    return FindChild(atom, list.offset + 8, list.End(), [&](const Child& item) {
        const std::string_view itemKey(reinterpret_cast<const char*>(&atom[item.offset + 4]), 4);
        const bool keyFits = itemKey == kFreeform ? ChildHolds(atom, item, "mean", key) : itemKey == key;
        return keyFits && (name.empty() || ChildHolds(atom, item, "name", name));
    });
}

/// The people of a newline-separated list. What follows a name in brackets or behind a comma is no part of
/// it.
platform::PropertyArray SplitPeopleList(const TCFString& text) {
    platform::PropertyArray people;
    const std::string all = text.GetUTF8CString() + "\n";
    for (size_t start = 0, end; (end = all.find('\n', start)) != std::string::npos; start = end + 1) {
        const std::string line = all.substr(start, end - start),
                          name = line.substr(0, line.find_first_of("(,"));
        if (!name.empty()) people.push_back(platform::PropertyDictionary{{"adamId", 0}, {"name", name}});
    }
    return people;
}

std::span<const uint8_t> AsBytes(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

}  // namespace

bool IsValidMetaAtom(std::span<const uint8_t> bytes) {
    ByteReader in(bytes);
    const size_t size = in.BE32();
    if (in.BE32() != FourCC("meta") || in.BE32() != 0) return false;  // version and flags
    return size >= 52 && size <= kMaxAtomSize && size <= bytes.size() && FindItemList(bytes.first(size)) &&
           !FindChildOfType(bytes, 12, size, FourCC("keys"));
}

MP4MetadataAtom::MP4MetadataAtom() {
    ByteWriter out;
    out.BE32(54).Text("meta").BE32(0);
    out.BE32(34).Text("hdlr").Zeros(8).Text("mdirappl").Zeros(10);
    out.BE32(8).Text("ilst");
    atom_ = out.Take();
}

MP4MetadataAtom::MP4MetadataAtom(std::span<const uint8_t> atom) : MP4MetadataAtom() {
    if (IsValidMetaAtom(atom)) atom_.assign(atom.begin(), atom.begin() + long(ByteReader(atom).BE32()));
}

void MP4MetadataAtom::SetItem(std::string_view key, std::string_view name, uint32_t dataClass,
                              std::span<const uint8_t> value) {
    const auto list = FindItemList(atom_);
    if (!list) ThrowLException(kErrNoUsableStream);
    const Child old = FindItem(atom_, *list, key, name).value_or(Child{list->End(), 0});

    const size_t ownerSize = key.size() == 4 ? 0 : key.size() + 12,
                 nameSize = name.empty() ? 0 : name.size() + 12;
    const size_t size = 8 + ownerSize + nameSize + 16 + value.size();
    if (atom_.size() - old.size + size > kMaxAtomSize) ThrowLException(kErrNoMemory);
    ByteWriter item;
    item.BE32(uint32_t(size)).Text(ownerSize ? kFreeform : key);
    if (ownerSize) item.BE32(uint32_t(ownerSize)).Text("mean").BE32(0).Text(key);
    if (nameSize) item.BE32(uint32_t(nameSize)).Text("name").BE32(0).Text(name);
    item.BE32(uint32_t(value.size() + 16)).Text("data").BE32(dataClass).BE32(0).Bytes(value);

    const auto place = atom_.erase(atom_.begin() + long(old.offset), atom_.begin() + long(old.End()));
    atom_.insert(place, item.Get().begin(), item.Get().end());
    const auto putSize = [this](size_t offset, size_t newSize) {
        for (size_t i = 0; i < 4; ++i) atom_[offset + i] = uint8_t(newSize >> (24 - 8 * i));
    };
    putSize(0, atom_.size());
    putSize(list->offset, list->size - old.size + size);
}

std::optional<MP4MetadataAtom::Value> MP4MetadataAtom::FindItemData(std::string_view key,
                                                                    std::string_view name) const {
    const std::span<const uint8_t> atom(atom_);
    const auto list = FindItemList(atom);
    const auto item = list ? FindItem(atom, *list, key, name) : std::nullopt;
    if (!item) return std::nullopt;
    const auto data = FindChild(atom, item->offset + 8, item->End(), [&](const Child& child) {
        return TypeAt(atom, child.offset) == FourCC("data") && child.size >= 16;
    });
    if (!data) return std::nullopt;
    return Value{ByteReader(atom).At(data->offset + 8).BE32(),
                 atom.subspan(data->offset + 16, data->size - 16)};
}

TCFString MP4MetadataAtom::GetItemText(std::string_view key, std::string_view name) const {
    const auto value = FindItemData(key, name);
    if (value && value->dataClass == kUTF8)
        return TCFString::FromBytes(value->bytes.data(), value->bytes.size(), TCFString::kUTF8);
    if (!value || value->dataClass != kUTF16) return {};
    std::u16string units;
    for (ByteReader in(value->bytes); in.GetLeft() >= 2;) units += char16_t(in.BE16());
    return TCFString(std::move(units));
}

bool MP4MetadataAtom::GetIntegerItem(std::string_view key, int64_t& out) const {
    out = 0;
    const auto value = FindItemData(key);
    if (!value || value->bytes.empty() || value->bytes.size() > 8) return false;
    if (value->dataClass != kSigned && value->dataClass != kUnsigned) return false;
    uint64_t number = value->dataClass == kSigned && value->bytes[0] >> 7 ? UINT64_MAX : 0;
    for (uint8_t byte : value->bytes) number = number << 8 | byte;
    out = int64_t(number);
    return true;
}

void MP4MetadataAtom::SetStringTag(std::string_view key, const TCFString& text) {
    SetItem(key, {}, kUTF8, AsBytes(text.GetUTF8CString(kMaxTextLength)));
}

TCFString MP4MetadataAtom::GetStringTag(std::string_view key) const {
    return GetItemText(key).GetUTF8CString(kMaxTextLength);
}

void MP4MetadataAtom::SetShowName(const TCFString& text) {
    SetTVShow(text);
    SetStringTag(GetMediaKind() != 0 ? "\xA9"
                                       "ART"
                                     : "\xA9"
                                       "nam",
                 text);
}

TCFString MP4MetadataAtom::GetShowName() const {
    const TCFString name = GetMediaKind() != 0 ? GetArtist() : GetTitle();
    return name.IsEmpty() ? GetTVShow() : name;
}

void MP4MetadataAtom::SetEpisodeID(const TCFString& text) {
    SetStringTag("tven", text);
    SetStringTag(GetMediaKind() != 0 ? "\xA9"
                                       "nam"
                                     : "\xA9"
                                       "ART",
                 text);
}

TCFString MP4MetadataAtom::GetEpisodeTitle() const {
    const TCFString title = GetMediaKind() != 0 ? GetTitle() : GetArtist();
    return title.IsEmpty() ? GetEpisodeID() : title;
}

TCFString MP4MetadataAtom::GetTitle() const {
    const TCFString title = GetStringTag(
        "\xA9"
        "nam");
    return title.IsEmpty() ? GetStringTag("name") : title;
}

void MP4MetadataAtom::SetNumber(std::string_view key, int32_t number, size_t bytes) {
    ByteWriter value;
    value.BE32(uint32_t(number));
    SetItem(key, {}, kSigned, value.Get().last(bytes));
}

int32_t MP4MetadataAtom::GetNumber(std::string_view key) const {
    int64_t number;
    GetIntegerItem(key, number);
    return int32_t(number);
}

void MP4MetadataAtom::SetReleaseDate(double absoluteTime) {
    using namespace std::chrono;
    const auto seconds1970 = seconds(int64_t(std::clamp(absoluteTime, -6e10, 2e11)) + 978307200);
    const year_month_day date(floor<days>(sys_seconds(seconds1970)));
    SetStringTag(
        "\xA9"
        "day",
        TCFString::Format("%04d-%02d-%02d", int(date.year()), unsigned(date.month()), unsigned(date.day())));
}

void MP4MetadataAtom::SetCoverArt(std::span<const uint8_t> picture) {
    if (picture.size() < 17) return;
    const std::string_view start(reinterpret_cast<const char*>(picture.data()), 4);
    uint32_t dataClass = 0;
    if (start.substr(1) == "PNG") dataClass = kPNG;
    if (start.starts_with("\xFF\xD8")) dataClass = kJPEG;
    if (start.starts_with("BM")) dataClass = kBMP;
    if (dataClass) SetItem("covr", {}, dataClass, picture);
}

void MP4MetadataAtom::SetRating(const TCFString& tag) {
    if (tag.IsEmpty()) return;
    SetItem(kFreeformOwner, kRatingName, kUTF8, AsBytes(tag.GetUTF8CString(kMaxRatingLength)));
}

TCFString MP4MetadataAtom::GetRating() const {
    return GetItemText(kFreeformOwner, kRatingName);
}

void MP4MetadataAtom::SetMovieInfo(const MP4MovieInfo& info) {
    const auto text = [](const TCFString& value) { return platform::PropertyValue(value.GetUTF8CString()); };
    SetMovieInfoPlist(platform::PropertyDictionary{
        {"asset-info", platform::PropertyDictionary{{"file-size", info.fileSize},
                                                    {"flavor", text(info.flavor)},
                                                    {"high-definition", info.highDefinition},
                                                    {"screen-format", text(info.screenFormat)},
                                                    {"soundtrack", text(info.soundtrack)}}},
        {"cast", SplitPeopleList(info.cast)},
        {"codirectors", SplitPeopleList(info.codirectors)},
        {"copy-warning", text(info.copyWarning)},
        {"directors", SplitPeopleList(info.directors)},
        {"producers", SplitPeopleList(info.producers)},
        {"screenwriters", SplitPeopleList(info.screenwriters)},
        {"studio", text(info.studio)},
    });
}

void MP4MetadataAtom::SetMovieInfoPlist(const platform::PropertyValue& plist) {
    SetMovieInfoXML(platform::WritePropertyListXML(plist));
}

void MP4MetadataAtom::SetMovieInfoXML(std::span<const uint8_t> xml) {
    constexpr std::string_view kStart = "<?xml";
    if (xml.size() <= kStart.size() || !std::equal(kStart.begin(), kStart.end(), xml.begin())) return;
    SetItem(kFreeformOwner, kMovieInfoName, kUTF8, xml);
}
