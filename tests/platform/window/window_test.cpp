#include "platform/window/window.h"

#include "platform/base/run_loop.h"
#include "tests/platform/window/window_test_support.h"
#include "tests/support/test_support.h"

namespace test {
namespace {

using namespace platform;

WindowId MakeShown(Recorder* client, const Rect& rect = {100, 100, 300, 200}, WindowOptions options = {}) {
  options.rect = rect;
  const WindowId id = CreateWindow(client, options);
  ShowWindow(id, Show::kNormal);
  act::Settle();
  return id;
}

TEST_F(WindowTest, TellsItsLife) {
  ASSERT_TRUE(loop_.ok());
  Recorder client;
  const WindowId id = CreateWindow(&client, {.rect = {100, 100, 300, 200}, .title = "A"});
  ASSERT_NE(id, 0u);
  EXPECT_EQ(client.Take(), "");
  ShowWindow(id, Show::kNormal);
  act::Settle();
  EXPECT_EQ(client.Take(), "size 200x100, show+, active+, focus+, paint 0,0 200x100");
  Invalidate(id, {10, 10, 20, 20});
  Invalidate(id, {30, 10, 40, 20});
  act::Settle();
  EXPECT_EQ(client.Take(), "paint 10,10 30x10");
  DestroyWindow(id);
  EXPECT_EQ(client.Take(), "destroy");
  EXPECT_FALSE(IsWindow(id));
}

// One row for each kind of message that the descriptions of windows speak of.
TEST_F(WindowTest, TellsWhatHappens) {
  Recorder client;
  const WindowId id = MakeShown(&client);
  client.Take();
  const struct {
    std::function<void()> act;
    const char* told;
  } rows[] = {
      {[&] {
         SetRect(id, {100, 100, 320, 200});
       },
       "size 220x100, paint 0,0 220x100"},
      {[&] {
         SetRect(id, {110, 120, 330, 220});
       },
       "moved 110,120"},
      {[&] { ShowWindow(id, Show::kHide); }, "active-, focus-, show-"},
      {[&] {
         SetRect(id, {110, 120, 310, 220});
       },
       "size 200x100"},
      {[&] { ShowWindow(id, Show::kNormal); }, "show+, active+, focus+, paint 0,0 200x100"},
      {[&] { act::SetDpi(144); }, "scale 144 300x150"},
      {[&] { act::Press('C', {.ctrl = true}); }, "key+67 ctrl, key-67 ctrl"},
      {[&] { act::Press(kKeyF12, {.alt = true}); }, "key+123 alt, key-123 alt"},
      {[&] { act::Press(kKeyTab); }, "key+9, key-9"},
      {[&] { act::Type("aß"); }, "key+65, text a, key-65, key+0, text ß, key-0"},
      {[&] { act::Compose("ni", "你"); },
       "key+229, composition n|1, key+229, composition ni|2, key+229, composition |0, text 你"},
      {[&] {
         act::Click(id, {5, 6});
       },
       "down left 5,6, up left 5,6"},
      {[&] {
         act::Click(id, {5, 6}, Button::kRight, {.shift = true});
       },
       "down right 5,6 shift, up right 5,6 shift"},
      {[&] {
         act::DoubleClick(id, {7, 6});
       },
       "down left 7,6, up left 7,6, double left 7,6, up left 7,6"},
      {[&] {
         act::Wheel(id, {5, 6}, -120);
       },
       "wheel -120"},
  };
  for (const auto& row : rows) {
    row.act();
    act::Settle();
    EXPECT_EQ(client.Take(), row.told);
  }
}

}  // namespace
}  // namespace test
