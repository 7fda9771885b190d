// Text fields are Qt's own, and with them editing, input methods and the screen reader's view of the text.
#include "platform/graphics/QtGraphics.h"
#include "platform/ui/Controls.h"
#include "platform/ui/Internals.h"
#include "platform/ui/QtView.h"

#include <QKeyEvent>
#include <QLineEdit>
#include <QMimeData>
#include <QScrollBar>
#include <QTextEdit>
#include <QValidator>

namespace platform {
namespace {

bool MayInsert(const QObject* widget, const QString& text, qsizetype position, const QString& proposed) {
    View* view = ViewPeer::FindView(widget);
    if (!view) return true;
    Event question(kEventTextShouldChange);
    question.Set(kParamText, text.toStdString());
    question.Set(kParamProposedText, proposed.toStdString());
    question.Set(kParamPosition, int(position));
    const EventStatus status = view->Send(question);
    return status == kEventHandled || status == kEventNotHandled;
}

Qt::Alignment ToAlignment(TextAlign align) {
    return align == TextAlign::Center  ? Qt::AlignHCenter
           : align == TextAlign::Right ? Qt::AlignRight
                                       : Qt::AlignLeading;
}

/// A line asks through a validator, which sees keys, input methods, pasting and drops alike.
class LineWidget : public QLineEdit {
public:
    LineWidget() {
        setFrame(false);
        setValidator(&asker_);
        connect(this, &QLineEdit::textChanged, this, [this](const QString& text) { asker_.known = text; });
    }

    QString GetText() const { return text(); }
    void SetText(const QString& text) {
        asker_.known = text;
        setText(text);
        if (!hasFocus()) setCursorPosition(0);
    }
    bool HasSelection() const { return hasSelectedText(); }
    bool CanUndo() const { return isUndoAvailable(); }
    void DeleteSelection() { del(); }
    void SetAlign(TextAlign align) { setAlignment(ToAlignment(align) | Qt::AlignVCenter); }

private:
    struct Asker : QValidator {
        explicit Asker(const QObject* line) : line(line) {}

        /// What is new ends at the cursor.
        State validate(QString& text, int& cursor) const override {
            if (text == known) return Acceptable;
            const qsizetype end = std::clamp<qsizetype>(cursor, 0, text.size());
            const qsizetype kept = std::min(end, known.size() - (text.size() - end));
            qsizetype start = 0;
            while (start < kept && text[start] == known[start]) ++start;
            return MayInsert(line, text.mid(start, end - start), start, text) ? Acceptable : Invalid;
        }

        const QObject* line;
        QString known;
    };

    void resizeEvent(QResizeEvent* event) override {
        const int margin = height() < 28 ? 2 : 10;  // an editor in a table's row has little room
        setTextMargins(margin, 0, margin, 0);
        QLineEdit::resizeEvent(event);
    }

    Asker asker_{this};
};

class AreaWidget : public QTextEdit {
public:
    AreaWidget() {
        setFrameStyle(QFrame::NoFrame);
        viewport()->setFocusProxy(nullptr);  // screen readers would find the focus on both
        setAcceptRichText(false);
        setContentsMargins(2, 2, 2, 2);
        SetIsForReading(false);
        verticalScrollBar()->setStyleSheet(R"(
            QScrollBar { background: transparent; width: 14px; margin: 3px 3px 3px 0; }
            QScrollBar::handle { background: #888C94; border-radius: 3px; margin: 2px; min-height: 24px; }
            QScrollBar::add-line, QScrollBar::sub-line { height: 0; }
            QScrollBar::add-page, QScrollBar::sub-page { background: none; })");
    }

    /// A text to read has a page's margins; one to write lines up with the fields around it.
    void SetIsForReading(bool isForReading) {
        setViewportMargins(isForReading ? 10 : 8, isForReading ? 8 : 3, 2, isForReading ? 8 : 1);
        setReadOnly(isForReading);
        if (isForReading) setTextInteractionFlags(Qt::TextSelectableByMouse);
    }

    QString GetText() const { return toPlainText(); }
    void SetText(const QString& text) { setPlainText(text); }
    bool HasSelection() const { return textCursor().hasSelection(); }
    bool CanUndo() const { return document()->isUndoAvailable(); }
    void DeleteSelection() { textCursor().removeSelectedText(); }
    void SetAlign(TextAlign align) { document()->setDefaultTextOption(QTextOption(ToAlignment(align))); }

private:
    bool Allows(const QString& text) {
        const int start = textCursor().selectionStart(), end = textCursor().selectionEnd();
        return MayInsert(this, text, start, toPlainText().replace(start, end - start, text));
    }

    void keyPressEvent(QKeyEvent* event) override {
        const QString text = event->text();
        const bool writes = !text.isEmpty() && (text[0].isPrint() || text[0] == '\r');
        if (!writes || isReadOnly() || Allows(text)) QTextEdit::keyPressEvent(event);
    }
    void inputMethodEvent(QInputMethodEvent* event) override {
        if (!event->commitString().isEmpty() && !Allows(event->commitString())) event->setCommitString({});
        QTextEdit::inputMethodEvent(event);
    }
    void insertFromMimeData(const QMimeData* data) override {
        if (Allows(data->text())) QTextEdit::insertFromMimeData(data);
    }
};

template <class Widget>
class Field : public EditText {
public:
    static constexpr bool kIsLine = std::is_same_v<Widget, LineWidget>;

    Field() : EditText(std::make_unique<ViewPeer>(new Widget), kKindEditText) {
        SetFocusable(true);
        SetDrawsOwnFocus(true);
        AddFeatures(kFeatureFocusOnClick);
        SetPalette();
        QObject::connect(&Get(), &Widget::textChanged, &GetPeer(), [this] {
            // Qt also signals after a change that was refused, and after one of the format.
            const QString text = Get().GetText();
            if (std::exchange(known_, text) != text && !isSetting_) Send(Event(kEventTextDidChange));
        });
    }

    Widget& Get() const { return static_cast<Widget&>(*GetWidget(*this)); }
    std::string GetText() const override { return Get().GetText().toStdString(); }
    void SetText(std::string text) override {
        if (text != GetText()) Set([&] { Get().SetText(QString::fromStdString(text)); });
    }
    void SetReadOnly(bool readOnly) override {
        if constexpr (kIsLine)
            Get().setReadOnly(readOnly);
        else
            Get().SetIsForReading(readOnly);
    }
    /// The caret stands at the start, so that of a long line the beginning is seen.
    void SelectAll() override {
        if constexpr (kIsLine)
            Get().setSelection(int(Get().text().size()), -int(Get().text().size()));
        else
            Get().selectAll();
    }
    void SelectAllIfSingleLine() override {
        if (kIsLine) SelectAll();
    }
    void SetPlaceholder(const std::string& text) override {
        Get().setPlaceholderText(QString::fromStdString(text));
    }

    void SetStyledText(const std::vector<TextRun>& runs) override {
        if constexpr (kIsLine) {
            std::string text;
            for (const TextRun& run : runs) text += run.text;
            SetText(text);
        } else {
            Set([&] {
                Get().clear();
                QTextCursor cursor(Get().document());
                for (const TextRun& run : runs) {
                    QTextCharFormat format;
                    format.setFont(ToQt(run.font));
                    cursor.insertText(QString::fromStdString(run.text), format);
                }
                Get().moveCursor(QTextCursor::Start);
            });
        }
    }

private:
    void Set(const std::function<void()>& change) {
        const bool wasSetting = std::exchange(isSetting_, true);
        change();
        isSetting_ = wasSetting;
    }

    /// The ground is ours to paint.
    void SetPalette() {
        QPalette palette = MakePalette(GetAppearance(*this));
        palette.setColor(QPalette::Base, Qt::transparent);
        if (const auto color = GetFontStyle().color)
            for (auto group : {QPalette::Active, QPalette::Inactive})
                palette.setColor(group, QPalette::Text, ToQt(*color));
        Get().setPalette(palette);
    }

    void StateChanged() override {
        Set([this] {
            Get().setFont(ToQt(GetFontStyle().font.value_or(GetThemeFont(kThemeSystemFont))));
            Get().SetAlign(GetFontStyle().align);
            SetPalette();
        });
    }

    EventStatus HandleByDefault(Event& event) override {
        switch (event.GetType()) {
            case kEventControlDraw:
                DrawThemeTextFrame(*event.Get(kParamCanvas), GetBounds(), GetAppearance(*this),
                                   HasFocus() && IsActive(), IsEnabled());
                return kEventNotHandled;  // Qt draws the text
            case kEventControlOwningWindowChanged:
                SetPalette();
                return kEventHandled;
            case kEventRawKeyDown:
            case kEventRawKeyRepeat:
                return TakeRawKey(event);
            case kEventTextInput:
                return Type(event);
            case kEventCommandUpdateStatus:
                return UpdateStatus(event.Get(kParamCommand).commandID);
            case kEventCommandProcess:
                return Perform(event.Get(kParamCommand).commandID);
            case kEventControlActivate:
            case kEventControlDeactivate:
            case kEventControlSetFocusPart:
                Invalidate();
                [[fallthrough]];
            default:
                return View::HandleByDefault(event);
        }
    }

    /// Editing keys come before the window's and the menu bar's.
    EventStatus TakeRawKey(const Event& event) {
        const QKeyEvent* native = event.Get(kParamNativeKey);
        if (!native) return kEventNotHandled;
        if (native->matches(QKeySequence::Paste))
            return SendCommand({.commandID = kCommandPaste, .view = this});
        QKeyEvent question(QEvent::ShortcutOverride, native->key(), native->modifiers(), native->text());
        question.ignore();
        static_cast<QObject&>(Get()).event(&question);
        if (!question.isAccepted()) return kEventNotHandled;
        SendKeyAsText(*this, event);
        return kEventHandled;
    }

    EventStatus Type(const Event& event) {
        QKeyEvent* native = event.Get(kParamNativeKey);
        const char32_t key = event.Get(kParamCharacter);
        const bool isReturn = key == kKeyReturn || key == kKeyEnter;
        const bool breaksLines =
            !kIsLine && !Get().isReadOnly() && !(event.Get(kParamModifiers) & kCommandKey);
        if (!native || key == kKeyTab || key == kKeyEscape || (isReturn && !breaksLines))
            return kEventNotHandled;
        native->accept();
        static_cast<QObject&>(Get()).event(native);
        return native->isAccepted() ? kEventHandled : kEventNotHandled;
    }

    /// Nothing for a command that isn't a field's.
    std::optional<bool> CanPerform(Code command) const {
        const bool writable = !Get().isReadOnly();
        switch (command) {
            case kCommandUndo:
                return writable && Get().CanUndo();
            case kCommandCut:
            case kCommandClear:
                return writable && Get().HasSelection();
            case kCommandCopy:
                return Get().HasSelection();
            case kCommandPaste:
                return writable;
            case kCommandSelectAll:
                return true;
            default:
                return {};
        }
    }

    EventStatus UpdateStatus(Code command) const {
        const auto can = CanPerform(command);
        if (can) EnableMenuCommand(command, *can);
        return can ? kEventHandled : kEventNotHandled;
    }

    EventStatus Perform(Code command) {
        const auto can = CanPerform(command);
        if (!can || !*can) return can ? kEventHandled : kEventNotHandled;
        switch (command) {
            case kCommandUndo:
                Get().undo();
                break;
            case kCommandCut:
                Get().cut();
                break;
            case kCommandClear:
                Get().DeleteSelection();
                break;
            case kCommandCopy:
                Get().copy();
                break;
            case kCommandPaste:
                Get().paste();
                break;
            default:
                Get().selectAll();
        }
        return kEventHandled;
    }

    QString known_;
    bool isSetting_ = false;
};

}  // namespace

Ref<EditText> EditText::Create(const Rect& frame, Style style) {
    Ref<EditText> field;
    if (style == Style::kArea) {
        field = Adopt(new Field<AreaWidget>);
    } else {
        const auto line = Adopt(new Field<LineWidget>);
        if (style == Style::kPassword) {
            line->Get().setEchoMode(QLineEdit::Password);
            line->Get().setStyleSheet(
                "lineedit-password-character: 8226; background: transparent");  // a bullet
        }
        field = line;
    }
    field->SetFrame(frame);
    return field;
}

}  // namespace platform
