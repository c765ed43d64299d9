/*
 * Shows toasts over a host window and checks which kind takes the focus or disables its owner,
 * then drives the picture viewer with good and bad files. The fixture opens host_ while its
 * members are set up, so it exists before a test body runs. Toasts close by themselves while the
 * message loop turns, so the tests wait with RunUntil and look windows up again by type.
 */
#include "ui/toast/toast_window.h"

#include "platform/files/files.h"
#include "platform/window/canvas.h"
#include "tests/ui/support/window_test.h"
#include "ui/toast/image_view_window.h"

namespace test {
namespace {

using ui::ToastWindow;

class ToastTest : public WindowTest {
 protected:
  // Fills the picture with the colour that the viewer test later looks for in a grab of the
  // window, so the two values have to change together.
  std::string WritePicture(const std::string& name, int width, int height) const {
    const auto image = platform::Image::Make(width, height);
    platform::Canvas(image).FillRoundRect({0, 0, width, height}, {height, height}, 0xFFDE7838);
    WriteText(profile_ / name, platform::EncodeImage(*image, platform::ImageType::kPng));
    return profile_ / name;
  }

  const platform::WindowId host_ = HostWindow::Open()->GetHandle();
};

TEST_F(ToastTest, LeavesTheFocusAndGoesByItself) {
  ui::ShowToast(host_, ToastWindow::kIconOk, "STRID_TOAST_APP_LOCK_OPEN");
  ToastWindow* const toast = FindOpen<ToastWindow>();
  EXPECT_TRUE(platform::IsVisible(toast->GetHandle()));
  EXPECT_EQ(TextOf(toast, "info"), "安全锁已开启");
  // The sum is halved as an integer, so an odd one loses half a pixel; the tolerance of 1 allows
  // for it.
  EXPECT_NEAR((toast->GetPos().left + toast->GetPos().right) / 2, 400, 1);
  act::Settle();  // on a busy machine it may be gone by then
  EXPECT_EQ(platform::GetActiveWindow(), host_);
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ToastWindow>(); }));
  SavePicture(ui::ShowModalToast(host_, ToastWindow::kIconOk, "STRID_TOAST_APP_LOCK_OPEN")->GetHandle(), "toast");
}

TEST_F(ToastTest, AModalOneHoldsItsOwnerUntilItIsEndedHoweverSoon) {
  // The second round calls FadeOut without taking a picture first, so the end may come before the
  // toast was ever drawn.
  for (const bool painted : {true, false}) {
    // The weak reference turns null when the toast is destroyed, so the wait below never touches a
    // dead window.
    const ui::WeakReference<ToastWindow> toast(ui::ShowModalToast(host_, ToastWindow::kIconBusy, ""));
    EXPECT_FALSE(platform::IsEnabled(host_));
    EXPECT_FALSE(IsShown(toast.get(), "info"));
    if (painted) SavePicture(toast->GetHandle(), "toast_busy");
    toast->FadeOut();
    EXPECT_TRUE(RunUntil([&] { return !toast; }));
    EXPECT_TRUE(platform::IsEnabled(host_));
  }
}

TEST_F(ToastTest, ALongTextIsWrapped) {
  ToastWindow* const toast = ui::ShowModalToast(host_, ToastWindow::kIconError, "STRID_TOAST_UNKNOWN");
  SavePicture(toast->GetHandle(), "toast_long");
  EXPECT_EQ(toast->FindControl("info")->GetWidth(), 114);
  EXPECT_GT(toast->FindControl("info")->GetHeight(), 30);
}

TEST_F(ToastTest, OneViewerShowsEachPictureInItsProportions) {
  WriteText(profile_ / "empty.png", "");
  EXPECT_FALSE(ui::ShowImageFile(profile_ / "empty.png"));
  // The failed call has also removed the empty file from the profile.
  EXPECT_FALSE(platform::PathExists(profile_ / "empty.png"));
  EXPECT_FALSE(ui::ShowImageFile(profile_ / "missing.png"));
  EXPECT_FALSE(ui::ShowContactPhoto("nobody@example.org"));
  EXPECT_FALSE(FindOpen<ui::ImageViewWindow>());

  ASSERT_TRUE(ui::ShowImageFile(WritePicture("square.png", 64, 64)));
  auto* const viewer = FindOpen<ui::ImageViewWindow>();
  ASSERT_TRUE(ui::ShowImageFile(WritePicture("it's wide.png", 800, 400)));
  // A second picture goes into the viewer that is already open.
  ASSERT_EQ(FindOpen<ui::ImageViewWindow>(), viewer);
  Click(viewer, "background");
  const ui::Rect place = viewer->FindControl("background")->GetPos();
  // A picture of 800 by 400 has to keep its ratio of 2 to 1.
  EXPECT_EQ(place.width(), 2 * place.height());
  const platform::ImagePtr shown = act::Grab(viewer->GetHandle());
  // Pixels lie row by row: this is row top + 90, column left + 180.
  EXPECT_EQ(shown->pixels()[(place.top + 90) * shown->width() + place.left + 180], 0xFFDE7838);
  SavePicture(viewer->GetHandle(), "image_view");
  Click(viewer, "btn_known");
  EXPECT_FALSE(FindOpen<ui::ImageViewWindow>());
}

}  // namespace
}  // namespace test
