#include "CodedClip.h"
#include "Lib/AV/codecs/CodecBundle.h"
#include "Lib/AV/codecs/helper/HelperClient.h"
#include "Lib/AV/codecs/helper/LXWaitingCenter.h"
#include "core/Errors.h"
#include "platform/process/ProcessorPin.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <set>
#include <thread>

namespace av {
namespace {

using namespace std::chrono_literals;

template <class Condition>
bool WaitFor(Condition holds) {
    const auto deadline = std::chrono::steady_clock::now() + kPatience;
    for (; !holds(); std::this_thread::sleep_for(5ms))
        if (std::chrono::steady_clock::now() > deadline) return false;
    return true;
}

int32_t GetHelper(HelperService& service) {
    std::optional<HelperService::Link> link;
    WaitFor([&] { return link || (link = service.Connect()); });
    return link.value().helper->processID;
}

/// The letter of the process's state; 0 when it is gone.
char GetState(int32_t process) {
    std::string line;
    std::getline(std::ifstream("/proc/" + std::to_string(process) + "/stat"), line);
    return line.empty() ? 0 : line[line.rfind(')') + 2];
}

ptrdiff_t CountDescriptors(int32_t process) {
    return std::distance(std::filesystem::directory_iterator("/proc/" + std::to_string(process) + "/fd"), {});
}

int CountSharedMappings() {
    std::ifstream maps("/proc/self/maps");
    int count = 0;
    for (std::string line; std::getline(maps, line);) count += line.find("memfd:kavel") != line.npos;
    return count;
}

class Helper : public testing::Test {
protected:
    void SetUp() override { ChooseBackEnd(FourCC("M2DX"), true); }

    /// From `first` on every input gave a picture, and the last ones are right again.
    static void ExpectRecovery(TestDecoder& decoder, const CodedClip& clip, size_t first) {
        for (size_t i = first; i < clip.units.size(); ++i) EXPECT_TRUE(decoder.Feed(clip.units[i])) << i;
        decoder.FeedAndDrain({});
        ASSERT_GE(decoder.pictures.size(), 8u);
        ExpectSamePictures(std::span(decoder.pictures).last(8), std::span(clip.pictures).last(8), 45);
    }

    HelperService& service = HelperService::GetMPEG2();
    const CodedClip clip = CodedClip().Append(kMPEG2, "176x144", 30);
};

TEST_F(Helper, IsReplacedForAllItsDecodersAndLeavesNothingBehind) {
    const int32_t first = GetHelper(service);
    const ptrdiff_t descriptors = CountDescriptors(getpid());
    {
        TestDecoder one(kCodecMPEG2Video), other(kCodecMPEG2Video);
        for (size_t i = 0; i < 5; ++i) one.Feed(clip.units[i]), other.Feed(clip.units[i]);
        EXPECT_GT(CountSharedMappings(), 2);
        kill(first, SIGKILL);
        std::jthread beside([&] { ExpectRecovery(other, clip, 5); });
        ExpectRecovery(one, clip, 5);
        ASSERT_EQ(one.pictures.size(), clip.pictures.size());
        EXPECT_TRUE(SameBytes(one.pictures[4].pixels, one.pictures[3].pixels));
        EXPECT_EQ(one.pictures[4].input, kUnknownInput);
    }
    EXPECT_EQ(GetState(first), 0);
    EXPECT_EQ(CountDescriptors(getpid()), descriptors);
    EXPECT_EQ(CountSharedMappings(), 0);
    const int32_t second = GetHelper(service);
    EXPECT_TRUE(
        WaitFor([&] { return CountDescriptors(second) == 5; }));  // the standard three, service and parent
}

TEST_F(Helper, ThatHangsOrDiesDuringAnInputIsReplaced) {
    for (const bool isKilled : {true, false}) {
        const int32_t helper = GetHelper(service);
        TestDecoder decoder(kCodecMPEG2Video);
        for (size_t i = 0; i < 5; ++i) decoder.Feed(clip.units[i]);
        kill(helper, SIGSTOP);
        ASSERT_TRUE(WaitFor([&] { return GetState(helper) == 'T'; }));
        std::jthread killer([&] {
            // The decoding thread sleeps only when it waits for its answer.
            if (isKilled && WaitFor([] { return GetState(getpid()) == 'S'; })) kill(helper, SIGKILL);
        });
        ExpectRecovery(decoder, clip, 5);
        EXPECT_EQ(GetState(helper), 0);
    }
}

TEST_F(Helper, ThatStopsBeforeItListensIsEnded) {
    const ScratchFolder folder;
    std::ofstream(folder / "tool") << "#!/bin/sh\nkill -STOP $$\n";
    const std::string tool = std::filesystem::relative(folder / "tool", FindCodecResource("."));
    HelperFamily family = kMPEG2Helper;
    family.tool = tool.c_str();
    const auto listChildren = [] {
        std::string children;
        std::getline(std::ifstream("/proc/thread-self/children"), children);
        return children;
    };
    const std::string before = listChildren();
    HelperService stopping(family);
    EXPECT_TRUE(WaitFor([&] { return !stopping.Connect() && listChildren() == before; }));
    EXPECT_EQ(access((folder / "tool").c_str(), X_OK), 0);  // it was found
}

TEST_F(Helper, ThatIsStoppedEndsWithItsService) {
    GetHelper(service);
    service.Bury(*service.Connect().value().helper);  // there is room for one of a family
    std::optional<HelperService> own(kMPEG2Helper);
    const int32_t helper = GetHelper(*own);
    kill(helper, SIGSTOP);
    ASSERT_TRUE(WaitFor([&] { return platform::IsChildStopped(helper); }));
    own.reset();
    EXPECT_EQ(GetState(helper), 0);
}

TEST_F(Helper, WaitsOnItsCallersProcessorUnlessThatHasDelayedThem) {
    const auto readAllowed = [](const std::filesystem::path& thread) {
        std::ifstream status(thread / "status");
        std::string word;
        while (status >> word && word != "Cpus_allowed_list:") continue;
        return status >> word, word;
    };
    const int32_t helper = GetHelper(service);
    const std::string allowed = readAllowed("/proc/thread-self");
    TestDecoder decoder(kCodecMPEG2Video);
    decoder.FeedAndDrain(clip.units);
    EXPECT_EQ(readAllowed("/proc/thread-self"), allowed);

    const auto feedAndListPlaces = [&] {
        decoder.Feed(clip.units[0]);
        std::set<std::string> places;
        for (const auto& thread :
             std::filesystem::directory_iterator("/proc/" + std::to_string(helper) + "/task"))
            places.insert(readAllowed(thread));
        return places;
    };
    for (const int32_t processor : {platform::GetCurrentProcessor(), std::stoi(allowed)}) {
        const platform::ProcessorPin pin(processor);
        EXPECT_TRUE(WaitFor([&] { return feedAndListPlaces().contains(std::to_string(processor)); }));
    }
    EXPECT_TRUE(WaitFor([&] {
        kill(helper, SIGSTOP);
        const std::jthread waker([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            kill(helper, SIGCONT);
        });
        decoder.Feed(clip.units[0]);
        std::set<std::string> places = feedAndListPlaces();
        places.erase("");  // of threads that have just ended
        return places == std::set{allowed};
    }));
}

TEST_F(Helper, GetsAnInputThatKillsItTwice) {
    const ScratchFolder folder;
    CodedClip h264 = CodedClip().Append(kH264, "176x144", 40);
    const std::string poison = "CRASH:" + folder / "deaths";
    h264.units[10].insert(h264.units[10].end(), poison.begin(), poison.end());  // a key frame
    ChooseBackEnd(FourCC("H2CA"), true);
    GetHelper(HelperService::GetH264());
    TestDecoder decoder(kCodecH264);
    for (size_t i = 0; i < 10; ++i) decoder.Feed(h264.units[i]);
    ExpectRecovery(decoder, h264, 10);
    EXPECT_EQ(ReadWholeFile(folder / "deaths").size(), 2u);
}

TEST_F(Helper, TalksToNoStrangerAndIsNotImpersonated) {
    const std::string name = kMPEG2Helper.GetServiceName(getpid());
    const auto checkIn = [&] {
        return kPython + " -c " +
               Quoted(
                   "import socket, struct\n"
                   "s = socket.socket(socket.AF_UNIX, socket.SOCK_SEQPACKET)\n"
                   "s.connect('\\0" +
                   name +
                   "')\n"
                   "try:\n"
                   "    s.send(struct.pack('<20xI36x4s116x', 410, b'nikc'))\n"
                   "    print(len(s.recv(500)))\n"
                   "except ConnectionError:\n"
                   "    print(0)\n");
    };
    const int32_t helper = GetHelper(service);
    EXPECT_EQ(RunCommand(checkIn()), "0\n");
    EXPECT_FALSE(platform::MessagePort::Connect(name, helper + 1));

    // Whoever takes the name first gets no stream; decoding stays in this process.
    service.Bury(*service.Connect()->helper);
    const auto squatter = platform::MessageService::Register(name, getppid());
    ASSERT_TRUE(squatter);
    TestDecoder decoder(kCodecMPEG2Video);
    EXPECT_FALSE(dynamic_cast<HelperClient*>(decoder.codec.backEnd.get()));
    decoder.FeedAndDrain(clip.units);
    ExpectSamePictures(decoder.pictures, clip.pictures, 45);
}

TEST_F(Helper, EndsWithItsClient) {
    // A shell starts the helper, waits for its service, and is killed.
    const std::string script =
        Quoted(FindCodecResource(kMPEG2Helper.tool)) +
        " -pid $$ >/dev/null & echo $!; "
        "until grep -q \"@com.ostrev.mdxservice.$$\\$\" /proc/net/unix; do sleep 0.02; done; kill -9 $$";
    const int32_t helper = std::stoi(RunCommand("sh -c " + Quoted(script) + " || true"));
    EXPECT_TRUE(WaitFor([&] { return GetState(helper) == 0 || GetState(helper) == 'Z'; }));
}

TEST_F(Helper, GetsExecuteBitsAndNoOthers) {
    const ScratchFolder folder;
    WriteWholeFile(folder / "tool", {});
    chmod((folder / "tool").c_str(), 0644);
    EXPECT_TRUE(platform::MakeExecutable(folder / "tool"));
    EXPECT_EQ(int(std::filesystem::status(folder / "tool").permissions()), 0755);
}

TEST_F(Helper, IsNotBelievedAboutMemory) {
    const platform::Descriptor unsealed(memfd_create("loose", 0));
    ASSERT_EQ(ftruncate(unsealed.Get(), 4096), 0);
    EXPECT_FALSE(platform::SharedMemory::Map(unsealed, 4096));
    const auto memory = platform::SharedMemory::Create(4096);
    EXPECT_FALSE(platform::SharedMemory::Map(memory->GetDescriptor(), 8192));

    HelperPicture picture = {.region = platform::SharedMemory::Map(memory->GetDescriptor(), 4096)};
    picture.reply.planeOffsets[0] = 96;
    EXPECT_TRUE(picture.GetPlane(0, 100, 40, 100));
    EXPECT_FALSE(picture.GetPlane(0, 100, 41, 100));
    EXPECT_FALSE(picture.GetPlane(0, 100, 2, -100));
}

TEST(LXWaitingCenter, SplitsCommandLinesWithoutAShell) {
    const std::tuple<const char*, std::vector<std::string>, bool> kCases[] = {
        {"\"/a b/tool\" -pid 7 &", {"/a b/tool", "-pid", "7"}, true},
        {" \t", {}, false},
        {"a&b &c 'd \\' \"\" & ", {"a&b", "&c", "d \\", "", "&"}, false},
        {"'open $(x)", {"open $(x)"}, false},
    };
    for (const auto& [line, arguments, isBackground] : kCases) {
        EXPECT_EQ(LXSplitCommandLine(line).arguments, arguments);
        EXPECT_EQ(LXSplitCommandLine(line).isBackground, isBackground) << line;
    }
}

TEST(LXWaitingCenter, TellsHowChildrenEndAndReapsTheRest) {
    EXPECT_EQ(LXRunCommandLine("/bin/sh -c 'exit 7'"), 7);
    EXPECT_EQ(LXRunCommandLine("/bin/sh -c 'kill -9 $$'"), kChildSignaled);
    EXPECT_EQ(LXRunCommandLine("/no/such/program"), 127);
    EXPECT_EQ(LXRunCommandLine(""), 127);
    EXPECT_THROW(LXSpawnChildProcess({}), LException);

    const ScratchFolder folder;
    const platform::Descriptor output(open((folder / "out").c_str(), O_WRONLY | O_CREAT, 0600));
    const int32_t child =
        LXSpawnChildProcess(
            {.path = "/bin/ls", .arguments = {"ls", "/proc/self/fd"}, .input = -1, .output = output.Get()})
            ->processID;
    EXPECT_TRUE(WaitFor([&] {
        LPeriodical::TickSecondList();
        return GetState(child) == 0;
    }));
    EXPECT_EQ(ReadWholeFile(folder / "out"),
              (Bytes{'0', '\n', '1', '\n', '2', '\n', '3', '\n'}));  // the last is its own
}

}  // namespace
}  // namespace av
