#include "ui/login_window/tavik_security_auth_controller.h"

#include <gtest/gtest.h>

namespace ui {
namespace {

// Both sides of the controller. They write down what they are told; the test gives the answers.
struct Sides : SecurityAuthService, SecurityAuthView {
  using Text = const std::string&;
  std::string GetDeviceInfoJson() override { return "device"; }
  void RetrieveCloudAccount(Text mobile, Text email, Callback<std::string> muid) override {
    story += "retrieve(" + mobile + " " + email + ") ";
    text = muid;
  }
  void SendAuthMail(Text email, Text mobile, Text muid, Text device, int type, Callback<std::string> code) override {
    story += "mail(" + email + " " + mobile + " " + muid + " " + device + " " + std::to_string(type) + ") ";
    text = code;
  }
  void CheckAuthStatus(Text code, Callback<bool> verified) override {
    story += "check(" + code + ") ";
    flag = verified;
  }
  void RebuildCloud(Text account, Text device, Callback<std::string> bound) override {
    story += "rebuild(" + account + " " + device + ") ";
    text = bound;
  }
  void ShowError(const shared::ErrorPtr&) override { story += "error "; }
  void EndBusy() override {}
  void ShowMailSent(Text address) override { story += "sent(" + address + ") "; }
  void ShowNotVerified() override { story += "not-yet "; }
  void OnComplete(Result result, Text account) override {
    story += "done(" + std::to_string(result) + " " + account + ")";
  }
  void Answer(const shared::ErrorPtr& error, Text result) { std::exchange(text, {})(error, result); }

  std::string story;
  Callback<std::string> text;
  Callback<bool> flag;
};

TEST(TavikSecurityAuthControllerTest, EachStepUsesWhatTheOneBeforeLearned) {
  const auto sides = std::make_shared<Sides>();
  TavikSecurityAuthController controller(sides.get(), sides);
  controller.RetrieveCloudAccount("138", "typo@b.c");
  sides->Answer(shared::MakeNetError(204, "", ""), "");
  controller.RetrieveCloudAccount("139", "a@b.c");
  sides->Answer(nullptr, "muid");
  sides->Answer(nullptr, "code");
  for (const bool verified : {false, true}) {
    controller.CheckAuthStatus();
    sides->flag(nullptr, verified);
  }
  EXPECT_EQ(sides->story,
            "retrieve(138 typo@b.c) error retrieve(139 a@b.c) mail(a@b.c 139 muid device 2) sent(a@b.c) "
            "check(code) not-yet check(code) done(2 139)");
}

TEST(TavikSecurityAuthControllerTest, AnAnswerAfterItsEndIsDropped) {
  const auto sides = std::make_shared<Sides>();
  {
    TavikSecurityAuthController controller(sides.get(), sides);
    controller.SetMobile("138");
    controller.SetMuid("given");
    controller.RebuildCloud();
    sides->Answer(nullptr, "bound");
    controller.SendAuthMail("a@b.c", false);
  }
  sides->Answer(nullptr, "code");
  EXPECT_EQ(sides->story, "rebuild(138 device) done(3 bound)mail(a@b.c 138 given device 1) ");
}

}  // namespace
}  // namespace ui
