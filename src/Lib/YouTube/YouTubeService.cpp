/*
 * Builds the requests for the video service, hands them to a BackgroundTransfer and turns the
 * replies into outcomes for the caller's callback. An upload sends an Atom entry and the movie in
 * one multipart body; the category fetch and the account check follow the same path with smaller
 * requests. The server's address comes from the preferences through GetServer, which throws for an
 * empty one before a transfer exists. Replies are read by the helpers in the unnamed namespace,
 * and a transport error, a status other than 0, is looked at before the server's own answer.
 */
#include "Lib/YouTube/YouTubeService.h"

#include "core/AppPreferences.h"
#include "core/Errors.h"
#include "core/SystemInfo.h"
#include "core/Texts.h"
#include "core/text/Xml.h"
#include "platform/base/XmlParser.h"

#include <map>
#include <random>

namespace {

/// "https://host", of the preferences.
std::string GetServer(const char* key) {
    const std::string host = GetAppPreferenceText(key);
    if (host.empty()) throw LException(kErrBadParameter, GetText(texts::kServiceNotSetUp));
    return "https://" + host;
}

std::string EscapeXML(const TCFString& text) {
    std::string escaped;
    for (char c : text.GetUTF8CString()) {
        if (c == '&' || c == '<' || c == '>' || c == '"')
            escaped += "&#" + std::to_string(int(c)) + ";";
        else if (uint8_t(c) >= 0x20 || c == '\n' || c == '\t')
            escaped += c;
    }
    return escaped;
}

/// The movie's entry in the service's list: Atom (RFC 4287) with the elements of Media RSS.
std::string MakeEntry(const YouTubeParameters& parameters, const std::string& server) {
    // An empty description or keyword list is replaced by one of the program's own texts, escaped
    // like the person's. Title and category have no such fallback.
    const auto orDefault = [](const TCFString& text, TextID item) {
        return EscapeXML(text.IsEmpty() ? GetText(item) : text);
    };
    return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
           "<entry xmlns=\"http://www.w3.org/2005/Atom\" xmlns:media=\"http://search.yahoo.com/mrss/\" "
           "xmlns:yt=\"" +
           server + "/schemas\"><media:group>\n<media:title type=\"plain\">" + EscapeXML(parameters.title) +
           "</media:title>\n<media:description type=\"plain\">" +
           orDefault(parameters.description, texts::kDefaultUploadDescription) +
           "</media:description>\n<media:category scheme=\"" + server + "/schemas/categories\">" +
           EscapeXML(parameters.category) + "</media:category>\n<media:keywords>" +
           orDefault(parameters.keywords, texts::kDefaultUploadKeywords) + "</media:keywords>\n" +
           (parameters.isPrivate ? "<yt:private/>\n" : "") + "</media:group></entry>";
}

/// The texts of a reply's elements by their local names; the last one of a name counts.
std::map<std::string, std::string> ReadTexts(const std::string& reply) {
    // current_ points at the text of the element opened last and is null after an end tag, so text
    // that follows a child inside its parent is ignored. Pointers into a std::map stay valid while
    // other names are added.
    class Reader : public platform::XMLHandler {
    public:
        std::map<std::string, std::string> fields;

    private:
        void StartElement(const char* name, const char* const*) override {
            const std::string_view whole(name);
            // For a name without a prefix rfind answers npos, and npos + 1 is 0, so the whole name
            // is kept; "yt:videoid" becomes "videoid".
            current_ = &fields[std::string(whole.substr(whole.rfind(':') + 1))];
            current_->clear();
        }
        void EndElement() override { current_ = nullptr; }
        void Characters(std::string_view text) override {
            if (current_) *current_ += text;
        }
        std::string* current_ = nullptr;
    } reader;
    const std::span bytes(reinterpret_cast<const uint8_t*>(reply.data()), reply.size());
    // A parse error empties the map, so callers never act on the half of a reply that was read
    // before it.
    if (platform::ParseXML(bytes, false, reader)) reader.fields.clear();
    return std::move(reader.fields);
}

// Only a 400 whose body names the domain "yt:validation" and a known code gets a precise reason.
// Another 400 falls through to the general text, which is given the status number.
TCFString DescribeFailure(const platform::TransferResult& result) {
    if (result.status != 0) return DescribeTransferError(result);
    if (result.serverStatus == 400) {
        std::map<std::string, std::string> fields = ReadTexts(result.reply);
        const std::map<std::string, TextID> kReasons = {{"required", texts::kFieldEmpty},
                                                        {"deprecated", texts::kFieldDeprecated},
                                                        {"invalid_format", texts::kFieldMalformed},
                                                        {"invalid_character", texts::kFieldBadCharacter},
                                                        {"too_long", texts::kFieldTooLong}};
        // The [] adds an empty string for a missing field, which matches no reason; fields can't
        // be const for that.
        const auto reason = kReasons.find(fields["code"]);
        if (fields["domain"] == "yt:validation" && reason != kReasons.end()) return GetText(reason->second);
    }
    if (result.serverStatus == 401) return GetText(texts::kCheckAccount);
    return TCFString::Format(
        GetText(result.serverStatus == 502 ? texts::kServiceBusy : texts::kServiceRefused),
        result.serverStatus);
}

/// Lines "Key=value" in a fixed order, each of which may be missing.
class ReplyLines {
public:
    // rest_ is only a view, so the reply must outlive this object.
    explicit ReplyLines(std::string_view rest) : rest_(rest) {}
    // Answers the value when the next line begins with the key, "=" included, and otherwise leaves
    // that line for the next call. From "Auth=abc\r\nError=x", Take("Auth=") finds the '\n' at 9,
    // copies "abc\r" and drops the '\r'.
    std::string Take(std::string_view key) {
        // Skips the '\n' that the call before left in place. With nothing but white space
        // remaining the search gives npos, which min turns into the whole length.
        rest_.remove_prefix(std::min(rest_.size(), rest_.find_first_not_of(" \t\r\n")));
        if (!rest_.starts_with(key)) return {};
        const size_t end = std::min(rest_.size(), rest_.find('\n'));
        std::string value(rest_.substr(key.size(), end - key.size()));
        rest_.remove_prefix(end);
        if (value.ends_with('\r')) value.pop_back();
        return value;
    }

private:
    std::string_view rest_;
};

// The keys must be taken in the order of the reply. An error line wins even over a token, and of
// the token only its presence counts; it isn't kept.
YouTubeAccountAuthentication::Outcome ReadLoginReply(const platform::TransferResult& result) {
    if (result.status != 0) return {.error = DescribeTransferError(result)};
    ReplyLines lines(result.reply);
    const bool isAccepted = !lines.Take("Auth=").empty();
    const std::string linkedName = lines.Take("YouTubeUser="), error = lines.Take("Error=");
    if (!error.empty()) return {.error = error};
    if (!isAccepted) return {.error = GetText(texts::kCheckAccount)};
    return {.isAccepted = true, .linkedName = linkedName};
}

/// An Atom Publishing Protocol category document (RFC 5023). Throws when it is no XML.
std::vector<YouTubeCategory> ReadCategories(const std::string& document) {
    std::vector<YouTubeCategory> categories;
    const XmlNode root = XmlNode::Parse(document.data(), document.size());
    for (const auto& element : root.GetElements()) {
        // The prefixes are compared as literal text, not resolved to their namespaces, so the
        // document has to use "atom" and "yt".
        if (element->GetName() != "atom:category" || element->GetElement("yt:assignable").IsEmpty()) continue;
        const std::string &term = element->GetAttribute("term").GetText(),
                          &label = element->GetAttribute("label").GetText();
        categories.push_back({term, label.empty() ? term : label});
    }
    return categories;
}

}  // namespace

// The upload host alone decides. The login and web hosts are preferences of their own, so
// GetServer may still throw for them when this is true.
bool IsVideoServiceSetUp() {
    return !GetAppPreferenceText(kYouTubeUploadHostKey).empty();
}

// Takes the keywords off the front one by one. "a, film\nhome movie" becomes "a,film,home movie,"
// and yields "film,home movie", since "a" is too short. Just one space behind a comma is removed;
// others stay and count towards the length.
TCFString CleanUploadKeywords(const TCFString& keywords) {
    constexpr int32_t kMinLength = 2, kMaxLength = 30;
    TCFString clean;
    for (TCFString rest = keywords.FindAndReplace("\n", ",").FindAndReplace(", ", ",") + ",";
         !rest.IsEmpty();) {
        // The comma added at the end guarantees a hit, and each round removes at least one comma,
        // so the loop ends. Empty keywords are a lone "," here and give an empty result.
        const int32_t length = rest.Find(",").location;
        if (length >= kMinLength && length <= kMaxLength)
            clean += (clean.IsEmpty() ? "" : ",") + rest.SubString(0, length);
        rest = rest.SubString(length + 1);
    }
    return clean;
}

std::unique_ptr<BackgroundTransfer> FetchStandardCategories(
    std::function<void(const std::vector<YouTubeCategory>&)> ended) {
    std::string server;
    // A missing host becomes a null result instead of an exception, and ended is never called
    // then.
    if (CatchStatus("categories", [&] { server = GetServer(kYouTubeUploadHostKey); }) != noErr)
        return nullptr;
    return std::make_unique<BackgroundTransfer>(
        platform::TransferRequest{.address = server + "/schemas/categories"}, nullptr,
        [ended = std::move(ended)](const platform::TransferResult& result) {
            std::vector<YouTubeCategory> categories;
            // A transport error or a reply that is no XML is caught inside, so ended still runs,
            // with an empty list.
            CatchAndReport("category fetch", [&] {
                if (result.status != 0) throw LException(result.status, DescribeTransferError(result));
                categories = ReadCategories(result.reply);
            });
            ended(categories);
        });
}

void OpenYouTubeSignUpPage() {
    platform::OpenInBrowser(GetServer(kYouTubeWebHostKey) + "/signup");
}

TCFString SanitizeUploadText(const TCFString& text, int32_t longest) {
    const TCFString clean = text.FindAndReplace("<", "'").FindAndReplace(">", "'");
    if (clean.GetLength() <= longest) return clean;
    // Lengths count UTF-16 units. If the last unit kept were the first half of a surrogate pair,
    // the cut moves one back: with longest 60 and such a half at index 59, 59 units remain. The
    // check for longest > 0 prevents an index of -1.
    const bool wouldCutPair = longest > 0 && (clean[size_t(longest) - 1] & 0xFC00) == 0xD800;
    return clean.SubString(0, wouldCutPair ? longest - 1 : longest);
}

YouTubeUploadController::YouTubeUploadController(const YouTubeParameters& parameters, const TFSSpec& file,
                                                 BackgroundTransfer::Progressed progressed, Ended ended) {
    const std::string server = GetServer(kYouTubeUploadHostKey);
    // The boundary must not occur in the entry or the movie. Neither is searched for it; the
    // random numbers make a match unlikely.
    const std::string boundary =
        "film-" + std::to_string(std::random_device()()) + std::to_string(std::random_device()());
    const std::string channel =
        parameters.linkedName.IsEmpty() ? "default" : parameters.linkedName.GetUTF8CString();
    // The file goes between body and behindFile. The body ends with the blank line that closes the
    // headers of the movie's part, and behindFile ends the message with the boundary and a final
    // "--".
    platform::TransferRequest request{
        .address = server + "/feeds/users/" + platform::EscapeForAddress(channel) + "/uploads",
        .headers = {"Content-Type: multipart/related; boundary=" + boundary,
                    "Slug: " + platform::EscapeForAddress(file.GetNameBytes()),
                    "User-Agent: Ostrev-Kavel-" + std::to_string(GetBuildNumber()),
                    "X-Developer-Key: " + GetAppPreferenceText("YouTubeDeveloperKey")},
        .body = "--" + boundary + "\r\nContent-Type: application/atom+xml; charset=UTF-8\r\n\r\n" +
                MakeEntry(parameters, server) + "\r\n--" + boundary + "\r\nContent-Type: video/mp4\r\n\r\n",
        .file = file.GetPOSIXPath(),
        .behindFile = "\r\n--" + boundary + "--\r\n"};
    // A name without a password, or the reverse, sends no credentials at all.
    if (!parameters.accountName.IsEmpty() && !parameters.password.IsEmpty()) {
        request.user = parameters.accountName.GetUTF8CString();
        request.password = parameters.password.GetUTF8CString();
    }
    transfer_ = std::make_unique<BackgroundTransfer>(
        std::move(request), std::move(progressed),
        [ended = std::move(ended)](const platform::TransferResult& result) {
            // Any 2xx status counts as success: 201 / 100 is 2.
            const bool isThere = result.status == 0 && result.serverStatus / 100 == 2;
            // A successful reply without a readable "videoid" still counts as there, with an empty
            // ID. The callback doesn't capture this, because ended may destroy the controller.
            ended(isThere ? Outcome{.isThere = true, .videoID = ReadTexts(result.reply)["videoid"]}
                          : Outcome{.errorMessage = DescribeFailure(result)});
        });
}

void OpenYouTubeWebsiteToShowVideo() try {
    platform::OpenInBrowser(GetServer(kYouTubeWebHostKey) + "/my_videos");
} catch (const LException&) {
    // The upload has worked; a page that nobody has set up doesn't change that.
}

void YouTubeAccountAuthentication::CheckAccount(const TCFString& userName, const TCFString& password,
                                                Ended ended) {
    constexpr double kMaxTime = 15;
    // "&" and "=" divide the form's fields, so a password that contains one must be escaped to
    // arrive whole.
    const auto escape = [](const TCFString& text) {
        return platform::EscapeForAddress(text.GetUTF8CString());
    };
    // Comes before GetServer, so when the login host is missing the exception leaves no earlier
    // check running.
    Cancel();
    platform::TransferRequest request{
        .address = GetServer(kYouTubeLoginHostKey) + "/youtube/accounts/ClientLogin",
        .headers = {"Content-Type: application/x-www-form-urlencoded"},
        .body = "Email=" + escape(userName) + "&Passwd=" + escape(password) + "&service=youtube&source=Kavel",
        .longestTime = kMaxTime};
    transfer_ = std::make_unique<BackgroundTransfer>(
        std::move(request), nullptr,
        [this, ended = std::move(ended)](const platform::TransferResult& result) {
            transfer_ = nullptr;
            ended(ReadLoginReply(result));
        });
}
