#include "protocol/smtp/smtp_operations.h"

#include "tests/peers/postfix.h"
#include "tests/protocol/session_test.h"

namespace mail {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

class SMTPOperationsTest : public test::SessionTest {
 protected:
  SMTPOperationsTest() { manager_ = GetSMTPOperationManager(); }
  static SessionInfoPtr Info(uint16_t port, entity::ConnectionSecurity type = entity::ConnectionSecurity::Clear) {
    return std::make_shared<SMTPSessionInfo>("127.0.0.1", "anna", "secret", type, port);
  }
  static std::shared_ptr<entity::Mail> MakeMail() {
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->Froms = {"Anna", "anna@mail.test"};
    mail->meta->Tos = std::vector<entity::MailAddress>{{"", "one@mail.test"}, {"", "two@mail.test"}};
    mail->meta->Bccs = std::vector<entity::MailAddress>{{"", "hidden@mail.test"}, {"", "One@mail.test"}};
    mail->meta->Subject = "问候";
    entity::MailContentPtr content = entity::CreateMailContentForAccountType(entity::kImap);
    content->ContentType = 0;
    content->OrigBody = std::make_shared<std::string>(".\r\n..two dots, and much that is plain\r\nGrüße\r\n");
    mail->contents.push_back(content);
    return mail;
  }
  test::Answer<SendResult> Send(SessionInfoPtr info, entity::MailPtr mail) {
    auto operation = std::make_shared<SMTPSendOperation>(std::move(info), 2);
    operation->SetMail(std::move(mail));
    return Run(operation);
  }
};

TEST_F(SMTPOperationsTest, SendsThroughARealServer) {
  if (!test::Postfix::IsAvailable()) GTEST_SKIP() << "Postfix starts only as root";
  test::Dovecot users;
  users.AddUser("anna", "secret");
  const test::Postfix server(users, "message_size_limit = 100000");
  const std::pair<uint16_t, entity::ConnectionSecurity> ways[] = {
      {server.smtp_port(), entity::ConnectionSecurity::Clear},
      {server.smtp_port(), entity::ConnectionSecurity::StartTLS},
      {server.smtps_port(), entity::ConnectionSecurity::TLS}};
  size_t count = 0;
  for (const auto& [port, type] : ways) {
    const auto answer = Send(Info(port, type), MakeMail());
    ASSERT_EQ(answer.code, ErrorCode::None) << answer.text << server.ReadLog();
    const auto mails = server.sink().WaitForMails(++count);
    ASSERT_EQ(mails.size(), count) << server.ReadLog();
    EXPECT_EQ(mails.back().sender, "anna@mail.test");
    EXPECT_THAT(mails.back().recipients,
                testing::UnorderedElementsAre("one@mail.test", "two@mail.test", "hidden@mail.test"));
    EXPECT_THAT(mails.back().data, HasSubstr(".\r\n..two dots, and much that is plain\r\nGr=C3=BC=C3=9Fe"));
    EXPECT_THAT(mails.back().data, Not(HasSubstr("hidden")));
  }
  auto large = std::make_shared<SMTPSendOperation>(Info(server.smtp_port()), 2);
  large->SetMessage(std::make_shared<std::string>("Subject: x\r\n\r\n" + std::string(200'000, 'x')));
  large->SetSender({"", "anna@mail.test"});
  large->SetRecipients({{"", "one@mail.test"}});
  EXPECT_EQ(Run(large).code, ErrorCode::TooLarge);

  auto wrong = std::make_shared<SMTPSessionInfo>("127.0.0.1", "anna", "wrong", entity::ConnectionSecurity::TLS,
                                                 server.smtps_port());
  EXPECT_EQ(Send(wrong, MakeMail()).code, ErrorCode::Authentication);
  auto nobody =
      std::make_shared<SMTPSessionInfo>("127.0.0.1", "", "", entity::ConnectionSecurity::Clear, server.smtp_port());
  EXPECT_NE(Send(nobody, MakeMail()).code, ErrorCode::None);
  EXPECT_EQ(server.sink().mails().size(), count);
}

// Plays a server that answers each command by its first words; any other with "250 ok".
class ScriptedSMTP {
 public:
  explicit ScriptedSMTP(std::map<std::string, std::string> answers, int most_mails = 100)  // then it hangs up
      : answers_(std::move(answers)), mails_left_(most_mails), server_([this](test::Peer& peer) { Talk(peer); }) {}
  uint16_t port() const { return server_.port(); }
  std::vector<std::string> heard() const {
    std::lock_guard guard(lock_);
    return heard_;
  }

 private:
  void Talk(test::Peer& peer) {
    peer.Write("220 hi\r\n");
    bool in_data = false;
    for (std::string line; !(line = peer.ReadLine()).empty() || in_data;) {
      {
        std::lock_guard guard(lock_);
        heard_.push_back(line);
      }
      if (in_data && line != ".") continue;
      if (line == "." && mails_left_-- == 0) return;
      in_data = line == "DATA";
      std::string answer = in_data ? "354 go" : "250 ok";
      for (const auto& [command, text] : answers_) {
        if (line.starts_with(command)) answer = text;
      }
      if (answer.empty()) return;
      peer.Write(answer + "\r\n");
    }
  }

  const std::map<std::string, std::string> answers_;
  std::atomic<int> mails_left_;
  mutable std::mutex lock_;
  std::vector<std::string> heard_;
  test::Server server_;
};

TEST_F(SMTPOperationsTest, SaysWhyAMailWasNotSent) {
  const struct {
    std::map<std::string, std::string> answers;
    ErrorCode code;
    std::string text;
    bool has_data;
  } cases[] = {
      {{}, ErrorCode::None, "", true},
      {{{"RCPT TO:<two", "550 5.1.1 no such user"}}, ErrorCode::AddressUnavailable, "two@mail.test", false},
      {{{"RCPT TO:<two", "450 4.2.1 try later"}}, ErrorCode::Send, "4.2.1 try later <two@mail.test>", false},
      {{{"RCPT TO:<two", "550 5.7.1 spam"}}, ErrorCode::Send, "5.7.1 spam <two@mail.test>", false},
      {{{"MAIL", "530 5.7.0 log in"}}, ErrorCode::AuthenticationRequired, "5.7.0 log in", false},
      {{{"MAIL", "421 bye"}}, ErrorCode::Connection, "bye", false},
      {{{".", "552 too large"}}, ErrorCode::TooLarge, "too large", true},
      {{{".", ""}}, ErrorCode::Connection, "The server did not confirm the mail.", true},
      {{{"EHLO", "250-hi\r\n250 PIPELINING"}, {"RCPT TO:<one", "550 no"}},
       ErrorCode::AddressUnavailable,
       "one@mail.test",
       false},
  };
  for (const auto& each : cases) {
    const ScriptedSMTP server(each.answers);
    const auto answer = Send(Info(server.port()), MakeMail());
    EXPECT_EQ(answer.code, each.code);
    EXPECT_EQ(answer.text, each.text);
    const auto heard = server.heard();
    EXPECT_EQ(std::ranges::count(heard, "DATA"), each.has_data);  // and never twice
  }
}

TEST_F(SMTPOperationsTest, AHostileAddressIsNoCommand) {
  const ScriptedSMTP server({});
  auto mail = MakeMail();
  mail->meta->Tos = std::vector<entity::MailAddress>{{"", "a@b>\r\nRCPT TO:<evil@mail.test"}};
  EXPECT_EQ(Send(Info(server.port()), mail).code, ErrorCode::AddressUnavailable);
  mail->meta->Tos = std::vector<entity::MailAddress>{{"", "用户@mail.test"}};  // the server does not know such names
  EXPECT_EQ(Send(Info(server.port()), mail).code, ErrorCode::AddressUnavailable);
  for (const std::string& line : server.heard()) EXPECT_FALSE(line.starts_with("RCPT")) << line;
}

TEST_F(SMTPOperationsTest, EveryServerTakesADomainOfOtherLetters) {
  const ScriptedSMTP server({});
  auto mail = MakeMail();
  mail->meta->Tos = std::vector<entity::MailAddress>{{"", "info@müller.example"}};
  EXPECT_EQ(Send(Info(server.port()), mail).code, ErrorCode::None);
  const auto heard = server.heard();
  EXPECT_EQ(std::ranges::count(heard, "RCPT TO:<info@xn--mller-kva.example>"), 1);
  EXPECT_EQ(std::ranges::count(heard, "To: info@xn--mller-kva.example"), 1);
}

TEST_F(SMTPOperationsTest, EachRecipientGetsAMailOfHisOwn) {
  const auto mail = MakeMail();
  mail->meta->ShowOneRcpt = true;
  const ScriptedSMTP bad(std::map<std::string, std::string>{{"RCPT TO:<hidden", "550 5.1.1 unknown"}});
  EXPECT_EQ(Send(Info(bad.port()), mail).code, ErrorCode::AddressUnavailable);
  EXPECT_EQ(std::ranges::count(bad.heard(), "DATA"), 0);

  const test::SmtpServer sink;
  EXPECT_EQ(Send(Info(sink.smtp_port()), mail).code, ErrorCode::None);
  const auto mails = sink.mails();
  ASSERT_EQ(mails.size(), 3u);
  for (const test::ReceivedMail& received : mails) {
    ASSERT_EQ(received.recipients.size(), 1u);
    for (const char* each : {"one@mail.test", "two@mail.test", "hidden@mail.test"}) {
      EXPECT_EQ(received.data.find(each) != std::string::npos, received.recipients[0] == each) << received.data;
    }
  }
}

TEST_F(SMTPOperationsTest, WhoHasHisOwnMailDoesNotGetItAgain) {
  const auto mail = MakeMail();
  mail->meta->ShowOneRcpt = true;
  mail->meta->MessageId = "separate@mail.test";
  const ScriptedSMTP broken({}, 1);
  EXPECT_EQ(Send(Info(broken.port()), mail).code, ErrorCode::Connection);
  const test::SmtpServer sink;
  EXPECT_EQ(Send(Info(sink.smtp_port()), mail).code, ErrorCode::None);
  ASSERT_EQ(sink.mails().size(), 2u);
  EXPECT_EQ(sink.mails()[0].recipients, std::vector<std::string>{"two@mail.test"});
  *mail->contents[0]->OrigBody += "changed";
  EXPECT_EQ(Send(Info(sink.smtp_port()), mail).code, ErrorCode::None);
  EXPECT_EQ(sink.mails().size(), 5u);

  const ScriptedSMTP broken_again({}, 1);
  *mail->contents[0]->OrigBody += "again";
  EXPECT_EQ(Send(Info(broken_again.port()), mail).code, ErrorCode::Connection);
  mail->meta->Tos = std::vector<entity::MailAddress>{{"", "one@mail.test"}};  // the user has taken the others out
  mail->meta->Bccs = std::vector<entity::MailAddress>();
  EXPECT_EQ(Send(Info(sink.smtp_port()), mail).code, ErrorCode::None);
  EXPECT_EQ(sink.mails().size(), 5u);
}

TEST_F(SMTPOperationsTest, WhoHasAWrongLinkGetsTheRightOne) {
  const auto mail = MakeMail();
  mail->meta->ShowOneRcpt = true;
  mail->meta->MessageId = "link@mail.test";
  mail->contents[0] = entity::CreateMailContentForAccountType(entity::kImap);
  mail->contents[0]->OrigBody = std::make_shared<std::string>("<a href=\"http://old.test\">Prices</a>");
  const ScriptedSMTP broken({}, 1);
  EXPECT_EQ(Send(Info(broken.port()), mail).code, ErrorCode::Connection);
  mail->contents[0]->OrigBody = std::make_shared<std::string>("<a href=\"http://new.test\">Prices</a>");
  const test::SmtpServer sink;
  EXPECT_EQ(Send(Info(sink.smtp_port()), mail).code, ErrorCode::None);
  EXPECT_EQ(sink.mails().size(), 3u);
}

TEST_F(SMTPOperationsTest, ASeparateMailGoesOnWhereTheServerEndsTheConnection) {
  const auto mail = MakeMail();
  mail->meta->ShowOneRcpt = true;
  std::atomic<int> taken = 0;
  const test::Server server([&](test::Peer& peer) {
    peer.Write("220 hi\r\n");
    bool has_taken = false;
    for (std::string line; !(line = peer.ReadLine()).empty();) {
      if (has_taken && line.starts_with("MAIL")) {
        peer.Write("421 enough\r\n");
        return;
      }
      peer.Write(line == "DATA" ? "354 go\r\n" : "250 ok\r\n");
      if (line != "DATA") continue;
      while (peer.ReadLine() != ".") continue;
      has_taken = true;
      ++taken;
      peer.Write("250 taken\r\n");
    }
  });
  EXPECT_EQ(Send(Info(server.port()), mail).code, ErrorCode::None);
  EXPECT_EQ(taken, 3);
}

TEST_F(SMTPOperationsTest, ASeparateMailGoesToMoreThanAServerTakesAtOnce) {
  const auto mail = MakeMail();
  mail->meta->ShowOneRcpt = true;
  std::vector<entity::MailAddress> many;
  for (int i = 0; i < 70; ++i) many.push_back({"", std::to_string(i) + "@mail.test"});
  mail->meta->Tos = many;
  mail->meta->Bccs = std::vector<entity::MailAddress>();
  const ScriptedSMTP server({});
  EXPECT_EQ(Send(Info(server.port()), mail).code, ErrorCode::None);
  int sent = 0, in_one = 0, most = 0;
  for (const std::string& line : server.heard()) {
    sent += line == "DATA";
    in_one = line.starts_with("RCPT") ? in_one + 1 : 0;
    most = std::max(most, in_one);
  }
  EXPECT_EQ(sent, 70);
  EXPECT_EQ(most, 50);
}

}  // namespace
}  // namespace mail
