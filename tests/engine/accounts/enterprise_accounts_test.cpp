/*
 * Checks that accounts of a company are recognised by asking the maker's service about them, and
 * that the settings it sends are stored with the account. The fixture plays this service: it
 * answers with nothing, with an error code or with an encrypted config, as code_ says, and counts
 * the requests in asked_. A test adds accounts, runs the flow to its end and then looks at the
 * cached configs.
 */
#include "engine/accounts/enterprise_accounts.h"

#include "model/cache/accounts.h"
#include "platform/crypto/crypto.h"
#include "protocol/config/local_config.h"
#include "protocol/signing/seed_token.h"
#include "tests/engine/accounts/network_fixture.h"

namespace test {
namespace {

class EnterpriseAccountsTest : public NetworkFixture {
 protected:
  EnterpriseAccountsTest() {
    using Object = shared::Json::Object;
    platform::SetExtraCaFile(CertificateAuthority::Get().file());
    // The tables have to be set before the flow runs: Answer() makes its key from the tokens that
    // depend on these settings, and the client must come to the same key.
    shared::Json table = shared::Json::MakeArray(), tables = shared::Json::MakeArray();
    for (int i = 0; i < 512; ++i) table.Add(i + 1);
    for (int i = 0; i < 2; ++i) tables.Add(table);
    shared::SetServiceSettings(
        Object{{"signing_tables", tables},
               {"web_services", Object{{"mail_server_settings", "localhost:" + std::to_string(service_.port())}}}});
    Restart();
    // Makes large.example a known service, about which nothing needs to be asked.
    LocalConfig::GetInstance()->SetTableForTests({{"large.example", {}}});
  }

  HttpAnswer Answer(const HttpRequest& request) {
    ++asked_;
    if (code_ == 0) return {.talk = [](Peer&) {}};
    if (code_ != 200) return {.code = code_};
    // The reply is encrypted for this one request: its "t" gives the token, whose first 16
    // characters are the key. Skipping 3 characters passes over "&t=" itself.
    const int64_t time = std::stoll(request.target.substr(request.target.find("&t=") + 3));
    const std::string key = protocol::MakeSeedToken1(time).substr(0, 16);
    return {.body = platform::crypto::Base64Encode(*platform::crypto::Encrypt(
                {.mode = platform::crypto::AesMode::kEcb, .key = key},
                R"({"code": 200, "msg": {"corp": true, "carddav_c": "https://book.example/all",
                                               "imap": {"server": "127.0.0.1"}, "smtp": {"server": "127.0.0.1"},
                                               "setting": {"server": "settings.example"}}})"))};
  }
  void RunFlow() {
    const auto flow = std::make_shared<qx::FindEnterpriseAccountsFlow>();
    bool done = false;
    // Set before the flow runs, so that its end cannot be missed.
    flow->SetFinishCallback([&] { done = true; });
    flow->Run();
    Await([&] { return done; });
  }

  // Both counters stand before service_, so they exist before the first request can arrive and
  // until the server has ended. They are atomic because the test uses them while the server may be
  // answering.
  std::atomic<int> asked_ = 0;
  std::atomic<int> code_ = 0;  // 0: no answer
  HttpServer service_{std::bind_front(&EnterpriseAccountsTest::Answer, this),
                      CertificateAuthority::Get().Issue("DNS:localhost")};
};

TEST_F(EnterpriseAccountsTest, AnAccountIsFoundOnceTheMakerCanTell) {
  Dovecot server;
  for (const std::string user : {"anna@company.example", "ben@company.example", "anna@large.example"})
    server.AddUser(user, "secret");
  const int64_t account = client_->AddIMAPAccount(server, "anna@company.example", "secret");
  const int64_t elsewhere = client_->AddIMAPAccount(server, "ben@company.example", "secret");
  cache::ChangeAccount(elsewhere, [](entity::AccountInfo* info) {
    // The config is changed in a copy, since others may hold the pointer to the old one.
    auto own = std::make_shared<entity::IMAPServerConfig>(*info->config.IMAPServerConfig);
    own->host = "localhost";
    info->config.IMAPServerConfig = std::move(own);
  });
  const int64_t other = client_->AddIMAPAccount(server, "anna@large.example", "secret");
  // Neither silence nor an error may be kept as a "no", or the flow would not ask again in the run
  // that succeeds.
  for (const int code : {0, 503}) {
    const int before = asked_;
    code_ = code;
    RunFlow();
    EXPECT_FALSE(cache::GetAccountConfig(account)->Enterprise);
    EXPECT_GT(asked_, before);
  }
  const int asked = asked_;
  code_ = 200;
  RunFlow();
  // Three accounts lead to two more requests; the one at large.example adds none.
  EXPECT_EQ(asked_, asked + 2) << "a large service is known";
  Restart();
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  EXPECT_TRUE(config->Enterprise);
  // The published address is split into host and path, here book.example and /all.
  EXPECT_EQ(config->EPContactConfig->host + config->EPContactConfig->path, "book.example/all");
  EXPECT_EQ(config->WebMailSettings->enterpriseSettings, "settings.example");
  // The published servers carry no password, so the account's own must survive the change.
  EXPECT_EQ(config->IMAPServerConfig->pass, "secret");
  EXPECT_FALSE(cache::GetAccountConfig(other)->Enterprise);
  EXPECT_FALSE(cache::GetAccountConfig(elsewhere)->Enterprise) << "its mails are not there";
}

}  // namespace
}  // namespace test
