/*
 * Runs real IMAP, POP3 and SMTP operations against servers on this machine and then reads the log
 * they left. The log has to show the course of each conversation, with commands, answers and
 * sizes, but neither the password nor anything from the mail. One test uses well-behaved servers,
 * the others scripted ones that repeat secrets or count wrongly. ReadLog closes the sessions
 * first, so that the last lines are in the file before it is searched.
 */
#include "protocol/base/conversation_log.h"

#include <regex>

#include "platform/crypto/crypto.h"
#include "protocol/imap/imap_operations.h"
#include "protocol/pop/pop_operations.h"
#include "protocol/smtp/smtp_operations.h"
#include "tests/peers/smtp_server.h"
#include "tests/protocol/session_test.h"

namespace mail {
namespace {

using testing::HasSubstr;

// Also serves as the access token further down, so that one search finds either secret.
constexpr char kPassword[] = "opensesame";
// Subject, sender, text, file name and description each hold a word that the first test looks for
// in the log. A word changed here has to be changed there too.
constexpr char kMail[] =
    "From: Bertha <bertha@example.com>\r\nTo: anna@mail.test\r\nSubject: Quarrel\r\n"
    "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\nthe treasure\r\n--b\r\n"
    "Content-Type: application/pdf; name=will.pdf\r\nContent-Description: inheritance\r\n\r\n%PDF\r\n--b--\r\n";

class ConversationLogTest : public test::SessionTest {
 protected:
  // The folder is a member and thus exists before this body runs.
  ConversationLogTest() { platform::StartLog({.file = folder_ / "log", .verbose = 3}); }
  // Moves the log out of the folder first, as the folder is destroyed after this body.
  ~ConversationLogTest() override { platform::StartLog({.file = "/dev/stderr"}); }

  // POP3 goes unencrypted and the other kinds use StartTLS, which is why the test expects a line
  // about encryption from IMAP.
  static SessionInfoPtr Info(ServerKind kind, uint16_t port) {
    return std::make_shared<SessionInfo>(
        kind, "127.0.0.1", "anna@mail.test", kPassword,
        kind == ServerKind::POP3 ? entity::ConnectionSecurity::Clear : entity::ConnectionSecurity::StartTLS, port);
  }
  // Once all connections have ended.
  std::string ReadLog() const {
    // Ends the connections, which otherwise might stay open for reuse and never write their last
    // line.
    SessionManager::GetInstance()->RemoveAllSessions();
    // Reads the file anew at each call, because the log grows while the test waits.
    const auto count = [&](const std::string& words) {
      const std::string log = test::ReadText(folder_ / "log");
      const std::regex each(words);
      return std::distance(std::sregex_iterator(log.begin(), log.end(), each), {});
    };
    // As many ends as beginnings mean that no connection is still writing. The leading " - " keeps
    // the first pattern from matching within "disconnected".
    EXPECT_TRUE(test::RunUntil([&] { return count(" - connected") == count(" - disconnected"); }));
    return test::ReadText(folder_ / "log");
  }

  const test::TemporaryFolder folder_;
};

// Also where it stands in Base64.
void ExpectNoWordOf(std::initializer_list<const char*> words, const std::string& log) {
  std::string text = log;
  const std::regex base64("[A-Za-z0-9+/]{4,}=*");
  // Walks over log and not over text, as text grows in the loop and its iterators would become
  // invalid. Runs of four or more Base64 characters are decoded and added: "b3BlbnNlc2FtZQ==" adds
  // "opensesame". Ordinary words are decoded too, which does no harm, and what cannot be decoded
  // adds an empty line.
  for (std::sregex_iterator each(log.begin(), log.end(), base64); each != std::sregex_iterator(); ++each) {
    text += "\n" + platform::crypto::Base64Decode(each->str()).value_or("");
  }
  for (const char* const word : words) EXPECT_EQ(text.find(word), text.npos) << word << " in\n" << log;
}

TEST_F(ConversationLogTest, HasWhatWasSaidButNoSecretAndNoMail) {
  // Each way of logging in puts the password on the wire in another form, so each gets a server
  // and a run of its own.
  for (const char* const mechanism : {"plain", "login", "scram-sha-256"}) {
    SCOPED_TRACE(mechanism);
    test::Dovecot server(std::string("auth_mechanisms = ") + mechanism);
    server.AddUser("anna@mail.test", kPassword);
    server.Deliver("anna@mail.test", "INBOX", kMail);
    const auto imap = Info(ServerKind::IMAP, server.imap_port());
    const auto all = shared::IndexSet::CreateWithRange(shared::MakeFullRange());

    manager_ = GetIMAPOperationManager();
    const auto list = std::make_shared<IMAPFetchMessagesOperation>(imap, 2);
    list->SetIndexes(all);
    // The delivered mail is still alone here; the append below adds the second, which POP3 then
    // counts.
    EXPECT_EQ(Run(list).result.messages.size(), 1u);
    const auto fetch = std::make_shared<IMAPFetchMessageOperation>(imap, 2);
    fetch->SetIndexes(all);
    EXPECT_EQ(Run(fetch).code, ErrorCode::None);
    const auto search = std::make_shared<IMAPSearchOperation>(imap, 2);
    search->SetExpression({.kind = IMAPSearchExpression::Subject, .word = "Quarrel"});
    EXPECT_EQ(Run(search).code, ErrorCode::None);
    test::WriteText(folder_ / "mail", kMail);
    const auto append = std::make_shared<IMAPAppendMailOperation>(imap, 2);
    append->SetFilePath(folder_ / "mail");
    EXPECT_EQ(Run(append).code, ErrorCode::None);

    manager_ = GetPOPOperationManager();
    const auto pop = Info(ServerKind::POP3, server.pop3_port());
    const auto messages = Run(std::make_shared<POPFetchMessagesOperation>(pop, 1)).result;
    // An ASSERT, because the first entry is read right after it.
    ASSERT_EQ(messages.size(), 2u);
    const auto retrieve = std::make_shared<POPFetchMessageOperation>(pop, 1);
    retrieve->SetMessage(messages[0]);
    EXPECT_EQ(Run(retrieve).code, ErrorCode::None);
  }
  // The SMTP server is built from a Dovecot that knows the user, so that one has to be set up
  // first.
  test::Dovecot users;
  users.AddUser("anna@mail.test", kPassword);
  const test::SmtpServer server(users);
  manager_ = GetSMTPOperationManager();
  const auto send = std::make_shared<SMTPSendOperation>(Info(ServerKind::SMTP, server.smtp_port()), 2);
  send->SetMessage(std::make_shared<std::string>(kMail));
  send->SetSender({"", "anna@mail.test"});
  send->SetRecipients({{"", "bertha@example.com"}});
  EXPECT_EQ(Run(send).code, ErrorCode::None);

  const std::string log = ReadLog();
  // "ertha" finds the name with a capital letter as well as the address with a small one.
  ExpectNoWordOf({kPassword, "Quarrel", "ertha", "treasure", "will.pdf", "inheritance", "PDF"}, log);
  // A connection keeps its number from the beginning to the end.
  std::smatch first;
  // Takes the name and number of the first IMAP connection, such as "IMAP 1". Put before each
  // pattern below, it proves that these lines belong to one connection. That connection comes from
  // the round with "plain", hence the AUTHENTICATE PLAIN.
  ASSERT_TRUE(std::regex_search(log, first, std::regex("(IMAP \\d+) - connects to 127.0.0.1:\\d+ as anna@mail.test")));
  // Without the zero that ends the literal. The log gives this number of bytes where the mail
  // itself would stand.
  const std::string size = std::to_string(sizeof kMail - 1);
  for (const std::string& line : std::initializer_list<std::string>{
           " - encrypted", " > Q\\d+ AUTHENTICATE PLAIN …", " < Q\\d+ OK .*Logged in", " > Q\\d+ SELECT \"INBOX\"",
           " < \\* 1 EXISTS", " < \\* 1 FETCH \\(UID 1 FLAGS \\(.*\\) INTERNALDATE \"[^\"]+\" RFC822.SIZE " + size,
           " < \\* 1 FETCH \\(UID 1 BODY\\[\\] …" + size + "\\)", " > Q\\d+ UID SEARCH .*SUBJECT …",
           " > Q\\d+ APPEND \"INBOX\" .*\\{" + size, " - disconnected from 127.0.0.1:\\d+: by the "}) {
    EXPECT_TRUE(std::regex_search(log, std::regex(first.str(1) + line))) << line << " is missing in\n" << log;
  }
  for (const std::string& line : std::initializer_list<std::string>{
           "POP3 \\d+ > AUTH PLAIN …", "POP3 \\d+ > UIDL", "POP3 \\d+ < 1 \\w+", "POP3 \\d+ > RETR 1",
           "POP3 \\d+ < \\(" + size + " bytes\\)", "SMTP \\d+ > AUTH PLAIN …", "SMTP \\d+ < 235 ",
           "SMTP \\d+ > RCPT TO:<…@example.com>", "SMTP \\d+ > \\(" + size + " bytes\\)", "SMTP \\d+ < 250 "}) {
    // Here any connection will do, as the number is left open in the pattern.
    EXPECT_TRUE(std::regex_search(log, std::regex(line))) << line << " is missing in\n" << log;
  }
}

// Some do, so that the password would get into the log and before the user's eyes.
TEST_F(ConversationLogTest, AServerMayRepeatWhatItRefuses) {
  // With OAuth the token goes out in place of the password; as it is the same word, the checks
  // need not differ.
  GetSessionServices().get_access_token = [](auto&, auto&, auto*, std::string* token) {
    *token = kPassword;
    return SessionServices::Token::Ok;
  };
  // What the server says in turn. Empty abilities mean that it is not asked for them, as IMAP
  // names them in its greeting. An empty question means that it refuses at once, without a
  // challenge.
  const struct {
    ServerKind kind;
    std::string greeting, abilities, question, refusal;
  } cases[] = {
      {ServerKind::IMAP, "* OK [CAPABILITY IMAP4rev1] hi", "", "", "Q1 BAD "},
      {ServerKind::IMAP, "* OK [CAPABILITY IMAP4rev1 AUTH=PLAIN AUTH=XOAUTH2] hi", "", "+ ", "Q1 BAD "},
      {ServerKind::POP3, "+OK hi", "-ERR", "", "-ERR "},
      {ServerKind::POP3, "+OK hi", "+OK\r\nSASL PLAIN XOAUTH2\r\n.", "+ ", "-ERR "},
      {ServerKind::SMTP, "220 hi", "250-hi\r\n250 AUTH PLAIN XOAUTH2", "334 ", "500 "},
  };
  for (const auto& each : cases) {
    for (const bool oauth : {false, true}) {
      // The servers without a question offer no XOAUTH2.
      if (oauth && each.question.empty()) continue;
      test::Server server([&](test::Peer& peer) {
        peer.Write(each.greeting + "\r\n");
        if (!each.abilities.empty()) peer.ReadLine();
        if (!each.abilities.empty()) peer.Write(each.abilities + "\r\n");
        std::string line = peer.ReadLine();
        // A POP3 server that refuses to list its abilities gets USER and PASS. The name is
        // accepted, so that the line repeated below is the one with the password.
        if (line.starts_with("USER")) {
          peer.Write("+OK\r\n");
          line = peer.ReadLine();
        }
        // Cuts off the tag "Q1 ", which the refusal brings itself.
        if (each.kind == ServerKind::IMAP) line = line.substr(3);
        if (!each.question.empty()) {
          // Sends the client's own line back in Base64, so that a secret could reach the log
          // through the challenge.
          peer.Write(each.question + platform::crypto::Base64Encode("do you mean " + line + "?") + "\r\n");
          // If the client answers the challenge, that answer is repeated instead; an empty one
          // leaves the earlier line.
          if (const std::string further = peer.ReadLine(); !further.empty()) line = further;
        }
        peer.Write(each.refusal + "Command unrecognized: " + line + "\r\n");
        // Waits for the client to go on or to leave before the script ends and the connection with
        // it.
        peer.ReadLine();
      });
      const auto info = std::make_shared<SessionInfo>(each.kind, "127.0.0.1", "anna", kPassword,
                                                      entity::ConnectionSecurity::Clear, server.port());
      if (oauth) info->SetAuthType(kAuthTypeOAuth);
      test::Answer<Nothing> answer;
      if (each.kind == ServerKind::IMAP) {
        manager_ = GetIMAPOperationManager();
        answer = Run(std::make_shared<IMAPCheckAccountOperation>(info, 3));
      } else if (each.kind == ServerKind::POP3) {
        manager_ = GetPOPOperationManager();
        answer = Run(std::make_shared<POPCheckAccountOperation>(info, 3));
      } else {
        manager_ = GetSMTPOperationManager();
        answer = Run(std::make_shared<SMTPCheckAccountOperation>(info, 3));
      }
      EXPECT_EQ(answer.code, ErrorCode::Authentication);
      // The user still gets the server's words, just without the secret in them.
      EXPECT_THAT(answer.text, HasSubstr("Command unrecognized: "));
      ExpectNoWordOf({kPassword}, answer.text);
    }
  }
  const std::string log = ReadLog();
  ExpectNoWordOf({kPassword}, log);
  // The commands stay readable up to the secret, and a server's challenge is hidden as a whole,
  // since it may repeat one.
  for (const char* const line : {"> Q1 LOGIN \"anna\" …", "> PASS …", "> AUTH XOAUTH2 …", "< 334 …", "< + …"}) {
    EXPECT_THAT(log, HasSubstr(line));
  }
}

// The rest of a text then stands where an answer is expected.
TEST_F(ConversationLogTest, AServerMayCountAMailWrongly) {
  test::Server server([](test::Peer& peer) {
    peer.Write("* OK [CAPABILITY IMAP4rev1] hi\r\n");
    // An empty line, which also stands for the end of the connection, ends the script.
    for (std::string line; !(line = peer.ReadLine()).empty();) {
      const std::string tag = line.substr(0, line.find(' '));
      // Announces 3 bytes but sends more. The client takes "the" for the mail, and " treasure)"
      // and "lies here" arrive where answers should stand. They must be kept out of the log there
      // too.
      if (line.contains("FETCH")) peer.Write("* 1 FETCH (UID 1 BODY[] {3}\r\nthe treasure)\r\nlies here\r\n");
      if (line.contains("SELECT")) peer.Write("* 1 EXISTS\r\n");
      peer.Write(tag + " OK done\r\n");
    }
  });
  const auto info = std::make_shared<SessionInfo>(ServerKind::IMAP, "127.0.0.1", "anna", kPassword,
                                                  entity::ConnectionSecurity::Clear, server.port());
  const auto fetch = std::make_shared<IMAPFetchMessageOperation>(info, 2);
  fetch->SetIndexes(shared::IndexSet::CreateWithIndex(1));
  // The operation has to fail, as the answer cannot be read to its end.
  EXPECT_NE(Run(fetch).code, ErrorCode::None);
  const std::string log = ReadLog();
  ExpectNoWordOf({"treasure", "lies", "here"}, log);
  // The size is logged as the server announced it.
  EXPECT_THAT(log, HasSubstr("< * 1 FETCH (UID 1 BODY[] …3"));
}

}  // namespace
}  // namespace mail
