#include "protocol/services/sms_verify_client.h"

#include <gmock/gmock.h>

#include <optional>
#include <semaphore>

#include "platform/base/exit_manager.h"
#include "platform/base/run_loop.h"
#include "platform/base/thread.h"
#include "shared/service_settings.h"
#include "shared/version.h"
#include "tests/peers/http_server.h"

namespace protocol {
namespace {

using testing::HasSubstr;

constexpr char kCookies[] = R"({"BRLN_SESS:":"b1","P_INFO:":"p1|x","S_INFO:":"s1"})";

class SmsVerifyClientTest : public testing::Test {
 protected:
  SmsVerifyClientTest() {
    shared::SetAppVersionGetter(shared::CurrentModuleVersionGetter);
    std::binary_semaphore ready(0);
    EXPECT_TRUE(network_.Start([] { platform::http::Start(); }));
    network_.runner()->Post([&] { ready.release(); });
    ready.acquire();
    UseServices(server_.Url(""));
  }
  ~SmsVerifyClientTest() override { shared::SetServiceSettings({}); }

  static void UseServices(const std::string& address) {
    shared::Json settings = shared::Json::MakeObject();
    for (const char* const name : {"sms_free_mail", "sms_vip_mail", "sms_referrer"}) {
      settings.SetPath(std::string("web_services.") + name, address);
    }
    settings.Set("paid_mail_domains", std::vector<std::string>{"vip.example"});
    shared::SetServiceSettings(std::move(settings));
  }

  // "result text"
  template <class Question>
  std::string Ask(bool vip, Question question) {
    SmsVerifyClient client(vip ? "chloe@vip.example" : "anna@mail.example", kCookies);
    std::optional<std::string> told;
    if constexpr (std::is_invocable_v<Question, SmsVerifyClient&, SmsVerifyClient::Callback>) {
      question(client, [&](int result) { told = std::to_string(result); });
    } else {
      question(client, [&](int result, const std::string& text) { told = std::to_string(result) + " " + text; });
    }
    EXPECT_TRUE(test::RunUntil([&] { return told.has_value(); }));
    return told.value_or("");
  }

  test::HttpAnswer answer_;
  test::HttpRequest request_;
  test::HttpServer server_{[this](const test::HttpRequest& request) {
    request_ = request;
    return answer_;
  }};
  platform::Thread network_{"network", platform::Thread::kIo};
  platform::ExitManager exit_manager_;
  platform::PlainLoop loop_;
};

const auto kMobile = [](SmsVerifyClient& client, SmsVerifyClient::TextCallback done) { client.GetMobile(done); };
const auto kSend = [](SmsVerifyClient& client, SmsVerifyClient::Callback done) { client.SendCode(done); };
const auto kVerify = [](SmsVerifyClient& client, SmsVerifyClient::Callback done) { client.VerifyCode("1 2&", done); };
const auto kUplink = [](SmsVerifyClient& client, SmsVerifyClient::TextCallback done) { client.GetUplinkCode(done); };
const auto kSent = [](SmsVerifyClient& client, SmsVerifyClient::Callback done) { client.VerifyUplinkCode("7", done); };

TEST_F(SmsVerifyClientTest, EachAnswerIsToldByItsOwnCode) {
  struct Case {
    std::string answer;
    std::string mobile, send, verify, uplink, sent;  // of free mail
    std::string paid_mobile, paid_send, paid_verify;
  };
  const Case cases[] = {
      {R"({"code":0,"mobile":"13812342046","number":81})", "0 138****2046", "0", "2", "0 81", "0", "3 138****2046",
       "11", "2"},
      {R"({"code":"200","mobile":"138123"})", "3 138***", "11", "2", "11 ", "11", "0 138***", "0", "0"},
      {R"({"code":"-2"})", "3 ", "5", "2", "11 ", "8", "3 ", "11", "2"},
      {R"({"code":-6})", "3 ", "11", "6", "11 ", "11", "3 ", "11", "2"},
      {R"({"code":403})", "3 ", "11", "2", "11 ", "11", "3 ", "4", "7"},
      {R"({"code":0})", "11 ", "0", "2", "11 ", "0", "3 ", "11", "2"},
      {R"(<html>)", "11 ", "11", "11", "11 ", "11", "11 ", "11", "11"}};
  for (const Case& each : cases) {
    SCOPED_TRACE(each.answer);
    answer_.body = each.answer;
    EXPECT_EQ(Ask(false, kMobile), each.mobile);
    EXPECT_EQ(Ask(false, kSend), each.send);
    EXPECT_EQ(Ask(false, kVerify), each.verify);
    EXPECT_EQ(Ask(false, kUplink), each.uplink);
    EXPECT_EQ(Ask(false, kSent), each.sent);
    EXPECT_EQ(Ask(true, kMobile), each.paid_mobile);
    EXPECT_EQ(Ask(true, kSend), each.paid_send);
    EXPECT_EQ(Ask(true, kVerify), each.paid_verify);
  }
}

TEST_F(SmsVerifyClientTest, ACookieProvesFreeMailAndOnlyWhatIsNeededIsSent) {
  answer_ = {.body = R"({"code":-2})", .headers = {"Set-Cookie: other=1", "Set-Cookie: SmsLogin_Auth=x; Path=/"}};
  EXPECT_EQ(Ask(false, kVerify), "0");
  EXPECT_THAT(request_.target, testing::StartsWith("/smslogin/cmdsvr?cmd=vcode&vcode=1%202%26&rnd="));
  EXPECT_EQ(request_.Header("cookie"), "BRLN_SESS=b1");
  EXPECT_EQ(Ask(true, kVerify), "2");
  EXPECT_EQ(request_.Header("cookie"), "BRLN_SESS=b1; P_INFO=p1|x; S_INFO=s1");
  Ask(true, kMobile);
  EXPECT_EQ(request_.Header("cookie"), "BRLN_SESS=b1");
  EXPECT_THAT(request_.Header("referer"), HasSubstr(std::to_string(server_.port())));
}

TEST_F(SmsVerifyClientTest, AServiceThatIsNotThereIsToldAsSuch) {
  UseServices("");
  EXPECT_EQ(Ask(false, kMobile), "1 ");
  EXPECT_EQ(Ask(true, kSend), "1");
}

}  // namespace
}  // namespace protocol
