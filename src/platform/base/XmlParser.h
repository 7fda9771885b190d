// XML documents as events: expat with the guards that every reader of foreign files wants.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace platform {

/// What a document tells, in its order; texts are UTF-8. Whatever a handler throws ends the parsing and
/// reaches the caller of ParseXML.
class XMLHandler {
public:
    virtual ~XMLHandler() = default;
    virtual void StartElement(const char* name,
                              const char* const* attributes) = 0;  // names and texts, then null
    virtual void EndElement() = 0;
    virtual void Characters(std::string_view text) = 0;  // may come in pieces
};

/// Nothing when all went well, else the reason with its line and column. Every encoding that ICU knows is
/// read. External entities stay out, and documents end at 256 levels and 256 MB. With namespaces a name is
/// the namespace's address, ":" and the local name.
std::optional<std::string> ParseXML(std::span<const uint8_t> document, bool withNamespaces,
                                    XMLHandler& handler);

}  // namespace platform
