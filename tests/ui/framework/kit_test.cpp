/*
 * Opens one window that shows the kit's controls in their states and checks it in two ways. One
 * test compares a composed picture of it with a stored design, square by square and with some
 * tolerance; the other brings the normal buttons into each state and compares them pixel by pixel
 * with neighbours that show that state for good. Both rely on the naming scheme of kind plus
 * state, such as "main_hot", and on KitTest to show the window at its full size first.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <string>

#include "platform/files/files.h"
#include "platform/window/canvas.h"
#include "tests/ui/framework/package_test_support.h"
#include "ui/framework/label.h"
#include "ui/framework/window_impl_base.h"

namespace {

namespace act = test::act;

class KitWindow : public ui::WindowImplBase {
 public:
  std::string GetWindowClassName() const override { return "KitWindow"; }
  std::string GetSkinFolder() const override { return "kit"; }
  std::string GetSkinFile() const override { return "kit.xml"; }
};

// The window with all parts in all states, used with pointer and keys.
class KitTest : public test::PackageToolkitTest {
 protected:
  // The window is created tiny, then asked for its designed size and given it explicitly. Settling
  // lets it finish showing before a test grabs pixels or sends input.
  KitTest() : window_(new KitWindow) {
    window_->Create({.rect = {0, 0, 10, 10}});
    const ui::Size size = window_->GetInitSize();  // the screen of tests is smaller
    window_->SetPos({0, 0, size.width, size.height}, true);
    platform::ShowWindow(id(), platform::Show::kNormal);
    act::Settle();
  }
  ~KitTest() override { window_->Destroy(); }

  platform::WindowId id() const { return window_->GetHandle(); }
  ui::Control* Find(const std::string& name) const { return window_->FindControl(name); }
  ui::Point CenterOf(const std::string& name) const {
    const ui::Rect rect = Find(name)->GetPos();
    return {(rect.left + rect.right) / 2, (rect.top + rect.bottom) / 2};
  }
  // Presses Tab until the named control has the focus, at most 50 times, so a control that Tab
  // cannot reach gives false instead of an endless loop. If it has the focus already, nothing is
  // pressed.
  bool TabTo(const std::string& name) const {
    for (int i = 0; i < 50 && window_->GetFocusControl() != Find(name); ++i) act::Press(platform::kKeyTab);
    return window_->GetFocusControl() == Find(name);
  }

  KitWindow* const window_;
};

// How far the colours of two pictures are apart in this square, on average: letters need not lie on the same pixels.
int GetDifference(const platform::Image& a, const platform::Image& b, int left, int top, int side) {
  int most = 0;
  for (const int shift : {0, 8, 16}) {
    int sum = 0;
    for (int y = top; y < top + side; ++y) {
      for (int x = left; x < left + side; ++x) {
        const auto channel = [&](const platform::Image& image) {
          return static_cast<int>(image.pixels()[y * image.width() + x] >> shift & 0xFF);
        };
        sum += channel(a) - channel(b);
      }
    }
    most = std::max(most, std::abs(sum) / (side * side));
  }
  return most;
}

// The picture is kept beside the test program, for whoever wants to look.
TEST_F(KitTest, LooksAsDesigned) {
  const platform::WindowId tip = id() + 1;  // the next window that is made
  // The pointer has to rest here until the tooltip appears. It is grabbed at once, because the
  // clicks and moves that follow may take it away.
  act::Move(id(), CenterOf("flat_normal"));
  ASSERT_TRUE(test::RunUntil([tip] { return platform::IsVisible(tip); }));
  const platform::ImagePtr tip_shown = act::Grab(tip);
  act::Click(id(), CenterOf("mail_away"));
  act::Click(id(), CenterOf("mail_selected"));
  act::Move(id(), CenterOf("mail_hot"));
  // The condition is never true, so this just lets events and time run until the limit.
  test::RunUntil([] { return false; }, 400);  // fades
  // Puts the animation on a fixed frame; otherwise the picture would depend on the moment it was
  // taken.
  Find("loading")->StopGifAnimation(ui::Control::kGifFirst);
  const platform::ImagePtr shown = act::Grab(id());
  // The copy is drawn on below, so parts from later grabs can be added to the first one.
  const auto picture = platform::Image::Make(shown->width(), shown->height());
  std::copy_n(shown->pixels(), shown->width() * shown->height(), picture->pixels());
  platform::Canvas canvas(picture);
  // Grabs the window anew and pastes just this control with 5 pixels around it, room for what is
  // drawn outside its edge.
  const auto copy_part = [&](const char* name) {  // only one has the keys at a time
    const ui::Rect place = ui::Inflate(Find(name)->GetPos(), {5, 5, 5, 5});
    canvas.DrawImage(act::Grab(id()), place, place);
  };
  for (const char* name : {"main_keys", "plain_keys", "flat_keys"}) {
    ASSERT_TRUE(TabTo(name)) << name;
    copy_part(name);
  }
  act::Click(id(), CenterOf("field_keys"));
  copy_part("field_keys");
  const ui::Rect tip_place = Find("tip")->GetPos(), whole{0, 0, tip_shown->width(), tip_shown->height()};
  // Puts the tooltip's own picture where the kit keeps a place for it, moved 13 left and 4 up from
  // that control's corner.
  canvas.DrawImage(tip_shown, whole, platform::Offset(whole, tip_place.left - 13, tip_place.top - 4));
  // Written before the comparison, so the picture is there even when the checks below fail.
  platform::WriteFile("kit.png", platform::EncodeImage(*picture, platform::ImageType::kPng));

  const platform::Animation designed = platform::DecodeImage(test::ReadText(test::DataFile("kit.png")));
  // These checks stop the test, because the loop reads both pictures at the same coordinates and
  // needs equal sizes.
  ASSERT_EQ(designed.frames.size(), 1u);
  ASSERT_EQ(designed.frames[0]->width(), picture->width());
  ASSERT_EQ(designed.frames[0]->height(), picture->height());
  constexpr int kSide = 20, kMost = 16;
  // Only whole squares are compared, which keeps the reads inside the picture. With a summed
  // difference of 6800 over 400 pixels a square would average 17 and fail.
  for (int y = 0; y + kSide <= picture->height(); y += kSide) {
    for (int x = 0; x + kSide <= picture->width(); x += kSide) {
      EXPECT_LE(GetDifference(*picture, *designed.frames[0], x, y, kSide), kMost) << x << ", " << y;
    }
  }
}

// The pictures of two parts of the same kind, with some room around them.
bool LookAlike(platform::WindowId window, const ui::Control* a, const ui::Control* b) {
  const platform::ImagePtr shown = act::Grab(window);
  const ui::Rect first = ui::Inflate(a->GetPos(), {3, 3, 3, 3}), second = ui::Inflate(b->GetPos(), {3, 3, 3, 3});
  for (int y = 0; y < first.height(); ++y) {
    for (int x = 0; x < first.width(); ++x) {
      const uint32_t left = test::PixelAt(shown, {first.left + x, first.top + y});
      if (left != test::PixelAt(shown, {second.left + x, second.top + y})) return false;
    }
  }
  return first.width() == second.width();
}

TEST_F(KitTest, PointerAndKeysLeadToEachState) {
  for (const std::string kind : {"main", "plain", "flat"}) {
    SCOPED_TRACE(kind);
    ui::Control* const used = Find(kind + "_normal");
    const auto looks_like = [&](const char* state) { return LookAlike(id(), used, Find(kind + state)); };
    const ui::Point place = CenterOf(kind + "_normal");
    // The control that is meant to show the keys has no focus yet, so it looks like the normal
    // one. That is the baseline for the last comparison.
    EXPECT_TRUE(looks_like("_keys"));
    act::Move(id(), place);
    // Polls instead of comparing once, since the hot look may fade in.
    EXPECT_TRUE(test::RunUntil([&] { return looks_like("_hot"); }));
    int clicks = 0;
    used->AttachClick([&clicks](const ui::EventArgs&) { return ++clicks > 0; });
    // Sends the press alone so that the pushed look can be seen before any release.
    window_->OnPointer({.type = platform::PointerEvent::kDown, .button = platform::Button::kLeft, .position = place});
    EXPECT_TRUE(looks_like("_pushed"));
    // Disabled while still pressed: the release that follows must not count as a click.
    used->SetEnabled(false);
    window_->OnPointer({.type = platform::PointerEvent::kUp, .button = platform::Button::kLeft, .position = place});
    EXPECT_TRUE(looks_like("_disabled"));
    EXPECT_EQ(clicks, 0);
    used->SetEnabled(true);
    act::Move(id(), {5, 5});
    EXPECT_TRUE(TabTo(kind + "_normal"));
    act::Press(platform::kKeySpace);
    EXPECT_EQ(clicks, 1);
    // Now the used button has the focus and the other does not, so the two must differ.
    EXPECT_FALSE(looks_like("_keys"));  // the ring
    act::Click(id(), {5, 5});
  }
}

}  // namespace
