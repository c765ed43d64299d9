#include "ui/base/window_util.h"
#include "ui/mail_read_window/mail_read_window.h"
#include "ui/utils/mail_windows.h"

#include "tests/ui/support/window_test.h"

namespace test {
namespace {

using WindowUtilTest = WindowTest;

TEST_F(WindowUtilTest, AnchorsAndSizes) {
  HostWindow* const host = HostWindow::Open();
  host->SetPos({100, 100, 301, 201});
  EXPECT_EQ(ui::CalcPopupAnchor(host->GetHandle()), (ui::Rect{200, 150, 200, 150}));
  act::Move(host->GetHandle(), {7, 9});
  EXPECT_EQ(ui::CalcPopupAnchor(0), (ui::Rect{107, 109, 107, 109}));
}

TEST_F(WindowUtilTest, AMailHasOneReadWindow) {
  const auto mail = [](int64_t account, int64_t id) {
    return std::make_shared<entity::MailMeta>(entity::MailMeta{.LocalId = id, .account_id = account});
  };
  EXPECT_FALSE(ui::ShowMailTranslationWindow(nullptr, false));
  ui::WindowEx* const first = ui::ShowMailReadWindow(mail(1, 11), false, false);
  ASSERT_TRUE(first);
  EXPECT_NE(ui::ShowMailReadWindow(mail(11, 1), false, false), first);
  act::Settle();
  EXPECT_EQ(ui::ShowMailReadWindow(mail(1, 11), false, false), first);
  act::Settle();
  EXPECT_EQ(platform::GetActiveWindow(), first->GetHandle());
}

}  // namespace
}  // namespace test
