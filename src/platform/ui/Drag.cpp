#include "platform/ui/Drag.h"

#include "platform/base/MainLoop.h"
#include "platform/graphics/ImageFile.h"
#include "platform/graphics/QtGraphics.h"
#include "platform/ui/Controls.h"
#include "platform/ui/Internals.h"

#include <QClipboard>
#include <QDropEvent>
#include <QGuiApplication>
#include <QMimeData>
#include <QSysInfo>
#include <QWindow>

namespace platform {
namespace {

constexpr double kRestingSeconds = 0.05;

std::vector<uint8_t> ToBytes(const QByteArray& bytes) {
    return {bytes.begin(), bytes.end()};
}

QByteArray ToByteArray(const std::vector<uint8_t>& bytes) {
    return QByteArray(reinterpret_cast<const char*>(bytes.data()), qsizetype(bytes.size()));
}

/// Empty for what is no local file. QUrl would lose the bytes of names that aren't UTF-8.
QByteArray GetPathOfURI(QByteArray uri) {
    if (!uri.startsWith("file:/")) return {};
    uri.remove(0, 5);
    if (uri.startsWith("//")) {
        const qsizetype slash = uri.indexOf('/', 2);
        const QString host = QString::fromUtf8(uri.mid(2, slash - 2));
        if (slash < 0 || !(host.isEmpty() || host == "localhost" || host == QSysInfo::machineHostName()))
            return {};
        uri.remove(0, slash);
    }
    const QByteArray path = QByteArray::fromPercentEncoding(uri);
    return path.contains('\0') ? QByteArray() : path;
}

Pasteboard ReadPasteboard(const QMimeData* data) {
    Pasteboard pasteboard;
    if (!data) return pasteboard;
    const QStringList formats = data->formats();
    const auto add = [&](Code flavor, const QByteArray& bytes) {
        if (bytes.isEmpty()) return;
        const auto nextID = uint32_t(pasteboard.items.size() + 1);
        if (flavor == kFlavorFile || pasteboard.items.empty()) pasteboard.items.emplace_back().id = nextID;
        pasteboard.items.back().flavors[flavor] = ToBytes(bytes);
    };
    if (formats.contains("text/uri-list"))
        for (const QByteArray& line : data->data("text/uri-list").split('\n'))
            add(kFlavorFile, GetPathOfURI(line.trimmed()));
    if (!pasteboard.items.empty()) return pasteboard;
    for (const char* format :
         {"image/png", "image/tiff", "image/jpeg", "image/webp", "image/bmp", "image/gif"}) {
        if (formats.contains(format) && pasteboard.items.empty()) add(kFlavorImage, data->data(format));
    }
    if (formats.contains("text/plain")) add(kFlavorText, data->text().toUtf8());
    return pasteboard;
}

/// A drag from another program. What it carries is read when it enters: a source that has quit would block.
struct ForeignDrag {
    explicit ForeignDrag(const QMimeData* data) { drag.pasteboard = ReadPasteboard(data); }

    bool HasText() const {
        return !drag.pasteboard.items.empty() && drag.pasteboard.items.front().Find(kFlavorText);
    }

    Drag drag;
    std::optional<DropSession> session;  // none while it is over a field of Qt's, which takes text itself
};
std::shared_ptr<ForeignDrag>& GetForeignDrag() {
    static auto* const drag =
        new std::shared_ptr<ForeignDrag>;  // it holds views, which must not die after main
    return *drag;
}

/// The field would go on showing where the text is to fall.
void LeaveFieldOfQt(QWindow& window) {
    const auto drag = std::exchange(GetForeignDrag(), nullptr);  // it goes on
    QDragLeaveEvent leave;
    QCoreApplication::sendEvent(&window, &leave);
    GetForeignDrag() = drag;
}

}  // namespace

const std::vector<uint8_t>* PasteboardItem::Find(Code flavor) const {
    const auto known = flavors.find(flavor);
    return known == flavors.end() ? nullptr : &known->second;
}

std::string PasteboardItem::GetPath() const {
    const auto* path = Find(kFlavorFile);
    return path ? std::string(path->begin(), path->end()) : std::string();
}

Pasteboard ReadClipboard() {
    return ReadPasteboard(QGuiApplication::clipboard()->mimeData());
}

void WriteImageToClipboard(const Image& image) {
    if (!image) return QGuiApplication::clipboard()->clear();
    auto data = std::make_unique<QMimeData>();
    data->setData("image/png", ToByteArray(WritePNG(image)));
    data->setData("image/tiff", ToByteArray(WriteTIFF(image)));
    QGuiApplication::clipboard()->setMimeData(data.release());
}

void WriteTextToClipboard(const std::string& text) {
    QGuiApplication::clipboard()->setText(QString::fromStdString(text));
}

PasteboardItem& Drag::GetItem(uint32_t id) {
    auto& items = pasteboard.items;
    if (const auto known = std::ranges::find(items, id, &PasteboardItem::id); known != items.end())
        return *known;
    items.emplace_back().id = id;
    return items.back();
}

bool Drag::Track(View& source) {
    const Ref<Window> window = source.GetWindow();
    if (!window) return false;
    const EventHandler escape(GetEventDispatcherTarget(), {kEventRawKeyDown}, [](Event& event) {
        if (event.Get(kParamCharacter) == kKeyEscape) CancelClick();
        return kEventHandled;
    });
    const Ref<ImageView> picture = ImageView::Create({}, image);
    picture->SetAlpha(imageOpacity);
    window->AddOverlay(picture);
    isInsideSenderWindow = true;
    modifiersAtStart = GetCurrentModifiers();

    DropSession session(*window, *this);
    for (TrackedMouse now{TrackedMouse::kDragged, GetGlobalMouse(), modifiersAtStart};; now = TrackMouse()) {
        mouse = now.global;
        modifiers = now.modifiers;
        if (now.what == TrackedMouse::kUp) break;
        picture->SetFrame(
            Rect::At(window->GetRootView().ConvertFromGlobal(mouse) + imageOffset, image.GetSize()));
        session.Update();
    }
    picture->RemoveFromSuperview();
    return !WasClickCancelled() && session.Drop();
}

DropSession::DropSession(Window& window, Drag& drag)
    : window_(&window), drag_(drag), resting_(std::make_unique<Timer>([this] { Update(); })) {}

DropSession::~DropSession() {
    Leave();
}

EventStatus DropSession::Tell(View& view, EventType type, bool* accepts) {
    Event event(type);
    event.Set(kParamDrag, &drag_);
    const EventStatus status = view.Send(event);
    if (accepts) *accepts = event.Get(kParamAcceptsDrop);
    return status;
}

bool DropSession::Update() {
    resting_->Start(kRestingSeconds);
    View& hit = FindViewAt(*window_, drag_.mouse);
    if (hit_ != &hit) FindTarget(hit);
    if (target_) Tell(*target_, kEventControlDragWithin);
    return bool(target_);
}

void DropSession::FindTarget(View& hit) {
    hit_ = &hit;
    for (Ref<View> view = &hit; view; view = view->GetSuperview()) {
        if (view == target_) return;
        if (!view->HasHandler(kEventControlDragEnter)) continue;
        Leave();
        bool accepts = false;
        Tell(*view, kEventControlDragEnter, &accepts);
        if (accepts) return void(target_ = view);
    }
    Leave();
}

void DropSession::Leave() {
    if (const Ref<View> target = std::exchange(target_, nullptr)) Tell(*target, kEventControlDragLeave);
}

bool DropSession::Drop() {
    Update();
    resting_->Stop();
    const Ref<View> target = target_;
    Leave();
    return target && Tell(*target, kEventControlDragReceive) == kEventHandled;
}

bool RouteDrag(Window& window, QWindow& source, QEvent& event) {
    if (event.type() == QEvent::DragLeave) {
        GetForeignDrag().reset();
        return false;
    }
    auto& native = static_cast<QDropEvent&>(event);
    const Modifiers modifiers = FromQtModifiers(native.modifiers());
    if (event.type() == QEvent::DragEnter || !GetForeignDrag()) {
        GetForeignDrag().reset();
        GetForeignDrag() = std::make_shared<ForeignDrag>(native.mimeData());
        GetForeignDrag()->drag.modifiersAtStart = modifiers;
    }
    const bool drops = event.type() == QEvent::Drop;
    const auto foreign = drops ? std::exchange(GetForeignDrag(), nullptr) : GetForeignDrag();
    foreign->drag.mouse = ToGlobal(window, source, FromQt(native.position()));
    foreign->drag.modifiers = modifiers;
    NoteMouse(nullptr, foreign->drag.mouse);

    View& hit = FindViewAt(window, foreign->drag.mouse);
    if (foreign->HasText() && hit.As<EditText>() && hit.IsEnabled()) {
        foreign->session.reset();
        UncoverControl(hit);
        if (drops) window.SetFocus(&hit);
        return false;
    }
    if (!foreign->session) {
        foreign->session.emplace(window, foreign->drag);
        LeaveFieldOfQt(source);
    }

    // Only as a copy: after a move the source would delete its files.
    const bool accepted = (native.possibleActions() & Qt::CopyAction) &&
                          (drops ? foreign->session->Drop() : foreign->session->Update());
    native.setDropAction(accepted ? Qt::CopyAction : Qt::IgnoreAction);
    native.setAccepted(accepted);
    return true;
}

}  // namespace platform
