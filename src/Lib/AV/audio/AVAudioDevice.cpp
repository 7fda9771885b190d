/*
 * Turns the sound cards that the platform reports into selectable output entries and picks one for
 * playback. Look-ups go through one search, which rebuilds the shared list if a card change has
 * marked it stale, then scans it under the list's mutex and answers a copy. Card ids and the notes
 * of which devices this process holds live in a separate record, so they survive a rebuild. Where
 * both mutexes are needed, the list's is taken before the hardware's; the other order could
 * deadlock.
 */
#include "Lib/AV/audio/AVAudioDevice.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <set>

namespace av {
namespace {

using platform::AudioCard;
using platform::AudioPort;

constexpr OSType kBuiltIn = FourCC("bltn"), kFireWire = FourCC("1394");
constexpr uint32_t kSystemDefaultID = 1;
constexpr const char* kSystemDefaultName = "$System Audio Output";

bool IsAnalog(const AudioPort& port) {
    return port.kind == AudioPort::Kind::kAnalog;
}

/// What outlives the list's entries.
struct Hardware {
    std::mutex mutex;
    std::map<std::string, uint32_t> ids;  // by the card's UID
    std::set<uint32_t> hogged;
};
Hardware& GetHardware() {
    static Hardware hardware;
    return hardware;
}

// A card keeps its id for the life of the process, even if it goes and comes back: emplace leaves
// a known UID's entry alone, and nothing is erased, so the size always yields an unused number.
// The first card gets 1 + 1 + 0 = 2, clear of the system default's 1 and the empty record's 0.
uint32_t GetCardID(const AudioCard& card) {
    Hardware& hardware = GetHardware();
    const std::lock_guard lock(hardware.mutex);
    return hardware.ids.emplace(card.uid, kSystemDefaultID + 1 + hardware.ids.size()).first->second;
}

struct DeviceList {
    std::mutex mutex;
    std::vector<AVAudioDevice> devices;
    TCFString selectedName = kSystemDefaultName;
    std::atomic<bool> isFresh = false, isSuppressed = false;
};
DeviceList& GetList() {
    static DeviceList list;
    return list;
}

// The list is brought up to date before the lock, because a refresh takes the same non-recursive
// mutex. The predicate runs with that mutex held, so it must not call the list's own functions.
AVAudioDevice FindDevice(const std::function<bool(const AVAudioDevice&)>& matches) {
    if (IsAudioOutputSuppressed()) return {};
    InitAudioDeviceList();
    DeviceList& list = GetList();
    const std::lock_guard lock(list.mutex);
    const auto found = std::ranges::find_if(list.devices, matches);
    return found == list.devices.end() ? AVAudioDevice() : *found;
}

std::optional<AVAudioDeviceStream> FindStreamWith(const AVAudioDevice& device, OSType format, int32_t rate) {
    for (const AVAudioDeviceStream& stream : device.streams)
        if (stream.Has(format, rate)) return stream;
    return std::nullopt;
}

}  // namespace

bool AVAudioDeviceStream::Has(OSType format, int32_t sampleRate) const {
    return std::ranges::any_of(formats, [&](const Format& offered) {
        return offered.id == format && (sampleRate == 0 || offered.sampleRate == sampleRate);
    });
}

AVAudioDevice AVAudioDevice::MakeForDevice(const AudioCard& card, Variant variant) {
    AVAudioDevice device;
    device.deviceID = GetCardID(card);
    device.selectionName = card.uid + (variant == Variant::kAnalog    ? "@analog"
                                       : variant == Variant::kDigital ? "@digital"
                                                                      : "");
    device.modelUID = card.model;
    device.transportType = card.bus == AudioCard::Bus::kBuiltIn ? kBuiltIn
                           : card.bus == AudioCard::Bus::kUSB   ? FourCC("usb ")
                                                                : kFireWire;
    for (const AudioPort& port : card.ports)
        if (variant == Variant::kPlain || IsAnalog(port) == (variant == Variant::kAnalog))
            device.dataSources.push_back(port);
    const std::string source = device.dataSources.empty() ? card.name : device.dataSources.front().name;
    device.name = TCFString::FromDamagedUTF8(
        device.transportType == kBuiltIn || source == card.name ? source : source + " (" + card.name + ")");

    // A card tells its rates only while it is open. These are those of IEC 60958; a start may still refuse
    // one.
    AVAudioDeviceStream& stream = device.streams.emplace_back();
    // The sources must be filled in by now, as they decide on the compressed formats. A plain
    // entry with both kinds of ports gets six formats, its analog variant the three PCM ones, its
    // digital variant the three compressed ones.
    for (const int32_t rate : {32000, 44100, 48000}) {
        if (variant != Variant::kDigital) stream.formats.push_back({kLinearPCMFormat, rate});
        if (device.FindDigitalSource()) stream.formats.push_back({kCompressedAudioFormat, rate});
    }
    return device;
}

bool AVAudioDevice::IsPresent() const {
    if (isSystemDefault || deviceID == 0) return isSystemDefault;
    return std::ranges::count(platform::ListAudioCards(), deviceID, GetCardID) > 0;
}

bool AVAudioDevice::IsAvailable() const {
    return IsPresent() && GetHogOwner() != kOtherOwner;
}

// This process's own note wins over a busy port. The inner scope frees the mutex before the port
// is asked. An entry without sources, such as the system's, has no owner unless it is noted here.
int32_t AVAudioDevice::GetHogOwner() const {
    {
        Hardware& hardware = GetHardware();
        const std::lock_guard lock(hardware.mutex);
        if (hardware.hogged.contains(deviceID)) return getpid();
    }
    return !dataSources.empty() && platform::IsAudioPortBusy(dataSources.front()) ? kOtherOwner : kNoOwner;
}

// A set, not a count: one release undoes several takes. The id belongs to the card, so taking its
// analog entry marks the digital one as well.
void AVAudioDevice::SetHogMode(bool take) const {
    Hardware& hardware = GetHardware();
    const std::lock_guard lock(hardware.mutex);
    if (take)
        hardware.hogged.insert(deviceID);
    else
        hardware.hogged.erase(deviceID);
}

// A plain entry with just a digital port lists PCM too, yet is ruled out by the first test. A card
// that reports no ports has no compressed format and passes by its PCM. The system entry has no
// streams and fails.
bool AVAudioDevice::IsAnalogUsable() const {
    if (std::ranges::none_of(dataSources, IsAnalog) && FindStream()) return false;
    return FindPCMStream().has_value();
}

std::optional<AVAudioDeviceStream> AVAudioDevice::FindStream(int32_t sampleRate) const {
    return FindStreamWith(*this, kCompressedAudioFormat, sampleRate);
}

std::optional<AVAudioDeviceStream> AVAudioDevice::FindPCMStream(int32_t sampleRate) const {
    return FindStreamWith(*this, kLinearPCMFormat, sampleRate);
}

// The pointer leads into this object's own sources: it must not outlive the device or a change of
// that vector.
const AudioPort* AVAudioDevice::FindDigitalSource() const {
    const auto port = std::ranges::find_if_not(dataSources, IsAnalog);
    return port == dataSources.end() ? nullptr : &*port;
}

int32_t GetAudioBufferTimeForDevice(const AVAudioDevice& device) {
    return device.transportType == kFireWire ? 27000 : 9000;
}

bool CompareAudioDevices(const AVAudioDevice& a, const AVAudioDevice& b) {
    const auto rank = [](const AVAudioDevice& device) {
        // The bool adds 0 or 1, so built-in entries rank 1, or 2 if digital.
        return device.isSystemDefault             ? 0
               : device.transportType != kBuiltIn ? 3
                                                  : 1 + device.IsDigitalCapable();
    };
    return rank(a) != rank(b) ? rank(a) < rank(b) : a.name < b.name;
}

std::vector<AVAudioDevice> MakeAudioDeviceList(const std::vector<AudioCard>& cards) {
    using enum AVAudioDevice::Variant;
    std::vector<AVAudioDevice> devices;
    for (const AudioCard& card : cards) {
        if (AVAudioDevice plain = AVAudioDevice::MakeForDevice(card, kPlain); !plain.HasBothVariants()) {
            devices.push_back(std::move(plain));
            continue;
        }
        devices.push_back(AVAudioDevice::MakeForDevice(card, kAnalog));
        devices.push_back(AVAudioDevice::MakeForDevice(card, kDigital));
    }
    // If no built-in entry can play analog, none was split above, so the first one still has its
    // bare UID and the suffix can't be doubled. This must precede the system entry, which also
    // counts as built-in and would be found here on a machine without built-in cards.
    const auto builtIn = std::ranges::find(devices, kBuiltIn, &AVAudioDevice::transportType);
    if (builtIn != devices.end() && std::ranges::none_of(devices, [](const AVAudioDevice& device) {
            return device.transportType == kBuiltIn && device.IsAnalogUsable();
        })) {
        builtIn->selectionName = builtIn->selectionName + "@digital";
    }

    AVAudioDevice& system = devices.emplace_back();
    system.isSystemDefault = true;
    system.deviceID = kSystemDefaultID;
    system.selectionName = kSystemDefaultName;
    system.transportType = kBuiltIn;
    std::ranges::stable_sort(devices, CompareAudioDevices);
    return devices;
}

// Further calls do nothing. The callback just clears an atomic flag, without a lock; the next
// look-up does the rebuilding.
void StartAudioDeviceListListener() {
    // Never destroyed: it would outlive the main loop.
    [[maybe_unused]] static const auto* const watcher =
        std::make_unique<platform::AudioCardWatcher>([] { GetList().isFresh = false; }).release();
}

void InitAudioDeviceList() {
    if (!GetList().isFresh) RefreshAudioDeviceList();
}

void RefreshAudioDeviceList() {
    DeviceList& list = GetList();
    const std::lock_guard lock(list.mutex);
    // Set before the cards are listed: a change that arrives meanwhile clears it again, and the
    // next look-up rebuilds. Set afterwards, it would hide that change. A thread that already sees
    // it set still waits at the mutex for the finished list.
    list.isFresh = true;
    list.devices = MakeAudioDeviceList(platform::ListAudioCards());
}

TCFString GetSelectedAudioDeviceName() {
    DeviceList& list = GetList();
    const std::lock_guard lock(list.mutex);
    return list.isSuppressed ? TCFString() : list.selectedName;
}

void SetSelectedAudioDeviceName(const TCFString& selectionName) {
    DeviceList& list = GetList();
    const std::lock_guard lock(list.mutex);
    list.selectedName = selectionName;
}

AVAudioDevice FindAudioDeviceByName(const TCFString& selectionName) {
    return FindDevice([&](const AVAudioDevice& device) { return device.selectionName == selectionName; });
}

// A selected device that is gone, or held by another process, gives way to the first fit in list
// order. Without analogOnly that search begins with the system entry; with it, the system entry is
// passed over for lack of streams, though it is accepted above when selected. If nothing fits, the
// record is empty.
AVAudioDevice ChooseAudioDevice(bool analogOnly) {
    AVAudioDevice selected = FindAudioDeviceByName(GetSelectedAudioDeviceName());
    if (selected.IsAvailable() && !(analogOnly && selected.IsDigitalCapable())) return selected;
    return FindDevice([&](const AVAudioDevice& device) {
        return (!analogOnly || device.IsAnalogUsable()) && device.IsAvailable();
    });
}

bool IsAudioOutputSuppressed() {
    return GetList().isSuppressed;
}

void SetAudioOutputSuppressed(bool isSuppressed) {
    GetList().isSuppressed = isSuppressed;
}

}  // namespace av
