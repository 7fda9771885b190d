#include "media/mpeg/demuxing/TransportTables.h"

#include "Lib/AV/ts/SIText.h"
#include "Lib/AV/ts/SectionCollector.h"
#include "Lib/AV/ts/TSSection.h"
#include "core/ByteReader.h"

#include <algorithm>
#include <span>

namespace {

constexpr int kPATPID = 0, kSDTPID = 0x11, kPSIPPID = 0x1FFB, kRecordingPID = 0x1FFE;
constexpr uint8_t kPATTable = 0x00, kPMTTable = 0x02, kSDTTable = 0x42, kTVCTTable = 0xC8, kCVCTTable = 0xC9,
                  kRecordingTable = 0xFE;
constexpr int64_t kNamesEnd = 4 << 20;    // names come at least every two seconds
constexpr int64_t kTablesEnd = 32 << 20;  // where to give up
constexpr size_t kMaxPrograms = 256;

using Bytes = std::span<const uint8_t>;

bool HasMap(const TransportTables::Program& program) {
    return !program.pmt.empty();
}

class TableReader {
public:
    TransportTables tables;

    void Add(const av::TSPacketRef& packet) {
        if (hasNextRecording_) return;
        const int pid = packet.GetPID();
        const auto collector = collectors_.find(pid);
        if (collector == collectors_.end() || packet.HasTransportError() || packet.IsScrambled()) return;
        collector->second.Add(packet, [&](Bytes section) { TakeSection(pid, section); });
    }

    bool HasPrograms() const {
        return hasNextRecording_ ||
               (!tables.programs.empty() && std::ranges::all_of(tables.programs, HasMap));
    }
    bool HasNames() const { return hasNextRecording_ || !tables.names.empty(); }

private:
    void TakeSection(int pid, Bytes section) {
        constexpr size_t kSmallestTable = 12;
        if (section.size() < kSmallestTable) return;
        const uint8_t table = section[0];
        const bool isCurrent = section[5] & 1;
        const Bytes body = section.subspan(8, section.size() - 12);
        if (pid == kPATPID && table == kPATTable && isCurrent)
            TakePAT(section);
        else if (pid == kSDTPID && table == kSDTTable && isCurrent)
            ReadSDT(body);
        else if (pid == kPSIPPID && (table == kTVCTTable || table == kCVCTTable))
            ReadVCT(body);
        else if (pid == kRecordingPID && table == kRecordingTable)
            tables.recordedStreams = av::ReadRecordingInformation(section).streams;
        else if (table == kPMTTable && isCurrent)
            TakePMT(pid, section);
    }

    TransportTables::Program* FindProgram(int32_t number) {
        const auto program = std::ranges::find(tables.programs, number, &TransportTables::Program::number);
        return program == tables.programs.end() ? nullptr : &*program;
    }

    void TakePAT(Bytes section) {
        const std::vector<av::PATProgram> listed = av::ReadPAT(section);
        const bool isWhole = section[7] == 0;
        // Where recordings were joined, the tables of the first one hold.
        hasNextRecording_ =
            isWhole && std::ranges::any_of(tables.programs, HasMap) &&
            std::ranges::any_of(listed, &av::PATProgram::number) &&
            std::ranges::none_of(listed, [&](const auto& each) { return FindProgram(each.number); });
        if (hasNextRecording_) return;
        for (const auto& [number, pid] : listed) {
            // Number 0 is the network's own table.
            if (number == 0 || FindProgram(number) || tables.programs.size() == kMaxPrograms) continue;
            tables.programs.push_back({number, pid, {}, {}});
            newPIDs_.push_back(pid);
        }
    }

    void TakePMT(int pid, Bytes section) {
        TransportTables::Program* program = FindProgram(ByteReader(section).At(3).BE16());
        if (!program || program->pmtPID != pid || !program->pmt.empty()) return;
        program->pmt.assign(section.begin(), section.end());
        program->streams = av::BuildPMTStreamList(section);
    }

    void AddName(int32_t program, const TCFString& name) {
        if (!name.IsEmpty()) tables.names.try_emplace(program, name);
    }

    /// EN 300 468, 5.2.3 and the service descriptor.
    void ReadSDT(Bytes body) {
        ByteReader in(body);
        in.Skip(3);  // original_network_id
        while (in.GetLeft() >= 5) {
            const int32_t service = in.BE16();
            in.Skip(1);  // EIT flags
            const size_t length = in.BE16() & 0xFFF;
            ByteReader descriptors = in;
            in.Skip(length);
            for (const av::DescriptorView& descriptor : av::ReadDescriptorLoop(descriptors.Rest(), length)) {
                if (descriptor.tag != 0x48) continue;
                ByteReader data(descriptor.data);
                data.Skip(1);          // service_type
                data.Skip(data.U8());  // the provider's name
                const size_t nameLength = data.U8();
                std::string text;
                av::DVBTextDecoder(data.Bytes(std::min(nameLength, data.GetLeft())), 0, 0, text);
                AddName(service, TCFString(text));
            }
        }
    }

    /// A/65, 6.3: the short names are seven UTF-16 units.
    void ReadVCT(Bytes body) {
        ByteReader in(body);
        in.Skip(1);  // protocol_version
        const int channels = in.U8();
        for (int i = 0; i < channels && in.GetLeft() >= 32; ++i) {
            std::u16string name;
            for (int unit = 0; unit < 7; ++unit)
                if (const char16_t c = in.BE16()) name += c;
            in.Skip(10);  // numbers, modulation, carrier, channel_TSID
            AddName(in.BE16(), TCFString(name));
            in.Skip(4);  // flags, source_id
            in.Skip(in.BE16() & 0x3FF);
        }
    }

public:
    /// The program maps can be collected once their PIDs are known.
    void FollowPrograms() {
        for (const int pid : newPIDs_) collectors_.try_emplace(pid);
        newPIDs_.clear();
    }

private:
    std::map<int, av::SectionCollector> collectors_ = {
        {kPATPID, {}}, {kSDTPID, {}}, {kPSIPPID, {}}, {kRecordingPID, {}}};
    std::vector<int> newPIDs_;
    bool hasNextRecording_ = false;
};

template <typename IsEnough>
TransportTables ReadTables(CBigFile& stream, const IsEnough& isEnough) {
    TableReader reader;
    std::vector<uint8_t> block(size_t(av::kTSPacketSize) * 2048);
    int64_t position = 0;
    while (!isEnough(reader, position)) {
        const size_t count = stream.ReadAtMost(block.data(), block.size(), position);
        for (size_t at = 0; at + av::kTSPacketSize <= count; at += av::kTSPacketSize) {
            if (block[at] != av::kTSSyncByte) continue;
            reader.Add({&block[at]});
            reader.FollowPrograms();
        }
        if (count < block.size()) break;
        position += int64_t(count);
    }
    return std::move(reader.tables);
}

}  // namespace

TransportTables ReadTransportTables(CBigFile& stream) {
    return ReadTables(stream, [](const TableReader& reader, int64_t position) {
        const bool hasAll = reader.HasPrograms() && (reader.HasNames() || position >= kNamesEnd);
        return hasAll || position >= kTablesEnd;
    });
}

std::vector<TransportTables::Program> ReadPrograms(CBigFile& stream) {
    constexpr int64_t kSecond = 4 << 20;  // maps come several times in one
    const auto isEnough = [](const TableReader& reader, int64_t position) {
        return reader.HasPrograms() || position >= kSecond;
    };
    return ReadTables(stream, isEnough).programs;
}
