// A parsed XML document as a tree. Look-ups that find nothing answer a shared empty element or attribute, so
// that they can be chained.
#pragma once

#include "core/files/TFSSpec.h"

#include <memory>
#include <string>
#include <string_view>
#include <vector>

class XmlAttribute {
public:
    XmlAttribute() = default;
    XmlAttribute(std::string name, std::string text) : name_(std::move(name)), text_(std::move(text)) {}
    const std::string& GetName() const { return name_; }
    const std::string& GetText() const { return text_; }  // UTF-8
    bool IsEmpty() const { return name_.empty(); }

private:
    std::string name_, text_;
};

class XmlElement {
public:
    const std::string& GetName() const { return name_; }
    const std::string& GetText() const { return text_; }  // its own character data, joined; UTF-8
    bool IsEmpty() const { return name_.empty(); }

    const XmlElement& GetElement(std::string_view name) const;
    const XmlElement& GetElement(size_t index) const;
    size_t GetElementCount(std::string_view name = {}) const;
    const std::vector<std::unique_ptr<XmlElement>>& GetElements() const { return elements_; }
    const XmlAttribute& GetAttribute(std::string_view name) const;
    const std::vector<XmlAttribute>& GetAttributes() const { return attributes_; }

private:
    friend struct XmlTreeBuilder;
    std::string name_, text_;
    std::vector<XmlAttribute> attributes_;
    std::vector<std::unique_ptr<XmlElement>> elements_;
};

/// The document, which is its root element. With namespaces a name is the namespace address, ":" and the
/// local name.
class XmlNode : public XmlElement {
public:
    /// A document that doesn't parse throws kErrBadParameter with the reason and its line.
    static XmlNode Parse(const void* bytes, size_t length, bool withNamespaces = false);
    static XmlNode ParseFile(const TFSSpec& location, bool withNamespaces = false);
};
