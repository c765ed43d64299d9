/*
 * Checks what windows tell their clients and how activation, focus and rectangles follow. Each
 * window gets a Recorder, the act functions play the user, and the recorded words are compared as
 * text, so their order counts too. Settle lets outstanding messages arrive before they are read.
 * One table of actions is used twice: once to compare what each action tells, and once to destroy
 * the window at each call in turn.
 */
#include "platform/window/window.h"

#include "platform/base/run_loop.h"
#include "platform/base/task_runner.h"
#include "platform/window/screen.h"
#include "tests/platform/window/window_test_support.h"
#include "tests/support/test_support.h"

namespace test {
namespace {

using namespace platform;

// The rect argument replaces the one in options. Rectangles are given by their edges, so the
// default is 200 wide and 100 high. What the opening tells stays in the recorder until the caller
// takes it.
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
  // Creating a window tells nothing; its size comes with the first showing.
  EXPECT_EQ(client.Take(), "");
  ShowWindow(id, Show::kNormal);
  act::Settle();
  EXPECT_EQ(client.Take(), "size 200x100, show+, paint 0,0 200x100, active+, focus+");
  // Two areas marked before the loop runs are painted in one go, as the rectangle around both:
  // from 10 to 40 across, the gap between them included.
  Invalidate(id, {10, 10, 20, 20});
  Invalidate(id, {30, 10, 40, 20});
  act::Settle();
  EXPECT_EQ(client.Take(), "paint 10,10 30x10");
  DestroyWindow(id);
  // The end is told within DestroyWindow itself, so no Settle is needed.
  EXPECT_EQ(client.Take(), "destroy");
  EXPECT_FALSE(IsWindow(id));
}

// The action is done to the window, and told is the exact text its Recorder must hold afterwards.
struct Row {
  std::function<void(WindowId id)> act;
  const char* told;
};

// One row for each kind of message that the descriptions of windows speak of. Each starts where the last one ended.
const Row kRows[] = {
    {[](WindowId id) {
       SetRect(id, {100, 100, 320, 200});
     },
     "size 220x100, paint 0,0 220x100"},
    {[](WindowId id) {
       // The same size at another place: the client hears of the move but need not paint.
       SetRect(id, {110, 120, 330, 220});
     },
     "moved 110,120"},
    {[](WindowId id) { ShowWindow(id, Show::kHide); }, "show-, active-, focus-"},
    {[](WindowId id) {
       // While the window is hidden a new size is told without any painting, which follows once it
       // is shown.
       SetRect(id, {110, 120, 310, 220});
     },
     "size 200x100"},
    {[](WindowId id) { ShowWindow(id, Show::kNormal); }, "show+, active+, focus+, paint 0,0 200x100"},
    {[](WindowId) { act::SetDpi(144); }, "scale 144 300x150"},
    {[](WindowId) { act::Press('C', {.ctrl = true}); }, "key+67 ctrl, key-67 ctrl"},
    {[](WindowId) { act::Press(kKeyF12, {.alt = true}); }, "key+123 alt, key-123 alt"},
    {[](WindowId) { act::Press(kKeyTab); }, "key+9, key-9"},
    {[](WindowId) { act::Type("aß"); }, "key+65, text a, key-65, key+0, text ß, key-0"},
    {[](WindowId) { act::Compose("ni", "你"); },
     "key+229, composition n|1, key+229, composition ni|2, key+229, composition |0, text 你"},
    {[](WindowId id) {
       act::Click(id, {5, 6});
     },
     "down left 5,6, up left 5,6"},
    {[](WindowId id) {
       act::Click(id, {5, 6}, Button::kRight, {.shift = true});
     },
     "down right 5,6 shift, up right 5,6 shift"},
    {[](WindowId id) {
       // The second press comes as a double click in place of a down, while both releases are
       // told.
       act::DoubleClick(id, {7, 6});
     },
     "down left 7,6, up left 7,6, double left 7,6, up left 7,6"},
    {[](WindowId id) {
       act::Wheel(id, {5, 6}, -120);
     },
     "wheel -120"},
    {[](WindowId id) {
       // The way of 40 comes as a start without movement and four steps of 10. If the client did
       // not take it, clicks would come instead.
       act::Pan(id, {50, 10}, {50, 50});
     },
     "pan 0,0, pan 0,10, pan 0,10, pan 0,10, pan 0,10"},
    {[](WindowId id) {
       act::DragOver(id, {5, 6}, {.text = "x"});
     },
     "over x, drag left"},
    {[](WindowId id) {
       act::Drop(id, {5, 6}, {.text = "x"});
     },
     "over x, drop x"},
    {[](WindowId id) {
       // Disabling the window while the button is down takes the capture, and no release is told.
       // It is enabled again at once, because the rows after this one need its input.
       act::Hold(id, {5, 6}, [id] {
         SetEnabled(id, false);
         SetEnabled(id, true);
       });
     },
     "down left 5,6, capture lost"},
    {[](WindowId) { act::Move(0, {}); }, "leave"},
    {[](WindowId id) { ShowWindow(id, Show::kMaximized); },
     "size 200x100 maximized, size 800x800 maximized, paint 0,0 800x800, moved 0,0"},
    {[](WindowId id) { ShowWindow(id, Show::kRestore); },
     "size 800x800, size 200x100, paint 0,0 200x100, moved 110,120"},
    {[](WindowId id) { act::Close(id); }, "close"},
    {[](WindowId id) { DestroyWindow(id); }, "destroy"},
};

TEST_F(WindowTest, TellsWhatHappens) {
  Recorder client;
  const WindowId id = MakeShown(&client);
  client.Take();
  // For the rows that drag: the window has to accept drops, and the client answers with an effect.
  SetAcceptsDrops(id, true);
  client.drop = DropEffect::kCopy;
  for (const Row& row : kRows) {
    // Keys that are taken give no text, pans that are not taken are clicks.
    client.taken = std::string_view(row.told).starts_with("pan");
    row.act(id);
    act::Settle();
    // Take empties the recorder, so that each row is compared with its own calls alone.
    EXPECT_EQ(client.Take(), row.told);
  }
}

// Whatever a client is told, it may answer by destroying its window and itself, at once or from a loop of its own.
TEST_F(WindowTest, MayBeDestroyedInAnyCall) {
  for (const bool in_loop : {false, true}) {
    std::set<std::string> kinds;
    // Round n destroys the window at the nth call. A round that got that far allows one more, and
    // the first round in which the window lives through all its calls ends the search. So the
    // number of calls need not be known here.
    for (size_t calls = 1, most = 1; calls <= most; ++calls) {
      auto* client = new Recorder;
      client->drop = DropEffect::kCopy;
      size_t count = 0;
      bool gone = false;
      WindowId id = 0;
      // The recorder deletes itself when its window ends, so gone and count are kept outside it.
      // The test for equality, not for "at least", matters: calls told during the destruction go
      // on counting but must not start another one.
      client->heard = [&](const std::string& call) {
        if (call == "destroy") {
          gone = true;
          delete client;
        } else if (++count == calls) {
          // Cuts a call down to its kind: "key+65" gives "key", "paint 0,0 200x100" gives "paint".
          kinds.insert(call.substr(0, call.find_first_of(" +-")));
          if (!in_loop) return DestroyWindow(id);
          RunLoop loop;
          // The window is destroyed by a task in a nested loop, while the client's call further
          // down the stack has not yet returned. Quitting comes later, so that the call returns to
          // a window already gone.
          TaskRunner::Current()->Post([&] { DestroyWindow(id); });
          TaskRunner::Current()->PostDelayed(1, [&] { loop.Quit(); });
          loop.Run();
        }
      };
      id = CreateWindow(client, {.rect = {100, 100, 300, 200}});
      SetAcceptsDrops(id, true);
      ShowWindow(id, Show::kNormal);
      act::Settle();
      for (const Row& row : kRows) {
        // This comes before any use of client, which is deleted by then.
        if (gone) break;
        client->taken = std::string_view(row.told).starts_with("pan");
        row.act(id);
        act::Settle();
      }
      // The rows leave 144 behind; the next round has to start from the same scale as the first.
      act::SetDpi(96);
      EXPECT_TRUE(gone);
      if (count >= calls) most = calls + 1;
    }
    // Proves that a destruction happened in each of these kinds of call, so a row taken out of the
    // table shows up here.
    EXPECT_EQ(kinds, (std::set<std::string>{"active", "capture", "close", "composition", "double", "down", "drag",
                                            "drop",   "focus",   "key",   "leave",       "moved",  "over", "paint",
                                            "pan",    "scale",   "show",  "size",        "text",   "up",   "wheel"}));
  }
}

TEST_F(WindowTest, TellsTheNewWindowFirstThatTheFocusMoves) {
  // Both clients write into one string, since two separate lists would not show which of them was
  // told first.
  std::string told;
  Recorder main, menu;
  main.heard = [&](const std::string& call) { told += "main " + call + ", "; };
  const WindowId main_id = MakeShown(&main);
  menu.heard = [&](const std::string& call) { told += "menu " + call + ", "; };
  const WindowId menu_id = CreateWindow(&menu, {.kind = WindowOptions::kTool, .owner = main_id, .rect = {0, 0, 9, 9}});
  const auto take = [&] {
    act::Settle();
    std::string result;
    std::swap(result, told);
    return result;
  };
  // Drops what the opening of the main window told.
  take();
  ShowWindow(menu_id, Show::kNormal);
  // The two go in opposite order: the new window becomes active before the old one hears that it
  // no longer is, but the old one loses the focus before the new one gets it. The menu's size and
  // painting come earlier, hence the look at the end alone.
  EXPECT_TRUE(take().ends_with("menu active+, main active-, main focus-, menu focus+, "));
  EXPECT_EQ(GetActiveWindow(), menu_id);
  // A tip changes nothing.
  Recorder tip;
  // The tip has no listener, so the shared string would show just what the other two heard.
  ShowWindow(CreateWindow(&tip, {.kind = WindowOptions::kTip, .owner = menu_id, .rect = {0, 0, 9, 9}}), Show::kNormal);
  EXPECT_EQ(take(), "");
  EXPECT_EQ(GetFocusedWindow(), menu_id);
  // The owner gets both back.
  DestroyWindow(menu_id);
  EXPECT_EQ(tip.Take().substr(0, 4), "size");
  // The owner is active and has the focus again before the menu hears of its own end.
  EXPECT_EQ(take(), "main active+, main focus+, menu destroy, ");
  EXPECT_EQ(GetFocusedWindow(), main_id);
}

// A dialog that the desktop knows nothing about: its owner is disabled.
TEST_F(WindowTest, DisabledWindowTakesNoInputAndLeavesItsDialogActive) {
  Recorder main, dialog;
  const WindowId main_id = MakeShown(&main);
  // The dialog stands to the right of the main window, so the clicks below are aimed at a place it
  // does not cover.
  const WindowId dialog_id = MakeShown(&dialog, {400, 100, 500, 200}, {.owner = main_id});
  SetEnabled(main_id, false);
  main.Take();
  dialog.Take();
  act::Click(main_id, {5, 5});
  act::Wheel(main_id, {5, 5}, 120);
  // Neither input nor a plain request may move the activation to a disabled window, and neither
  // client hears of the attempt.
  ActivateWindow(main_id);
  act::Settle();
  EXPECT_EQ(main.Take(), "");
  EXPECT_EQ(dialog.Take(), "");
  EXPECT_EQ(GetActiveWindow(), dialog_id);
  SetEnabled(main_id, true);
  act::Click(main_id, {5, 5});
  EXPECT_EQ(main.Take(), "down left 5,5, up left 5,5");
}

TEST_F(WindowTest, OfDialogsOverDialogsTheLastIsActive) {
  Recorder main, dialog, question;
  const WindowId main_id = MakeShown(&main);
  const WindowId dialog_id = MakeShown(&dialog, {400, 100, 500, 200}, {.owner = main_id});
  const WindowId question_id = MakeShown(&question, {450, 100, 500, 200}, {.owner = dialog_id});
  SetEnabled(main_id, false);
  SetEnabled(dialog_id, false);
  // Activating the disabled main window leads along the owners to the last one, main to dialog to
  // question.
  ActivateWindow(main_id);
  act::Settle();
  EXPECT_EQ(GetActiveWindow(), question_id);
  // What disabled the dialog may end later than the window over it, which takes no activation back meanwhile.
  DestroyWindow(question_id);
  act::Settle();
  // Until here both remaining windows are disabled, so neither could take over. Enabling the
  // dialog makes it active at once, without a Settle.
  SetEnabled(dialog_id, true);
  EXPECT_EQ(GetActiveWindow(), dialog_id);
  EXPECT_EQ(GetFocusedWindow(), dialog_id);
}

TEST_F(WindowTest, ABoxAboveAnotherWindowGivesTheKeysBackToTheOneThatHadThem) {
  Recorder main, writing, box;
  const WindowId main_id = MakeShown(&main);
  const WindowId writing_id = MakeShown(&writing, {400, 100, 500, 200});
  // The box belongs to the main window, but the other one was active before it. The activation
  // goes back to that one, not to the owner.
  const WindowId box_id = MakeShown(&box, {450, 100, 500, 200}, {.owner = main_id});
  EXPECT_EQ(GetActiveWindow(), box_id);
  DestroyWindow(box_id);
  act::Settle();
  EXPECT_EQ(GetActiveWindow(), writing_id);
  EXPECT_EQ(GetFocusedWindow(), writing_id);
}

// On a small screen the first size is often all there is.
TEST_F(WindowTest, AWindowThatWasPutOverTheWholeScreenKeepsThatPlace) {
  Recorder client;
  const WindowId id = MakeShown(&client);
  const Rect screen = GetMonitors().front().work_area;
  // A rectangle that equals the work area must be kept as the normal place and not be taken for a
  // maximized window.
  SetRect(id, screen);
  act::Settle();
  EXPECT_EQ(GetNormalRect(id), screen);
}

TEST_F(WindowTest, MovesAndResizesItselfByItsFrame) {
  Recorder client;
  // Splits the window into a left edge of 4, a caption down to 20 and the client's area. The edge
  // is asked first and so wins in the corner.
  client.area = [](Point position) {
    return position.x < 4 ? HitArea::kLeft : position.y < 20 ? HitArea::kCaption : HitArea::kClient;
  };
  const WindowId id = MakeShown(&client);
  SetSizeLimits(id, {150, 50}, {});
  // The caption moves the window by the way of the pointer, 30 across and 40 down: 100,100 becomes
  // 130,140.
  act::Drag(id, {50, 10}, {80, 50});
  EXPECT_EQ(GetRect(id), (Rect{130, 140, 330, 240}));
  // Pulling the left edge moves that edge alone, from 130 to 110; the 20 downwards have no effect.
  act::Drag(id, {1, 50}, {-19, 70});
  EXPECT_EQ(GetRect(id), (Rect{110, 140, 330, 240}));
  // A pull of 200 would put the left edge at 310. The least width of 150 stops it at 330 - 150 =
  // 180, and the right edge stays where it is.
  act::Drag(id, {1, 50}, {201, 50});
  EXPECT_EQ(GetRect(id), (Rect{180, 140, 330, 240}));
  act::DoubleClick(id, {50, 10});
  EXPECT_EQ(GetState(id), WindowState::kMaximized);
  // The rectangle from before is kept while the window is maximized, so the second double click
  // can bring it back.
  EXPECT_EQ(GetNormalRect(id), (Rect{180, 140, 330, 240}));
  act::DoubleClick(id, {50, 10});
  EXPECT_EQ(GetRect(id), (Rect{180, 140, 330, 240}));
  // Not when the client takes the press, nor in its own area.
  act::Drag(id, {50, 50}, {80, 80});
  client.taken = true;
  act::Drag(id, {50, 10}, {80, 50});
  EXPECT_EQ(GetRect(id), (Rect{180, 140, 330, 240}));
}

}  // namespace
}  // namespace test
