#include "core/LBroadcaster.h"
#include "core/NotificationCenter.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <string>
#include <thread>
#include <vector>

namespace {

class Listener : public LListener {
public:
    explicit Listener(std::function<void(int32_t, void*)> call) : call_(std::move(call)) {}
    void HandleMessage(int32_t message, void* parameter) override { call_(message, parameter); }

private:
    std::function<void(int32_t, void*)> call_;
};

}  // namespace

TEST(LBroadcaster, ListenersComeAndGoDuringABroadcast) {
    auto sender = std::make_unique<LBroadcaster>();
    std::string heard;
    Listener late([&](int32_t, void*) { heard += "late "; });
    auto doomed = std::make_unique<Listener>([&](int32_t, void*) { heard += "doomed "; });
    std::unique_ptr<Listener> suicide;
    Listener first([&](int32_t message, void*) {
        heard += "first" + std::to_string(message) + " ";
        doomed.reset();
        if (sender) sender->AddListener(&late);
    });
    suicide = std::make_unique<Listener>([&](int32_t, void*) {
        heard += "suicide ";
        suicide.reset();
    });
    for (LListener* each :
         {(LListener*)&first, (LListener*)&first, (LListener*)doomed.get(), (LListener*)suicide.get()})
        sender->AddListener(each);
    sender->Broadcast(1);
    EXPECT_EQ(heard, "first1 suicide ");
    heard.clear();
    sender->SetBroadcasting(false);
    sender->Broadcast(2);
    sender->SetBroadcasting(true);
    sender->RemoveListener(&late);
    Listener last([&](int32_t message, void* parameter) {
        if (message == 3) return sender.reset();
        EXPECT_EQ(message, LBroadcaster::kBroadcasterDied);
        heard += parameter ? "died" : "";
    });
    sender->AddListener(&last);
    sender->AddListener(&late);
    sender->Broadcast(3);
    EXPECT_EQ(heard, "first3 first202 diedlate ");
}

TEST(LBroadcaster, RemovedListenersAreLeftAloneByOtherThreads) {
    LBroadcaster sender;
    std::atomic<bool> stop = false;
    std::vector<std::thread> senders;
    for (int i = 0; i < 3; ++i)
        senders.emplace_back([&] {
            while (!stop) sender.Broadcast(1);
        });
    for (int round = 0; round < 60; ++round) {
        std::atomic<int> calls = 0;
        {
            // On the stack, like the listener of a seek; its fields die right after it was removed.
            std::string text = "a text that is long enough to be allocated";
            Listener listener([&](int32_t, void*) { calls += text[0] == 'a'; });
            sender.AddListener(&listener);
            while (!calls) std::this_thread::yield();
            sender.RemoveListener(&listener);
            text.clear();
        }
        const int seen = calls;
        std::this_thread::yield();
        EXPECT_EQ(calls, seen);
    }
    // Two threads inside one listener both remove it.
    std::atomic<int> inside = 0;
    Listener once([&](int32_t, void*) {
        ++inside;
        while (inside < 2) std::this_thread::yield();
        sender.RemoveListener(&once);
    });
    sender.AddListener(&once);
    while (inside < 2) std::this_thread::yield();
    sender.RemoveListener(&once);
    stop = true;
    for (std::thread& thread : senders) thread.join();
}

TEST(NotificationCenter, ReachesObserversOfTheName) {
    std::string heard;
    const int object = 0;
    std::unique_ptr<NotificationObserver> once;
    once = std::make_unique<NotificationObserver>("saved", [&](const Notification&) {
        once.reset();
        heard += "once ";
    });
    const NotificationObserver observer("saved", [&](const Notification& notification) {
        TCFString text;
        EXPECT_TRUE(notification.userInfo.GetString("text", text));
        EXPECT_EQ(notification.object, &object);
        heard += text.GetUTF8CString();
    });
    PostNotification({"other", nullptr, {}});
    for (int i = 0; i < 2; ++i)
        PostNotification({"saved", &object, TCFDictionary({{"text", platform::PropertyValue("x")}})});
    EXPECT_EQ(heard, "once xx");
}
