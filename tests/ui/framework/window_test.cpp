#include <memory>

#include "platform/base/task_runner.h"
#include "tests/ui/framework/toolkit_test_support.h"
#include "ui/framework/label.h"

namespace {

using test::SkinWindow;
namespace act = test::act;

class WindowTest : public test::ToolkitTest {};

TEST_F(WindowTest, ACallbackThatAlwaysArrangesDoesNotHang) {
  SkinWindow window(R"(<VBox name="box"><Control name="a" height="10" /><Control name="b" /></VBox>)");
  ui::Control* const control = window.FindControl("a");
  int placed = 0;
  control->AttachResize([&placed, control](const ui::EventArgs&) {
    control->SetFixedHeight(10 + ++placed % 2);
    return true;
  });
  control->ArrangeAncestor();
  test::RunUntil([] { return false; }, 100);  // goes on, but leaves time for the rest
  EXPECT_GT(placed, 1);
}

// At the corner, where a release without a place would count as one on the button.
TEST_F(WindowTest, AHeldButtonIsNotClickedWhenTheWindowGoes) {
  for (const bool close : {false, true}) {
    auto window = std::make_unique<SkinWindow>(R"(<HBox><Button name="a" width="50" height="50" /></HBox>)");
    int clicks = 0;
    window->FindControl("a")->AttachClick([&clicks](const ui::EventArgs&) { return ++clicks > 0; });
    window->OnPointer({.type = platform::PointerEvent::kDown,
                       .button = platform::Button::kLeft,
                       .left_held = true,
                       .position = {1, 1}});
    EXPECT_EQ(window->FindControl("a")->GetState(), ui::kStatePushed);
    if (close) {
      window->Close();
    } else {
      window->OnFocus(false);
    }
    act::Settle();
    EXPECT_EQ(window->GetHandle() == 0, close);
    EXPECT_EQ(clicks, 0);
  }
}

TEST_F(WindowTest, AModalWindowAnswersItsCode) {
  SkinWindow owner("<Control />");
  ui::Window dialog;
  dialog.Create({.owner = owner.GetHandle(), .rect = {0, 0, 50, 50}});
  platform::TaskRunner::Current()->PostDelayed(20, [&] {
    EXPECT_FALSE(platform::IsEnabled(owner.GetHandle()));
    dialog.Close(7);
  });
  EXPECT_EQ(dialog.ShowModal(), 7);
  EXPECT_TRUE(platform::IsEnabled(owner.GetHandle()));
}

TEST_F(WindowTest, TheShadowBelongsToTheWindowOnly) {
  ui::Window window;
  window.SetDpi(120);
  window.Create({.rect = {0, 0, 10, 10}});
  window.AttachDialog(window.AttachShadow(ui::WindowBuilder().Create(
      R"(<Window size="200,100" mininfo="300,200"><Box width="400" name="content" /></Window>)", {}, &window)));
  EXPECT_EQ(window.GetInitSize(), (ui::Size{526, 151}));
  EXPECT_EQ(window.GetMinInfo(false), (ui::Size{375, 250}));
  EXPECT_EQ(window.GetMinInfo(true), (ui::Size{401, 276}));
  window.SetPos({100, 100, 600, 225});
  EXPECT_EQ(window.GetPos(true), (ui::Rect{87, 87, 613, 238}));
  platform::ShowWindow(window.GetHandle(), platform::Show::kNormal);
  act::Settle();
  EXPECT_EQ(window.FindControl("content")->GetPos(), (ui::Rect{13, 13, 513, 138}));
}

}  // namespace
