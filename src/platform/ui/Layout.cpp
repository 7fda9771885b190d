/*
 * Turns the XML of a layout into windows, views and menus in two passes. Parse reads the text into
 * a tree of plain elements and keeps it in a shared File, together with the names that locate
 * texts and pictures. CreateWindow, FillView and InstallMenuBar then walk that tree afresh at each
 * call, so one layout can make several windows. An Attributes object wraps an element while it is
 * built: its lookups convert values and note the keys, and CheckAllRead, called last, refuses a
 * key that was not looked up. A wrong value inside a window therefore shows only when that window
 * is built, not when the file is parsed.
 */
#include "platform/ui/Layout.h"

#include "platform/base/ApplicationFolder.h"
#include "platform/base/XmlParser.h"
#include "platform/graphics/ImageFile.h"
#include "platform/ui/Controls.h"
#include "platform/ui/Internals.h"

#include <charconv>
#include <fstream>
#include <set>
#include <sstream>

namespace platform {
namespace {

struct Element {
    std::string name;
    std::map<std::string, std::string> attributes;
    std::vector<Element> children;
};

// Collects parser events into a tree. The first element becomes the root, and each later one is
// appended to the children of the innermost open element.
class TreeBuilder : public XMLHandler {
public:
    Element root;

private:
    void StartElement(const char* name, const char* const* attributes) override {
        Element& element = open_.empty() ? root : open_.back()->children.emplace_back();
        element.name = name;
        for (; *attributes; attributes += 2) element.attributes[attributes[0]] = attributes[1];
        open_.push_back(&element);
    }
    void EndElement() override { open_.pop_back(); }
    void Characters(std::string_view) override {}

    // The path from the root to the innermost open element. Appending a child may move its
    // siblings in memory, but those are closed by then, so no pointer in here refers to them.
    std::vector<Element*> open_;
};

// A list of words and their values, searched from the front. A constant of this type keeps its
// array alive for as long as it lives; a list written into a call lasts until that call is done,
// so it must not be stored.
template <class T>
using Names = std::initializer_list<std::pair<std::string_view, T>>;

const Names<uint32_t> kAnchors = {{"left", kAnchorLeft},        {"right", kAnchorRight},
                                  {"center-x", kAnchorCenterX}, {"top", kAnchorTop},
                                  {"bottom", kAnchorBottom},    {"center-y", kAnchorCenterY},
                                  {"all", kAnchorAll}};
const Names<ThemeColor> kColors = {
    {"ground", ThemeColor::kGround},     {"field", ThemeColor::kField},
    {"line", ThemeColor::kLine},         {"text", ThemeColor::kText},
    {"second", ThemeColor::kSecondText}, {"disabled", ThemeColor::kDisabledText},
    {"link", ThemeColor::kLink}};
const Names<Role> kRoles = {
    {"none", Role::kNone},         {"group", Role::kGroup},   {"button", Role::kButton},
    {"checkbox", Role::kCheckBox}, {"text", Role::kText},     {"image", Role::kImage},
    {"list", Role::kList},         {"slider", Role::kSlider}, {"progress", Role::kProgress}};
const Names<int> kWeights = {{"medium", 500}, {"semibold", 600}, {"bold", 700}};
// The words follow the usual key names, while the values are the toolkit's own modifiers: "Ctrl"
// gives kCommandKey and "Super" gives kControlKey.
const Names<Modifiers> kModifierNames = {
    {"Ctrl", kCommandKey}, {"Shift", kShiftKey}, {"Alt", kOptionKey}, {"Super", kControlKey}};
const Names<char32_t> kKeyNames = {
    {"Home", kKeyHome},     {"End", kKeyEnd},           {"Backspace", kKeyBackspace},
    {"PageUp", kKeyPageUp}, {"PageDown", kKeyPageDown}, {"Return", kKeyReturn},
    {"Escape", kKeyEscape}, {"Left", kKeyLeft},         {"Right", kKeyRight},
    {"Up", kKeyUp},         {"Down", kKeyDown},         {"Delete", kKeyDelete},
    {"Space", U' '}};

// Drops empty pieces, so repeated or trailing separators don't count: "left  right" split at
// spaces gives two words. An empty text gives an empty list.
std::vector<std::string> Split(const std::string& text, char separator) {
    std::vector<std::string> pieces;
    std::istringstream in(text);
    for (std::string piece; std::getline(in, piece, separator);)
        if (!piece.empty()) pieces.push_back(piece);
    return pieces;
}

/// Where a layout's texts and pictures are.
struct Home {
    std::string name, bundle;
};

/// Reads the attributes of one element, and knows afterwards which nobody asked for.
class Attributes {
public:
    // Keeps references only, so the element and the home must outlive this object.
    Attributes(const Element& element, const Home& home) : element_(element), home_(home) {}

    [[noreturn]] void Fail(const std::string& what) const {
        std::string place = "layout " + home_.name + ", <" + element_.name;
        for (const char* key : {"name", "id"})
            if (element_.attributes.contains(key))
                place += std::string(" ") + key + "=\"" + element_.attributes.at(key) + '"';
        throw LayoutError(place + ">: " + what);
    }

    // Call this after the last lookup. An attribute that is looked up only under some condition
    // counts as unknown whenever that condition doesn't hold.
    void CheckAllRead() const {
        for (const auto& [key, value] : element_.attributes)
            if (!read_.contains(key)) Fail("unknown attribute " + key);
    }

    std::optional<std::string> Find(const char* key) {
        // Noted even when the attribute is missing, which does no harm, since CheckAllRead goes
        // through the attributes that exist. The set holds views of the keys, not copies, so
        // callers must pass literals or other text that outlives this object.
        read_.insert(key);
        const auto known = element_.attributes.find(key);
        return known == element_.attributes.end() ? std::nullopt : std::optional(known->second);
    }

    std::string Text(const char* key) {
        const std::string value = Find(key).value_or("");
        if (!value.starts_with('@')) return value;
        // Two pieces around a slash mean a numbered text: "@4000/12" becomes the key "_4000_12" in
        // Localizable. Otherwise the whole word is the key, so "@name" looks up "name" in the
        // table called like the layout.
        const auto numbers = Split(value.substr(1), '/');
        const std::string text =
            numbers.size() == 2
                ? FindBundleText(home_.bundle, "Localizable", "_" + numbers[0] + "_" + numbers[1])
                : FindBundleText(home_.bundle, home_.name, value.substr(1));
        if (text.empty()) Fail("no text for " + value);
        return text;
    }

    template <class T>
    T Named(const std::string& word, Names<T> names) const {
        for (const auto& [name, value] : names)
            if (name == word) return value;
        Fail("unknown word " + word);
    }

    // Only a missing attribute gives the fallback; a word that isn't in the list is a fault, and
    // so is an empty one.
    template <class T>
    T Choice(const char* key, Names<T> names, T otherwise) {
        const auto word = Find(key);
        return word ? Named(*word, names) : otherwise;
    }

    bool Flag(const char* key, bool otherwise = false) {
        return Choice<bool>(key, {{"yes", true}, {"no", false}}, otherwise);
    }

    double ToNumber(const std::string& text) const {
        double number = 0;
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
        // The whole text must be used up: end has to point at the string's closing null, so "12px"
        // fails, and so does " 20", because from_chars skips no blanks. The limit is written as a
        // negated comparison to refuse NaN as well, and it keeps later casts to int32_t in range.
        if (error != std::errc() || *end || !(std::abs(number) <= INT32_MAX)) Fail(text + " is no number");
        return number;
    }

    std::optional<double> Number(const char* key) {
        const auto text = Find(key);
        return text ? std::optional(ToNumber(*text)) : std::nullopt;
    }

    /// Zeros when the attribute is missing.
    std::vector<double> Numbers(const char* key, size_t count) {
        const auto text = Find(key);
        if (!text) return std::vector<double>(count);
        std::vector<double> numbers;
        for (const std::string& piece : Split(*text, ',')) numbers.push_back(ToNumber(piece));
        // "24,20,84,30" passes for a count of 4. Blanks after the commas would already have failed
        // in ToNumber.
        if (numbers.size() != count) Fail(std::string(key) + " needs " + std::to_string(count) + " numbers");
        return numbers;
    }

    Size GetSize(const char* key, Size otherwise = {}) {
        const auto numbers = Numbers(key, 2);
        // Numbers gives zeros for a missing attribute, so a second lookup is needed to tell that
        // from a written "0,0".
        return Find(key) ? Size{numbers[0], numbers[1]} : otherwise;
    }

    // A missing or empty code is accepted; a written one must have exactly four bytes.
    Code GetCode(const char* key) {
        const std::string text = Find(key).value_or("");
        if (!text.empty() && text.size() != 4) Fail(text + " hasn't four characters");
        return FourCCOfText(text);
    }

    ViewID GetID(const char* key) {
        const std::string text = Find(key).value_or("");
        // A colon at the fifth place separates the code from a number: "AddB:1" gives AddB and 1,
        // while "AddB" gives AddB and 0. Any other form goes to GetCode, which refuses it unless
        // it is empty or four characters long.
        if (text.size() <= 4 || text[4] != ':') return {GetCode(key), 0};
        return {FourCCOfText(text.substr(0, 4)), int32_t(ToNumber(text.substr(5)))};
    }

    std::optional<Color> GetColor(const char* key, Appearance appearance) {
        const auto text = Find(key);
        if (!text) return {};
        const auto color = ParseColor(*text);
        // The theme's names are tried only when the text doesn't parse as a color, so a word that
        // is neither ends as a fault in Named. The appearance matters for named colors alone.
        return color ? color : GetThemeColor(Named(*text, kColors), appearance);
    }

    std::optional<Font> GetFont() {
        const auto words = Split(Find("font").value_or(""), ' ');
        if (words.empty()) return {};
        // "14 semibold" asks for size 14 and weight 600, and "13" alone for weight 400. Without
        // the attribute the result is empty, not some default font.
        return GetThemeFont(ToNumber(words[0]), words.size() > 1 ? Named(words[1], kWeights) : 400);
    }

    Shortcut GetShortcut() {
        std::string key = Find("key").value_or("");
        Shortcut shortcut;
        // Takes modifiers off the front until just the key is left. The search starts at 1 so that
        // a plus sign can be the key itself: "Ctrl++" loses "Ctrl+" and leaves "+", in which no
        // further separator is found.
        for (size_t plus; (plus = key.find('+', 1)) != key.npos; key.erase(0, plus + 1))
            shortcut.modifiers |= Named(key.substr(0, plus), kModifierNames);
        // Single characters come first, so "F" is the letter and "F5" the function key, kKeyF1 + 5
        // - 1. Letters are stored in lower case, the form Matches in Menu.cpp treats as letters.
        if (key.size() == 1) {
            shortcut.character = std::tolower(uint8_t(key[0]));
        } else if (key.starts_with('F')) {
            shortcut.character = kKeyF1 + int(ToNumber(key.substr(1))) - 1;
        } else if (!key.empty()) {
            shortcut.character = Named(key, kKeyNames);
        }
        return shortcut;
    }

    Image GetImage() {
        const auto file = Find("file");
        // No file attribute gives an empty image without complaint; a file that yields no picture
        // is a fault.
        if (!file) return {};
        const std::string path = home_.bundle + "/Contents/Resources/" + *file;
        // Vector pictures are read for the density of the screen at this moment; other formats are
        // read as they are.
        Image image = path.ends_with(".svg") ? ReadSVGFile(path, GetScreenDensity()) : ReadImageFile(path);
        if (!image) Fail("no picture in " + *file);
        return image;
    }

private:
    const Element& element_;
    const Home& home_;
    std::set<std::string_view> read_;
};

bool IsMenuElement(const Element& element) {
    return element.name == "item" || element.name == "separator" || element.name == "menu";
}

// Builds an item and, for a menu, its whole submenu by recursion. The element's own attributes are
// checked after its children, so a fault in a child is reported first.
MenuItem BuildMenuItem(const Element& element, const Home& home) {
    Attributes attributes(element, home);
    if (!IsMenuElement(element)) attributes.Fail("doesn't belong into a menu");
    MenuItem item{.text = attributes.Text("title"),
                  .commandID = attributes.GetCode("command"),
                  .shortcut = attributes.GetShortcut(),
                  .isEnabled = !attributes.Flag("disabled"),
                  .isChecked = attributes.Flag("checked"),
                  .isSeparator = element.name == "separator"};
    if (element.name == "menu") {
        // "id" is looked up for menus only, which makes it an unknown attribute on an item or a
        // separator.
        item.submenu = Menu::Create(int(attributes.Number("id").value_or(0)));
        for (const Element& child : element.children) item.submenu->AppendItem(BuildMenuItem(child, home));
    }
    attributes.CheckAllRead();
    return item;
}

// Shared by CreateWindow and FillView, so that a window's views take the same theme colors either
// way.
Appearance ReadAppearance(Attributes& window) {
    return window.Choice<Appearance>(
        "appearance", {{"paper", Appearance::kPaper}, {"dark", Appearance::kDark}}, Appearance::kPaper);
}

// Builds the views below one element, depth first. One builder serves a whole window, so the
// default and cancel buttons are found at any depth; if several are marked, the last one built
// stays.
class ViewBuilder {
public:
    ViewBuilder(const Home& home, Appearance appearance) : home_(home), appearance_(appearance) {}

    void AddSubviews(const Element& parent, View& superview) {
        Ref<View> previous;
        for (const Element& element : parent.children) {
            // These children are no views: Configure reads the properties and MakeControl has
            // already put the menu elements into the popup.
            if (element.name == "property" || (parent.name == "popup" && IsMenuElement(element))) continue;
            const Ref<View> view = Build(element, previous.get());
            superview.AddSubview(view);
            previous = view;
        }
    }

    Ref<View> defaultButton, cancelButton;

private:
    // The order matters: make the view, set its attributes, link a label, check for unknown
    // attributes, then build the subviews. What a kind of control alone understands is looked up
    // in MakeControl, so "wrap" on a button is still unread at the check and is refused.
    Ref<View> Build(const Element& element, View* previous) {
        Attributes attributes(element, home_);
        Ref<View> view;
        if (element.name == "view") {
            const std::string classID = attributes.Find("class").value_or("");
            EventStatus status = 0;
            // Registered classes get Configure as a callback, because their attributes have to be
            // in place before they initialise. The built-in controls below are configured once
            // they exist.
            view = View::CreateOfClass(classID, status,
                                       [&](View& made) { Configure(made, element, attributes); });
            if (!view)
                attributes.Fail("no view of the class " + classID + " (" + std::to_string(status) + ")");
        } else {
            view = MakeControl(element, attributes);
            Configure(*view, element, attributes);
        }
        // The label is taken from the sibling directly before this view, and only if that is a
        // static text; any other view in between breaks the link. The first child of a parent has
        // no previous sibling.
        const bool wantsLabel = view->As<EditText>() || view->As<PopupButton>() || view->As<ProgressBar>();
        if (wantsLabel && !attributes.Find("label") && previous && previous->As<StaticText>())
            view->SetLabel(previous);
        attributes.CheckAllRead();
        AddSubviews(element, *view);
        return view;
    }

    // Creates controls with empty frames and titles, which Configure fills in afterwards.
    Ref<View> MakeControl(const Element& element, Attributes& attributes) {
        const std::string& kind = element.name;
        if (kind == "group") return View::Create();
        if (kind == "checkbox") return CheckBox::Create({}, {});
        if (kind == "busy") return BusyIndicator::Create({});
        if (kind == "text") return MakeText(attributes);
        if (kind == "edit" || kind == "textarea") return MakeField(kind == "textarea", attributes);
        if (kind == "button") {
            const Ref<View> button = Button::Create({}, {});
            if (attributes.Flag("default")) defaultButton = button;
            if (attributes.Flag("cancel")) cancelButton = button;
            return button;
        }
        if (kind == "popup") {
            const auto popup = PopupButton::Create({});
            // The items go in here, before Configure sets "value", which picks the item to show.
            for (const Element& child : element.children)
                if (IsMenuElement(child)) popup->GetMenu().AppendItem(BuildMenuItem(child, home_));
            return popup;
        }
        if (kind == "progress") {
            const auto bar = ProgressBar::Create({});
            bar->SetIndeterminate(attributes.Flag("indeterminate"));
            return bar;
        }
        // The other kinds have returned by now, so whatever isn't an image is unknown.
        if (kind != "image") attributes.Fail("unknown element");
        const auto picture = ImageView::Create({}, attributes.GetImage());
        picture->SetKeepsAspect(attributes.Flag("keep-aspect"));
        return picture;
    }

    static Ref<View> MakeText(Attributes& attributes) {
        const auto text = StaticText::Create({}, {});
        text->SetWraps(attributes.Flag("wrap"));
        text->SetTruncation(attributes.Choice<Truncation>(
            "truncate",
            {{"end", Truncation::End}, {"middle", Truncation::Middle}, {"none", Truncation::None}},
            Truncation::End));
        text->SetLink(attributes.Text("link"), attributes.Text("address"));
        return text;
    }

    static Ref<View> MakeField(bool isArea, Attributes& attributes) {
        using enum EditText::Style;
        // "password" is looked up for a single line only, so on a textarea CheckAllRead refuses
        // it.
        const auto field = EditText::Create({}, isArea                        ? kArea
                                                : attributes.Flag("password") ? kPassword
                                                                              : kLine);
        field->SetReadOnly(attributes.Flag("readonly"));
        field->SetPlaceholder(attributes.Text("placeholder"));
        return field;
    }

    // Sets what views of any kind share. Some attributes overwrite the view's state even when
    // missing, such as "hidden" and "disabled"; others, such as "min", "role" and "click-through",
    // are applied only when written and otherwise leave the view's own setting.
    void Configure(View& view, const Element& element, Attributes& attributes) const {
        view.SetID(attributes.GetID("id"));
        const auto frame = attributes.Numbers("frame", 4);
        view.SetFrame({frame[0], frame[1], frame[2], frame[3]});
        // The words are added to the anchors the view already has; none can be taken away here.
        for (const std::string& word : Split(attributes.Find("anchors").value_or(""), ' '))
            view.SetAnchors(view.GetAnchors() | attributes.Named(word, kAnchors));
        view.SetText(attributes.Text("title"));
        view.SetCommandID(attributes.GetCode("command"));
        // The limits are set before the value, so the view knows its range when the value arrives.
        // Fractions are cut off: "2.7" becomes 2.
        if (const auto minimum = attributes.Number("min")) view.SetMinimum(int32_t(*minimum));
        if (const auto maximum = attributes.Number("max")) view.SetMaximum(int32_t(*maximum));
        if (const auto value = attributes.Number("value")) view.SetValue(int32_t(*value));
        view.SetVisible(!attributes.Flag("hidden"));
        view.SetEnabled(!attributes.Flag("disabled"));
        if (attributes.Find("click-through")) view.SetClickThrough(attributes.Flag("click-through"));

        // One number rounds both the focus ring and the background. Without it the ring keeps its
        // radius and the background gets square corners.
        const auto radius = attributes.Number("radius");
        if (radius) view.SetFocusRingRadius(*radius);
        if (const auto color = attributes.GetColor("background", appearance_))
            view.SetBackground(*color, radius.value_or(0));
        view.SetFontStyle(
            {attributes.GetFont(), attributes.GetColor("color", appearance_),
             attributes.Choice<TextAlign>(
                 "align",
                 {{"left", TextAlign::Left}, {"center", TextAlign::Center}, {"right", TextAlign::Right}},
                 TextAlign::Left)});

        view.SetHelpText(attributes.Text("help"));
        view.SetAccessibleName(attributes.Text("label"));
        if (const auto role = attributes.Find("role")) view.SetRole(attributes.Named(*role, kRoles));
        for (const Element& child : element.children) {
            if (child.name != "property") continue;
            // A property has its own Attributes, so its unknown keys are reported with the
            // property as the place, not the view.
            Attributes property(child, home_);
            view.SetProperty(property.GetCode("tag"), property.Text("value"));
            property.CheckAllRead();
        }
    }

    const Home& home_;
    Appearance appearance_;
};

}  // namespace

// What copies of a Layout share. It is held as const, so building from it leaves the tree
// unchanged.
struct Layout::File {
    Home home;
    Element root;

    const Element& Find(const std::string& kind, const std::string& name) const {
        // The first match wins. An element without a name matches nothing, not even an empty name,
        // because a missing attribute compares unequal to any string.
        for (const Element& element : root.children)
            if (element.name == kind && Attributes(element, home).Find("name") == name) return element;
        throw LayoutError("layout " + home.name + " has no " + kind + " " + name);
    }
};

Layout Layout::Open(const std::string& name, const std::string& bundle) {
    const std::string path =
        (bundle.empty() ? GetMainBundle() : bundle) + "/Contents/Resources/layouts/" + name + ".xml";
    std::ifstream file(path, std::ios::binary);
    if (!file) throw LayoutError("there is no layout " + path);
    return Parse(std::string(std::istreambuf_iterator<char>(file), {}), name, bundle);
}

// Checks only that the XML is well formed and that the top level holds windows and menu bars. The
// root's own name and attributes are not looked at.
Layout Layout::Parse(std::string_view xml, const std::string& name, const std::string& bundle) {
    TreeBuilder tree;
    if (const auto fault = ParseXML({reinterpret_cast<const uint8_t*>(xml.data()), xml.size()}, false, tree))
        throw LayoutError("layout " + name + ": " + *fault);
    Layout layout;
    // Attributes and builders refer to this home and these elements, so the tree is moved to its
    // final place before anything is made from it.
    layout.file_ =
        std::make_shared<File>(File{{name, bundle.empty() ? GetMainBundle() : bundle}, std::move(tree.root)});
    for (const Element& element : layout.file_->root.children)
        if (element.name != "window" && element.name != "menubar")
            Attributes(element, layout.file_->home).Fail("unknown element");
    return layout;
}

// Gives the names in the order of the file. A window without a name appears as an empty string,
// though Find can't reach it.
std::vector<std::string> Layout::GetWindowNames() const {
    std::vector<std::string> names;
    for (const Element& element : file_->root.children)
        if (element.name == "window")
            names.push_back(Attributes(element, file_->home).Find("name").value_or(""));
    return names;
}

Ref<Window> Layout::CreateWindow(const std::string& name) const {
    const Element& element = file_->Find("window", name);
    Attributes attributes(element, file_->home);
    // The value is known already; the lookup marks "name" as read for CheckAllRead.
    attributes.Find("name");
    using enum WindowClass;
    const auto windowClass = attributes.Choice<WindowClass>(
        "class", {{"document", kDocument}, {"floating", kFloating}, {"sheet", kSheet}}, kDocument);
    // Read before the window exists, since its creation, its background and its views' colors
    // depend on it.
    const Appearance appearance = ReadAppearance(attributes);
    const Ref<Window> window = Window::Create(windowClass, attributes.GetSize("size"), appearance);
    window->SetTitle(attributes.Text("title"));
    // The window's current modality, and below its current size limits, serve as fallbacks, so a
    // missing attribute keeps them.
    window->SetModality(attributes.Choice<Modality>(
        "modal", {{"application", Modality::kApplication}, {"window", Modality::kWindow}},
        window->GetModality()));
    // The first argument holds the bits to set, the second those to clear. A window is closable
    // unless the file says "no".
    window->ChangeAttributes(attributes.Flag("resizable") ? kWindowResizable : 0u,
                             attributes.Flag("closable", true) ? 0u : kWindowCloseBox);
    window->SetSizeLimits(attributes.GetSize("min-size", window->GetMinimumSize()),
                          attributes.GetSize("max-size", window->GetMaximumSize()));
    if (const auto color = attributes.GetColor("background", appearance)) window->SetBackground(*color);
    window->SetTitleStripHeight(attributes.Number("title-strip").value_or(0));
    if (attributes.Flag("menubar")) window->ShowMenuBar();

    ViewBuilder builder(file_->home, appearance);
    builder.AddSubviews(element, window->GetContentView());
    window->SetDefaultButton(builder.defaultButton);
    window->SetCancelButton(builder.cancelButton);
    // The focus must wait until the views are in the window, because its view is found there by
    // ID.
    if (attributes.Find("focus") &&
        !window->SetFocus(window->GetContentView().FindByID(attributes.GetID("focus"))))
        attributes.Fail("the view refuses the focus");
    attributes.CheckAllRead();
    return window;
}

// Works without a window, so only the size, the appearance and the title are used. There is no
// CheckAllRead, which would refuse attributes such as "resizable" that are valid for the window.
// The new views join those the view already has, and the builder's default and cancel buttons are
// dropped.
std::string Layout::FillView(const std::string& windowName, View& view) const {
    const Element& element = file_->Find("window", windowName);
    Attributes attributes(element, file_->home);
    view.SetFrame(Rect::At({}, attributes.GetSize("size")));
    ViewBuilder(file_->home, ReadAppearance(attributes)).AddSubviews(element, view);
    return attributes.Text("title");
}

void Layout::InstallMenuBar(const std::string& name) const {
    // Looked up before the bar is emptied, so a wrong name throws while the old menus are still in
    // place.
    const Element& bar = file_->Find("menubar", name);
    GetMenuBar().DeleteItems();
    for (const Element& menu : bar.children) GetMenuBar().AppendItem(BuildMenuItem(menu, file_->home));
}

}  // namespace platform
