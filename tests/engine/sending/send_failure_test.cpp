/*
 * Runs a table of errors through DescribeSendFailure and compares the text for the user, the page
 * and the kind of failure that come out. A row holds the code, domain, message and, in some rows,
 * a list of addresses, followed by the expected answer.
 */
#include "engine/sending/send_failure.h"

#include <gtest/gtest.h>

#include "protocol/base/error_code.h"

namespace qx {
namespace {

TEST(SendFailureTest, EachErrorHasItsReasonAndPage) {
  constexpr int kNet = shared::Error::kNet;
  // The domain decides what a code means: 5 under "SMTP" is a refused login, while 5 under
  // "Exchange Global Status" is a refused mail.
  const char* const kMailDomain = "RORAV Mail Error Domain";
  const char* const kExchange = "Exchange Http Error";
  const struct {
    // Server text is tidied before it is shown: "5.7.1 Not\r\n5.7.1 allowed" loses the status code
    // of both lines and the carriage return, and " full \r\n" loses its outer blanks.
    shared::Error error;
    const char* reason;
    int page;
    // A row that leaves this out expects kOtherFailure. Exchange 500 does so and 503 does not,
    // although both lead to page 4.
    entity::SendFailureKind kind = entity::kOtherFailure;
  } cases[] = {
      {shared::Error(kNet, 1, "SMTP"), "原因：服务器连接失败，请稍后重试", 4, entity::kServerMissing},
      {shared::Error(kNet, 4, "SMTP", "The certificate is for another name."), "原因：发信服务器的证书无效", 4,
       entity::kServerMissing},  // that of a hotel's network
      {shared::Error(kNet, 47, "SMTP", "4.3.2 Try again later"), "原因：服务器繁忙", 4, entity::kServerMissing},
      {shared::Error(kNet, 5, "SMTP"), "原因：帐号或密码错误，请检查帐号密码或手动修改发信服务器设置", 4,
       entity::kLoginRefused},
      {shared::Error(kNet, 28, "SMTP", "bert@example.org\r\n"), "原因：收件人地址不存在<bert@example.org>", 2},
      {shared::Error(kNet, 30, "SMTP", " full \r\n"), "原因：服务器没有接受邮件：full", 11},
      {shared::Error(kNet, 30, "SMTP", "5.7.1 Not\r\n5.7.1 allowed: 10 of 9"),
       "原因：服务器没有接受邮件：Not\nallowed: 10 of 9", 11},
      {shared::Error(kNet, 53, "SMTP", "5.3.4 Message size exceeds fixed limit"),
       "原因：邮件太大，发信服务器不接受，请减少附件或图片后重新发送", 10},
      {shared::Error(1, ~0u, "Flow", "none"), "原因：发送没有完成，请重试", 11},
      {shared::Error(1, kNoSendingServer, "Flow", "none"), "原因：没有设置发信服务器，请在帐号设置中填写", 4,
       entity::kServerMissing},
      {shared::Error(kNet, 9, kMailDomain, "", "[\"a@b.c\",\"d@e.f\"]"), "原因：收件人地址不存在<a@b.c>,<d@e.f>", 2},
      {shared::Error(kNet, 9, kMailDomain, "", "a@local"), "原因：收件人地址不存在<a@local>", 2},
      {shared::Error(kNet, 8, kMailDomain), "原因：操作频繁导致发送失败", 6},
      {shared::Error(kNet, 7, "XQPChannelErrorDomain"), "原因：服务器连接失败，请稍后重试", 4, entity::kServerMissing},
      {shared::Error(kNet, 404, kExchange), "原因：客户端请求失败", 11},
      {shared::Error(kNet, 401, kExchange), "原因：帐号或密码错误", 4, entity::kLoginRefused},
      {shared::Error(kNet, 503, kExchange), "原因：连接数过多", 4, entity::kServerMissing},
      {shared::Error(kNet, 429, kExchange), "原因：连接数过多", 4, entity::kServerMissing},
      {shared::Error(kNet, 500, kExchange), "原因：服务器连接失败，请稍后重试", 4},  // perhaps of this very mail
      {shared::Error(kNet, 302, kExchange), "原因：发送没有完成，请重试", 11},
      {shared::Error(kNet, 5, "Exchange Global Status"), "原因：服务器没有接受邮件", 11},  // not a wrong password
      {shared::Error(kNet, 122, "Exchange Global Status"),
       "原因：邮件太大，发信服务器不接受，请减少附件或图片后重新发送", 10},
  };
  for (const auto& c : cases) {
    const SendFailure failure = DescribeSendFailure(c.error);
    EXPECT_EQ(failure.reason, c.reason);
    // The reason names the row in the output, since the loop gives no index.
    EXPECT_EQ(failure.page, c.page) << c.reason;
    EXPECT_EQ(failure.kind, c.kind) << c.reason;
  }
}

}  // namespace
}  // namespace qx
