#include <fstream>

#include "platform/base/time.h"
#include "protocol/services/head_portrait.h"
#include "protocol/services/mail_promotion.h"
#include "protocol/services/merchant_service.h"
#include "protocol/services/picture_upload.h"
#include "protocol/services/signature_card.h"
#include "protocol/services/velmark_cookie.h"
#include "shared/version.h"
#include "tests/protocol/services_test.h"
#include "tests/support/becomes.h"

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

TEST_F(SmallServicesTest, PicturesAndCardsAreSignedWithTheServersClock) {
  const test::TemporaryFolder folder;
  std::ofstream(folder / "picture.png") << "picture";
  std::vector<std::string> links;
  const auto upload = [&](const char* name) {
    UploadPicture(folder / name,
                  [&](bool success, const std::string& url) { links.push_back(success ? url : "none"); });
    const size_t before = links.size();
    EXPECT_TRUE(test::Becomes([&] { return links.size(); }, testing::Gt(before)));
    return links.back();
  };
  services_.Order(R"({"do":"clock","seconds":9000})");
  EXPECT_THAT(upload("picture.png"), testing::StartsWith("http://"));
  EXPECT_EQ(services_.Count(R"("kind":"request","service":152)"), 2);
  EXPECT_EQ(upload("missing.png"), "none");
  EXPECT_EQ(services_.Count(R"("kind":"request","service":152)"), 2);  // nothing was sent
  services_.Order(R"({"do":"next","service":152,"body":{"code":406,"utc":"1"},"times":2})");
  EXPECT_EQ(upload("picture.png"), "none");
  EXPECT_EQ(services_.Count(R"("kind":"request","service":152)"), 4);

  shared::SetAppVersionGetter([] { return "1.2.3.4"; });
  SignatureCard made;
  CreateSignatureCard({.uid = "anna@mail.example", .name = "Anna", .template_id = "3", .items = {"+86 571"}},
                      [&](bool success, const SignatureCard& card) { made = success ? card : SignatureCard{"none"}; });
  EXPECT_TRUE(test::RunUntil([&] { return !made.template_id.empty(); }));
  EXPECT_EQ(made.template_id, "3");
  EXPECT_THAT(made.html, testing::HasSubstr("Anna<br>+86 571"));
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
  EXPECT_TRUE(test::Becomes([&] { return count; }, 2));
}

}  // namespace
}  // namespace xqp
