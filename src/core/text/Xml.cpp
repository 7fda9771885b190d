/*
 * Builds a tree of elements out of the parser's events and answers look-ups in it. ParseFile reads
 * the bytes for Parse, which has XmlTreeBuilder fill the document while the parser runs, and
 * throws if that reports a fault. Look-ups scan in document order and return references, so a
 * result found in the tree is valid only as long as its document.
 */
#include "core/text/Xml.h"

#include "core/Errors.h"
#include "platform/base/Files.h"
#include "platform/base/XmlParser.h"

struct XmlTreeBuilder : platform::XMLHandler {
    explicit XmlTreeBuilder(XmlElement& root) : root(root) {}

    void StartElement(const char* name, const char* const* attributes) override {
        XmlElement* element = &root;
        // With nothing open this is the root, which the caller owns and which is filled in place.
        if (!open.empty()) {
            // Children live on the heap, so the pointers in `open` stay valid when `elements_`
            // grows.
            open.back()->elements_.push_back(std::make_unique<XmlElement>());
            element = open.back()->elements_.back().get();
        }
        element->name_ = name;
        // Names and values alternate, and a null name ends them.
        for (; *attributes; attributes += 2) element->attributes_.emplace_back(attributes[0], attributes[1]);
        open.push_back(element);
    }
    void EndElement() override { open.pop_back(); }
    // Appends, because text may come in pieces: `<a>x<b/>y</a>` gives a the text "xy".
    void Characters(std::string_view text) override { open.back()->text_ += text; }

    XmlElement& root;
    std::vector<XmlElement*> open;  // from the root down to the innermost
};

const XmlElement& XmlElement::GetElement(std::string_view name) const {
    for (const auto& element : elements_) {
        if (element->name_ == name) return *element;
    }
    // One past the last index, which yields the shared empty element.
    return GetElement(elements_.size());
}

const XmlElement& XmlElement::GetElement(size_t index) const {
    // Not freed, so references to it hold even while static objects are destroyed.
    static const XmlElement& empty = *new XmlElement;
    return index < elements_.size() ? *elements_[index] : empty;
}

size_t XmlElement::GetElementCount(std::string_view name) const {
    size_t count = 0;
    // An empty name counts all children.
    for (const auto& element : elements_) count += name.empty() || element->name_ == name;
    return count;
}

const XmlAttribute& XmlElement::GetAttribute(std::string_view name) const {
    static const XmlAttribute& empty = *new XmlAttribute;
    for (const XmlAttribute& attribute : attributes_) {
        if (attribute.GetName() == name) return attribute;
    }
    return empty;
}

XmlNode XmlNode::Parse(const void* bytes, size_t length, bool withNamespaces) {
    XmlNode document;
    XmlTreeBuilder builder(document);
    const auto fault =
        platform::ParseXML({static_cast<const uint8_t*>(bytes), length}, withNamespaces, builder);
    if (fault) throw LException(kErrBadParameter, *fault);
    return document;
}

XmlNode XmlNode::ParseFile(const TFSSpec& location, bool withNamespaces) {
    constexpr size_t kMaxFileSize = 256 << 20;
    std::vector<uint8_t> bytes;
    if (const int error = platform::ReadWholeFile(location.GetPOSIXPath(), bytes, kMaxFileSize)) {
        ThrowLException(StatusFromErrno(error));
    }
    return Parse(bytes.data(), bytes.size(), withNamespaces);
}
