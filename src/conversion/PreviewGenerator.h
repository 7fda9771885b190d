// Makes the items' preview pictures, one at a time on the main thread, the latest asked for first.
#pragma once

#include "core/LBroadcaster.h"
#include "core/MainThread.h"

#include <deque>
#include <mutex>

class KavelAsset;

class KavelAssetPreviewGenerator : public LPeriodical, public LBroadcaster {
public:
    /// Broadcast with the item when its picture was made.
    static constexpr int32_t kPreviewMade = 'A' << 24 | 'p' << 16 | 'T' << 8 | 'P';

    static KavelAssetPreviewGenerator& GetInstance();

    // The queues don't own the items; one that dies takes itself off. Any thread.
    void AddUrgent(KavelAsset* item);
    void AddBackground(KavelAsset* item);  // a limited number: nobody may ever look at them
    bool Remove(KavelAsset* item);

    /// While on, nothing ticks, and a request makes its picture at once. On at first.
    void SetImmediateMode(bool on);
    bool IsImmediate() const { return immediateMode_; }
    void Tick() override;

private:
    void Add(KavelAsset* item, bool urgent);
    bool RemoveLocked(KavelAsset* item);

    std::mutex mutex_;
    std::deque<KavelAsset*> urgent_, background_;
    int32_t countdown_ = 20;  // background pictures still to be made
    bool immediateMode_ = true;
};
