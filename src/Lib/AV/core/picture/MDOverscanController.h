// Hides the overscan margin and the side bars of 4:3 pictures inside HD frames, by cropping. Everything is
// called on the thread that decodes.
#pragma once

#include "Lib/AV/mpegvideo/engine/MDActiveArea.h"
#include "Lib/AV/mpegvideo/engine/MDControllers.h"

#include <array>

namespace av {

class MDOverscanController;

struct MDOverscanInfo {
    int32_t frameRateCode = 0;  // of MPEG-2
    int32_t width = 0, height = 0;
    int32_t aspectCode = 0;
    int32_t pictureKind = 0;  // the codec id: 1 MPEG-1, 2 MPEG-2, 3 MPEG-4, …
    double pixelRatio = 1;    // height / width of a pixel
    double displayRatio = 0;  // height / width of the picture
    bool forbidsOverscan = false;
};

/// What a video processor offers to the controller.
class MDOverscanClient {
public:
    virtual ~MDOverscanClient() = default;
    virtual void AttachController(MDOverscanController* /*controller*/) {}  // null when it leaves
    virtual void SetEnabled(bool /*isEnabled*/) {}
    virtual MDActiveArea ReadActiveArea() { return {}; }
    virtual void AreaSampled() {}
    /// False while the picture isn't known.
    virtual bool GetOverscanInfo(MDOverscanInfo& /*info*/) { return false; }
    virtual MDOutputGeometry GetCrop() { return {}; }
    virtual void SetCrop(const MDOutputGeometry& /*crop*/) {}
};

struct MDOverscanSettings {
    enum RatioMode : int32_t { kOwnRatio = 0, kDetectRatio = 1, kFixedRatio = 2 };

    bool followsCaller = false;  // else the margin always stays
    int32_t ratioMode = kOwnRatio;
    double fixedRatio = 0;  // height / width
};

class MDOverscanController : public MDGenericOverscanController {
public:
    /// A border has to be measured `required` times in a row before it may grow.
    void Attach(MDOverscanClient& client, bool keepsMargin, const MDOverscanSettings& settings,
                int32_t required);
    void Detach();
    void SetSettings(const MDOverscanSettings& settings);
    /// Evaluates, unless that was done since ClearActive.
    void Refresh();
    void ClearActive() { isActive_ = false; }

    void Evaluate() override;
    void Sample() override;
    void StepCrop() override;

private:
    struct EdgeSmoother {
        int32_t last = 0, chosen = 0, run = 0;
        void Add(int32_t border, int32_t required);
    };
    /// Knows a 4:3 picture inside a frame of one size by the width of its bars, in macroblocks.
    struct SideBarDetector {
        int32_t width, height, narrowest, widest;
        bool hasDisagreed = false;
        int32_t agreeing = 0;
        bool isActive = false;
        bool Detect(const MDOverscanInfo& info, const std::array<EdgeSmoother, 4>& edges);
    };

    double ChooseRatio(const MDOverscanInfo& info);

    MDOverscanClient* client_ = nullptr;
    bool keepsMargin_ = false;
    MDOverscanSettings settings_;
    int32_t required_ = 0;
    std::array<EdgeSmoother, 4> edges_;  // left, top, right, bottom
    std::array<SideBarDetector, 2> detectors_ = {{{1920, 1080, 14, 17}, {1280, 720, 9, 11}}};
    double horizontalCrop_ = 0, verticalCrop_ = 0;
    bool isActive_ = false;
};

}  // namespace av
