/*
 * Tests the tip window with an arrow: where it lies beside its target, and when it answers and
 * closes. Open shows a tip at a fixed target and records in heard_ the answers that its callback
 * receives. The tests then compare places in screen coordinates, or click, press a key or activate
 * the host and look at the record.
 */
#include "tests/ui/support/window_test.h"
#include "ui/tips/arrow_tip_window.h"

namespace test {
namespace {

using Tip = ui::ArrowTipWindow;
using Heard = std::vector<std::pair<int, bool>>;

class ArrowWindowTest : public WindowTest {
 protected:
  Tip* Open(Tip::Direction direction = Tip::kBottom, Tip::Position position = Tip::kNearLeft,
            const char* check_id = "STRID_CLOUD_MSGBOX_BTN_ENABLE") {
    // Answers of an earlier tip in the same test must not count for this one.
    heard_.clear();
    auto* const tip = new Tip(direction, position);
    tip->Create({.owner = host_->GetHandle()});
    // The empty text after the two button texts leaves btn_cancel hidden, and an empty check_id
    // hides the check box.
    tip->SetContent([this](int result, bool checked) { heard_.emplace_back(result, checked); }, "",
                    "正文提到了附件，但邮件里还没有附件。仍然发送？", "STRID_OK", "STRID_CANCEL", "", check_id);
    tip->ShowAt({360, 290, 440, 310});
    act::Settle();
    return tip;
  }

  HostWindow* const host_ = HostWindow::Open();
  Heard heard_;
};

TEST_F(ArrowWindowTest, TheArrowTouchesTheMiddleOfItsTarget) {
  const struct {
    Tip::Direction direction;
    Tip::Position position;
    ui::Rect arrow;
  } cases[] = {{Tip::kLeft, Tip::kCenter, {440, 280, 462, 321}},
               {Tip::kTop, Tip::kNearRight, {380, 310, 421, 332}},
               {Tip::kRight, Tip::kNearBottom, {338, 280, 360, 321}},
               {Tip::kBottom, Tip::kNearLeft, {380, 268, 421, 290}}};
  for (const auto& [direction, position, arrow] : cases) {
    Tip* const tip = Open(direction, position);
    const ui::Rect window = tip->GetPos(true);
    // A control's place is relative to its window, so it is shifted by the window's corner to
    // compare it on the screen.
    EXPECT_EQ(platform::Offset(tip->FindControl("arrow")->GetPos(), window.left, window.top), arrow) << direction;
    SavePicture(tip->GetHandle(), "arrow_tip_" + std::to_string(direction));
    tip->Destroy();
  }
}

TEST_F(ArrowWindowTest, WithoutRoomBesideItsTargetItIsStillWhole) {
  Tip* const tip = Open(Tip::kRight);
  const ui::Rect screen = platform::GetMonitorAt({}).work_area;
  // With its arrow on the right the tip would lie left of the target, where there are just 30
  // pixels.
  tip->PlaceAt({screen.left + 30, screen.top + 200, screen.left + 60, screen.top + 220});
  const ui::Rect window = tip->GetPos(true), content = tip->FindControl("main_content")->GetPos();
  EXPECT_GE(window.left + content.left, screen.left);
}

TEST_F(ArrowWindowTest, AnswersOnce) {
  Tip* const tip = Open();
  EXPECT_FALSE(IsShown(tip, "btn_cancel"));
  Click(tip, "checkbox_item");
  Click(tip, "btn_no");
  EXPECT_EQ(heard_, (Heard{{2, true}}));

  EXPECT_FALSE(IsShown(Open(Tip::kTop, Tip::kCenter, ""), "checkbox_item"));
  // Losing the activation to the host closes the tip with result 0, as Escape does below.
  host_->ActivateWindow();
  act::Settle();
  EXPECT_EQ(heard_, (Heard{{0, false}}));

  Open();
  act::Press(platform::kKeyEscape);
  EXPECT_EQ(heard_, (Heard{{0, false}}));
  EXPECT_FALSE(FindOpen<Tip>());
}

TEST_F(ArrowWindowTest, WaitsUntilThePointerHasLeft) {
  const ui::WeakReference<Tip> tip(Open());
  Hover(tip.get(), "btn_yes");
  tip->CloseWindowAfter(1);
  // The tip should have closed long ago, but the pointer on its button holds it, so this wait has
  // to run out.
  EXPECT_FALSE(RunUntil([&] { return !tip; }, 100));
  act::Move(host_->GetHandle(), {5, 395});
  EXPECT_TRUE(RunUntil([&] { return !tip; }));
}

}  // namespace
}  // namespace test
