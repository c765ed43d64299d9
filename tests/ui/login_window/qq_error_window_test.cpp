#include "ui/login_window/qq_error_window.h"

#include "shared/service_settings.h"
#include "tests/ui/support/window_test.h"

namespace test {
namespace {

using ui::QQErrorWindow;

class QQErrorWindowTest : public WindowTest {};

TEST_F(QQErrorWindowTest, LeadsBackOrAwayAndTellsItOnce) {
  shared::SetServiceSettings(shared::JsonRead(R"({"qq_mail":{"guide":"https://a.example","safety":""}})"));
  std::string heard;
  const auto open = [&heard](char who) {
    ui::ShowQQErrorWindow(0, [&heard, who](bool back) { heard += {who, back ? '+' : '-'}; });
    act::Settle();
    return FindOpen<QQErrorWindow>();
  };
  QQErrorWindow* const window = open('a');
  SavePicture(window->GetHandle(), "qq_error");
  EXPECT_TRUE(IsShown(window, "btn_open_imap"));
  EXPECT_FALSE(IsShown(window, "btn_open_qq_safety"));
  EXPECT_EQ(open('b'), window);  // the first callback stays
  act::Press(platform::kKeyReturn);
  EXPECT_EQ(heard, "a+");
  Click(open('c'), "btn_cancel");
  EXPECT_TRUE(RunUntil([] { return !FindOpen<QQErrorWindow>(); }));
  EXPECT_EQ(heard, "a+c-");
  shared::SetServiceSettings({});
}

}  // namespace
}  // namespace test
