/*
 * Runs the login window against real and scripted mail servers on the loopback address, mostly
 * through keys and clicks. A test usually puts servers into the table for a domain, opens the
 * window, types a password through LogIn and waits until the window is closed or no longer busy.
 * The window's callback leaves its result in ended_, and the account cache shows what was stored.
 * The server table, the proxy, the service settings and the endpoints belong to the whole process,
 * so a test has to set what it depends on and put back what would disturb the next one.
 */
#include "ui/login_window/login_window.h"

#include <gmock/gmock.h>

#include <atomic>
#include <optional>

#include "engine/accounts/account_life_span.h"
#include "engine/exchange/exchange_account.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/settings/config_service_manager.h"
#include "platform/crypto/crypto.h"
#include "platform/sockets/trust.h"
#include "protocol/config/local_config.h"
#include "protocol/config/service_request.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "protocol/signing/seed_token.h"
#include "shared/service_settings.h"
#include "storage/base/connection.h"
#include "storage/mail/save_mail.h"
#include "tests/peers/http_server.h"
#include "tests/peers/proxy_server.h"
#include "tests/peers/sogo_server.h"
#include "tests/support/becomes.h"
#include "tests/ui/network/network_test_support.h"
#include "tests/ui/support/window_test.h"
#include "ui/fields/combo_box.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/login_window/qq_error_window.h"
#include "ui/login_window/reback_pass_window.h"
#include "ui/login_window/server_setting_window.h"
#include "ui/msgbox/msg_box.h"

namespace test {
namespace {

using entity::ConnectionSecurity;
using testing::HasSubstr;

class LoginWindowTest : public WindowTest {
 protected:
  // The test authority has to be trusted before the first connection, or the certificates it
  // issues would be refused.
  LoginWindowTest() {
    platform::SetExtraCaFile(CertificateAuthority::Get().file());
    SetNetwork(true);
    server_.AddUser(kAddress, "secret");
  }

  // The table names this server for the domain.
  void PutIntoTable(uint16_t port, ConnectionSecurity security, const std::string& domain = "example.org") {
    ServerConfig servers;
    servers.imap_server = servers.smtp_server = "127.0.0.1";
    servers.imap_port = port;
    // Nothing is expected to answer on port 1. Logins through this table succeed all the same, so
    // for servers from the table the receiving side decides; for servers typed by hand the sending
    // side counts too.
    servers.smtp_port = 1;
    servers.imap_security = servers.smtp_security = security;
    servers.imap_count = servers.smtp_count = 1;
    LocalConfig::GetInstance()->SetTableForTests({{domain, servers}});
  }
  // The callback writes the address on success and "closed" otherwise, so an empty ended_ means
  // that the window has not reported yet.
  ui::LoginWindow* Open() {
    ui::ShowLoginWindow([this](bool success, const std::string& address) { ended_ = success ? address : "closed"; });
    act::Settle();
    return FindOpen<ui::LoginWindow>();
  }
  // Tab moves the focus on by one field, and Ctrl+A selects its content so that the typing
  // replaces it. The result depends on where the focus was before.
  static void ReplaceNext(const std::string& text) {  // of the next field
    act::Press(platform::kKeyTab);
    act::Press('A', {.ctrl = true});
    act::Type(text);
  }
  // Types at the focus, so the password or server field must have it. The wait relies on the
  // window being busy as soon as Return is pressed, as ALoginCanBeStopped checks; otherwise it
  // would end before the login began. An empty string only presses Return.
  void LogIn(const std::string& password) {
    act::Type(password);
    act::Press(platform::kKeyReturn);
    ASSERT_TRUE(RunUntil([] { return !FindOpen<ui::LoginWindow>() || !IsBusy(); }, 60000));
  }
  // The form and the page for the servers each have their own sign of a running login. LogIn asks
  // first whether a window is still open, since a successful login closes it.
  static bool IsBusy() {
    ui::LoginWindow* const window = FindOpen<ui::LoginWindow>();
    return IsShown(window, "btnbox_logging") || IsShown(window, "config_verifing_box");
  }

  static constexpr char kAddress[] = "anna@example.org";
  Dovecot server_;
  std::string ended_;
};

TEST_F(LoginWindowTest, AddressAndPasswordAreEnough) {
  PutIntoTable(server_.imaps_port(), ConnectionSecurity::TLS);
  ui::LoginWindow* const window = Open();
  SavePicture(window->GetHandle(), "login_empty");
  // The blank inside the address is dropped, as the result below shows. Return then moves on to
  // the password, where LogIn types.
  act::Type("Anna @example.org");
  act::Press(platform::kKeyReturn);
  LogIn("wrong");
  EXPECT_EQ(TextOf(window, "reminder_edit1"), ui::GetStringById("STRID_LOGIN_ERROR_AUTHFAIL"));
  EXPECT_EQ(TextOf(window, "password_edit"), "wrong");
  // 192 is twice the usual 96, so the picture is taken at 200 percent. The scale is put back
  // before the test goes on.
  act::SetDpi(192);
  SavePicture(window->GetHandle(), "login_refused_200");
  act::SetDpi(96);
  LogIn("secret");  // in place of the other one, which is selected
  EXPECT_EQ(ended_, "Anna@example.org");
  const cache::AccountInfoPtr account = cache::FindAccountByEmail(kAddress);
  ASSERT_TRUE(account);
  EXPECT_EQ(account->config.IMAPServerConfig->pass, "secret");
  // The folders have been listed by the time the window reports success, so the inbox has an id at
  // once.
  EXPECT_FALSE(cache::GetMailboxById(account->meta.id, "INBOX").Id.empty());
}

TEST_F(LoginWindowTest, OffersOnlyPagesThatTheSettingsName) {
  EXPECT_FALSE(IsShown(Open(), "btn_sign_in") || IsShown(Open(), "btn_forget_pass"));
  // The settings are changed while no login window is open, so the next one is built from the new
  // pages.
  FindOpen<ui::LoginWindow>()->Destroy();
  act::Settle();
  shared::SetServiceSettings(shared::JsonRead(
      R"({"pages": {"mail_registration": "https://b.example/a", "password_recovery": "https://b.example/b"}})"));
  EXPECT_TRUE(IsShown(Open(), "btn_sign_in"));
  Click(FindOpen<ui::LoginWindow>(), "btn_forget_pass");
  EXPECT_TRUE(IsShown(FindOpen<ui::RebackPassWindow>(), "btn_Ostrel"));
  EXPECT_FALSE(IsShown(FindOpen<ui::RebackPassWindow>(), "btn_Calder"));
  shared::SetServiceSettings({});
}

// An IMAP server that refuses every login with these words, and remembers what it was asked.
class RefusingServer {
 public:
  // Without a certificate the server speaks plain text. An answer of "OK" lets everybody in, so a
  // login that still fails there must have been stopped by the client itself.
  explicit RefusingServer(std::string answer, std::optional<Certificate> certificate = {})
      : answer_(std::move(answer)), certificate_(std::move(certificate)), server_([this](Peer& peer) { Talk(peer); }) {}
  uint16_t port() const { return server_.port(); }
  bool has_password() const { return has_password_; }

 private:
  // Serves one connection. The tag is what stands before the first blank: "a1 LOGIN x y" with the
  // answer "NO [LIMIT] later" gives "a1 NO [LIMIT] later". An empty line, as at the end of the
  // connection, ends the loop.
  void Talk(Peer& peer) {
    // A client that rejects the certificate ends the talk here, before any command, so
    // has_password_ stays false.
    if (certificate_ && !peer.StartTls(*certificate_)) return;
    peer.Write("* OK ready\r\n");
    for (std::string line = peer.ReadLine(); !line.empty(); line = peer.ReadLine()) {
      const std::string tag = line.substr(0, line.find(' '));
      if (line.contains("CAPABILITY")) {
        // STARTTLS is not among the abilities, so a client that insists on it has to give up
        // before it logs in.
        peer.Write("* CAPABILITY IMAP4rev1\r\n" + tag + " OK done\r\n");
      } else if (line.contains("LOGIN") || line.contains("AUTHENTICATE")) {
        // Set as soon as a login command arrives, whatever the answer will be: by then the
        // password may have left the client.
        has_password_ = true;
        peer.Write(tag + " " + answer_ + "\r\n");
      } else {
        peer.Write(tag + " BAD what\r\n");
      }
    }
  }

  const std::string answer_;
  const std::optional<Certificate> certificate_;
  // Written while a connection is served and read by the test, hence atomic.
  std::atomic<bool> has_password_ = false;
  // Stays the last member: its handler uses the ones above, so they must be ready before it starts
  // and must outlive it.
  Server server_;
};

TEST_F(LoginWindowTest, EachFailureHasItsWordsAndNothingTypedIsLost) {
  const Certificate good = CertificateAuthority::Get().Issue("IP:127.0.0.1");
  // The first three have a good certificate and differ in their refusal. The others would say
  // "OK", so their failures come from an unknown issuer, a wrong name, an expired certificate or
  // missing encryption.
  const RefusingServer forbidden("NO [AUTHORIZATIONFAILED] no", good), often("NO [LIMIT] later", good),
      expired("NO [EXPIRED] change it", good), stranger("OK", MakeUnknownCertificate("IP:127.0.0.1")),
      other("OK", CertificateAuthority::Get().Issue("DNS:other.test")),
      old("OK", CertificateAuthority::Get().Issue("IP:127.0.0.1", -1)), open("OK");
  // The length is given because the bytes contain a zero, at which a plain C string would end.
  const Server outdated([](Peer& peer) { peer.Write({"\x15\3\1\0\2\2\x46", 7}); });  // an alert: protocol version
  // The fourth value is what the second line asks the user to check; empty means that no second
  // line may be shown.
  const std::tuple<uint16_t, ConnectionSecurity, std::string, std::string> cases[] = {
      {outdated.port(), ConnectionSecurity::TLS, "STRID_LOGIN_ERROR_OLD_TLS", "服务器设置"},
      {forbidden.port(), ConnectionSecurity::TLS, "STRID_LOGIN_ERROR_HAS_FORBIDDEN", ""},
      {often.port(), ConnectionSecurity::TLS, "STRID_LOGIN_ERROR_LOGIN_OFTEN", ""},
      {expired.port(), ConnectionSecurity::TLS, "STRID_LOGIN_ERROR_PASS_CAHNGED", ""},
      {stranger.port(), ConnectionSecurity::TLS, "STRID_LOGIN_ERROR_CERTIFICATE_UNKNOWN", "服务器设置"},
      {other.port(), ConnectionSecurity::TLS, "STRID_LOGIN_ERROR_CERTIFICATE_NAME", "服务器设置"},
      {old.port(), ConnectionSecurity::TLS, "STRID_LOGIN_ERROR_CERTIFICATE_EXPIRED", "服务器设置"},
      {open.port(), ConnectionSecurity::StartTLS, "STRID_LOGIN_ERROR_NOT_ENCRYPTED", "服务器设置"},
      {1, ConnectionSecurity::TLS, "STRID_LOGIN_SERVER_CONFIG_VERIFY_FAILED1", "服务器设置"},
  };
  ui::LoginWindow* const window = Open();
  window->SetAddress(kAddress);
  // The window stays open for all cases, and each round replaces the table, so what one failure
  // leaves behind must not change the words for the next.
  for (const auto& [port, security, text_id, link] : cases) {
    SCOPED_TRACE(text_id);
    PutIntoTable(port, security);
    LogIn("secret");
    EXPECT_EQ(TextOf(window, "reminder_edit1"), ui::GetStringById(text_id));
    EXPECT_EQ(IsShown(window, "reminder_edit2") ? TextOf(window, "reminder_edit2") : "",
              link.empty() ? "" : "请检查" + link);
    // The password is typed anew in each round and is still a single "secret", not "secretsecret":
    // the old text stays but is selected, so typing replaces it.
    EXPECT_EQ(TextOf(window, "account_edit") + TextOf(window, "password_edit"), std::string(kAddress) + "secret");
  }
  // A server with an unknown certificate and one without encryption must not even be offered the
  // password.
  EXPECT_FALSE(stranger.has_password() || open.has_password());
  SavePicture(window->GetHandle(), "login_no_server");
  // The table still names port 1, which gave other words a moment ago: a missing network is
  // reported before an unreachable server.
  LoseNetwork();
  LogIn("secret");
  EXPECT_EQ(TextOf(window, "reminder_edit1"), ui::GetStringById("STRID_LOGIN_ERROR_NET_LINK"));
}

TEST_F(LoginWindowTest, WhoNeedsACodeOfQQReadsSoInPlaceOfTheLogin) {
  const RefusingServer server("NO [AUTHENTICATIONFAILED] no", CertificateAuthority::Get().Issue("IP:127.0.0.1"));
  PutIntoTable(server.port(), ConnectionSecurity::TLS, "qq.com");
  // The guide must be the active window and not merely open, since the next key is meant for it.
  const auto has_keys = [] {
    const auto* const guide = FindOpen<ui::QQErrorWindow>();
    return guide && platform::GetActiveWindow() == guide->GetHandle();
  };
  // In the first round the client has no account, so Escape in the guide has to bring the login
  // back. In the second one an account exists, and Escape closes the login as well.
  for (const bool is_first : {true, false}) {
    ui::LoginWindow* const window = Open();
    const auto is_there = [&] { return platform::IsVisible(window->GetHandle()); };
    window->SetAddress("anna@qq.com");
    EXPECT_EQ(window->FindControl<ui::RichEdit>("password_edit")->GetPromptText(), "输入授权码");
    LogIn("secret");
    ASSERT_TRUE(RunUntil(has_keys));
    EXPECT_FALSE(is_there());
    // Return leads from the guide back to the login with an empty password field, as the usual
    // password is of no use there.
    act::Press(platform::kKeyReturn);
    ASSERT_TRUE(RunUntil(is_there));
    EXPECT_EQ(TextOf(window, "password_edit"), "");
    LogIn("secret");
    ASSERT_TRUE(RunUntil(has_keys));
    act::Press(platform::kKeyEscape);
    ASSERT_TRUE(RunUntil([&] { return !FindOpen<ui::QQErrorWindow>(); }));
    if (!is_first) break;
    ASSERT_TRUE(RunUntil(is_there)) << "there is nothing behind it";
    EXPECT_EQ(TextOf(window, "account_edit"), "anna@qq.com");
    // Closes the first window before an account is added, so that the second round starts with a
    // fresh one.
    window->Destroy();
    AddAccount("anna@example.org");
  }
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::LoginWindow>(); }));
}

TEST_F(LoginWindowTest, ALoginCanBeStopped) {
  // Takes whatever the client sends and gives no answer, so a login stays busy until the user
  // stops it. The loop ends when the connection is closed.
  const Server silent([](Peer& peer) {
    while (!peer.Read().empty()) {
    }
  });
  PutIntoTable(silent.port(), ConnectionSecurity::TLS);
  ui::LoginWindow* const window = Open();
  window->SetAddress(kAddress);
  for (const bool by_key : {false, true}) {
    act::Type("secret");
    act::Press(platform::kKeyReturn);
    // Checked without waiting: the window has to show the running login as soon as Return is
    // pressed.
    ASSERT_TRUE(IsBusy());
    SavePicture(window->GetHandle(), "login_busy");
    by_key ? act::Press(platform::kKeyEscape) : Click(window, "btn_stop_login");
    // Stopping must not wait for the silent server, so there is no RunUntil here.
    EXPECT_FALSE(IsBusy());
    EXPECT_EQ(TextOf(window, "account_edit"), kAddress);
  }
  Click(window, "btn_open_severs_config");
  window->FindControl<ui::RichEdit>("imap_edit_receive")->SetText("127.0.0.1");
  window->FindControl<ui::RichEdit>("imap_receive_port_edit")->SetText(std::to_string(silent.port()));
  window->FindControl<ui::RichEdit>("imap_edit_sent")->SetText("127.0.0.1");
  Click(window, "btn_config_ok");
  ASSERT_TRUE(IsBusy());
  SavePicture(window->GetHandle(), "login_servers_busy");
  // While a login runs, cancel stops that login alone. The page with the typed servers stays open,
  // as the last line checks.
  Click(window, "btn_config_cancel");
  EXPECT_FALSE(IsBusy());
  EXPECT_TRUE(IsShown(window, "imap_edit_receive"));
}

TEST_F(LoginWindowTest, TypedServersStayWhenTheUserGoesBack) {
  // Nothing is expected to answer on port 1, so the login fails and the user has a reason to open
  // the servers again.
  PutIntoTable(1, ConnectionSecurity::TLS);
  ui::LoginWindow* const window = Open();
  window->SetAddress("ana@example.org");
  act::Type("secret");
  Click(window, "btn_open_severs_config");
  window->FindControl<ui::RichEdit>("imap_edit_receive")->SetText("mail.typed.test");
  window->FindControl<ui::RichEdit>("imap_receive_port_edit")->SetText("1993");
  window->FindControl<ui::RichEdit>("imap_receive_password_edit")->SetText("other");
  // Escape leaves the page for the servers; what was typed there has to survive this and the
  // failed login that follows.
  act::Press(platform::kKeyEscape);
  window->SetAddress(kAddress);  // it was misspelt
  act::Press(platform::kKeyReturn);
  ASSERT_TRUE(RunUntil([&] { return !IsBusy() && IsShown(window, "error_box"); }, 60000));
  Click(window, "btn_open_severs_config");
  // What was typed by hand stays, including a password of its own. The account field was not
  // touched, so it follows the corrected address, and the sending server is filled in from the
  // table.
  const std::pair<const char*, std::string> fields[] = {{"imap_edit_receive", "mail.typed.test"},
                                                        {"imap_receive_port_edit", "1993"},
                                                        {"imap_receive_account_edit", kAddress},
                                                        {"imap_receive_password_edit", "other"},
                                                        {"imap_edit_sent", "127.0.0.1"}};  // that was found
  for (const auto& [name, text] : fields) EXPECT_EQ(TextOf(window, name), text) << name;
}

TEST_F(LoginWindowTest, AnExchangeServerHasFieldsOfItsOwn) {
  if (!SogoServer::IsAvailable()) GTEST_SKIP() << "needs SOGo, and root to start it";
  // The order of these two matters: the Exchange server is built on the mail server and the
  // sending server, so it has to go before them at the end.
  const SmtpServer sending(server_);
  const SogoServer exchange(server_, sending, {{kAddress, "secret"}});
  ui::LoginWindow* const window = Open();
  window->SetAddress(kAddress);
  act::Type("secret");
  Click(window, "btn_open_severs_config");
  Click(window, "protocol3");
  Click(window, "btn_config_ok");  // nothing is typed yet
  EXPECT_EQ(TextOf(window, "exchange_error"), ui::GetStringById("STRID_LOGIN_EXCHANGE_SEVER_NULL"));
  // The address has no listener, so this try gets as far as the connection and fails there, unlike
  // the empty field before.
  LogIn("127.0.0.1:1");
  EXPECT_EQ(TextOf(window, "exchange_error"), ui::GetStringById("STRID_LOGIN_SERVER_CONFIG_VERIFY_FAILED1"));
  SavePicture(window->GetHandle(), "login_exchange_failed");
  LogIn(exchange.url());  // in place of the other one, which is selected
  EXPECT_EQ(ended_, kAddress);
  const cache::AccountInfoPtr account = cache::FindAccountByEmail(kAddress);
  ASSERT_TRUE(account && account->config.ActiveSyncServerConfig);

  ui::ShowServerSettingWindow(account->meta.id);
  act::Settle();
  auto* const settings = FindOpen<ui::ServerSettingWindow>();
  EXPECT_EQ(TextOf(settings, "rch_exchange_server"), "127.0.0.1:" + std::to_string(exchange.port()));
  SavePicture(settings->GetHandle(), "exchange_settings");
  // Saving unchanged settings checks them against the server again; the window closes only if that
  // succeeds.
  Click(settings, "btn_verify_and_save");
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::ServerSettingWindow>(); }));

  // Its password is refused, and the user types all once more. It stays the device for which the server has news.
  bool is_changed = false;
  // The known device id makes it visible below whether the stored server was kept or made anew.
  // The change is stored later, so the test waits for the callback before it goes on.
  qx::ChangeExchangeServer(
      account->meta.id, [](entity::ActiveSyncServerConfig* server) { server->device_id = "D1"; },
      [&](bool stored) { is_changed = stored; });
  ASSERT_TRUE(RunUntil([&] { return is_changed; }));
  // Marks the stored account as one whose login was refused, which is the state in which a user
  // would type everything again.
  cache::UpdateAccountAuthentication(account->meta.id, false);
  ended_.clear();
  ui::LoginWindow* const again = Open();
  again->SetAddress(kAddress);
  act::Type("secret");
  // The same way to the Exchange page as before; with nothing typed, the last click leaves the
  // focus in the server field, where LogIn types.
  for (const char* const button : {"btn_open_severs_config", "protocol3", "btn_config_ok"}) Click(again, button);
  LogIn(exchange.url());
  EXPECT_EQ(ended_, kAddress);
  // The account was updated and not replaced: a new device id would make the server treat the
  // client as another device.
  EXPECT_EQ(cache::GetAccountConfig(account->meta.id)->ActiveSyncServerConfig->device_id, "D1");
}

TEST_F(LoginWindowTest, AnExchangeServerWhoseCertificateIsNotTrustedIsToldAndGetsNothing) {
  std::atomic<int> requests = 0;
  // Counts whatever gets through the handshake. The certificate comes from an unknown issuer, so
  // no request at all may arrive.
  const HttpServer stranger(
      [&](const HttpRequest&) {
        ++requests;
        return HttpAnswer{401};
      },
      MakeUnknownCertificate("IP:127.0.0.1"));
  // The table names an Exchange server alone, so the words shown must come from that attempt.
  const ServerConfig servers = {
      .exchange_server = "127.0.0.1", .exchange_port = stranger.port(), .exchange_count = 1, .exchange_ssl = true};
  LocalConfig::GetInstance()->SetTableForTests({{"example.org", servers}});
  ui::LoginWindow* const window = Open();
  window->SetAddress(kAddress);
  LogIn("secret");
  EXPECT_EQ(TextOf(window, "reminder_edit1"), ui::GetStringById("STRID_LOGIN_ERROR_CERTIFICATE"));
  EXPECT_EQ(requests, 0);
}

// What one source says of the servers may be old.
TEST_F(LoginWindowTest, AnExchangeServerThatIsGoneKeepsNoOtherAway) {
  // The table offers only an Exchange server that cannot be reached. The login has to go on to the
  // service below, which names working IMAP servers.
  const ServerConfig gone = {
      .exchange_server = "127.0.0.1", .exchange_port = 1, .exchange_count = 1, .exchange_ssl = true};
  LocalConfig::GetInstance()->SetTableForTests({{"example.org", gone}});
  // Plays the service that names mail servers. Its answer is encrypted with a key made from the
  // time in the request: the number after "&t=" goes into the token, and the first 16 characters
  // of that are the AES key. Client and service must therefore use the same time.
  const HttpServer maker(
      [this](const HttpRequest& request) {
        const int64_t time = std::stoll(request.target.substr(request.target.find("&t=") + 3));
        const std::string key = protocol::MakeSeedToken1(time).substr(0, 16);
        const std::string servers = R"({"code": 200, "msg": {
            "imap": {"server": "127.0.0.1", "s_ssl": true, "count": 1, "port": )" +
                                    std::to_string(server_.imaps_port()) + R"(},
            "smtp": {"server": "127.0.0.1", "s_ssl": true, "count": 1, "port": 1}}})";
        const auto sealed = platform::crypto::Encrypt({.mode = platform::crypto::AesMode::kEcb, .key = key}, servers);
        return HttpAnswer{.body = platform::crypto::Base64Encode(*sealed)};
      },
      CertificateAuthority::Get().Issue("DNS:localhost"));
  // Two equal lists of the numbers 1 to 512. The client and this service run in one process and
  // see the same settings, so the values only have to be there before the login.
  shared::Json table = shared::Json::MakeArray(), tables = shared::Json::MakeArray();
  for (int i = 0; i < 512; ++i) table.Add(i + 1);
  for (int i = 0; i < 2; ++i) tables.Add(table);
  shared::SetServiceSettings(shared::Json::Object{{"signing_tables", tables}});
  protocol::SetServiceEndpoint(protocol::Service::kMailServerSettings, "localhost:" + std::to_string(maker.port()));
  Open()->SetAddress(kAddress);
  LogIn("secret");
  EXPECT_EQ(ended_, kAddress);
  protocol::SetServiceEndpoint(protocol::Service::kMailServerSettings, "");
  shared::SetServiceSettings({});
}

// The server is a proxy, too, which finds itself under every name.
TEST_F(LoginWindowTest, AnExchangeServerIsFoundByTheAddressAlone) {
  if (!SogoServer::IsAvailable()) GTEST_SKIP() << "needs SOGo, and root to start it";
  const SmtpServer sending(server_);
  const SogoServer exchange(server_, sending, {{kAddress, "secret"}});
  // A table without example.org leaves the address as the only thing to go by.
  LocalConfig::GetInstance()->SetTableForTests({{"elsewhere.test", {}}});
  // The Exchange server is entered as the proxy, so requests for any host name end up there, and
  // guessed names such as example.org can be tried without real DNS.
  const proxy::CustomProxy settings = {proxy::CustomProxy::kHttp, "127.0.0.1", exchange.port(), "", ""};
  proxy::CustomProxyManager::GetInstance()->SetProxyConfig(std::make_shared<proxy::CustomProxy>(settings), true);
  Open();
  act::Type(kAddress);
  act::Press(platform::kKeyReturn);
  act::Type("secret");
  act::Press(platform::kKeyReturn);
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>(); }, 60000));  // nobody has named this host
  EXPECT_THAT(TextOf(FindOpen<ui::MsgBox>(), "subject"), HasSubstr("example.org"));
  // This button means going on with the host: the login succeeds after it.
  Click(FindOpen<ui::MsgBox>(), "btn_no");
  ASSERT_TRUE(RunUntil([] { return !FindOpen<ui::LoginWindow>() || !IsBusy(); }, 60000));
  EXPECT_EQ(ended_, kAddress);
  const cache::AccountInfoPtr account = cache::FindAccountByEmail(kAddress);
  ASSERT_TRUE(account && account->config.ActiveSyncServerConfig);
  // The name that was found is kept, not the loopback address behind the proxy.
  EXPECT_EQ(account->config.ActiveSyncServerConfig->url, "https://example.org/Microsoft-Server-ActiveSync");
  EXPECT_FALSE(cache::GetMailboxByType(account->meta.id, entity::kInbox).Id.empty());
  // The proxy is shared by the process and points at a server that ends with this test.
  proxy::CustomProxyManager::GetInstance()->ApplyProxy(proxy::CustomProxy::kNone);
}

// Somebody in the same network answers for the server that is looked for.
TEST_F(LoginWindowTest, AHostThatAnOpenLineNamesIsShownToTheUserFirst) {
  LocalConfig::GetInstance()->SetTableForTests({{"elsewhere.test", {}}});
  // Counts only requests that carry credentials. The stranger may be spoken to, but must get no
  // password before the user has agreed.
  std::atomic<int> logins = 0;
  const HttpServer stranger(
      [&](const HttpRequest& request) {
        logins += !request.Header("authorization").empty();
        return HttpAnswer{401};
      },
      CertificateAuthority::Get().Issue("DNS:login.other.test"));
  // Answers without encryption and sends the client to another host, as anybody on the way could
  // do.
  const HttpServer open([](const HttpRequest&) {
    return HttpAnswer{302, "", {"Location: https://login.other.test/x"}};
  });
  ProxyServer network(ProxyServer::kHttp);
  // The proxy ignores the host that is asked for and goes by the port: 80 ends at the redirecting
  // server and 443 at the stranger.
  network.LeadElsewhere({{80, open.port()}, {443, stranger.port()}});
  const proxy::CustomProxy settings = {proxy::CustomProxy::kHttp, "127.0.0.1", network.port(), "", ""};
  proxy::CustomProxyManager::GetInstance()->SetProxyConfig(std::make_shared<proxy::CustomProxy>(settings), true);
  ui::LoginWindow* const window = Open();
  window->SetAddress(kAddress);
  const auto log_in = [] {
    act::Press(platform::kKeyReturn);
    EXPECT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>(); }, 60000));
    return FindOpen<ui::MsgBox>();
  };
  act::Type("secret");
  ui::MsgBox* box = log_in();
  ASSERT_TRUE(box);
  EXPECT_THAT(TextOf(box, "subject"), HasSubstr("login.other.test"));
  SavePicture(box->GetHandle(), "login_host");
  // The question has to come before the first connection to the named host, not after it.
  EXPECT_THAT(network.targets(), testing::Not(testing::Contains("login.other.test:443")));
  // Return takes the default button, and that must be the one that declines.
  act::Press(platform::kKeyReturn);  // the careful answer
  ASSERT_TRUE(RunUntil([] { return !FindOpen<ui::MsgBox>() && !IsBusy(); }, 60000));
  // As without the stranger: the servers are asked for, or the domain is not there at all.
  if (IsShown(window, "imap_edit_receive")) act::Press(platform::kKeyEscape);
  // The next Return has to start another login from the form, so the focus goes back there.
  window->FindControl("password_edit")->SetFocus();

  box = log_in();
  ASSERT_TRUE(box);
  // The first question was declined and the second is still open, so no credentials may have been
  // sent so far.
  EXPECT_EQ(logins, 0);
  // Now the user agrees, and the stranger gets the login. It answers 401, which the window shows
  // as a wrong password.
  Click(box, "btn_no");
  ASSERT_TRUE(RunUntil([] { return !FindOpen<ui::MsgBox>() && !IsBusy(); }, 60000));
  EXPECT_GT(logins, 0);
  EXPECT_EQ(TextOf(window, "reminder_edit1"), ui::GetStringById("STRID_LOGIN_ERROR_AUTHFAIL"));

  // Where the servers are known nobody is asked.
  const auto count = [&] { return std::ranges::count(network.targets(), "autodiscover.example.org:80"); };
  // The number of searches so far. It must not grow once the table names a server, even though
  // that server cannot be reached.
  const auto asked = count();
  PutIntoTable(1, ConnectionSecurity::TLS);
  LogIn("secret");
  EXPECT_EQ(count(), asked);
  EXPECT_FALSE(FindOpen<ui::MsgBox>());
  proxy::CustomProxyManager::GetInstance()->ApplyProxy(proxy::CustomProxy::kNone);
}

TEST_F(LoginWindowTest, TypedServersReachAnyAccountByTheKeyboardAlone) {
  const SmtpServer sending(server_);
  LocalConfig::GetInstance()->SetTableForTests({{"elsewhere.test", {}}});
  ui::LoginWindow* const window = Open();
  // The keyboard alone: no pointer below.
  act::Type(kAddress);
  // Two steps of Tab lead from the address over the password to the button for the servers, which
  // Space presses.
  act::Press(platform::kKeyTab);
  act::Type("secret");
  act::Press(platform::kKeyTab);
  act::Press(platform::kKeySpace);
  ASSERT_TRUE(IsShown(window, "imap_edit_receive"));
  SavePicture(window->GetHandle(), "login_servers");
  act::Press(platform::kKeyReturn);  // nothing is typed yet
  ASSERT_TRUE(FindOpen<ui::MsgBox>());
  // Closes the message. The focus must then be back in the first server field, because the typing
  // below starts there.
  act::Press(platform::kKeyReturn);
  ASSERT_TRUE(RunUntil([] { return !FindOpen<ui::MsgBox>(); }));
  act::Settle();

  act::Type("127.0.0.1");
  ReplaceNext(std::to_string(server_.imaps_port()));
  // Three steps pass security, account and password; the Tab inside the next ReplaceNext then
  // reaches the name of the sending server.
  for (int i = 0; i < 3; ++i) act::Press(platform::kKeyTab);  // security, login
  ReplaceNext("127.0.0.1");
  // A port without a listener makes the sending server fail while the receiving one is right.
  ReplaceNext("1");
  LogIn("");
  EXPECT_EQ(TextOf(window, "lab_config_error_tips"), ui::GetStringById("STRID_LOGIN_SERVER_CONFIG_VERIFY_FAILED1"));
  // Only the side that failed is marked, so the user can see which server to change.
  EXPECT_TRUE(IsShown(window, "imap_status_sent") && !IsShown(window, "imap_status_receive"));
  SavePicture(window->GetHandle(), "login_servers_failed");
  // The Tab in here reaches the port only if the failure has put the focus on the field before it,
  // the name of the sending server.
  ReplaceNext(std::to_string(sending.smtps_port()));
  LogIn("");
  EXPECT_EQ(ended_, kAddress);
  ASSERT_TRUE(cache::FindAccountByEmail(kAddress));
  EXPECT_EQ(cache::FindAccountByEmail(kAddress)->config.SMTPServerConfig->port, sending.smtps_port());
}

TEST_F(LoginWindowTest, ANewPasswordIsForTheServerItWasAskedFor) {
  const SmtpServer sending(server_);
  // The sending server gets a user and password of its own, so that a new password for receiving
  // must not be copied to it.
  server_.AddUser("sender@example.org", "other");
  const int64_t account = client_.AddIMAPAccount(server_, kAddress, "secret", &sending);
  cache::ChangeAccount(account, [](entity::AccountInfo* info) {
    // The stored configuration is shared, so a copy is changed and then put in its place; other
    // holders of the old one see no change.
    auto sending = std::make_shared<entity::SMTPServerConfig>(*info->config.SMTPServerConfig);
    sending->user = "sender@example.org";
    sending->pass = "other";
    info->config.SMTPServerConfig = sending;
    // Has nothing to do with logging in. It shows that the rest of the account's settings survives
    // a new password.
    info->config.MailBackupType = 30;
  });
  // From here on the server knows another password than the client has stored.
  server_.AddUser(kAddress, "changed");
  ui::ShowReloginWindow([this](bool success, const std::string& address) { ended_ = success ? address : "closed"; },
                        kAddress, false);
  act::Settle();
  LogIn("changed");
  EXPECT_EQ(ended_, kAddress);
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  EXPECT_EQ(config->IMAPServerConfig->pass, "changed");
  EXPECT_EQ(config->SMTPServerConfig->pass, "other");
  EXPECT_EQ(config->MailBackupType, 30);
}

TEST_F(LoginWindowTest, ARemovedAccountComesBackWithItsMails) {
  const int64_t id = client_.AddIMAPAccount(server_, kAddress, "secret");
  qx::AccountLifeSpan::DoRemove(id, false, [](bool) {});
  // The removal is finished later, so the test waits until the cache no longer has the account.
  ASSERT_TRUE(RunUntil([&] { return !cache::GetAccount(id); }));
  ui::LoginWindow* const window = Open();
  // Written in capitals to show that the removed account is recognised without regard to letter
  // case.
  window->SetAddress("ANNA@example.org");
  act::Settle();
  EXPECT_FALSE(IsShown(window, "btn_open_severs_config"));  // it would be there twice
  SavePicture(window->GetHandle(), "login_removed_account");
  LogIn("wrong");
  EXPECT_TRUE(IsShown(window, "error_box"));
  // A refused password must leave the account removed.
  EXPECT_FALSE(cache::GetAccount(id));
  SavePicture(window->GetHandle(), "login_removed_account_refused");
  LogIn("secret");
  EXPECT_EQ(ended_, kAddress);
  // The old id is back, so the mails stored under it belong to the account again.
  ASSERT_TRUE(cache::GetAccount(id));
  EXPECT_EQ(cache::GetAccountConfig(id)->GetPassword(), "secret");
}

// Those mails may be nowhere else, and who wants the account anew may find that he cannot log in.
TEST_F(LoginWindowTest, WhatIsKeptOfARemovedAccountStaysUntilANewOneHasLoggedIn) {
  const int64_t id = client_.AddIMAPAccount(server_, kAddress, "secret");
  // Two mails, the number that the question below has to name.
  for (int i = 0; i < 2; ++i) {
    const auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->account_id = id;
    mail->meta->account_kind = entity::kImap;
    mail->meta->Mailbox = cache::GetMailboxByType(id, entity::kInbox).Id;
    ASSERT_TRUE(client_.OnDb([&] { return storage::SaveMail(mail); }));
  }
  qx::AccountLifeSpan::DoRemove(id, false, [](bool) {});
  ASSERT_TRUE(RunUntil([&] { return !cache::GetAccount(id); }));
  PutIntoTable(server_.imaps_port(), ConnectionSecurity::TLS);
  ui::LoginWindow* const window = Open();
  window->SetAddress(kAddress);
  act::Settle();
  // Asks before anything is given up, and says how many mails are at stake.
  Click(window, "btn_add_again");
  act::Settle();
  ASSERT_TRUE(RunUntil([] { return FindOpen<ui::MsgBox>(); }));
  SavePicture(FindOpen<ui::MsgBox>()->GetHandle(), "login_add_again");
  EXPECT_THAT(TextOf(FindOpen<ui::MsgBox>(), "subject"), HasSubstr("2封邮件"));
  Click(FindOpen<ui::MsgBox>(), "btn_yes");
  act::Settle();
  // After the yes the window behaves as for a new address and no longer offers to bring the
  // account back.
  EXPECT_FALSE(IsShown(window, "box_active"));
  LogIn("wrong");
  // A reference and not a copy, so the check at the end sees the list as it is then.
  const auto& removed = cache::GetCacheManager()->removed_accounts();
  // Agreeing was not enough to drop the old account: it goes only after the new one has logged in.
  EXPECT_EQ(removed.size(), 1u);
  LogIn("secret");
  EXPECT_EQ(ended_, kAddress);
  const cache::AccountInfoPtr added = cache::FindAccountByEmail(kAddress);
  ASSERT_TRUE(added);
  // This is a new account, not the old one brought back.
  EXPECT_NE(added->meta.id, id);
  EXPECT_TRUE(removed.empty());
}

// Without an account there is nothing else behind this window, and closing it would end the client.
TEST_F(LoginWindowTest, AnImportGoesOnWithoutTheRemovedAccountForWhichItHasAsked) {
  const int64_t id = client_.AddIMAPAccount(server_, kAddress, "secret");
  qx::AccountLifeSpan::DoRemove(id, false, [](bool) {});
  ASSERT_TRUE(RunUntil([&] { return !cache::GetAccount(id); }));
  // Opens the window for an import that wants the password of this removed account; its callback
  // reports "restored" or "closed".
  ui::ShowRestoringWindow(
      0, [this](bool success, const std::string&) { ended_ = success ? "restored" : "closed"; }, kAddress);
  act::Settle();
  ui::LoginWindow* const window = FindOpen<ui::LoginWindow>();
  EXPECT_TRUE(IsShown(window, "box_active"));
  LogIn("wrong");
  EXPECT_TRUE(IsShown(window, "error_box"));
  // The import asks for one given account, so the address cannot be changed even after a refusal.
  EXPECT_FALSE(window->FindControl("account_edit")->IsEnabled());
  SavePicture(window->GetHandle(), "login_for_import");
  // Closing has to reach the callback, so that the import can go on without this account.
  act::Close(window->GetHandle());
  EXPECT_TRUE(RunUntil([this] { return ended_ == "closed"; }));
}

TEST_F(LoginWindowTest, ARemovedAccountComesBackAlsoWhenItsServersCannotBeRead) {
  const SmtpServer sending(server_);
  const int64_t id = client_.AddIMAPAccount(server_, kAddress, "secret");
  // Read before the removal, because the cache forgets the account and its path with it.
  const std::string file = cache::GetAccountMeta(id)->data_path + "/mail.db";
  // In the first round the table still knows the servers. In the second it knows another domain
  // only, and the user has to type them.
  for (const bool are_found : {true, false}) {
    qx::AccountLifeSpan::DoRemove(id, false, [](bool) {});
    ASSERT_TRUE(RunUntil([&] { return !cache::GetAccount(id); }));
    storage::Connection2 connection;
    ASSERT_TRUE(connection.Open(file, storage::Connection2::kFail));
    // Overwrites each value whose key ends in ServerConfig with something that cannot be read as a
    // server, while the rest of the account stays as it was.
    ASSERT_TRUE(connection.Execute("UPDATE AccountConfig SET Value='?' WHERE Key LIKE '%ServerConfig'"));
    // Closed before the login, so that this connection cannot hold the file when the client opens
    // it again.
    connection.Close();
    PutIntoTable(server_.imaps_port(), ConnectionSecurity::TLS, are_found ? "example.org" : "elsewhere.test");
    ui::LoginWindow* const window = Open();
    window->SetAddress(kAddress);
    act::Settle();
    LogIn("secret");
    if (!are_found) {
      ASSERT_TRUE(IsShown(window, "imap_edit_receive")) << "the user is asked for them";
      const std::pair<const char*, std::string> fields[] = {
          {"imap_edit_receive", "127.0.0.1"},
          {"imap_receive_port_edit", std::to_string(server_.imaps_port())},
          {"imap_edit_sent", "127.0.0.1"},
          {"imap_sent_port_edit", std::to_string(sending.smtps_port())}};
      for (const auto& [name, text] : fields) window->FindControl<ui::RichEdit>(name)->SetText(text);
      Click(window, "btn_config_ok");
      ASSERT_TRUE(RunUntil([] { return !FindOpen<ui::LoginWindow>(); }, 30000));
    }
    // Takes the result and empties it in one step, so the second round cannot pass on the address
    // left by the first.
    EXPECT_EQ(std::exchange(ended_, ""), kAddress);
    // Both rounds bring back the same id, and the second one removes the account that the first
    // has restored.
    ASSERT_TRUE(cache::GetAccount(id));
    EXPECT_EQ(cache::GetAccountConfig(id)->IMAPServerConfig->host, "127.0.0.1");
  }
}

TEST_F(LoginWindowTest, TheFirstLoginCanTakeAProxy) {
  const ProxyServer proxy(ProxyServer::kSocks5, "lin", "open");
  PutIntoTable(server_.imaps_port(), ConnectionSecurity::TLS);
  ui::LoginWindow* const window = Open();
  Click(window, "btn_proxy");
  Click(window, "socks5_proxy");
  // Choosing SOCKS5 fills in its usual port, which is then overwritten with the test server's.
  EXPECT_EQ(TextOf(window, "edt_port"), "1080");
  // All is right but the password: the proxy wants "open". The first check must therefore fail on
  // the login and not on the connection.
  const std::pair<const char*, std::string> fields[] = {{"edt_ip_address", "127.0.0.1"},
                                                        {"edt_port", std::to_string(proxy.port())},
                                                        {"edt_username", "lin"},
                                                        {"edt_password", "shut"}};
  for (const auto& [name, text] : fields) window->FindControl<ui::RichEdit>(name)->SetText(text);
  const auto check = [&] {
    Click(window, "btn_proxy_check");
    EXPECT_TRUE(RunUntil([&] { return IsShown(window, "lab_proxy_error"); }, 30000));
    return TextOf(window, "lab_proxy_error");
  };
  EXPECT_EQ(check(), ui::GetStringById("STRID_PROXY_ERROR_AUTHFAIL"));
  SavePicture(window->GetHandle(), "login_proxy");
  window->FindControl<ui::RichEdit>("edt_password")->SetText("open");
  EXPECT_EQ(check(), ui::GetStringById("STRID_PROXY_USEABLE"));
  // Escape leaves the page without taking the proxy, although the check has just succeeded. It has
  // to be entered again and confirmed with Return.
  act::Press(platform::kKeyEscape);  // back to the form
  ASSERT_TRUE(IsShown(window, "btn_login"));
  EXPECT_FALSE(IsShown(window, "box_proxy_applied"));
  Click(window, "btn_proxy");
  Click(window, "socks5_proxy");
  for (const auto& [name, text] : fields) window->FindControl<ui::RichEdit>(name)->SetText(text);
  window->FindControl<ui::RichEdit>("edt_password")->SetText("open");
  act::Press(platform::kKeyReturn);
  EXPECT_TRUE(IsShown(window, "box_proxy_applied"));
  window->SetAddress(kAddress);
  LogIn("secret");
  EXPECT_EQ(ended_, kAddress);
  // A direct connection would have logged in as well, so the proxy's own list shows that the login
  // really went through it.
  EXPECT_THAT(proxy.targets(), testing::Contains("127.0.0.1:" + std::to_string(server_.imaps_port())));
}

TEST_F(LoginWindowTest, APopAccountLeavesTheMailsOnTheServer) {
  const SmtpServer sending(server_);
  server_.Deliver(kAddress, "INBOX",
                  "From: Ben <ben@example.org>\r\nSubject: Lunch\r\nMessage-ID: <1@b>\r\n\r\nNoon?\r\n");
  ui::LoginWindow* const window = Open();
  window->SetAddress(kAddress);
  act::Type("secret");
  Click(window, "btn_open_severs_config");
  Click(window, "protocol2");
  // The ports are those of the test servers, which are not the usual ones, so they have to be
  // typed as well.
  const std::pair<const char*, std::string> fields[] = {
      {"pop3_edit_receive", "127.0.0.1"},
      {"pop3_receive_port_edit", std::to_string(server_.pop3s_port())},
      {"pop3_edit_sent", "127.0.0.1"},
      {"pop3_sent_port_edit", std::to_string(sending.smtps_port())}};
  for (const auto& [name, text] : fields) window->FindControl<ui::RichEdit>(name)->SetText(text);
  SavePicture(window->GetHandle(), "login_servers_pop");
  Click(window, "btn_config_ok");
  ASSERT_TRUE(RunUntil([] { return !FindOpen<ui::LoginWindow>(); }, 30000));
  const cache::AccountInfoPtr account = cache::FindAccountByEmail(kAddress);
  ASSERT_TRUE(account);
  const std::string inbox = cache::GetMailboxByType(account->meta.id, entity::kInbox).Id;
  // The mails are fetched in the background only from here on, so the wait below covers the whole
  // download.
  client_.StartBackgroundWorks();
  EXPECT_TRUE(Becomes([&] { return client_.ReadStoredMails(account->meta.id, inbox).size(); }, 1, 30000));
  // The mail is now stored by the client and must still be on the server: fetching by POP must not
  // delete it.
  EXPECT_EQ(server_.ReadMails(kAddress, "INBOX").size(), 1u);
}

}  // namespace
}  // namespace test
