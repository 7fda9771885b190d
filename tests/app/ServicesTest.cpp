// What the application asks of servers, against one on this machine.
#include "Lib/YouTube/YouTubeAccounts.h"
#include "app/AppTest.h"
#include "app/services/AddOnChecks.h"
#include "app/services/SupportLinks.h"
#include "core/Errors.h"
#include "movies/decode/Components.h"
#include "platform/base/PropertyList.h"
#include "support/Servers.h"
#include "ui/services/StandardAlerts.h"

using testing::HasSubstr;

namespace {

// Serves the file "answer" for every address, signs in by the user's name, and notes what it is sent.
const std::string kWebServer = kHTTPSHandler + R"py(
class Service(Handler):
    def do_GET(self):
        open('asked', 'w').write(self.path)
        self.answer(200, open('answer', 'rb').read())
    def do_POST(self):
        body = self.read()
        open('posted', 'wb').write(body)
        self.answer(200, b'Auth=token\nYouTubeUser=Channel\n' if b'=lost&' not in body else b'Error=NoLinkedYouTubeAccount\n')

serve(Service)
)py";

class Services : public AppTest {
protected:
    Services() { setenv("CURL_CA_BUNDLE", (home / "cert.pem").c_str(), 1); }
    void Serve(const std::string& text) { WriteWholeFile(home / "answer", {text.begin(), text.end()}); }
    std::string Read(const std::string& name) {
        const std::vector<uint8_t> bytes = ReadWholeFile(home / name);
        return {bytes.begin(), bytes.end()};
    }

    const Server server{kWebServer, home};
    const std::string host = "127.0.0.1:" + std::to_string(server.port);
};

std::string MakeFeed(int build) {
    return "<rss><channel><title>Kavel</title><item><title>0.9</title><build>1</build></"
           "item><item><title>2.5</title><build>" +
           std::to_string(build) + "</build><link>https://example.org/</link></item></channel></rss>";
}

/// The program looks for "org.example".
void InstallAddOn(const ScratchFolder& home, const OldAddOn& addOn, const char* identifier,
                  const char* version) {
    const std::string contents = home / "Library/" + addOn.folder + "/Thing.bundle/Contents";
    std::filesystem::create_directories(contents);
    WriteWholeFile(contents + "/Info.plist",
                   platform::WritePropertyListXML(platform::PropertyDictionary{
                       {"CFBundleIdentifier", identifier}, {"CFBundleVersion", version}}));
    SetAppPreference(addOn.identifierKey, "org.example");
}

}  // namespace

TEST_F(Services, UpdatesAreOfferedWhenTheyAreNewAndNothingIsConverted) {
    Start();
    const auto check = [&](const std::string& feed, const std::string& words, const std::string& button) {
        Serve(feed);
        ExpectAlert(words, button);
        Command("ChkU");
        WaitForDialogs();
    };
    check("", "not set up", "OK");
    SetAppPreference(kUpdateFeedURLKey, "https://" + host + "/feed");
    check(MakeFeed(GetBuildNumber() + 1), "Kavel 2.5 is available", "Later");
    EXPECT_THAT(Read("asked"), testing::MatchesRegex(R"(/feed\?v=[0-9]+&c=us&o=[0-9]{9}&lang=en)"));
    check(MakeFeed(GetBuildNumber()), "is the newest version", "OK");
    check("<rss><channel", "makes no sense", "OK");

    // The automatic check is due once a week, and waits for a run: this one stands at its question.
    Serve(MakeFeed(GetBuildNumber() + 1));
    AddEndlessFilm();
    AskForTooMuchRoom(1);
    ExpectDialog([&](const Form& question) {
        SetAppPreference("LastUpdateCheckTime", int64_t(GetCurrentAbsoluteTime()) - 8 * 86400);
        ExpectAlert("Kavel is converting a film");
        SetAutomaticUpdateChecks(true);
        WaitForDialogs();
        question.Press("Cancel");
    });
    Convert();
}

TEST_F(Services, TheUploadSettingsAddAnAccountAndReachTheService) {
    SetAppPreference("YouTubeUploadHost", host);
    SetAppPreference("YouTubeLoginHost", host);
    Serve(
        "<app:categories xmlns:app='a' xmlns:atom='b' xmlns:yt='c'><atom:category term='Old' label='Old'/>"
        "<atom:category term='One'><yt:assignable/></atom:category>"
        "<atom:category term='Sea' label='Sailing'><yt:assignable/></atom:category></app:categories>");
    Start();
    Add({"a.mp4"});
    ExpectDialog([](const Form& settings) { settings.Click("Back"); });
    Row(1).Choose("Sett", "YouTube HD");
    EXPECT_EQ(Row(1).Text("Sett"), "HD 1080p");  // without an account nothing could be uploaded

    ExpectDialog([&](const Form& settings) {
        settings.Type("User", "lost");
        settings.Type("Pass", "secret");
        EXPECT_FALSE(settings["AddA"].IsEnabled());
        settings.Click("Term");
        ExpectAlert("No Linked YouTube Account");
        settings.Click("AddA");
        WaitForDialogs();
        settings.Type("User", "anna");
        ExpectAlert("forgets the password");  // there is no keyring here
        settings.Click("AddA");
        ServeUntil(
            [&] { return settings["Acct"].IsVisible() && settings["Catg"].GetMenuRef().CountItems() == 2; });
        settings.Choose("Catg", "Sailing");
        settings.Type("Keyw", "a, bb, " + std::string(31, 'c') + ", sea");
        settings.Click("Priv");
        settings.Click("ok  ");
    });
    Row(1).Choose("Sett", "YouTube HD");
    Convert();
    EXPECT_THAT(Read("posted"),
                testing::AllOf(HasSubstr(">Sea</media:category>"), HasSubstr(">bb,sea</media:keywords>"),
                               HasSubstr("<yt:private/>")));

    Add({"b.mp4"});
    ExpectDialog([](const Form& settings) {
        settings.Click("RemA");
        EXPECT_FALSE(settings["ok  "].IsEnabled());
        settings.Click("not!");
    });
    Row(1).Click("Yout");
    EXPECT_TRUE(CopyYouTubeAccountsFromKeychain().empty());
}

TEST_F(AppTest, SupportLinksNeedAHost) {
    EXPECT_EQ(BuildSupportLink("a"), "");
    SetAppPreference(kSupportLinkHostKey, "example.org");
    EXPECT_EQ(BuildSupportLink("a&b"), "https://example.org/faq_links?key=a%26b&buildnumber=" +
                                           std::to_string(GetBuildNumber()) + "&country=us&language=EN");
}

TEST_F(AppTest, OldAddOnsAreKnownByIdentifierAndVersion) {
    const struct {
        OldAddOn addOn;
        const char *identifier, *version;
        bool isOld;
    } cases[] = {
        {kOldCodecComponent, "org.example", "503", true}, {kOldCodecComponent, "org.example", "504", false},
        {kOldCodecComponent, "org.example", "", false},   {kOldCodecComponent, "org.other", "503", false},
        {kOldInputManager, "org.example", "8.1", true},   {kOldInputManager, "org.example", "7", false}};
    for (const auto& each : cases) {
        InstallAddOn(home, each.addOn, each.identifier, each.version);
        EXPECT_EQ(FindOldAddOn(each.addOn).has_value(), each.isOld) << each.identifier << " " << each.version;
    }
}

TEST_F(AppTest, OldAddOnsRefuseTheStartAndAnOldDecoderWarnsUntilItIsSilenced) {
    const auto expectRefusal = [&](const std::string& words) {
        ExpectAlert(words, "Quit");
        EXPECT_THROW(Start(), LException);
        EXPECT_EQ(app->GetMainWindow(), nullptr);
        app.reset();
    };
    InstallAddOn(home, kOldInputManager, "org.example", "8");
    expectRefusal("outdated extension keeps Kavel");
    InstallAddOn(home, kOldCodecComponent, "org.example", "503");
    expectRefusal("outdated decoder keeps Kavel");
    std::filesystem::remove_all(home / "Library");

    ComponentRecord old;
    old.description = {FourCC("imdc"), FourCC("mpg4"), FourCC("Peri")};
    old.version = 0x00030005;
    const Component decoder = RegisterComponent(old);
    ExpectDialog([](const Form& alert) {
        EXPECT_THAT(alert.AllTexts(), testing::AllOf(HasSubstr("decoder is outdated"),
                                                     testing::Not(HasSubstr("More Information"))))
            << "which needs a server";
        alert.Press("OK");
    });
    Start();
    EXPECT_NE(app->GetMainWindow(), nullptr);
    ExpectDialog([](const Form& alert) {
        for (const CHIView& view : GetDescendants(alert.GetView())) {
            if (view->As<platform::CheckBox>()) view.SetValue(1);
        }
        alert.Press("OK");
    });
    WarnAboutOldDecoderComponent();
    WarnAboutOldDecoderComponent();
    ++const_cast<ComponentRecord*>(decoder)->version;  // it stays registered for the other tests
    OVStandardAlertManager::ResetWarnings();
    WarnAboutOldDecoderComponent();
}
