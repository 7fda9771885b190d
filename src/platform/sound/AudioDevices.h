// The sound cards of the machine and their outputs.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace platform {

/// One way out of a card.
struct AudioPort {
    enum class Kind { kAnalog, kSPDIF, kHDMI };
    Kind kind = Kind::kAnalog;
    std::string name;    // for people
    std::string device;  // for the outputs of this folder
};

struct AudioCard {
    enum class Bus { kBuiltIn, kUSB, kFireWire };
    std::string uid;    // the same in every run
    std::string name;   // for people
    std::string model;  // the driver's name
    Bus bus = Bus::kBuiltIn;
    std::vector<AudioPort> ports;
};

std::vector<AudioCard> ListAudioCards();
/// Whether somebody, perhaps this process, has the port and shares it with nobody.
bool IsAudioPortBusy(const AudioPort& port);
/// The name under which the port takes samples of any form.
std::string GetConvertingAudioDevice(const AudioPort& port);

/// Tells when a card came or went. Belongs to the main thread; calls come from the main loop.
class AudioCardWatcher {
public:
    explicit AudioCardWatcher(std::function<void()> changed);
    ~AudioCardWatcher();

private:
    struct Watcher;
    std::unique_ptr<Watcher> watcher_;
};

}  // namespace platform
