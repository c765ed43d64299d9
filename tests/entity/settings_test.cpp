/*
 * Checks that stored settings survive the trip through JSON and that questions about an account
 * are answered from the right server entry. Several tests write an object, read the text into a
 * second one and compare both by ToJson, which works for secrets because sealing the same value
 * twice gives the same text. Others feed in old or damaged input and look at what is kept, dropped
 * or left at its default.
 */
#include "entity/settings.h"

#include <gtest/gtest.h>

#include "entity/account.h"
#include "entity/login_address.h"
#include "entity/migration_context.h"
#include "entity/signature.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "shared/security.h"
#include "tests/support/test_support.h"

namespace entity {
namespace {

// Sealing depends on these settings, and one test below switches to another salt. Setting them
// before each test keeps that change from reaching the next one.
class SettingsTest : public testing::Test {
 protected:
  void SetUp() override { shared::SetEncryptorSettings({"salt", "password", "0123456789ABCDEF"}); }
};

TEST_F(SettingsTest, ServerConfigurationsKeepTheirSecretsSealed) {
  IMAPServerConfig config;
  config.host = "imap.example.com";
  config.user = "li";
  config.pass = "a secret";
  config.refreshToken = "a token";
  config.verifyMethod = 1;
  const std::string text = shared::JsonWrite(config);
  // The written text must contain neither secret in readable form, while reading it back restores
  // both.
  EXPECT_EQ(text.find("secret"), text.npos);
  EXPECT_EQ(text.find("a token"), text.npos);
  IMAPServerConfig again;
  ASSERT_TRUE(again.FromJson(shared::JsonRead(text)));
  EXPECT_EQ(again.ToJson(), config.ToJson());
  EXPECT_EQ(again.pass, "a secret");
  EXPECT_EQ(again.refreshToken, "a token");

  // The length is that of 16 bytes in Base64: six groups of four characters.
  EXPECT_EQ(shared::Json(RoravServerConfig()).Get("pass", std::string()).size(), 24u);  // an empty one is sealed, too
}

TEST_F(SettingsTest, OldAndForeignServerConfigurations) {
  SMTPServerConfig smtp;
  // Port 70000 does not fit into 16 bits and wraps to 70000 - 65536 = 4464. A refreshToken that
  // was stored unsealed is taken as it stands, whereas a pass that cannot be decoded becomes
  // empty; neither makes FromJson fail.
  ASSERT_TRUE(smtp.FromJson(shared::JsonRead(R"({"port": 70000, "refreshToken": "1//old", "pass": "not Base64"})")));
  EXPECT_EQ(smtp.port, 4464);
  EXPECT_EQ(smtp.refreshToken, "1//old");
  EXPECT_EQ(smtp.pass, "");
  EXPECT_EQ(smtp.ToJson().Find("refreshToken"), nullptr);
  EXPECT_EQ(smtp.ToJson().Find("host"), nullptr);

  smtp.pass = "secret";
  const shared::Json stored = smtp;
  shared::SetEncryptorSettings({"other salt", "password", "0123456789ABCDEF"});  // as another user has it
  // smtp still holds "secret" at this point. Reading a pass sealed with another salt must succeed
  // as a whole and clear the old value.
  ASSERT_TRUE(smtp.FromJson(stored));
  EXPECT_EQ(smtp.pass, "");
  POPServerConfig pop;
  EXPECT_FALSE(pop.FromJson(shared::JsonRead("[]")));
  // Keys that are absent leave their defaults, here port 995.
  EXPECT_TRUE(pop.FromJson(shared::JsonRead(R"({"retentionTime": 7})")));
  EXPECT_EQ(pop.retentionTime, 7);
  EXPECT_EQ(pop.port, 995);
}

TEST_F(SettingsTest, SessionCookies) {
  VelmarkConfig config;
  // Cookies in a plain array are accepted, and the number 5 is skipped since it is no string.
  // Writing seals them, so the text no longer shows "sid".
  ASSERT_TRUE(config.FromJson(shared::JsonRead(R"({"cookies": ["sid=1", 5, "b=2"]})")));
  EXPECT_EQ(config.cookies, (std::vector<std::string>{"sid=1", "b=2"}));
  const std::string text = shared::JsonWrite(config);
  EXPECT_EQ(text.find("sid"), text.npos);
  VelmarkConfig again;
  ASSERT_TRUE(again.FromJson(shared::JsonRead(text)));
  EXPECT_EQ(again.cookies, config.cookies);
  // An object without the key empties the list; the cookies read before must not stay behind.
  again.FromJson(shared::JsonRead("{}"));
  EXPECT_TRUE(again.cookies.empty());
}

TEST_F(SettingsTest, WebMailSettings) {
  entity::WebMailSettings settings;
  settings.useSignature = false;
  settings.signature.resize(2);
  settings.signature[1].content = "<b>Li</b>";
  settings.senders.push_back({.id = 5, .type = 2, .modified = true, .address = {"Li \"W\"", "li@example.com"}});
  const std::string text = shared::JsonWrite(settings);
  entity::WebMailSettings again;
  ASSERT_TRUE(again.FromJson(shared::JsonRead(text)));
  EXPECT_EQ(shared::JsonWrite(again), text);
  EXPECT_TRUE(again.senders.at(0).modified);

  // signature is one object instead of an array and is read as a list of one. senders is a string
  // that holds JSON, whose elements give no usable sender. The two signatures and the sender from
  // the first reading must be gone afterwards.
  ASSERT_TRUE(again.FromJson(shared::JsonRead(
      R"({"signature": {"content": "one"}, "senders": "[\"{\\\"id\\\":1}\", \"{\", 7]", "status2": "no"})")));
  ASSERT_EQ(again.signature.size(), 1u);
  EXPECT_EQ(again.signature[0].content, "one");
  EXPECT_TRUE(again.senders.empty());
  std::vector<rorav::SenderEntry> entries(3);
  // Input that is not an array is refused, and the caller's three entries stay.
  EXPECT_FALSE(rorav::ParseSenderEntries("{}", &entries));
  EXPECT_EQ(entries.size(), 3u);
}

TEST_F(SettingsTest, MigrationContexts) {
  AccountMigrationContext context;
  context.qxId = 5000000000;
  context.accountPath = "/old/账户";
  // The dot in the first key must not be taken as a path into nested objects, and an empty key is
  // valid. qxId above is larger than 32 bits can hold.
  context.accountMbox = {{"收件箱.a", 7}, {"", 1}};
  context.email = "li@example.com";
  AccountMigrationContext again;
  ASSERT_TRUE(again.FromJson(shared::JsonRead(shared::JsonWrite(context))));
  EXPECT_EQ(again.ToJson(), context.ToJson());
  EXPECT_EQ(again.accountMbox.at("收件箱.a"), 7);
  // email is not part of the stored form, so it comes back empty even though it was set.
  EXPECT_EQ(again.email, "");
}

TEST_F(SettingsTest, AccountsAnswerFromTheirServer) {
  AccountConfig account;
  account.Type = entity::kImap;
  account.Email = "li@example.com";
  EXPECT_FALSE(account.HasCredentials());
  auto imap = std::make_shared<IMAPServerConfig>();
  imap->user = "li";
  imap->host = "imap.mail.example.com";
  // The account shares this object with the test, so later changes to imap->host are seen through
  // the account without setting it again.
  account.IMAPServerConfig = imap;
  EXPECT_EQ(account.GetUserName(), "li");
  EXPECT_TRUE(account.HasCredentials());
  EXPECT_EQ(account.GetServerDomain(), "mail.example.com");
  imap->host = "192.0.2.1";
  // A host name loses its first label, as imap.mail.example.com did above, but a numeric address
  // has no such label and stays whole.
  EXPECT_EQ(account.GetServerDomain(), "192.0.2.1");
  EXPECT_FALSE(account.IsCorporateServer());

  auto smtp = std::make_shared<SMTPServerConfig>();
  account.SMTPServerConfig = smtp;
  // None of these is a bare address with a complete domain: li@intranet has no dot, li@.com has an
  // empty label, and the last one carries a display name. The login address then falls back to
  // Email.
  for (const char* login : {"", "li", "li@intranet", "li@.com", "Li <li@example.com>"}) {
    smtp->user = login;
    EXPECT_EQ(entity::GetLoginAddress(account), "li@example.com") << login;
  }
  smtp->user = "wei@example.com";
  EXPECT_EQ(entity::GetLoginAddress(account), "wei@example.com");
  EXPECT_EQ(account.GetSenderAddress(), "li@example.com");
}

TEST_F(SettingsTest, AccountFoldersStayBelowTheirRoot) {
  const test::TemporaryFolder root;
  AccountMeta account;
  account.email = "../../li@example.com";
  ASSERT_TRUE(account.SetDataPathUnder(root.path()));
  // Slashes in the address become underscores, so ".." cannot lead out of the root. The number at
  // the end is the first one free: once the folder with _0 exists, the next call picks _1.
  EXPECT_EQ(account.data_path, root / ".._.._li@example.com_0");
  ASSERT_TRUE(platform::CreateFolder(account.data_path));
  ASSERT_TRUE(account.SetDataPathUnder(root.path()));
  EXPECT_EQ(account.data_path, root / ".._.._li@example.com_1");
}

TEST(SignatureTest, TheKindNamesTheClass) {
  const std::shared_ptr<SignatureData> html = MakeHtmlSignature("<b>Li</b>");
  EXPECT_GT(html->created, platform::NowSeconds() - 60);
  // ParseSignature has just the text to go by, so the JSON must say which class to create. The
  // casts here and below fail if the kind is lost; broken JSON gives a null pointer.
  const std::shared_ptr<SignatureData> read = ParseSignature(shared::JsonWrite(*html));
  ASSERT_TRUE(std::dynamic_pointer_cast<SignatureHtml>(read));
  EXPECT_EQ(read->ToJson(), html->ToJson());

  const auto card = std::make_shared<SignatureAvatar>();
  card->id = "default_avatar_7";
  card->faxnumber = "1";
  card->notes = {"a", "b"};
  const auto again = std::dynamic_pointer_cast<SignatureAvatar>(ParseSignature(shared::JsonWrite(*card)));
  ASSERT_TRUE(again);
  EXPECT_EQ(again->ToJson(), card->ToJson());
  EXPECT_EQ(ParseSignature("{"), nullptr);

  MailTemplate mail;
  mail.tos = {{"Li", "li@example.com"}};
  mail.timestamp = 1700000000;
  MailTemplate mail_again;
  ASSERT_TRUE(mail_again.FromJson(shared::JsonRead(shared::JsonWrite(mail))));
  EXPECT_EQ(mail_again.ToJson(), mail.ToJson());
  EXPECT_EQ(mail_again.tos.at(0).mail, "li@example.com");
}

}  // namespace
}  // namespace entity
