// The program's text: a value with shared, immutable UTF-16 inside, never null, safe to copy on any thread.
#pragma once

#include <compare>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>

class TCFString {
public:
    struct Range {
        int32_t location;  // -1 when nothing was found
        int32_t length;
    };
    enum Flags { kExact = 0, kIgnoreCase = 1, kBackwards = 4, kCanonical = 16 };
    enum Encoding : uint32_t {
        kMacRoman = 0,
        kUTF16 = 0x100,  // native order
        kASCII = 0x0600,
        kUTF8 = 0x08000100,
    };

    constexpr TCFString() noexcept = default;  // the empty text; usable in static initialisers
    TCFString(const char* utf8);               // null or undecodable bytes give the empty text
    TCFString(std::string_view utf8);
    TCFString(const std::string& utf8) : TCFString(std::string_view(utf8)) {}
    explicit TCFString(std::u16string units);
    /// Date and time in the user's language; styles 0 none, 1 short, 2 medium, 3 long, 4 full.
    TCFString(double absoluteTime, int dateStyle, int timeStyle);

    static const TCFString kEmpty;
    /// Strict: an invalid byte gives the empty text. With the flag a leading byte-order mark is taken off.
    static TCFString FromBytes(const void* bytes, size_t length, uint32_t encoding,
                               bool externalRepresentation = false);
    /// For names of files and the like, which people must see even when they are damaged: what is no UTF-8
    /// shows as U+FFFD.
    static TCFString FromDamagedUTF8(std::string_view bytes);
    static uint32_t GetAppTextEncoding() { return kUTF8; }

    class Argument;
    /// printf-style, with %@ for a text, %C for a UTF-16 unit and numbered arguments (%1$@). A directive that
    /// doesn't fit its argument gives the empty text, for formats come from translated tables.
    template <class... Arguments>
    static TCFString Format(const TCFString& format, const Arguments&... arguments);
    static TCFString FormatArguments(const TCFString& format, std::initializer_list<Argument> arguments);

    /// The text as UTF-8, cut after the last whole character that fits; unpaired surrogates become U+FFFD.
    std::string GetUTF8CString(size_t maxBytes = SIZE_MAX) const;
    void GetCharacters(size_t count, char16_t* buffer) const;  // zeros where the text is shorter
    void GetPascalString(uint8_t* buffer,
                         size_t maxLength) const;  // length byte, then at most maxLength bytes
    const std::u16string& GetUTF16() const;

    TCFString operator+(const TCFString& other) const;
    TCFString& operator+=(const TCFString& other) { return *this = *this + other; }
    bool operator==(const TCFString& other) const { return GetUTF16() == other.GetUTF16(); }
    std::strong_ordering operator<=>(const TCFString& other) const { return GetUTF16() <=> other.GetUTF16(); }
    /// Below 0, 0 or above 0.
    int Compare(const TCFString& other, int flags = kExact) const;

    bool IsEmpty() const { return GetUTF16().empty(); }
    int32_t GetLength() const { return int32_t(GetUTF16().size()); }  // UTF-16 units
    char16_t operator[](size_t index) const { return index < GetUTF16().size() ? GetUTF16()[index] : u'\0'; }
    TCFString SubString(int32_t start, int32_t count = INT32_MAX) const;  // positions outside are clamped

    bool BeginsWith(const TCFString& prefix, int flags = kExact) const;
    bool EndsWithNoCase(const TCFString& suffix) const;
    Range Find(const TCFString& text, int flags = kExact) const;
    TCFString FindAndReplace(const TCFString& text, const TCFString& replacement, bool all = true) const;
    /// The first "^0" to "^3" of the template each replaced by its text, in one pass; an empty text leaves
    /// its marker.
    static TCFString ReplaceParams(const TCFString& text, const TCFString& p0,
                                   const TCFString& p1 = TCFString(), const TCFString& p2 = TCFString(),
                                   const TCFString& p3 = TCFString());
    TCFString ToUpper() const;
    int32_t ToLong(int base = 10, bool* ok = nullptr) const;
    int64_t ToLongLong(int base = 10, bool* ok = nullptr) const;

    /// Cut at the last dot when what follows looks like an extension ("Mr. Bean" stays whole).
    TCFString WithoutExtension() const;
    /// A valid file name of at most maxLength UTF-8 bytes. For a folder (its path) on a volume with FAT's or
    /// NTFS's rules the characters that those refuse are replaced too.
    TCFString ToFileName(size_t maxLength = 255, const char* folderPath = nullptr) const;

private:
    std::shared_ptr<const std::u16string> units_;  // null stands for the empty text
};

/// One argument of Format, which remembers its type.
class TCFString::Argument {
public:
    template <class T>
    requires std::is_integral_v<T> || std::is_enum_v<T> Argument(T value)
        : value_(static_cast<int64_t>(value)), size_(sizeof(T)) {}
    Argument(double value) : value_(value) {}
    Argument(const char* value) : value_(std::string(value ? value : "")) {}
    Argument(const std::string& value) : value_(value) {}
    Argument(const TCFString& value) : value_(value) {}
    const auto& value() const { return value_; }
    size_t size() const { return size_; }

private:
    std::variant<int64_t, double, std::string, TCFString> value_;
    size_t size_ = 8;  // of an integer: %x and %u of a negative number show its own width
};

template <class... Arguments>
TCFString TCFString::Format(const TCFString& format, const Arguments&... arguments) {
    return FormatArguments(format, {Argument(arguments)...});
}

inline TCFString operator+(const char* a, const TCFString& b) {
    return TCFString(a) + b;
}

/// The text "_LIST_INDEX" (with the list alone "_LIST") of the main bundle's table "Localizable"; empty when
/// missing.
TCFString GetLocalizedString(int list, int index = -1);
