/*
 * Runs windows against a real X server that each test starts for itself, and checks what the
 * library makes of input, focus, screen sizes, drags, hotkeys and the tray. Display starts the
 * server and plays the user through a second connection; Panel and BusPanel play the two kinds of
 * tray. Recorder writes down what a window hears as words, which the tests compare in order. The
 * environment is set by Display, so it has to exist before the DesktopLoop. Requests on the second
 * connection are flushed or answered before a test waits for their effect.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/xcb.h>
#include <xcb/xtest.h>

#include <QWidget>

#include <future>
#include <thread>

#include "platform/base/run_loop.h"
#include "platform/base/task_runner.h"
#include "platform/base/time.h"
#include "platform/base/timer.h"
#include "platform/window/dialogs.h"
#include "platform/window/hotkeys.h"
#include "platform/window/qt_window.h"
#include "platform/window/screen.h"
#include "platform/window/screen_capture.h"
#include "platform/window/tray.h"
#include "tests/platform/system/bus_service.h"
#include "tests/platform/window/window_test_support.h"
#include "tests/support/becomes.h"
#include "tests/support/test_support.h"

namespace test {
namespace {

using namespace platform;

// An X server of the test's own, without a window manager, and another program's connection to it that moves the
// pointer and presses keys as a user does.
class Display {
 public:
  Display() {
    // The server chooses a free display number by itself and writes it into this pipe once it is
    // ready, so reading it is also the wait for its start.
    int pipe_ends[2];
    if (pipe(pipe_ends) != 0) return;
    const std::string end = std::to_string(pipe_ends[1]);
    const char* const arguments[] = {"Xvfb",        "-displayfd", end.c_str(), "-screen",  "0",
                                     "1280x800x24", "-nolisten",  "tcp",       "-noreset", nullptr};
    process_ = fork();
    if (process_ == 0) {
      prctl(PR_SET_PDEATHSIG, SIGTERM);  // also when a test crashes
      execvp(arguments[0], const_cast<char**>(arguments));
      // Reached only when Xvfb cannot be started. _exit leaves out the exit handlers, which belong
      // to the parent.
      _exit(127);
    }
    // With this end still open here, the read below would wait for ever if the server died without
    // a word.
    close(pipe_ends[1]);
    char number[16] = {};
    if (process_ > 0 && read(pipe_ends[0], number, sizeof(number) - 1) > 0) {
      // The number comes with a line break, at which atoi stops.
      name_ = ":" + std::to_string(atoi(number));
      connection_ = xcb_connect(name_.c_str(), nullptr);
    }
    close(pipe_ends[0]);
    // Read by the window library when its loop is made, and by xrandr below. Without a server the
    // name is empty, and ok() is false.
    setenv("DISPLAY", name_.c_str(), 1);
    setenv("QT_QPA_PLATFORM", "xcb", 1);
    setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);  // whatever the machine has: the tray is that of this display
  }
  ~Display() {
    if (connection_) xcb_disconnect(connection_);
    // Waiting for the process keeps it from staying behind as a zombie while further tests run.
    if (process_ > 0) {
      kill(process_, SIGTERM);
      waitpid(process_, nullptr, 0);
    }
  }
  bool ok() const { return connection_ && !xcb_connection_has_error(connection_); }
  xcb_connection_t* connection() const { return connection_; }
  xcb_window_t root() const { return xcb_setup_roots_iterator(xcb_get_setup(connection_)).data->root; }

  // The 0 says that the place is absolute, counted from the corner of the screen.
  void Move(int x, int y) { Send(XCB_MOTION_NOTIFY, 0, x, y); }
  void Button(bool down, int number = 1) { Send(down ? XCB_BUTTON_PRESS : XCB_BUTTON_RELEASE, number, 0, 0); }
  void Key(int code, bool down) { Send(down ? XCB_KEY_PRESS : XCB_KEY_RELEASE, code, 0, 0); }

  // A failure here leaves only this method, and the test goes on. The output's name "screen" is
  // the one the server gives it.
  void ShrinkTo800x600() {
    ASSERT_EQ(system("xrandr --newmode small 38.25 800 832 912 1024 600 603 607 624 && "
                     "xrandr --addmode screen small && xrandr --output screen --mode small"),
              0);
  }
  void GrowBack() { ASSERT_EQ(system("xrandr --output screen --mode 1280x800"), 0); }

  xcb_atom_t Atom(const std::string& name) const {
    // With false the server makes the name if nobody has used it yet, so XCB_NONE means that no
    // reply came.
    xcb_intern_atom_reply_t* reply =
        xcb_intern_atom_reply(connection_, xcb_intern_atom(connection_, false, name.size(), name.c_str()), nullptr);
    const xcb_atom_t atom = reply ? reply->atom : XCB_NONE;
    free(reply);
    return atom;
  }

 private:
  void Send(int type, int detail, int x, int y) {
    xcb_test_fake_input(connection_, type, detail, XCB_CURRENT_TIME, root(), x, y, 0);
    // A request that needs a reply is answered after all earlier ones on the connection. When this
    // returns, the server has dealt with the input; the window may still have to hear of it. Tests
    // also call Move(0, 0) just for this wait.
    free(xcb_get_input_focus_reply(connection_, xcb_get_input_focus(connection_), nullptr));  // the server has it
  }

  pid_t process_ = 0;
  std::string name_;
  xcb_connection_t* connection_ = nullptr;
};

// Key codes of X name places on the keyboard. They are not the numbers the windows are told: the
// place 45 arrives as key 75, 'K'.
constexpr int kCodeControl = 37, kCodeK = 45, kCodeNumLock = 77;

class DisplayTest : public ::testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(display_.ok()) << "Xvfb is needed";
    ASSERT_TRUE(loop_.ok());
  }
  // Returns when the window has the focus and the events of its appearance are through, so keys
  // sent next go to it.
  WindowId MakeShown(Recorder* client, const Rect& rect) {
    const WindowId id = CreateWindow(client, {.rect = rect});
    ShowWindow(id, Show::kNormal);
    EXPECT_TRUE(RunUntil([&] { return GetFocusedWindow() == id; }));
    act::Settle();
    return id;
  }

  // The order counts: the loop is made last, when the server runs and the environment is set, and
  // ends first, while the server is still there.
  Display display_;
  ExitManager exit_manager_;
  DesktopLoop loop_;
};

TEST_F(DisplayTest, RealInputReachesTheWindow) {
  Recorder client;
  MakeShown(&client, {100, 100, 400, 300});
  // Drops what the window heard while it was shown.
  client.Take();
  display_.Move(150, 160);
  display_.Button(true);
  display_.Button(false);
  display_.Key(kCodeK, true);
  display_.Key(kCodeK, false);
  display_.Move(600, 600);
  EXPECT_TRUE(RunUntil([&] { return !client.calls.empty() && client.calls.back() == "leave"; }));
  // Places are told from the window's corner: 150 - 100 and 160 - 100. The last move goes to (600,
  // 600), outside the window, which brings the "leave".
  EXPECT_EQ(client.Take(), "down left 50,60, up left 50,60, key+75, text k, key-75, leave");
  EXPECT_EQ(GetCursorPosition(), (Point{600, 600}));
}

// Also when the machine is busy, so that the halves of a repetition come one after the other.
TEST_F(DisplayTest, AHeldKeyIsPressedOnce) {
  Recorder client;
  MakeShown(&client, {100, 100, 400, 300});
  client.Take();
  display_.Key(kCodeK, true);
  // One press gives just a few calls. More than 40 can only come from the server repeating the
  // held key.
  EXPECT_TRUE(RunUntil([&] { return client.calls.size() > 40; }));
  // X repeats a key as pairs of release and press. The release in such a pair must not be passed
  // on; the real one at the end must.
  EXPECT_EQ(std::ranges::count(client.calls, "key-75"), 0);
  display_.Key(kCodeK, false);
  EXPECT_TRUE(RunUntil([&] { return client.calls.back() == "key-75"; }));
}

// A keyboard whose keys give other characters: shortcuts stay where they are, unless the layout moves Latin letters.
TEST_F(DisplayTest, KeysAreNotTheirCharacters) {
  Recorder client;
  MakeShown(&client, {100, 100, 400, 300});
  const struct {
    int code;  // of the place on a US keyboard
    uint32_t symbol;
    const char* told;
  } cases[] = {{54, 0x6D3, "key+67, text с"},  // C, a Russian letter
               {24, 'a', "key+65, text a"},    // Q, a French A
               {11, 0xE9, "key+50, text é"},   // 2, in French
               {58, ',', "key+188, text ,"},   // M, in French
               {59, ';', "key+186, text ;"}};  // comma, in French
  for (const auto& [code, symbol, told] : cases) {
    // Once for the key alone and once with Shift.
    const uint32_t symbols[] = {symbol, symbol};
    xcb_change_keyboard_mapping(display_.connection(), 1, code, 2, symbols);
    display_.Move(0, 0);  // waits for the server
    act::Settle();
    client.Take();
    display_.Key(code, true);
    // Two calls are the key and its text.
    EXPECT_TRUE(Becomes([&] { return client.calls.size(); }, 2));
    EXPECT_EQ(client.Take(), told);
    display_.Key(code, false);
    EXPECT_TRUE(Becomes([&] { return client.calls.size(); }, 1));  // else it comes among the next key's
  }
}

// 100,000 short tasks at once, two seconds of work, and a user who types meanwhile.
TEST_F(DisplayTest, KeysDoNotWaitForALongQueue) {
  Recorder client;
  MakeShown(&client, {100, 100, 400, 300});
  // The second thread writes "sent" and this one "heard"; "sent" is read only after the join.
  std::vector<int64_t> sent, heard;
  client.heard = [&](const std::string& call) {
    if (call == "key+75") heard.push_back(TicksMs());
  };
  constexpr int kTasks = 100'000, kKeys = 40;
  // Needs no lock, as the tasks run on this thread, the one that also reads it.
  int left = kTasks;
  for (int i = 0; i < kTasks; ++i) {
    TaskRunner::Current()->Post([&left] {
      using Clock = std::chrono::steady_clock;
      // Turns without sleeping, so each task really takes up the thread: 100,000 times 20
      // microseconds are the two seconds.
      for (const auto end = Clock::now() + std::chrono::microseconds(20); Clock::now() < end;) {
      }
      --left;
    });
  }
  std::thread user([&] {
    // 40 keys at 10 ms each take about 0.4 seconds, so they fall into the time when the queue is
    // full.
    for (int i = 0; i < kKeys; ++i) {
      sent.push_back(TicksMs());
      display_.Key(kCodeK, true);
      display_.Key(kCodeK, false);
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
  });
  EXPECT_TRUE(Becomes([&] { return heard.size(); }, kKeys));
  // Tasks were still waiting when the last key had been heard: the keys did overtake them.
  EXPECT_GT(left, 0) << "the queue was too short to show anything";
  user.join();
  ASSERT_EQ(heard.size(), sent.size());
  std::vector<int64_t> waits;
  // Keys keep their order, so the n-th heard is the n-th sent.
  for (int i = 0; i < kKeys; ++i) waits.push_back(heard[i] - sent[i]);
  // Sorted, place 30 of 40 stands for what three quarters of the keys stay below, and the last is
  // the longest wait.
  std::ranges::sort(waits);
  RecordProperty("longest_ms", int(waits.back()));
  // A machine that is busy with other tests may hold up some. In a queue that lets no key through they wait for
  // seconds.
  EXPECT_LE(waits[kKeys * 3 / 4], 50);
  EXPECT_LE(waits.back(), 500);
  // The tasks hold a reference to "left", so they have to be done before the test returns.
  EXPECT_TRUE(Becomes([&] { return left; }, 0, 60000));
}

TEST_F(DisplayTest, HotkeysWorkEverywhereAndBelongToOneProgram) {
  int pressed = 0;
  ASSERT_TRUE(RegisterHotkey(1, 'K', {.ctrl = true}, [&] { ++pressed; }));
  const auto press = [&] {
    // The first round presses Control and then K, the second releases K and then Control. The
    // hotkey's key is thus struck while Control is down.
    for (const bool down : {true, false}) {
      display_.Key(down ? kCodeControl : kCodeK, down);
      display_.Key(down ? kCodeK : kCodeControl, down);
    }
  };
  press();
  EXPECT_TRUE(Becomes([&] { return pressed; }, 1));
  // X counts Num Lock as a modifier, and a grab holds for one exact set of them. The hotkey has to
  // work with the light on as well.
  display_.Key(kCodeNumLock, true);
  display_.Key(kCodeNumLock, false);
  press();
  EXPECT_TRUE(Becomes([&] { return pressed; }, 2));

  const auto grab = [&] {
    // X gives a key combination to one program at a time and answers others with an error. So this
    // tells, from the side of another program, whether the hotkey is taken.
    const auto cookie = xcb_grab_key_checked(display_.connection(), false, display_.root(), XCB_MOD_MASK_CONTROL,
                                             kCodeK, XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC);
    xcb_generic_error_t* error = xcb_request_check(display_.connection(), cookie);
    const bool refused = error;
    free(error);
    return !refused;
  };
  EXPECT_FALSE(grab());
  UnregisterHotkey(1);
  // Gives the release of the hotkey time to reach the server.
  act::Settle();
  EXPECT_TRUE(grab());
  // Now the test's own connection holds the combination, and the library has to report that it
  // could not get it.
  EXPECT_FALSE(RegisterHotkey(1, 'K', {.ctrl = true}, [] {}));
}

TEST_F(DisplayTest, AHotkeyFollowsItsLetterToAnotherLayout) {
  int pressed = 0, first = 0, second = 0;
  ASSERT_TRUE(RegisterHotkey(1, 'K', {.ctrl = true}, [&] { ++pressed; }));
  ASSERT_TRUE(RegisterHotkey(2, 'L', {.ctrl = true}, [&] { ++first; }));
  ASSERT_TRUE(RegisterHotkey(3, 'H', {.ctrl = true}, [&] { ++second; }));
  // H, J, K and L lie side by side on the keyboard, and their codes follow each other: 43 to 46.
  constexpr int kCodeBefore = kCodeK - 1, kCodeL = kCodeK + 1, kCodeH = kCodeK - 2;
  // Two symbols for each of two keys: the place of J now gives k, and the place of K gives j.
  const xcb_keysym_t swapped[] = {'k', 'K', 'j', 'J'};
  xcb_change_keyboard_mapping(display_.connection(), 2, kCodeBefore, 2, swapped);
  xcb_flush(display_.connection());
  const auto press = [&](int code) {
    for (const bool down : {true, false}) {
      display_.Key(down ? kCodeControl : code, down);
      display_.Key(down ? code : kCodeControl, down);
    }
  };
  // The program hears of the new layout in its own time. Until then a press may do nothing, so it
  // is repeated.
  const auto press_until = [&](int code, const int& heard) {
    return RunUntil([&] {
      press(code);
      return heard > 0;
    });
  };
  EXPECT_TRUE(press_until(kCodeBefore, pressed));
  ASSERT_TRUE(press_until(kCodeL, first));  // keys come in order: no earlier one is still on its way
  const int before = pressed;
  // Nothing can be awaited here, as nothing should happen. The H that follows closes the gap: once
  // it is heard, a K from the old place would have been counted, too.
  press(kCodeK);
  ASSERT_TRUE(press_until(kCodeH, second));
  EXPECT_EQ(pressed, before);
}

TEST_F(DisplayTest, KnowsTheScreen) {
  Recorder client;
  client.color = 0xFF2080C0;
  MakeShown(&client, {100, 100, 400, 300});
  Rect rect;
  const ImagePtr picture = CaptureScreen(&rect);
  ASSERT_TRUE(picture);
  EXPECT_EQ(rect, (Rect{0, 0, 1280, 800}));
  // Column 200 lies inside the window, column 401 to the right of its edge at 400.
  EXPECT_EQ(picture->pixels()[200 * 1280 + 200], 0xFF2080C0);
  EXPECT_NE(picture->pixels()[200 * 1280 + 401], 0xFF2080C0);
  EXPECT_EQ(GetForeignWindowAt({200, 200}), (Rect{100, 100, 400, 300}));
  // An empty rectangle stands for a place without a window.
  EXPECT_EQ(GetForeignWindowAt({500, 200}), Rect());
  EXPECT_FALSE(HasCompositor());

  display_.Move(5, 5);
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  EXPECT_GE(GetIdleMs(), 300);
  // Taken before the move, so the idle time cannot be longer than what has passed since. The 1 is
  // for rounding.
  const int64_t moved = TicksMs();
  display_.Move(6, 5);
  const int64_t idle = GetIdleMs();
  EXPECT_LE(idle, TicksMs() - moved + 1);
}

TEST_F(DisplayTest, AWindowHasRoomOnASmallerScreenAndComesBackWithTheLargeOne) {
  struct Follower : Recorder {
    WindowId id = 0;
    // Takes the proposed place, as a window does that follows a change of the screen.
    void OnScale(int, const Rect& proposed) override { SetRect(id, proposed); }
  };
  Follower large, moved, maximized, filling, cut_off;
  // Five ways to stand badly on 800x600: too large, beyond the corner, maximized, as large as the
  // screen without being maximized, and across the right edge even before.
  large.id = MakeShown(&large, {250, 100, 1250, 750});
  moved.id = MakeShown(&moved, {700, 500, 1000, 700});
  maximized.id = MakeShown(&maximized, {300, 300, 1200, 600});
  ShowWindow(maximized.id, Show::kMaximized);
  filling.id = MakeShown(&filling, {300, 200, 700, 500});
  SetRect(filling.id, {0, 0, 1280, 800});  // by hand
  cut_off.id = MakeShown(&cut_off, {1100, 100, 1400, 300});
  act::Settle();
  display_.ShrinkTo800x600();
  // 1000x650 does not fit, so the window shrinks to the whole screen. Those that do fit keep their
  // size and are only pushed in: 300 wide at the right edge means from 500 to 800.
  EXPECT_TRUE(Becomes([&] { return GetRect(large.id); }, Rect{0, 0, 800, 600}));
  EXPECT_EQ(GetRect(moved.id), (Rect{500, 400, 800, 600}));
  EXPECT_EQ(GetRect(filling.id), (Rect{0, 0, 800, 600}));
  EXPECT_EQ(GetRect(cut_off.id), (Rect{500, 100, 800, 300}));
  // Stands for a user who moves the window on the small screen. That place counts from now on, and
  // the old one is forgotten.
  SetRect(moved.id, {50, 60, 350, 260});
  display_.GrowBack();
  EXPECT_TRUE(Becomes([&] { return GetRect(large.id); }, Rect{250, 100, 1250, 750}));
  EXPECT_EQ(GetRect(moved.id), (Rect{50, 60, 350, 260})) << "where the user has put it meanwhile";
  EXPECT_EQ(GetRect(filling.id), (Rect{0, 0, 1280, 800}));
  // Back to exactly where it was, even though a part of it is outside of the screen there.
  EXPECT_EQ(GetRect(cut_off.id), (Rect{1100, 100, 1400, 300}));
  // The maximized window has kept the place it had before, through both changes of size.
  ShowWindow(maximized.id, Show::kRestore);
  EXPECT_TRUE(Becomes([&] { return GetRect(maximized.id); }, Rect{300, 300, 1200, 600}));
}

// The display tells of each size, and late: when a window shows, it may have heard only of the one before the last.
TEST_F(DisplayTest, AWindowShowsWhereItWasPutWhateverTheDisplayHasToldMeanwhile) {
  Recorder client;
  const WindowId id = CreateWindow(&client, {.rect = {0, 0, 500, 400}});
  const Rect place{60, 10, 360, 210};
  SetRect(id, place);
  act::Settle();
  // Another program resizes the window before it is shown, which stands for a late message about
  // an old size. At (60, 10), 500x400 gives {60, 10, 560, 410}, and the test waits until the
  // library believes it.
  const uint32_t size[] = {500, 400};
  xcb_configure_window(display_.connection(), GetWidget(id)->winId(),
                       XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, size);
  xcb_flush(display_.connection());
  ASSERT_TRUE(Becomes([&] { return GetRect(id); }, Rect{60, 10, 560, 410}));
  // Showing has to put the window where SetRect last wanted it, not where the late message says.
  ShowWindow(id, Show::kNormal);
  act::Settle();
  EXPECT_EQ(GetRect(id), place);
}

TEST_F(DisplayTest, AWindowIsFoundWithItsFrameUnlessItIsMaximised) {
  // The window belongs to the second connection, and so to another program. No window manager is
  // there, so the test writes the properties that one would set.
  xcb_connection_t* const connection = display_.connection();
  const xcb_window_t window = xcb_generate_id(connection);
  xcb_create_window(connection, XCB_COPY_FROM_PARENT, window, display_.root(), 100, 100, 300, 200, 0,
                    XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, 0, nullptr);
  xcb_map_window(connection, window);
  const auto set = [&](const char* name, xcb_atom_t type, const std::vector<uint32_t>& values) {
    xcb_change_property(connection, XCB_PROP_MODE_REPLACE, window, display_.Atom(name), type, 32, values.size(),
                        values.data());
    display_.Move(0, 0);  // waits for the server
  };
  // Ten pixels above the window itself, whose top is at 100. Only the frame reaches there.
  const Point on_title = {200, 90};
  set("_NET_FRAME_EXTENTS", XCB_ATOM_CARDINAL, {1, 2, 20, 4});
  // The widths of the frame are left, right, top, bottom: 100 - 1, 100 - 20, 400 + 2 and 300 + 4.
  EXPECT_EQ(GetForeignWindowAt(on_title), (Rect{99, 80, 402, 304}));
  set("_NET_WM_STATE", XCB_ATOM_ATOM,
      {display_.Atom("_NET_WM_STATE_MAXIMIZED_VERT"), display_.Atom("_NET_WM_STATE_MAXIMIZED_HORZ")});
  // The same point still finds the window, but the rectangle now leaves the frame out.
  EXPECT_EQ(GetForeignWindowAt(on_title), (Rect{100, 100, 400, 300}));
  set("_NET_WM_STATE", XCB_ATOM_ATOM, {display_.Atom("_NET_WM_STATE_HIDDEN")});
  EXPECT_EQ(GetForeignWindowAt(on_title), Rect());
}

// The menu goes before the display has answered.
TEST_F(DisplayTest, AWindowThatAMenuBringsForwardStaysActive) {
  Recorder owner, menu, other;
  const WindowId other_id = MakeShown(&other, {500, 100, 800, 300});
  const WindowId owner_id = MakeShown(&owner, {100, 100, 400, 300});
  const WindowId menu_id = CreateWindow(&menu, {.kind = WindowOptions::kTool, .owner = owner_id, .rect = {0, 0, 9, 9}});
  ShowWindow(menu_id, Show::kNormal);
  ASSERT_TRUE(RunUntil([&] { return GetFocusedWindow() == menu_id; }));
  // The order is that of a menu whose command activates another window and which then closes. The
  // end of the menu must not hand the focus back to its owner.
  ActivateWindow(other_id);
  DestroyWindow(menu_id);
  CaptureScreen(nullptr);  // waits for the server
  act::Settle();
  EXPECT_TRUE(RunUntil([&] { return GetFocusedWindow() == other_id; }));
}

// The display compares the times of those who ask for the focus.
// A window manager gives the focus to a new window that tells of a key.
TEST_F(DisplayTest, ABoxThatComesByItselfAsksForNoKeys) {
  Recorder box;
  const WindowId id = CreateWindow(&box, {.rect = {100, 100, 400, 300}});
  ShowWindow(id, Show::kNoActivate);
  act::Settle();
  xcb_get_property_reply_t* const time =
      xcb_get_property_reply(display_.connection(),
                             xcb_get_property(display_.connection(), false, GetWidget(id)->winId(),
                                              display_.Atom("_NET_WM_USER_TIME"), XCB_ATOM_CARDINAL, 0, 1),
                             nullptr);
  ASSERT_TRUE(time);
  // Four bytes, one value: the property is there. Were it missing, the length would be 0.
  EXPECT_EQ(xcb_get_property_value_length(time), 4);
  // By the convention of window managers, a time of 0 says that the window wants no focus when it
  // appears.
  EXPECT_EQ(*static_cast<uint32_t*>(xcb_get_property_value(time)), 0u);
  free(time);
}

TEST_F(DisplayTest, WhatCoversTheScreenTakesTheKeysBack) {
  Recorder client;
  const WindowId id = CreateWindow(&client, {.kind = WindowOptions::kTool, .rect = {0, 0, 1280, 800}});
  ShowWindow(id, Show::kNormal);
  ASSERT_TRUE(RunUntil([&] { return GetFocusedWindow() == id; }));
  display_.Move(5, 5);
  act::Settle();
  // Takes the focus away from the program by giving it to the root window, from the other
  // connection.
  xcb_set_input_focus(display_.connection(), XCB_INPUT_FOCUS_PARENT, display_.root(), XCB_CURRENT_TIME);
  xcb_flush(display_.connection());
  ASSERT_TRUE(Becomes([&] { return GetFocusedWindow(); }, 0));
  ActivateWindow(id);
  EXPECT_TRUE(RunUntil([&] { return GetFocusedWindow() == id; }));
}

// From one window to the other, with the pointer of a user, while tasks go on.
TEST_F(DisplayTest, DragsDataBetweenWindows) {
  Recorder source, target;
  const WindowId source_id = MakeShown(&source, {100, 100, 300, 300});
  const WindowId target_id = MakeShown(&target, {400, 100, 600, 300});
  SetAcceptsDrops(target_id, true);
  target.drop = DropEffect::kCopy;
  DropEffect effect = DropEffect::kNone;
  RunLoop loop;
  // The drag starts inside the window's own handling of the press. DragData returns only when the
  // drag is over, so the user has to go on from a timer that runs meanwhile.
  source.heard = [&](const std::string& call) {
    if (!call.starts_with("down")) return;
    int step = 0;
    Timer user;
    user.StartRepeating(20, [&] {
      // The button goes up once the target has heard of the data twice, which shows that it is
      // told again while the pointer moves over it.
      if (std::ranges::count(target.calls, "over dragged") > 1) return display_.Button(false);
      // Ten steps of 30 lead from 200 to 500, into the target. From then on x changes between 500
      // and 501, as a pointer at rest would send no more moves.
      display_.Move(++step <= 10 ? 200 + 30 * step : 500 + step % 2, 200);
    });
    effect = DragData(source_id, {.text = "dragged"}, nullptr, {});
    loop.Quit();
  };
  target.Take();
  display_.Move(200, 200);
  display_.Button(true);
  loop.Run();
  EXPECT_EQ(effect, DropEffect::kCopy);
  ASSERT_FALSE(target.calls.empty());
  // The drag takes over the pointer that the press had given to the source, and the source is told
  // so once.
  EXPECT_EQ(std::ranges::count(source.calls, "capture lost"), 1);
  EXPECT_GT(std::ranges::count(target.calls, "over dragged"), 1);
  EXPECT_EQ(target.calls.back(), "drop dragged");
}

// The side of the panel: it owns a selection, and icons ask it to take their windows in.
class Panel {
 public:
  explicit Panel(Display* display)
      : display_(display), connection_(display->connection()), window_(xcb_generate_id(connection_)) {
    // Tells window managers to leave this window alone.
    const uint32_t values[] = {1};
    xcb_create_window(connection_, XCB_COPY_FROM_PARENT, window_, display->root(), 0, 700, 100, 30, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_OVERRIDE_REDIRECT, values);
    xcb_map_window(connection_, window_);
    // Whoever owns this selection is the tray of the screen. It is taken before the announcement,
    // so that a program that hears of it finds the owner.
    xcb_set_selection_owner(connection_, window_, display_->Atom("_NET_SYSTEM_TRAY_S0"), XCB_CURRENT_TIME);
    // Tells programs that are already running that a tray has come. The message names the
    // selection and the window that owns it.
    xcb_client_message_event_t event = {XCB_CLIENT_MESSAGE, 32, 0, display->root(), display_->Atom("MANAGER"), {}};
    event.data.data32[1] = display_->Atom("_NET_SYSTEM_TRAY_S0");
    event.data.data32[2] = window_;
    xcb_send_event(connection_, false, display->root(), XCB_EVENT_MASK_STRUCTURE_NOTIFY,
                   reinterpret_cast<const char*>(&event));
    xcb_flush(connection_);
  }
  void End() {
    // The selection goes with its window, which is how icons learn that the panel has ended.
    xcb_destroy_window(connection_, window_);
    xcb_flush(connection_);
  }
  // True: an icon has come.
  bool TakeIcon() {
    // Looks at one event a call and drops those that are of no interest, so it has to be called
    // until it says true.
    xcb_generic_event_t* event = xcb_poll_for_event(connection_);
    if (!event) return false;
    const auto message = *reinterpret_cast<xcb_client_message_event_t*>(event);
    free(event);
    // The top bit only marks events that another program has sent and has to go before the
    // comparison.
    if ((message.response_type & 0x7F) != XCB_CLIENT_MESSAGE ||
        message.type != display_->Atom("_NET_SYSTEM_TRAY_OPCODE")) {
      return false;
    }
    const uint32_t size[] = {0, 0, 24, 24};
    // Takes the icon's window into the corner of the panel. The message carries its number in the
    // third value.
    xcb_reparent_window(connection_, message.data.data32[2], window_, 0, 0);
    // 0xF names the four values that follow: x, y, width and height.
    xcb_configure_window(connection_, message.data.data32[2], 0xF, size);
    xcb_map_window(connection_, message.data.data32[2]);
    xcb_flush(connection_);
    return true;
  }

 private:
  Display* const display_;
  xcb_connection_t* const connection_;
  const xcb_window_t window_;
};

TEST_F(DisplayTest, TrayIconHearsClicks) {
  // No panel runs yet. The icon is set all the same and has to appear by itself when one comes.
  EXPECT_FALSE(HasTray());
  const auto icon = Image::Make(24, 24);
  std::fill_n(icon->pixels(), 24 * 24, 0xFFFF0000);
  std::string heard;
  SetTrayIcon(icon, "Tip", {[&] { heard += "click "; }, [&] { heard += "double "; }, [&] { heard += "right "; }});
  EXPECT_FALSE(ShowTrayMessage("Title", "Text", 1000));

  Panel panel(&display_);
  EXPECT_TRUE(RunUntil([&] { return HasTray(); }));
  EXPECT_TRUE(RunUntil([&] { return panel.TakeIcon(); }));
  EXPECT_TRUE(RunUntil([&] {
    // The panel stands at (0, 700) and the icon of 24x24 in its corner, so (12, 712) is the icon's
    // middle. Its colour there shows that it is drawn, not just taken in.
    const ImagePtr picture = CaptureScreen(nullptr);
    return picture && picture->pixels()[712 * 1280 + 12] == 0xFFFF0000;
  }));
  display_.Move(12, 712);
  // 3 is the right button. The second press of the left one follows so quickly that it is told as
  // a double click, not as another click.
  for (const int button : {3, 1, 1}) {
    display_.Button(true, button);
    display_.Button(false, button);
  }
  EXPECT_TRUE(Becomes([&] { return heard; }, "right click double "));
  EXPECT_TRUE(ShowTrayMessage("Title", "Text", 1000));
}

TEST_F(DisplayTest, TrayIconHearsThatItsPanelHasEnded) {
  Panel panel(&display_);
  ASSERT_TRUE(RunUntil([&] { return HasTray(); }));
  int gone = 0;
  SetTrayIcon(Image::Make(24, 24), "Tip", {.tray_gone = [&] { ++gone; }});
  panel.End();
  EXPECT_TRUE(Becomes([&] { return gone; }, 1));
  EXPECT_FALSE(HasTray());
}

// A panel on the session bus, which asks the icon for its menu.
class BusPanel {
 public:
  bool HasIcon() const { return has_icon_; }
  // The answer in words.
  std::string AskMenu(const std::string& call) const {
    // The menu is asked for through a separate program, by the bus name under which the icon came.
    const std::string command = "dbus-send --print-reply --dest=" + icon_ + " /MenuBar com.canonical.dbusmenu." + call;
    // This thread's loop has to answer the question, so it may not stand still for it. Another
    // thread waits for the program, while Becomes keeps the loop turning.
    auto asking = std::async(std::launch::async, [&] {
      std::string answer(65536, '\0');
      FILE* const output = popen(command.c_str(), "r");
      answer.resize(fread(answer.data(), 1, answer.size(), output));
      pclose(output);
      return answer;
    });
    EXPECT_TRUE(Becomes([&] { return asking.wait_for(std::chrono::seconds(0)); }, std::future_status::ready));
    return asking.get();
  }

 private:
  // Plays the service with which icons register. It says that a host is there, describes itself
  // with the one property needed for that, and takes a single icon; other calls get -1.
  int Answer(sd_bus_message* call) {
    if (sd_bus_message_is_method_call(call, nullptr, "Get")) return sd_bus_reply_method_return(call, "v", "b", 1);
    if (sd_bus_message_is_method_call(call, nullptr, "Introspect")) {
      return sd_bus_reply_method_return(call, "s", R"(<node><interface name="org.kde.StatusNotifierWatcher">
          <property name="IsStatusNotifierHostRegistered" type="b" access="read"/></interface></node>)");
    }
    if (!sd_bus_message_is_method_call(call, nullptr, "RegisterStatusNotifierItem") || has_icon_) return -1;
    icon_ = sd_bus_message_get_sender(call);
    // Set after the name, so whoever sees true on another thread finds the name complete.
    has_icon_ = true;
    return sd_bus_reply_method_return(call, "");
  }

  std::string icon_;
  std::atomic<bool> has_icon_ = false;
  // The last member, so the fields that Answer uses exist before the first call and are still
  // there at the last.
  BusService service_{"org.kde.StatusNotifierWatcher", [this](sd_bus_message* call) { return Answer(call); }};
};

TEST(BusPanelTest, GetsTheMenuAsItIsWhenItOpens) {
  // Display switches the session bus off in the environment, so the test's own bus comes after it.
  // The panel must be there before the loop, which looks for a tray.
  const Display display;
  const OwnBus bus;
  BusPanel panel;
  const ExitManager exit_manager;
  const DesktopLoop loop;
  ASSERT_TRUE(HasTray());
  std::string text = "Lock", chosen;
  // The action keeps a copy of the label it was made with, so "chosen" tells from which state of
  // the menu the clicked item came.
  const auto make_menu = [&] { return std::vector<TrayMenuItem>{{text, [&chosen, text] { chosen = text; }}}; };
  SetTrayIcon(Image::Make(24, 24), "Tip", {.menu = make_menu});
  ASSERT_TRUE(RunUntil([&] { return panel.HasIcon(); }));
  const std::string get_layout = "GetLayout int32:0 int32:1 array:string:label";
  EXPECT_NE(panel.AskMenu(get_layout).find("\"Lock\""), std::string::npos);

  text = "Unlock";
  // The panel's notice that the menu is about to open. On it the menu is made anew, and the layout
  // asked for next has the new label.
  panel.AskMenu("AboutToShow int32:0");
  const std::string layout = panel.AskMenu(get_layout);
  ASSERT_NE(layout.find("\"Unlock\""), std::string::npos) << layout;
  // The last int32 in the printed answer is the number of the one item; atoi stops behind its
  // digits.
  const int item = atoi(layout.c_str() + layout.rfind("int32 ") + strlen("int32 "));
  panel.AskMenu("Event int32:" + std::to_string(item) + " string:clicked variant:int32:0 uint32:0");
  EXPECT_TRUE(Becomes([&] { return chosen; }, "Unlock"));
}

// Else it would go on showing the user's files beside a locked client.
TEST(PortalTest, ADialogOfTheDesktopGoesWithOurs) {
  const Display display;
  const OwnBus bus;
  std::atomic<bool> closed = false;
  // Plays the desktop's portal: it accepts a request for a dialog and gives it a path, but tells
  // no choice. So the dialog stays open until somebody closes it.
  const BusService portal("org.freedesktop.portal.Desktop", [&](sd_bus_message* call) {
    const std::string_view member = sd_bus_message_get_member(call), path = sd_bus_message_get_path(call);
    constexpr char kFolder[] = "/org/freedesktop/portal/desktop/request/1_1";
    // Stands for the version of the interface, the property that is asked for first.
    if (member == "Get") return sd_bus_reply_method_return(call, "v", "u", 4);
    if (member == "OpenFile") return sd_bus_reply_method_return(call, "o", (std::string(kFolder) + "/qt7").c_str());
    if (member == "Introspect") return sd_bus_reply_method_return(call, "s", "<node><node name=\"qt7\"/></node>");
    if (member != "Close") return -1;
    // Counts only if it is the path given out for the dialog that is closed.
    closed = path.ends_with("/qt7");
    return sd_bus_reply_method_return(call, "");
  });
  const ExitManager exit_manager;
  const DesktopLoop loop;
  bool answered = false;
  ShowFileDialog(0, {.kind = FileDialogOptions::kFolder, .title = "T"},
                 [&](const std::vector<std::string>& paths) { answered = paths.empty(); });
  act::Settle();
  EXPECT_FALSE(closed);
  CloseDialogs(0);
  // Both sides have to end: our caller gets its empty answer, and the desktop is told to take its
  // dialog away.
  EXPECT_TRUE(RunUntil([&] { return answered && closed; }));
}

TEST_F(DisplayTest, NoDragBeginsAfterTheButtonIsReleased) {
  Recorder source;
  const WindowId id = MakeShown(&source, {100, 100, 300, 300});
  RunLoop loop;
  bool waited = false;
  TaskRunner::Current()->Post([&] {
    // Goes off in the first loop that turns. If DragData waited for a user, the timer would run
    // inside it and betray that. It ends with this task, so later it cannot fire.
    Timer user;
    user.Start(0, [&] {
      waited = true;
      loop.Quit();
    });
    EXPECT_EQ(DragData(id, {.text = "dragged"}, nullptr, {}), DropEffect::kNone);
    loop.Quit();
  });
  loop.Run();
  EXPECT_FALSE(waited);
}

// Else the loop would wait for a user who may hold the button for ever.
TEST_F(DisplayTest, QuittingALoopCallsTheDragInItOff) {
  Recorder source;
  const WindowId id = MakeShown(&source, {100, 100, 300, 300});
  // Starts with a value that a cancelled drag does not give, so the check at the end means
  // something.
  DropEffect effect = DropEffect::kCopy;
  RunLoop loop;
  source.heard = [&](const std::string& call) {
    if (!call.starts_with("down")) return;
    // Runs while DragData waits, since the button is not released in this test. Run can return
    // only after DragData has, so a drag that went on would hang the test.
    TaskRunner::Current()->PostDelayed(50, [&] { loop.Quit(); });
    effect = DragData(id, {.text = "dragged"}, nullptr, {});
  };
  display_.Move(200, 200);
  display_.Button(true);
  loop.Run();
  EXPECT_EQ(effect, DropEffect::kNone);
}

}  // namespace
}  // namespace test
