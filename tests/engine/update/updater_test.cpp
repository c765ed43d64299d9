#include <gmock/gmock.h>

#include "engine/update/quorvane_updater.h"
#include "engine/update/updater_delegate.h"
#include "platform/base/command_line.h"
#include "platform/crypto/crypto.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/sockets/trust.h"
#include "platform/system/process.h"
#include "platform/system/registry.h"
#include "protocol/config/service_request.h"
#include "shared/service_settings.h"
#include "tests/engine_harness/client.h"
#include "tests/peers/certificates.h"
#include "tests/peers/update_server.h"
#include "tests/support/becomes.h"

// The whole way with a real server and a real program, which stands in for the installer and bears version 9.0.0.1. The
// client is 1.2.3.4.
namespace updater {
namespace {

using platform::RegistryRoot;
using testing::ElementsAre;
using testing::Pair;

constexpr char kClientsKey[] = "Software\\Brellin\\Quorvane\\Update\\Clients\\{3D7A21C8-6E04-4B5F-A912-7C0E4B9D2F61}";
constexpr char kWorks[] = R"(, "introduction": "News", "cmd_line": "--register=9.0.0.1")";

std::string ReadStandIn() {
  const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kProgram);
  return platform::ReadFile(platform::JoinPath(folder, "stand_in_installer"), 1 << 28).value();
}

class UpdaterTest : public testing::Test, QuorvaneUpdater::Observer {
 protected:
  UpdaterTest() {
    platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
    protocol::SetServiceEndpoint(protocol::Service::kDownloads, server_.url());
    // The client accepts only documents signed with the key in its settings, so it gets the one of
    // this server.
    shared::SetServiceSettings(shared::Json::Object{{"update_key", server_.public_key()}});
    updater()->AddObserver(this);
  }
  // The updater outlives the fixture and would otherwise call an observer that is gone.
  ~UpdaterTest() override { updater()->RemoveObserver(this); }

  static QuorvaneUpdater* updater() { return QuorvaneUpdater::GetInstance(); }
  static std::string GetRegistered() {
    const auto value = platform::Registry::GetInstance()->GetValue(RegistryRoot::kLocalMachine, kClientsKey, "version");
    // An empty text means that no installation is registered.
    return value ? value->data : "";
  }
  // As an installer does. Whoever may write there installs without a question.
  static void RegisterInstallation(const std::string& version) {
    platform::Registry* const registry = platform::Registry::GetInstance();
    registry->CreateKey(RegistryRoot::kLocalMachine, kClientsKey);
    const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kProgram);
    registry->SetValue(RegistryRoot::kLocalMachine, kClientsKey, {"AppPath", 1, folder});
    registry->SetValue(RegistryRoot::kLocalMachine, kClientsKey, {"version", 1, version});
  }
  std::string installer() const { return profile_ / "home/Brellin/Quorvane/Update/Download/quorvane_installer"; }

  // Until this state or an error has come.
  void Await(int state) {
    // An error ends the wait whatever state was asked for, so callers still have to look at the
    // last entry. A state that never comes, such as -1, waits for an error alone.
    EXPECT_TRUE(test::RunUntil([&] {
      return !heard_.empty() && (heard_.back().first == state || heard_.back().second != 0);
    })) << state;
  }
  void Check(bool manual, int last) {
    // An entry from an earlier check could end the wait at once.
    heard_.clear();
    ASSERT_TRUE(updater()->CheckForUpdate(manual));
    Await(last);
  }

  const test::TemporaryFolder profile_;
  test::UpdateServer server_;
  test::Client client_{profile_.path()};
  const std::string package_ = ReadStandIn();
  std::vector<std::pair<int, int>> heard_;  // state, error
  std::vector<int> percents_;
  std::string news_;

 private:
  void OnStateChanged(int state, int error) override { heard_.emplace_back(state, error); }
  void OnProductInfo(const QuorvaneUpdater::ProductInfo& info) override {
    news_ = info.version + " " + info.introduction;
  }
  void OnDownloadProgress(int percent) override { percents_.push_back(percent); }
};

TEST_F(UpdaterTest, InstallsWhatTheUserWantsAndThenWaitsForTheNextStart) {
  server_.Offer("9.0.0.1", package_, kWorks);
  platform::CreateFolder(platform::FolderOf(installer()));
  // This leftover has to vanish with the download folder, which is checked after the installation.
  test::WriteText(installer() + "1234.part", "from a client that was killed");
  Check(true, 7);
  // While an offer waits for its answer, a further check is refused.
  EXPECT_FALSE(updater()->CheckForUpdate(false));
  EXPECT_EQ(news_, "9.0.0.1 News");
  EXPECT_EQ(server_.downloads(), 0);
  updater()->StartUpdate();
  Await(12);
  EXPECT_THAT(heard_, ElementsAre(Pair(1, 0), Pair(2, 0), Pair(3, 0), Pair(5, 0), Pair(7, 0), Pair(9, 0), Pair(10, 0),
                                  Pair(11, 0), Pair(12, 0)));
  EXPECT_EQ(percents_.back(), 100);
  EXPECT_TRUE(std::ranges::is_sorted(percents_));
  EXPECT_EQ(GetRegistered(), "9.0.0.1");
  EXPECT_FALSE(platform::PathExists(platform::FolderOf(installer())));

  const size_t asked = server_.targets().size();
  // Once installed, the updater answers with state 12 straight away, without a request to the
  // server.
  Check(true, 12);
  EXPECT_THAT(heard_, ElementsAre(Pair(12, 0)));
  EXPECT_EQ(server_.targets().size(), asked);
}

TEST_F(UpdaterTest, NothingRunsThatIsNotWholeNewAndTheMakersOwn) {
  test::HttpServer open(
      [&](const test::HttpRequest& request) {  // what it says is right, but anybody could have said it
        return test::HttpAnswer{.body = request.target == "/package" ? package_ : server_.document()};
      });
  const auto lead_to = [&](const std::string& target) {
    return test::HttpAnswer{.code = 302, .headers = {"Location: " + open.Url(target)}};
  };
  std::string other = package_;
  // One flipped bit keeps the length, so the size alone cannot tell this package from the right
  // one.
  other.back() ^= 1;
  const std::string cut = package_.substr(0, package_.size() / 2);
  const auto begin_too_large = [](test::Peer& peer) {
    // The announced length is one byte above 1 GiB, which is 1,073,741,824. Only five bytes
    // follow, so the client has to give up because of the header.
    peer.Write("HTTP/1.1 200 OK\r\nContent-Length: 1073741825\r\n\r\nbegin");
    peer.Read();  // until the client hangs up
  };
  using Server = test::UpdateServer;
  // The last pair is the state and error at which the check has to end. State 2 fails when the
  // document does not arrive, state 3 when its signature does not fit. State 6 is no error: the
  // offer is not newer than 1.2.3.4. In state 9 the package is missing or refused (1), differs
  // from the signed description (3), or bears another version than the offer (2).
  const struct {
    const char* name;
    std::function<void(Server&)> prepare;
    std::pair<int, int> last;
  } cases[] = {
      {"no document", [](Server& server) { server.SetDocument({.code = 404}); }, {2, 1}},
      {"an error page", [](Server& server) { server.SetDocument({.code = 500, .body = server.document()}); }, {2, 1}},
      {"forged", [](Server& server) { server.SetDocument({.body = server.document() + " "}); }, {3, 2}},
      {"endless", [](Server& server) { server.SetDocument({.body = std::string(2 << 20, ' ')}); }, {2, 1}},
      {"document in the open", [&](Server& server) { server.SetDocument(lead_to("/")); }, {2, 1}},
      {"old", [&](Server& server) { server.Offer("1.2.3.3", package_, kWorks); }, {6, 0}},
      {"of now", [&](Server& server) { server.Offer("1.2.3.4", package_, kWorks); }, {6, 0}},
      {"no version", [&](Server& server) { server.Offer("", package_, kWorks); }, {6, 0}},
      {"no package", [&](Server& server) { server.SetPackageAnswer({.code = 404, .body = "no"}); }, {9, 1}},
      {"package in the open", [&](Server& server) { server.SetPackageAnswer(lead_to("/package")); }, {9, 1}},
      {"another package", [&](Server& server) { server.SetPackageAnswer({.body = other}); }, {9, 3}},
      {"half a package", [&](Server& server) { server.SetPackageAnswer({.body = cut}); }, {9, 3}},
      {"too large", [&](Server& server) { server.SetPackageAnswer({.talk = begin_too_large}); }, {9, 1}},
      {"of another version", [&](Server& server) { server.Offer("9.0.0.2", package_, kWorks); }, {9, 2}},
  };
  // With a registered installation that it may write to, the automatic check does not stop at
  // state 7 to ask.
  RegisterInstallation("1.2.3.4");
  for (const auto& [name, prepare, last] : cases) {
    SCOPED_TRACE(name);
    // Each case starts from a good offer, of which prepare then spoils one thing.
    server_.Offer("9.0.0.1", package_, kWorks);
    prepare(server_);
    Check(false, last.first == 6 ? 6 : -1);
    EXPECT_EQ(heard_.back(), last);
    EXPECT_EQ(GetRegistered(), "1.2.3.4");
    EXPECT_FALSE(platform::PathExists(installer()));
    EXPECT_EQ(updater()->GetState(), QuorvaneUpdater::kIdle);
  }
}

// A window that was closed ends with 0, too.
TEST_F(UpdaterTest, InstalledIsWhatTheInstallerHasRegistered) {
  // The program ends with 0 but registers nothing, so the run must count as failed: the registry
  // decides, not the exit code.
  server_.Offer("9.0.0.1", package_, R"(, "cmd_line": "--exit=0")");
  RegisterInstallation("1.2.3.4");
  Check(false, 12);
  EXPECT_EQ(heard_.back(), std::pair(11, 6));
  EXPECT_FALSE(updater()->IsInstalled());
  server_.Offer("9.0.0.1", package_, R"(, "cmd_line": "--exit=7")");
  Check(false, 12);
  EXPECT_EQ(heard_.back(), std::pair(11, 6));
  // What is whole is not loaded again.
  server_.Offer("9.0.0.1", package_, kWorks);
  Check(false, 12);
  EXPECT_EQ(heard_.back(), std::pair(12, 0));
  // Three checks have needed one download, because the whole package was kept after both failures.
  EXPECT_EQ(server_.downloads(), 1);
}

TEST_F(UpdaterTest, AsksWhoCannotInstallByHimselfUntilHeHasAnswered) {
  server_.Offer("9.0.0.1", package_, kWorks);  // no installation that he may write to
  Check(false, 7);
  // This also ends the waiting offer; the next check would be refused otherwise.
  UpdaterDelegate::GetInstance()->RemindLater();
  heard_.clear();
  ASSERT_TRUE(updater()->CheckForUpdate(false));
  EXPECT_TRUE(test::Becomes([] { return updater()->GetState(); }, QuorvaneUpdater::kIdle));
  EXPECT_THAT(heard_, testing::Not(testing::Contains(Pair(7, 0))));
  // Unlike a check by the user, an automatic one loads the package without waiting for consent,
  // but the second does not load it again.
  EXPECT_EQ(server_.downloads(), 1);

  Check(true, 7);  // the user asks himself
  UpdaterDelegate::GetInstance()->SkipThisVersion();
  // A new delegate knows of the choice too, so it does not live in the instance alone. It holds
  // for this one version.
  EXPECT_FALSE(UpdaterDelegate().ShouldRemind("9.0.0.1"));  // as after the next start
  EXPECT_TRUE(UpdaterDelegate().ShouldRemind("9.0.0.2"));
  EXPECT_EQ(GetRegistered(), "");
}

TEST_F(UpdaterTest, AnOfferThatHasWaitedReplacesNothingNewer) {
  server_.Offer("9.0.0.1", package_, kWorks);
  Check(true, 7);
  RegisterInstallation("9.0.0.2");
  updater()->StartUpdate();
  Await(12);
  EXPECT_EQ(heard_.back(), std::pair(12, 0));
  EXPECT_EQ(GetRegistered(), "9.0.0.2");
}

TEST_F(UpdaterTest, AfterAnIncrementalPackageThatFailedComesTheWholeOne) {
  server_.Offer("9.0.0.1", package_, R"(, "cmd_line": "--exit=7")");
  std::string document = server_.document();
  // Turns the offer into one with an incremental package alone. The old signature no longer fits
  // and is cut out, since the new one is made over an empty value.
  document.replace(document.find("\"full\""), 6, "\"incremental\"");
  const size_t sign = document.find("\"sign\": \"") + 9;
  document.erase(sign, document.find('"', sign) - sign);
  const std::string only_incremental = document;
  server_.SetDocument({.body = server_.Sign(only_incremental)});
  RegisterInstallation("1.2.3.4");
  Check(false, 12);
  EXPECT_EQ(heard_.back(), std::pair(11, 6));
  EXPECT_FALSE(ReadIncrementalFailed());
  Check(false, 6);
  // Check may already have returned at the error 5 in state 3, which comes before state 6, so this
  // waits for the real end.
  EXPECT_TRUE(test::Becomes([&] { return heard_.back(); }, std::pair(6, 0)));
  EXPECT_THAT(heard_, testing::Contains(Pair(3, 5)));
  server_.Offer("9.0.0.1", package_, kWorks);
  Check(false, 12);
  // The mark was still unset right after the incremental package had failed; it is there once the
  // whole one is installed.
  EXPECT_TRUE(updater()->IsInstalled() && ReadIncrementalFailed());
}

TEST_F(UpdaterTest, OnlyAnInstalledClientOfAKnownMakerIsUpdated) {
  EXPECT_FALSE(IsUpdatable());
  RegisterInstallation("1.2.3.4");
  EXPECT_TRUE(IsUpdatable());
  shared::SetServiceSettings({});
  EXPECT_FALSE(IsUpdatable());
  // The key is put back so that only the empty address can be the reason for the last refusal.
  shared::SetServiceSettings(shared::Json::Object{{"update_key", server_.public_key()}});
  protocol::SetServiceEndpoint(protocol::Service::kDownloads, "");
  EXPECT_FALSE(IsUpdatable());
}

}  // namespace
}  // namespace updater
