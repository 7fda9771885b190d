#include "platform/sound/AudioDevices.h"

#include "platform/base/MainLoop.h"
#include "platform/sound/ALSA.h"

#include <QFileSystemWatcher>
#include <algorithm>
#include <filesystem>
#include <optional>

namespace platform {
namespace {

std::string GetHint(const void* hints, const char* key) {
    const std::unique_ptr<char, decltype(&free)> text(snd_device_name_get_hint(hints, key), free);
    return text ? text.get() : "";
}

/// Of a name like "hdmi:CARD=PCH,DEV=1".
std::optional<AudioPort::Kind> GetPortKind(const std::string& device) {
    const std::string family = device.substr(0, device.find(':'));
    if (family == "sysdefault") return AudioPort::Kind::kAnalog;
    if (family == "iec958") return AudioPort::Kind::kSPDIF;
    if (family == "hdmi") return AudioPort::Kind::kHDMI;
    return std::nullopt;
}

/// Ports that the user's configuration defines without a card make up one card of their own.
std::string GetCardID(const std::string& device) {
    constexpr std::string_view kKey = "CARD=";
    const size_t key = device.find(kKey);
    if (key == std::string::npos) return "configured";
    const size_t begin = key + kKey.size();
    return device.substr(begin, device.find(',', begin) - begin);
}

AudioCard DescribeCard(const std::string& id, const std::string& name) {
    AudioCard card;
    card.uid = id;
    card.name = name;
    const int index = snd_card_get_index(id.c_str());
    if (index < 0) return card;
    const std::filesystem::path device = "/sys/class/sound/card" + std::to_string(index) + "/device";
    std::error_code ignored;
    const std::filesystem::path bus = std::filesystem::read_symlink(device / "subsystem", ignored).filename();
    if (bus == "usb") card.bus = AudioCard::Bus::kUSB;
    if (bus == "firewire") card.bus = AudioCard::Bus::kFireWire;
    card.model = std::filesystem::read_symlink(device / "driver", ignored).filename();
    return card;
}

}  // namespace

std::vector<AudioCard> ListAudioCards() {
    SilenceALSAMessages();
    std::vector<AudioCard> cards;
    void** list = nullptr;
    if (snd_device_name_hint(-1, "pcm", &list) < 0) return cards;
    for (void** hints = list; *hints; ++hints) {
        const std::string device = GetHint(*hints, "NAME");
        const std::optional<AudioPort::Kind> kind = GetPortKind(device);
        if (!kind || GetHint(*hints, "IOID") == "Input") continue;
        // "card, port", then a line about the family
        const std::string description = GetHint(*hints, "DESC");
        const std::string title = description.substr(0, description.find('\n'));
        const size_t comma = title.find(", ");
        const std::string id = GetCardID(device);
        auto card = std::ranges::find(cards, id, &AudioCard::uid);
        if (card == cards.end()) card = cards.insert(card, DescribeCard(id, title.substr(0, comma)));
        card->ports.push_back({*kind, comma == std::string::npos ? title : title.substr(comma + 2), device});
    }
    snd_device_name_free_hint(list);
    return cards;
}

bool IsAudioPortBusy(const AudioPort& port) {
    SilenceALSAMessages();
    snd_pcm_t* pcm = nullptr;
    const int error = snd_pcm_open(&pcm, port.device.c_str(), SND_PCM_STREAM_PLAYBACK, SND_PCM_NONBLOCK);
    if (error >= 0) snd_pcm_close(pcm);
    return error == -EBUSY;
}

std::string GetConvertingAudioDevice(const AudioPort& port) {
    return port.kind == AudioPort::Kind::kAnalog ? port.device : "plug:'" + port.device + "'";
}

struct AudioCardWatcher::Watcher : QFileSystemWatcher {};

AudioCardWatcher::AudioCardWatcher(std::function<void()> changed) {
    EnsureApplication();
    watcher_ = std::make_unique<Watcher>();
    std::error_code ignored;
    if (std::filesystem::exists("/dev/snd", ignored)) watcher_->addPath("/dev/snd");
    QObject::connect(watcher_.get(), &QFileSystemWatcher::directoryChanged, std::move(changed));
}

AudioCardWatcher::~AudioCardWatcher() = default;

}  // namespace platform
