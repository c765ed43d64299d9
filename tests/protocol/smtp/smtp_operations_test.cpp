#include "protocol/smtp/smtp_operations.h"

#include "protocol/mime/message_header.h"
#include "tests/peers/postfix.h"
#include "tests/protocol/session_test.h"

namespace mail {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

class SMTPOperationsTest : public test::SessionTest {
 protected:
  static SessionInfoPtr Info(uint16_t port, ConnectionType type = ConnectionType::Clear) {
    return std::make_shared<SMTPSessionInfo>("127.0.0.1", "anna", "secret", type, port);
  }
  static std::shared_ptr<entity::Mail> MakeMail() {
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->Froms = {"Anna", "anna@mail.test"};
    mail->meta->Tos = std::vector<entity::MailAddress>{{"", "one@mail.test"}, {"", "two@mail.test"}};
    mail->meta->Bccs = std::vector<entity::MailAddress>{{"", "hidden@mail.test"}, {"", "One@mail.test"}};
    mail->meta->Subject = "问候";
    entity::MailContentPtr content = entity::CreateMailContentForAccountType(2);
    content->ContentType = 0;
    content->OrigBody = std::make_shared<std::string>(".\r\n..two dots, and much that is plain\r\nGrüße\r\n");
    mail->contents.push_back(content);
    return mail;
  }
  test::Answer<Nothing> Send(SessionInfoPtr info, entity::MailPtr mail) {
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
  const std::pair<uint16_t, ConnectionType> ways[] = {{server.smtp_port(), ConnectionType::Clear},
                                                      {server.smtp_port(), ConnectionType::StartTLS},
                                                      {server.smtps_port(), ConnectionType::TLS}};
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
  EXPECT_EQ(Run(large).code, ErrorCode::Send);

  auto wrong =
      std::make_shared<SMTPSessionInfo>("127.0.0.1", "anna", "wrong", ConnectionType::TLS, server.smtps_port());
  EXPECT_EQ(Send(wrong, MakeMail()).code, ErrorCode::Authentication);
  auto nobody = std::make_shared<SMTPSessionInfo>("127.0.0.1", "", "", ConnectionType::Clear, server.smtp_port());
  EXPECT_NE(Send(nobody, MakeMail()).code, ErrorCode::None);
  EXPECT_EQ(server.sink().mails().size(), count);
}

}  // namespace
}  // namespace mail
