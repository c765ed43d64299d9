/*
 * Checks how an account's mail server is replaced by the one that a configuration service
 * publishes for its host. A test publishes a server on service_, lets a new, stored or merely
 * checked account go through the client, and compares the host, port, security and password that
 * come out. The proxy leads every connection to this machine, so the made-up host names need not
 * exist. The version of the program that last made the change is stored with the profile and
 * decides whether it is made again.
 */
#include "engine/accounts/force_change_server_config_flow.h"
#include "engine/accounts/setup_account_flow.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "storage/app/app_config_provider.h"
#include "tests/engine/accounts/network_fixture.h"

namespace test {
namespace {

using qx::ForceChangeServerConfigFlow;

// kHost has to be the host that NameServices writes under "corporate_mail"; the published servers
// are filed under this name.
constexpr char kUser[] = "anna@example.org", kHost[] = "mail.corp.example";
using enum entity::ConnectionSecurity;

std::string Publish(const std::string& servers) {
  return R"({"code": 200, "conf": {"serverConf": {")" + std::string(kHost) + R"(": )" + servers + "}}}";
}

// The third part is the number of the enum value and not the published flag: a server published
// with flag 2 shows up with a 1 here.
std::string Describe(const entity::IMAPServerConfig& server) {
  return server.host + " " + std::to_string(server.port) + " " + std::to_string(static_cast<int>(server.sslType)) +
         " " + server.pass;
}

entity::AccountInfo MakeAccount(uint16_t port, entity::ConnectionSecurity ssl_type) {
  auto server = std::make_shared<entity::IMAPServerConfig>();
  server->host = kHost;
  server->port = port;
  server->sslType = ssl_type;
  server->user = kUser;
  server->pass = "secret";
  entity::AccountInfo account;
  // Type and address are held in both meta and config, and the two have to agree.
  account.meta.type = account.config.Type = entity::kImap;
  account.meta.email = account.meta.name = account.config.Email = kUser;
  account.config.IMAPServerConfig = server;
  return account;
}

// The proxy leads every host to this machine.
class CorporateServerTest : public NetworkFixture {
 protected:
  CorporateServerTest() {
    // The members are built before this body runs, so the ports of the proxy and the service are
    // already known.
    UseProxy(proxy::CustomProxy::kSocks5, proxy_);
    NameServices(service_.host());  // without a scheme
  }
  // The proxy and the service are destroyed before the members of the base class, so the client
  // has to end here while they still exist.
  ~CorporateServerTest() override { client_.reset(); }

  // In a new run of the client, which asks the service anew.
  bool IsOverridden(entity::ConnectionSecurity own_ssl_type, const std::string& applied_by = "") {
    Restart();
    // Pretends that the given version has already moved the accounts; the empty string takes that
    // note away.
    client_->OnDb([&] { return storage::GetAppConfigProvider()->SetForceChangedCorpConfigVersion(applied_by); });
    const auto own = MakeAccount(1, own_ssl_type).config.IMAPServerConfig;
    const auto checked = client_->Expect<ForceChangeServerConfigFlow::Callback>();
    std::make_shared<ForceChangeServerConfigFlow>()->CheckForAccount(0, own, checked);
    const auto& [changed, config] = checked.Wait();
    // Compares pointers: without a change the callback must hand back the very object it was
    // given, and with one a different object.
    EXPECT_EQ(changed, config != own);
    // No account was stored: the next attempt must get the server, too.
    if (applied_by.empty()) {
      EXPECT_THAT(client_->OnDb(qx::ReadForceChangedCorpConfigVersion), testing::IsEmpty());
    }
    return changed;
  }
  static std::string ServerOf(int64_t account) { return Describe(*cache::GetAccountConfig(account)->IMAPServerConfig); }

  const ProxyServer proxy_{ProxyServer::kSocks5};
  ServiceServer service_{true};
  const std::string encrypted_ = Publish(R"({"imap": {"server": "new.test", "port": 2, "flag": 2}})");
};

TEST_F(CorporateServerTest, ANewAccountIsStoredWithThePublishedServer) {
  Dovecot server;
  server.AddUser(kUser, "secret");
  // The folder "Work" shows later that the mailboxes were listed from the published server.
  server.Deliver(kUser, "Work", "Subject: x\r\n\r\nx\r\n");
  const std::string port = std::to_string(server.imaps_port());
  service_.SetBody(Publish(R"({"imap": {"server": "localhost", "flag": 2, "port": )" + port + "}}"));
  const auto set_up = client_->Expect<qx::SetupAccountFlow::Callback>();
  // The account names the clear port while the service publishes the encrypted one, so the two
  // cannot be confused.
  std::make_shared<qx::SetupAccountFlow>()->Start(MakeAccount(server.imap_port(), Clear), set_up);
  const auto [error, account] = set_up.Wait();
  ASSERT_FALSE(error) << shared::ToText(error);
  EXPECT_THAT(proxy_.targets(), testing::Contains("localhost:" + port));
  Restart();
  // Read after a restart, so it comes from the store. The password was kept although the server
  // changed.
  EXPECT_EQ(ServerOf(account.id), "localhost " + port + " 1 secret");
  EXPECT_EQ(cache::GetMailboxById(account.id, "Work").DisplayName, "Work");
  EXPECT_THAT(client_->OnDb(qx::ReadForceChangedCorpConfigVersion), testing::ElementsAre(1, 2, 3, 4));
  // The mail server is a local and would go before the fixture does, so the client is ended first.
  client_.reset();
}

TEST_F(CorporateServerTest, TheStartMovesAccountsForGood) {
  service_.SetBody(encrypted_);
  entity::AccountInfo colleague = MakeAccount(1, TLS);
  colleague.meta.email = colleague.config.Email = "bert@example.org";
  const int64_t accounts[] = {client_->AddAccount(MakeAccount(1, StartTLS)), client_->AddAccount(colleague)};
  client_->StartBackgroundWorks();
  for (const int64_t account : accounts) {
    // First the change in the running client; the check after the restart shows that it was also
    // written down.
    EXPECT_TRUE(Await([&] { return ServerOf(account) == "new.test 2 1 secret"; }));
  }
  Restart();
  for (const int64_t account : accounts) EXPECT_EQ(ServerOf(account), "new.test 2 1 secret");
  EXPECT_THAT(client_->OnDb(qx::ReadForceChangedCorpConfigVersion), testing::ElementsAre(1, 2, 3, 4));
}

TEST_F(CorporateServerTest, EachVersionOfTheProgramMovesOnce) {
  service_.SetBody(encrypted_);
  // The running version is stored as 1, 2, 3, 4. So 1.2.3 is older and the server is moved, while
  // 1.2.3.4.0 counts as no older. 1.10 is newer because 10 is compared with 2 as a number and not
  // as text.
  EXPECT_TRUE(IsOverridden(TLS, "1.2.3"));
  EXPECT_FALSE(IsOverridden(TLS, "1.2.3.4.0"));
  EXPECT_FALSE(IsOverridden(TLS, "1.10"));
}

TEST_F(CorporateServerTest, NoAccountLosesItsEncryptionOrItsServer) {
  // A clear connection may stay clear, but TLS is not given up for flag 1 nor StartTLS for the
  // unknown flag 9. The port 65538 must not be cut to 16 bits, where it would pass as 2. A missing
  // host, a host with a line break and an answer with only pop3 change nothing.
  const std::tuple<const char*, entity::ConnectionSecurity, bool> cases[] = {
      {R"({"imap": {"server": "new.test", "port": 2, "flag": 1}})", Clear, true},
      {R"({"imap": {"server": "new.test", "port": 2, "flag": 1}})", TLS, false},
      {R"({"imap": {"server": "new.test", "port": 2, "flag": 9}})", StartTLS, false},
      {R"({"imap": {"server": "new.test", "port": 65538, "flag": 2}})", TLS, false},
      {R"({"imap": {"port": 2, "flag": 2}})", TLS, false},
      {R"({"imap": {"server": "new.test\r\nx", "port": 2, "flag": 2}})", TLS, false},
      {R"({"pop3": {"server": "new.test", "port": 2, "flag": 2}})", Clear, false},
  };
  for (const auto& [servers, own, overridden] : cases) {
    service_.SetBody(Publish(servers));
    EXPECT_EQ(IsOverridden(own), overridden) << servers;
  }
}

TEST_F(CorporateServerTest, OnlyTheServiceItselfOverHttpsIsBelieved) {
  ServiceServer clear, stranger(true);
  // Both servers publish a config that would be accepted from the service itself, so a refusal can
  // only be due to where it came from.
  for (ServiceServer* other : {&clear, &stranger}) {
    other->SetBody(encrypted_);
    service_.SetAnswer({.code = 302, .headers = {"Location: " + other->url()}});
    EXPECT_FALSE(IsOverridden(TLS));
  }
  // The redirect to the other HTTPS server is followed once, but what it says is not used.
  EXPECT_EQ(stranger.requests().size(), 1u);
  EXPECT_THAT(clear.requests(), testing::IsEmpty());  // whoever answers there could lead back to the service's host
  NameServices(clear.url());
  EXPECT_FALSE(IsOverridden(TLS));
  // Named directly with http the service is asked, and still its answer does not count.
  EXPECT_EQ(clear.requests().size(), 1u);
}

}  // namespace
}  // namespace test
