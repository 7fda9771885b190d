#include "platform/base/XmlParser.h"

#include <expat.h>
#include <unicode/ucnv.h>
#include <unicode/ucnv_err.h>

#include <exception>
#include <memory>
#include <vector>

// Newer versions of expat warn of the names that older ones know.
#if XML_MINOR_VERSION < 9
#define XML_GetCurrentLineNumber64 XML_GetCurrentLineNumber
#define XML_GetCurrentColumnNumber64 XML_GetCurrentColumnNumber
#endif

namespace platform {

namespace {

constexpr size_t kMaxDocumentSize = 256 << 20;
constexpr int kDeepestLevel = 256;

class Parser {
public:
    Parser(const char* encoding, bool withNamespaces, XMLHandler& handler)
        : parser_(withNamespaces ? XML_ParserCreateNS(encoding, ':') : XML_ParserCreate(encoding),
                  &XML_ParserFree),
          handler_(handler) {
        if (!parser_) throw std::bad_alloc();
        XML_SetUserData(parser_.get(), this);
        XML_SetElementHandler(parser_.get(), &OnStart, &OnEnd);
        XML_SetCharacterDataHandler(parser_.get(), &OnCharacters);
        XML_SetUnknownEncodingHandler(parser_.get(), &OnUnknownEncoding, this);
    }

    std::optional<std::string> Parse(std::span<const uint8_t> document) {
        const XML_Status status = XML_Parse(parser_.get(), reinterpret_cast<const char*>(document.data()),
                                            int(document.size()), XML_TRUE);
        if (thrown_) std::rethrow_exception(thrown_);
        if (status == XML_STATUS_OK) return std::nullopt;
        return (tooDeep_ ? "too many levels" : XML_ErrorString(XML_GetErrorCode(parser_.get()))) + Place();
    }

    std::string Place() const {
        return ", line " + std::to_string(XML_GetCurrentLineNumber64(parser_.get())) + ", column " +
               std::to_string(XML_GetCurrentColumnNumber64(parser_.get()) + 1);
    }

    /// The encoding that the document declares and expat doesn't know; empty when there is none.
    const std::string& GetUnknownEncoding() const { return unknownEncoding_; }

private:
    // Exceptions must not pass through expat's own code.
    template <class Call>
    static void Forward(void* data, Call call) {
        Parser& self = *static_cast<Parser*>(data);
        if (self.thrown_ || self.tooDeep_) return;
        try {
            call(self);
        } catch (...) {
            self.thrown_ = std::current_exception();
            XML_StopParser(self.parser_.get(), XML_FALSE);
        }
    }
    static void OnStart(void* data, const char* name, const char** attributes) {
        Forward(data, [&](Parser& self) {
            if (++self.level_ > kDeepestLevel) {
                self.tooDeep_ = true;
                XML_StopParser(self.parser_.get(), XML_FALSE);
                return;
            }
            self.handler_.StartElement(name, attributes);
        });
    }
    static void OnEnd(void* data, const char*) {
        Forward(data, [&](Parser& self) {
            --self.level_;
            self.handler_.EndElement();
        });
    }
    static void OnCharacters(void* data, const char* text, int length) {
        Forward(data, [&](Parser& self) { self.handler_.Characters({text, size_t(length)}); });
    }
    static int OnUnknownEncoding(void* data, const char* name, XML_Encoding*) {
        Forward(data, [&](Parser& self) { self.unknownEncoding_ = name; });
        return XML_STATUS_ERROR;
    }

    std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser_;
    XMLHandler& handler_;
    int level_ = 0;
    bool tooDeep_ = false;
    std::string unknownEncoding_;
    std::exception_ptr thrown_;
};

std::optional<std::vector<uint8_t>> ConvertToUTF8(std::span<const uint8_t> document,
                                                  const std::string& encoding) {
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<UConverter, decltype(&ucnv_close)> from(ucnv_open(encoding.c_str(), &error),
                                                                  &ucnv_close);
    const std::unique_ptr<UConverter, decltype(&ucnv_close)> to(ucnv_open("UTF-8", &error), &ucnv_close);
    ucnv_setToUCallBack(from.get(), UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &error);
    if (U_FAILURE(error)) return std::nullopt;
    std::vector<uint8_t> result(document.size() * 3 + 16);  // one unit of UTF-16 takes at most three bytes
    const char* source = reinterpret_cast<const char*>(document.data());
    char* const start = reinterpret_cast<char*>(result.data());
    char* target = start;
    ucnv_convertEx(to.get(), from.get(), &target, start + result.size(), &source, source + document.size(),
                   nullptr, nullptr, nullptr, nullptr, true, true, &error);
    if (U_FAILURE(error)) return std::nullopt;
    result.resize(size_t(target - start));
    return result;
}

}  // namespace

std::optional<std::string> ParseXML(std::span<const uint8_t> document, bool withNamespaces,
                                    XMLHandler& handler) {
    if (document.size() > kMaxDocumentSize) return "document too large";
    Parser parser(nullptr, withNamespaces, handler);
    std::optional<std::string> fault = parser.Parse(document);
    if (parser.GetUnknownEncoding().empty()) return fault;
    // Expat stops at the declaration, before the first element: the handler has heard nothing yet.
    const auto converted = ConvertToUTF8(document, parser.GetUnknownEncoding());
    if (!converted)
        return "text that is not in the declared encoding " + parser.GetUnknownEncoding() + parser.Place();
    return Parser("UTF-8", withNamespaces, handler).Parse(*converted);
}

}  // namespace platform
