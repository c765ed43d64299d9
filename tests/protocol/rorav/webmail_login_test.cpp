#include "platform/crypto/crypto.h"
#include "protocol/rorav/core.h"
#include "protocol/rorav/login_request.h"
#include "protocol/rorav/token_manager.h"
#include "tests/protocol/services_test.h"
#include "tests/support/becomes.h"

namespace rorav {
namespace {

constexpr char kAnna[] = "anna@mail.example";
constexpr int64_t kAccount = 1;

struct Answer {
  int count = 0;
  TokenInfoPtr token;
  shared::ErrorPtr error;
};

class WebmailLoginTest : public test::ServicesTest {
 protected:
  static TokenCallback Into(Answer* answer) {
    return [answer](const TokenInfoPtr& token, const shared::ErrorPtr& error) {
      ++answer->count;
      answer->token = token;
      answer->error = error;
    };
  }
  Answer Login(const std::string& password) {
    Answer answer;
    tokens().Login(kAccount, kAnna, password, Into(&answer));
    EXPECT_TRUE(test::RunUntil([&] { return answer.count > 0; }));
    return answer;
  }
  Answer GetToken() {
    Answer answer;
    tokens().GetTokenInfo(kAccount, Into(&answer));
    EXPECT_TRUE(test::RunUntil([&] { return answer.count > 0; }));
    return answer;
  }
  int CountLogins() { return services_.Count(R"("kind":"request","service":4)"); }
  int CountChecks() { return services_.Count(R"("kind":"request","name":"user:getAttrs")"); }
  static TokenManager& tokens() { return *TokenManager::GetInstance(); }
};

TEST_F(WebmailLoginTest, AllWhoWaitGetOneTokenByOneLogin) {
  Answer first, second;
  tokens().Login(kAccount, kAnna, "anna", Into(&first));
  tokens().GetTokenInfo(kAccount, Into(&second));
  EXPECT_EQ(first.count + second.count, 0);
  EXPECT_TRUE(test::Becomes([&] { return first.count + second.count; }, 2));
  ASSERT_TRUE(first.token);
  EXPECT_EQ(first.token, second.token);
  EXPECT_EQ(first.token->aid, kAnna);
  EXPECT_EQ(GetToken().token, first.token);
  EXPECT_EQ(CountLogins(), 1);
  EXPECT_EQ(CountChecks(), 0);
}

TEST_F(WebmailLoginTest, ADoubtfulTokenIsConfirmedAndARefusedOneReplacedOnce) {
  const auto token = Login("anna").token;
  ASSERT_TRUE(token);
  tokens().Invalidate(kAccount);
  EXPECT_EQ(GetToken().token->sid, token->sid);
  EXPECT_EQ(CountLogins(), 1);
  EXPECT_EQ(CountChecks(), 1);

  services_.Order(R"({"do":"refuse_token"})");
  tokens().Invalidate(kAccount);
  const auto renewed = GetToken().token;
  ASSERT_TRUE(renewed);
  EXPECT_NE(renewed->sid, token->sid);
  EXPECT_EQ(CountLogins(), 2);
}

TEST_F(WebmailLoginTest, AWrongPasswordIsRefusedWhateverTokenThereIs) {
  const auto token = Login("anna").token;
  ASSERT_TRUE(token);
  const Answer wrong = Login("wrong");
  ASSERT_TRUE(wrong.error);
  EXPECT_EQ(wrong.error->domain, kLoginErrorDomain);
  EXPECT_EQ(wrong.error->code, kWrongPassword);
  EXPECT_EQ(GetToken().token, token);  // the login that works goes on
  EXPECT_EQ(CountLogins(), 2);

  // Also while the good one is still under way.
  tokens().Refresh(kAccount);
  services_.Order(R"({"do":"next","service":4,"delay":0.3})");
  Answer good;
  tokens().GetTokenInfo(kAccount, Into(&good));
  EXPECT_TRUE(Login("wrong").error);
  EXPECT_TRUE(test::Becomes([&] { return good.count; }, 1));
  EXPECT_TRUE(good.token);
}

// On the same line somebody in between could give the good answer again.
TEST_F(WebmailLoginTest, EachLoginHasALineOfItsOwn) {
  ASSERT_TRUE(Login("anna").token);
  const int lines = services_.Count(R"("kind":"open")");
  EXPECT_TRUE(Login("wrong").error);
  EXPECT_EQ(services_.Count(R"("kind":"open")"), lines + 1);
}

TEST_F(WebmailLoginTest, WhoLogsOutMeanwhileStaysLoggedOut) {
  services_.Order(R"({"do":"next","service":4,"delay":0.3})");
  Answer answer;
  tokens().Login(kAccount, kAnna, "anna", Into(&answer));
  tokens().Logout(kAccount);
  EXPECT_TRUE(test::Becomes([&] { return answer.count; }, 1));
  EXPECT_FALSE(answer.token);
  EXPECT_TRUE(answer.error);
  EXPECT_FALSE(tokens().FindToken(kAccount));
  EXPECT_EQ(GetToken().error->code, static_cast<uint32_t>(kInvalidSession));
}

TEST_F(WebmailLoginTest, AnAccountThatIsNotThereYetIsVerifiedFirst) {
  int count = 0;
  Core::CommitCallback commit;
  Core::GetInstance()->Verify(kAnna, "anna", true, [&](const auto& token, const auto& error, const auto& then) {
    EXPECT_TRUE(token);
    EXPECT_FALSE(error);
    commit = then;
    ++count;
  });
  EXPECT_TRUE(test::Becomes([&] { return count; }, 1));
  EXPECT_TRUE(tokens().GetTokens().empty());
  commit(kAccount);
  EXPECT_TRUE(GetToken().token);
  EXPECT_EQ(CountLogins(), 1);

  services_.Order(R"({"do":"refuse_login","user":"anna@mail.example","cause":"LOGIN_RETURN"})");
  Core::GetInstance()->Verify(kAnna, "anna", false, [&](const auto&, const shared::ErrorPtr& error, const auto&) {
    EXPECT_EQ(error->code, kWebLoginNeeded);
    EXPECT_TRUE(shared::JsonRead(error->user_info).Find("P_INFO:")) << error->user_info;
    ++count;
  });
  EXPECT_TRUE(test::Becomes([&] { return count; }, 2));
}

// A call as the operations make it.

class Context final : public RequestContext, public ContextProvider {
 public:
  std::shared_ptr<RequestContext> GetContext(int64_t account) override {
    return account == kAccount ? std::make_shared<Context>() : nullptr;
  }
  TokenProvider* GetTokenProvider() override { return TokenManager::GetInstance(); }
  int64_t GetAccountId() const override { return kAccount; }
};

TEST_F(WebmailLoginTest, ACallSaysWhatTheServerSaid) {
  using Wrapper = RequestWrapper<GetAttrsRequest, MailRequestParam, MailResponseSerializer>;
  const auto call = [](int64_t account) {
    std::string outcome;
    std::make_shared<Wrapper>(Context().GetContext(account), std::make_shared<MailRequestParam>(),
                              std::make_shared<MailResponseSerializer>())
        ->Start([&](const shared::ErrorPtr& error) { outcome = error->domain + " " + std::to_string(error->code); },
                [&](const auto&) { outcome = "done"; });
    EXPECT_EQ(outcome, "");
    EXPECT_TRUE(test::RunUntil([&] { return !outcome.empty(); }));
    return outcome;
  };
  EXPECT_EQ(call(2), "Logical 0");
  EXPECT_EQ(call(kAccount), "RORAV Mail Error Domain 3");  // nobody has logged in
  Login("anna");
  EXPECT_EQ(call(kAccount), "done");

  services_.Order(R"({"do":"next","service":128,"status":500,"code":"FA_MAIL_NOT_FOUND"})");
  EXPECT_EQ(call(kAccount), "RORAV Mail Error Domain 4");
  services_.Order(R"({"do":"refuse_token"})");
  EXPECT_EQ(call(kAccount), "RORAV Mail Error Domain 3");
  EXPECT_EQ(call(kAccount), "done");
  EXPECT_EQ(CountLogins(), 2);
}

TEST(MailResultTest, ServersWordsBecomeCodes) {
  const struct {
    const char* text;
    int32_t code;
    const char* message;
  } cases[] = {
      {R"({"code":"S_PARTIAL_OK"})", 0, ""},
      {R"({"code":"FA_MTA_RCPT_ERROR","errorRcpts":["a@b","c@d"]})", kRecipientRefused, R"(["a@b","c@d"])"},
      {R"({"code":"FA_MTA_REJECTED","mtaCode":5540})", kContentRefused, R"({"code":"FA_MTA_REJECTED","mtaCode":5540})"},
      {R"({"code":"FA_MTA_REJECTED"})", kUnknownFailure, R"({"code":"FA_MTA_REJECTED"})"},
      {R"({"code":"FS_UD0108"})", kMailNotFound, R"({"code":"FS_UD0108"})"},
      {"<html>", kUnknownFailure, ""},
  };
  for (const auto& [text, code, message] : cases) {
    xqp::JsonResult result;
    EXPECT_EQ(ParseMailResult(&result, text), code == 0) << text;
    EXPECT_EQ(result.error_code, code) << text;
    EXPECT_EQ(result.error_message, message) << text;
  }
}

}  // namespace
}  // namespace rorav
