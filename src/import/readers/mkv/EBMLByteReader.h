// Reads EBML, the tree of elements that Matroska files are made of: scalars, elements, and records filled by
// syntax tables.
#pragma once

#include "import/readers/ReadWindow.h"

#include <optional>
#include <string>

/// Reads numbers and elements one after another. The first failure stays: what is read after it is 0 or
/// empty, until the next Seek.
class EBMLByteReader {
public:
    static constexpr int64_t kUnknownSize = -1;
    struct Element {
        uint32_t id = 0;  // with its length marker, as lists of elements print it
        int64_t size = 0;
    };

    explicit EBMLByteReader(SourceFile file);

    /// 0; kErrEndOfFile the data ends too early, kErrBadParameter a number of an impossible size,
    /// kErrNoUsableStream malformed.
    OSStatus GetStatus() const { return status_; }
    bool IsGood() const { return status_ == noErr; }
    void Fail(OSStatus status);

    int64_t GetFileSize() const { return window_.GetFileSize(); }
    int64_t GetPosition() const { return position_; }
    void Seek(int64_t position);
    void Skip(int64_t size);

    Element ReadElement();
    uint64_t ReadVInt(int maximumLength = 8, int* length = nullptr);  // without the length marker
    int64_t ReadSignedVInt();                                         // as lacing has them
    uint64_t ReadUInt(int64_t size);
    int64_t ReadSInt(int64_t size);
    double ReadFloat(int64_t size);
    std::vector<uint8_t> ReadBinary(int64_t size);
    std::string ReadString(int64_t size);  // up to a zero byte

private:
    std::span<const uint8_t> Take(int64_t size);

    ReadWindow window_;
    int64_t position_ = 0;
    OSStatus status_ = noErr;
};

/// One row of a syntax table: what to do with a child element.
template <class Record>
struct EBMLSyntax {
    uint32_t id;
    void (*read)(EBMLByteReader& in, int64_t size, Record& record);
};

/// Reads the children of an element into the record, by the record's table. Unknown ones are skipped; an
/// error ends it, and what was read before stays.
template <class Record>
void EBMLParseMaster(EBMLByteReader& in, int64_t size, Record& record) {
    const int64_t end = in.GetPosition() + size;
    while (in.IsGood() && in.GetPosition() < end) {
        const EBMLByteReader::Element element = in.ReadElement();
        if (!in.IsGood()) return;
        bool known = false;
        for (const EBMLSyntax<Record>& row : Record::GetSyntax()) {
            if (row.id != element.id) continue;
            row.read(in, element.size, record);
            known = true;
            break;
        }
        if (!known) in.Skip(element.size);
    }
}

// How a field is read follows from its type: a record is a master, a vector takes one item an element.
inline void EBMLReadValue(EBMLByteReader& in, int64_t size, uint64_t& value) {
    value = in.ReadUInt(size);
}
inline void EBMLReadValue(EBMLByteReader& in, int64_t size, double& value) {
    value = in.ReadFloat(size);
}
inline void EBMLReadValue(EBMLByteReader& in, int64_t size, std::string& value) {
    value = in.ReadString(size);
}
inline void EBMLReadValue(EBMLByteReader& in, int64_t size, std::vector<uint8_t>& value) {
    value = in.ReadBinary(size);
}
template <class Record>
requires requires {
    Record::GetSyntax();
}
void EBMLReadValue(EBMLByteReader& in, int64_t size, Record& record) {
    EBMLParseMaster(in, size, record);
}
template <class Item>
void EBMLReadValue(EBMLByteReader& in, int64_t size, std::vector<Item>& items) {
    EBMLReadValue(in, size, items.emplace_back());
}
template <class Item>
void EBMLReadValue(EBMLByteReader& in, int64_t size, std::optional<Item>& item) {
    if (!item) item.emplace();
    EBMLReadValue(in, size, *item);
}

/// The reading function of a table row for a field: EBMLField<&MatroskaInfo::Duration>.
template <auto Field>
struct EBMLFieldReader;
template <class Record, class Value, Value Record::*Field>
struct EBMLFieldReader<Field> {
    static void Read(EBMLByteReader& in, int64_t size, Record& record) {
        EBMLReadValue(in, size, record.*Field);
    }
};
template <auto Field>
constexpr auto EBMLField = &EBMLFieldReader<Field>::Read;
