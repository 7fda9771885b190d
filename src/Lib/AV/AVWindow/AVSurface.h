// A node of the tree that a video window draws: a rectangle that may show a bitmap, and children on top of
// it.
#pragma once

#include "Lib/AV/AVWindow/AVBitmap.h"

#include <functional>
#include <iosfwd>
#include <mutex>
#include <string>
#include <vector>

namespace av {

class AVGLContext;
class AVSurface;
class AVWindow;
struct AVWindowState;

/// Has the bitmaps of chosen surfaces drawn a second time. The passes run on the thread that draws the frame.
class AVSurfaceObserver {
public:
    virtual ~AVSurfaceObserver() = default;
    virtual bool ObserveSurface(AVSurface& surface) = 0;
    /// True has the bitmap drawn, opaque, into `target`, which begins as the surface's frame.
    virtual bool BeginPass(AVSurface& surface, AVGLContext& context, platform::Rect& target) = 0;
    virtual void EndPass() = 0;
};

/// Any thread. Every change that can be seen asks the window for a new frame.
class AVSurface : public std::enable_shared_from_this<AVSurface> {
public:
    static std::shared_ptr<AVSurface> Create(const std::shared_ptr<AVWindow>& window, std::string name = {});
    AVSurface(const std::shared_ptr<AVWindow>& window, std::string name);
    ~AVSurface();

    std::shared_ptr<AVWindow> GetWindow() const { return window_.lock(); }
    std::string GetName() const { return Get(name_); }
    void SetName(const std::string& name) { Set(name_, name); }

    /// In the window's coordinates, whatever the parent's frame.
    platform::Rect GetFrame() const { return Get(frame_); }
    void SetFrame(const platform::Rect& frame) { Set(frame_, frame); }
    void Show() { Set(isVisible_, true); }
    void Hide() { Set(isVisible_, false); }
    bool IsVisible() const { return Get(isVisible_); }
    /// 0 is opaque, 1 invisible; it holds for the children, too.
    void SetTransparency(double transparency) { Set(transparency_, transparency); }
    double GetTransparency() const { return Get(transparency_); }
    void SetEdgeFade(const platform::EdgeFade& fade) { Set(edgeFade_, fade); }
    bool IsClippingChildren() const { return Get(clipsChildren_); }
    void SetClippingChildren(bool clips) { Set(clipsChildren_, clips); }
    /// Among siblings, lower layers lie on top. Counts when the surface is added.
    void SetLayer(int32_t layer) { Set(layer_, layer); }
    int32_t GetLayer() const { return Get(layer_); }

    /// The part of the bitmap that is stretched over the frame, in its pixels.
    void SetBitmap(std::shared_ptr<AVBitmap> bitmap, const platform::Rect& source);
    void SetBitmapRect(const platform::Rect& source) { Set(source_, source); }
    std::shared_ptr<AVBitmap> GetBitmap() const { return Get(bitmap_); }

    void AddSubsurface(const std::shared_ptr<AVSurface>& child);
    void RemoveSubsurface(const std::shared_ptr<AVSurface>& child);
    std::shared_ptr<AVSurface> GetSubsurface(size_t index) const;
    size_t CountSubsurfaces() const { return Get(children_).size(); }
    std::shared_ptr<AVSurface> GetParent() const { return Get(parent_).lock(); }

    // These take in the surface and all below it.
    void AddObserver(AVSurfaceObserver& observer);
    void RemoveObserver(AVSurfaceObserver& observer);
    void DumpTree(std::ostream& out, int depth = 0) const;
    /// Drops the bitmaps, and takes no more.
    void Detach();
    int32_t CountVisibleBitmaps() const;
    /// False when an opaque frame covers all of it.
    bool IsAreaUncovered(const platform::Rect& area) const;
    /// How far the visible bitmaps reach at their own size; none when one of them isn't tracked.
    std::optional<platform::Size> GetContentExtent() const;
    void SetExtentTracking(bool isTracked) { Set(tracksExtent_, isTracked); }
    /// For the window, inside a frame.
    void Draw(AVGLContext& context);
    /// What Draw would draw, with pixels of its own.
    std::vector<platform::Layer> CopyLayers();

private:
    [[nodiscard]] std::unique_lock<std::recursive_mutex> Lock() const;
    void RequestDisplay();
    using ShowBitmap = std::function<void(AVSurface&, const platform::Layer& place)>;
    void ForEachBitmap(const ShowBitmap& show, double opacity, std::optional<platform::Rect> clip);
    void DrawBitmap(AVGLContext& context, const platform::Layer& place);

    template <class T>
    T Get(const T& field) const {
        const auto lock = Lock();
        return field;
    }
    template <class T>
    void Set(T& field, const T& value) {
        const auto lock = Lock();
        field = value;
        RequestDisplay();
    }

    const std::weak_ptr<AVWindow> window_;
    const std::shared_ptr<AVWindowState> state_;
    std::string name_;
    platform::Rect frame_;
    bool isVisible_ = true;
    double transparency_ = 0;
    platform::EdgeFade edgeFade_;
    bool clipsChildren_ = false;
    int32_t layer_ = 0;
    std::shared_ptr<AVBitmap> bitmap_;
    platform::Rect source_;
    bool tracksExtent_ = false;
    bool isDetached_ = false;
    std::weak_ptr<AVSurface> parent_;
    std::vector<std::shared_ptr<AVSurface>> children_;  // in drawing order
    std::vector<AVSurfaceObserver*> observers_;
};

}  // namespace av
