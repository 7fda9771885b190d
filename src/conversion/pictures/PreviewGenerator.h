// Makes the items' preview pictures, one at a time on a thread of their own, the latest asked for first.
#pragma once

#include "core/LBroadcaster.h"
#include "core/threads/MainThread.h"

#include <deque>
#include <mutex>

class KavelAsset;

class KavelAssetPreviewGenerator : public LPeriodical, public LBroadcaster {
public:
    /// Broadcast with the item when its picture was made: on the main thread, and never inside a request.
    static constexpr int32_t kPreviewMade = 'A' << 24 | 'p' << 16 | 'T' << 8 | 'P';

    static KavelAssetPreviewGenerator& GetInstance();

    // The queues don't own the items; one that dies takes itself off. Any thread.
    void AddUrgent(KavelAsset* item);
    void AddBackground(KavelAsset* item);  // a limited number: nobody may ever look at them
    bool Remove(KavelAsset* item);

    /// While on, only pictures that were requested are made. On at first.
    void SetImmediateMode(bool on);
    void Tick() override;

    /// For the items: one whose picture is under way is watched until that is there. Main thread.
    void Watch(KavelAsset* item);
    void StartTicking();

private:
    KavelAsset* TakeFinished();
    KavelAsset* TakeNext();
    void Add(KavelAsset* item, bool urgent);
    bool RemoveLocked(KavelAsset* item);

    std::mutex mutex_;
    std::deque<KavelAsset*> urgent_, background_, underWay_;
    double lastBegin_ = 0;    // of a picture
    int32_t countdown_ = 20;  // background pictures still to be made
    bool immediateMode_ = true;
};
