#include <optional>

#include "protocol/services/oauth_provider.h"
#include "protocol/services/oauth_token_manager.h"
#include "tests/protocol/services_test.h"

namespace oauth {
namespace {

// The maker's relay, which plays the providers here.
class OAuthTokenTest : public test::ServicesTest {
 protected:
  struct Tokens {
    std::string email, access, refresh;
  };
  Tokens Fetch(const std::string& code) {
    std::optional<Tokens> tokens;
    manager_.FetchToken("lin@x.example", kGoogle, code,
                        [&](const std::string& email, const std::string& access, const std::string& refresh) {
                          tokens = {email, access, refresh};
                        });
    EXPECT_TRUE(test::RunUntil([&] { return tokens.has_value(); }));
    return tokens.value_or(Tokens());
  }
  int Refresh(const std::string& token) {
    std::optional<int> outcome;
    manager_.RefreshToken("lin@x.example", kMicrosoft, token,
                          [&](int result, const std::string&) { outcome = result; });
    EXPECT_TRUE(test::RunUntil([&] { return outcome.has_value(); }));
    return outcome.value_or(-1);
  }
  void AnswerNext(const std::string& body) { services_.Order(R"({"do":"next","service":129,"body":)" + body + "}"); }

  OAuthTokenManager manager_;
};

TEST_F(OAuthTokenTest, ACodeBecomesTokensOfWhoeverHasLoggedIn) {
  const Tokens tokens = Fetch("Lin@X.example");  // the relay takes such a code for the address
  EXPECT_EQ(tokens.email, "Lin@X.example");
  EXPECT_NE(tokens.access, "");
  EXPECT_EQ(manager_.GetAccessToken("Lin@X.example", tokens.refresh), tokens.access);
  EXPECT_EQ(manager_.GetAccessToken("Lin@X.example", "another permission"), "");
  EXPECT_EQ(manager_.GetAccessToken("lin@x.example", tokens.refresh), "");
  EXPECT_EQ(Fetch("bad").access, "");
  AnswerNext(R"({"code":200,"access_token":"a","refresh_token":"b","email":"c"})");  // its code is a text
  EXPECT_EQ(Fetch("good").access, "");
}

TEST_F(OAuthTokenTest, OnlyARefusalNeedsTheUser) {
  constexpr char kPermission[] = "permission", kUser[] = "lin@x.example";
  EXPECT_EQ(Refresh(kPermission), OAuthTokenManager::kRefreshed);
  const std::string token = manager_.GetAccessToken(kUser, kPermission);
  EXPECT_NE(token, "");
  for (const char* answer : {R"("<html>")", R"({"code":"502","error":"unreachable"})", R"({"access_token":"a"})"}) {
    AnswerNext(answer);
    EXPECT_EQ(Refresh(kPermission), OAuthTokenManager::kFailed) << answer;
    EXPECT_EQ(manager_.GetAccessToken(kUser, kPermission), token);
  }
  manager_.ForgetToken(token);
  EXPECT_EQ(manager_.GetAccessToken(kUser, kPermission), "");
  EXPECT_EQ(Refresh(kPermission), OAuthTokenManager::kRefreshed);
  AnswerNext(R"({"code":"400","error":"invalid_grant"})");
  EXPECT_EQ(Refresh(kPermission), OAuthTokenManager::kRefused);
  EXPECT_EQ(manager_.GetAccessToken(kUser, kPermission), "");
}

}  // namespace
}  // namespace oauth
