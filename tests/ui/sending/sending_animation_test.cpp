/*
 * Tests how sending a mail is shown: a plane window that flies between two screen points, a curve
 * with its headings, and a control with a progress bar. The motion runs in the message loop, so a
 * test starts a step and then polls until it has taken effect. SendingStateTest puts one
 * SendingState into a host window and leads it through flying, sending and a result, also with the
 * calls in an unusual order.
 */
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/framework/progress.h"
#include "ui/main_window/main_window.h"
#include "ui/sending/sending_state.h"
#include "ui/sending/sending_window.h"

namespace ui {
namespace {

using SendingWindowTest = test::WindowTest;

TEST_F(SendingWindowTest, ThePlaneFliesUpwardsLandsAndGoes) {
  std::string story;
  const auto fly = [&] {
    ShowSendingAnimation(
        {500, 400}, {100, 60}, [&] { story += "arrived "; }, [&] { story += "closed"; });
  };
  // Without a main window no plane opens and neither callback may run, or story could not end as
  // exactly "arrived closed" after the second flight.
  fly();
  EXPECT_FALSE(test::FindOpen<SendingWindow>()) << "there is no main window";
  GetOrCreateMainWindow()->ShowWindow();
  fly();
  const WeakReference plane(test::FindOpen<SendingWindow>());
  EXPECT_EQ(plane->GetPos(true), (Rect{500, 400, 628, 528}));
  // Painted by hand: a picture of the window would wait until the flight is over.
  const auto trail = platform::Image::Make(700, 560);
  Rect last = plane->GetPos(true);
  ASSERT_TRUE(test::RunUntil([&] {
    if (plane && plane->GetPos(true) != last) {
      last = plane->GetPos(true);
      platform::Canvas canvas(trail);
      // OnPaint draws from 0,0, so the origin moves to the window's place and trail gathers the
      // flight in screen coordinates.
      canvas.PushTransform(last.left, last.top);
      plane->OnPaint(&canvas, {0, 0, 128, 128});
      canvas.PopTransform();
    }
    return story == "arrived closed";
  }));
  EXPECT_EQ(last, (Rect{100, 60, 228, 188}));
  EXPECT_NE(trail->pixels()[(60 + 64) * 700 + 100 + 64], 0u) << "it is seen where it has landed";
  // The landed window has its middle at 164,124. This pixel, 134,154, is still inside the window
  // but must be outside the smaller plane.
  EXPECT_EQ(trail->pixels()[(60 + 64 + 30) * 700 + 100 + 64 - 30], 0u) << "and has shrunk";
  if (const char* folder = getenv("PICTURES")) {
    test::WriteText(std::string(folder) + "/sending_plane.png", EncodeImage(*trail, platform::ImageType::kPng));
  }
}

TEST_F(SendingWindowTest, ACurveHasFortyStepsAlsoBetweenParallelEnds) {
  // The start angle is -88 too, so in the second round the tangents at both ends are parallel and
  // do not meet.
  for (const double end_angle : {46, -88}) {
    std::vector<Point> points;
    bool done = false;
    QuadraticBezier curve;
    curve.Start({500, 400}, {100, 60}, -88, end_angle, [&](Point point, bool finished) {
      points.push_back(point);
      done = finished;
    });
    ASSERT_TRUE(test::RunUntil([&] { return done; }));
    EXPECT_EQ(points.size(), 40u);
    EXPECT_EQ(points.back(), (Point{100, 60}));
    for (const Point point : points)
      EXPECT_TRUE((Rect{100, 60, 520, 500}.Contains(point))) << point.x << "," << point.y;
  }
  // Headings are degrees clockwise from straight up, with y growing downwards: up and left is -45,
  // down and right 135. Equal points have none.
  EXPECT_EQ(GetHeading({5, 5}, {5, 5}), std::nullopt);
  EXPECT_NEAR(*GetHeading({5, 5}, {0, 0}), -45, 0.01);
  EXPECT_NEAR(*GetHeading({5, 5}, {9, 9}), 135, 0.01);
}

class SendingStateTest : public test::WindowTest {
 protected:
  SendingStateTest() {
    window_->SetResourcePath("main_window");
    static_cast<Box*>(window_->GetRoot())->Add(state_);
    state_->SetSuccessFinishedCallback([this] { ++successes_; });
  }
  void Land() {
    state_->SetSendingState(SendingState::kFlying);
    state_->FadeInPlane();
    EXPECT_TRUE(
        test::RunUntil([&] { return window_->FindControl("icon_plane")->GetAlpha() == 255 && state_->IsVisible(); }));
  }
  void Start() {
    state_->SetSendingState(SendingState::kSending);
    state_->StartProgress();
  }
  testing::AssertionResult BarReaches(int percent) {
    return test::Becomes([&] { return window_->FindControl<Progress>("progress_bar")->GetValue(); }, percent);
  }

  test::HostWindow* const window_ = test::HostWindow::Open(R"(<Box bkcolor="bk_rail" padding="16,16,0,0" />)");
  SendingState* const state_ = new SendingState;
  int successes_ = 0;
};

TEST_F(SendingStateTest, TheBarRunsAndEndsInATickEachTime) {
  for (const int round : {1, 2}) {
    // Clears the kSomeSent that the round before has left.
    state_->SetResultState(SendingState::kNoResult);
    Land();
    Start();
    state_->SetCount(1, 1);
    state_->SetProgress(10);
    // The bar does not follow small values exactly: 10 is shown as 20, while 70 and 40 are shown
    // as they are.
    EXPECT_TRUE(BarReaches(20));
    state_->SetProgress(70);
    EXPECT_TRUE(BarReaches(70));
    test::SavePicture(window_->GetHandle(), "sending_state");
    state_->SetCount(2, 3);
    state_->SetProgress(40);
    EXPECT_TRUE(BarReaches(40));
    test::Hover(state_);
    EXPECT_TRUE(test::IsShown(window_, "progress_text") && !test::IsShown(window_, "icon_plane"));
    EXPECT_EQ(test::TextOf(window_, "progress_text"), "2/3");
    test::act::Move(window_->GetHandle(), {300, 300});

    state_->SetResultState(SendingState::kSomeSent);
    state_->CompleteProgress();
    // The count is not reset between rounds, so it equals the round if each one reports success
    // once.
    EXPECT_TRUE(test::Becomes([&] { return successes_; }, round));
    EXPECT_FALSE(state_->IsVisible());
    EXPECT_EQ(state_->GetSendingState(), SendingState::kIdle);
  }
}

TEST_F(SendingStateTest, AResultMayComeBeforeThePlaneIsGone) {
  Land();
  state_->SetResultState(SendingState::kAllFailed);
  state_->Finish();
  Start();
  EXPECT_FALSE(state_->IsVisible());

  state_->SetResultState(SendingState::kSomeSent);
  Land();
  // Completed before progress has even started: the success must still be reported, and once.
  state_->CompleteProgress();
  Start();
  EXPECT_TRUE(test::RunUntil([&] { return successes_ > 0; }));
  EXPECT_EQ(successes_, 1);
}

}  // namespace
}  // namespace ui
