#include "tests/protocol/services_test.h"
#include "platform/base/time.h"
#include "protocol/services/head_portrait.h"
#include "protocol/services/mail_promotion.h"
#include "protocol/services/merchant_service.h"
#include "protocol/services/velmark_cookie.h"
#include "shared/version.h"

namespace xqp {
namespace {

class SmallServicesTest : public test::ServicesTest {
 protected:
  template <class Result>
  std::shared_ptr<Result> Ask(const std::shared_ptr<Request>& request, std::shared_ptr<Response> response) {
    std::shared_ptr<Result> answer;
    request->SetResponse(std::move(response));
    request->Start([&](RequestStatus, const auto& result) { answer = std::static_pointer_cast<Result>(result); });
    EXPECT_TRUE(test::RunUntil([&] { return answer != nullptr; }));
    return answer;
  }
};

TEST_F(SmallServicesTest, APortraitIsFoundWithTheServersClock) {
  const auto ask = [this](int32_t mode, const std::string& text, int64_t seed, const std::string& picture = "") {
    return Ask<HeadPortraitResult>(std::make_shared<HeadPortraitRequest>(mode, text, seed, picture),
                                   std::make_shared<HeadPortraitResponse>());
  };
  services_.Order(R"({"do":"clock","seconds":9000})");
  const auto refused = ask(2, R"([{"email":"eve@mail.example"}])", platform::NowSeconds(), "picture");
  EXPECT_EQ(refused->code, 406);
  EXPECT_EQ(ask(2, R"([{"email":"eve@mail.example"}])", refused->utc, "picture")->code, 200);
  const auto found = ask(0, R"(["eve@mail.example","ben@mail.example"])", refused->utc);
  ASSERT_EQ(found->items.size(), 1);
  EXPECT_EQ(found->items[0].email, "eve@mail.example");
  EXPECT_NE(found->items[0].small_url, "");
  EXPECT_TRUE(found->items[0].credible);
}

TEST_F(SmallServicesTest, TheOthersAnswer) {
  const auto login = Ask<VelmarkCookieResult>(std::make_shared<VelmarkCookieRequest>("anna@mail.example", "anna"),
                                              std::make_shared<VelmarkCookieResponse>());
  EXPECT_EQ(login->code, "200");
  EXPECT_THAT(login->cookie, testing::HasSubstr("P_INFO=anna@mail.example"));

  int count = 0;
  shared::SetAppVersionGetter([] { return "1.2.3.4"; });
  MailPromotionService::Send(R"({"type":"new"})", [&](const shared::Json& data) {
    EXPECT_EQ(data.Get("taken", std::string()), "new");
    ++count;
  });
  GetMerchServiceInfo("7", [&](bool success, const MerchInfo& info) {
    EXPECT_TRUE(success);
    EXPECT_NE(info.name, "");
    ++count;
  });
  EXPECT_TRUE(test::RunUntil([&] { return count == 2; }));
}

}  // namespace
}  // namespace xqp
