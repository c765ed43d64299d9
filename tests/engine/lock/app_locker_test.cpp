/*
 * Runs the application lock against real profiles in a temporary folder, with a fake desktop that
 * counts requests for the unlock window and reports an idle time the test sets. A test first
 * stores a lock through one client, lets that client end, and opens the same profile again to see
 * what a restart finds. The locker is reached through its singleton, so a client has to exist and
 * Start has to run before a test asks about the lock. Two tests run the whole Application instead,
 * to see what the lock holds back during startup.
 */
#include "engine/lock/app_locker.h"
#include "tests/engine_harness/fake_services.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <unistd.h>

#include <thread>

#include "engine/accounts/account_life_span.h"
#include "engine/application/application.h"
#include "engine/lock/shortcut_manager.h"
#include "model/cache/accounts.h"
#include "shared/channel_name.h"
#include "shared/paths.h"
#include "shared/security.h"
#include "tests/engine/offline_account.h"

namespace qx {
namespace {

class AppLockerTest : public testing::Test {
 protected:
  // The runtime folder moves into the temporary profile, apart from that of a client the user may
  // be running. profile_ is a member and therefore ready before this body runs.
  AppLockerTest() { setenv("XDG_RUNTIME_DIR", profile_.path().c_str(), 1); }

  static AppLocker* Locker() { return AppLocker::GetInstance(); }
  AppLockerDesktop MakeDesktop() {
    // Both callbacks read the fixture through this, so a test can change idle_ms_ after Start and
    // the locker sees the new value when it next asks.
    return {.show_unlock_window = [this] { ++asked_; }, .idle_ms = [this] { return idle_ms_; }};
  }
  void Start() {
    Locker()->SetDesktop(MakeDesktop());
    EXPECT_TRUE(Locker()->Start());
  }
  // A client with an account and a code, which ends unlocked.
  void SetUpLockedProfile() {
    // The client lives until the end of this function. The next client on the same profile
    // therefore knows the lock from what was stored.
    test::Client client(profile_.path());
    Start();
    test::AddOfflineAccount(&client);
    ASSERT_TRUE(Locker()->EnableLock("1234"));
    ASSERT_FALSE(Locker()->IsLocked());
  }
  int RunApplication(Frontend frontend) {
    // Declared first, so it is destroyed after the Application, which is a temporary of the return
    // statement.
    const platform::ExitManager exit_manager;
    shared::RegisterPathProvider(profile_.path());
    return Application(std::move(frontend), test::MakeFakeServices()).Run();
  }

  const test::TemporaryFolder profile_;
  int asked_ = 0;
  int64_t idle_ms_ = 0;
};

TEST_F(AppLockerTest, WrongCodesAreCountedAlsoWhenTheClientIsKilled) {
  SetUpLockedProfile();
  {
    // Three wrong codes go in by three different ways: unlocking, checking an empty code and
    // switching the lock off. All of them must add to the same count.
    test::ClientProcess guesser(profile_.path(), [this](test::Client& client) {
      Start();
      Locker()->Unlock("0000", nullptr);
      Locker()->VerifyCode("", nullptr);
      Locker()->DisableLock("12345", nullptr);
      // The count has to be written before the parent hears of the step, because the parent kills
      // this process right after that.
      test::AwaitDatabase(&client);
      client.TellStep();
      // Sleeps until the kill, so that no orderly shutdown gets a chance to save the count.
      pause();
    });
    ASSERT_TRUE(guesser.WaitForSteps(1));
    guesser.Kill();
  }
  {
    test::Client client(profile_.path());
    Start();
    int failures = 0;
    EXPECT_FALSE(Locker()->Unlock("4321", &failures));
    // Three failures from the killed process and the one just made: 3 + 1 = 4.
    EXPECT_EQ(failures, 4);
    // While locked, the code can be neither changed nor set anew, or a passer-by could choose his
    // own.
    EXPECT_FALSE(Locker()->ChangeCode("4321") || Locker()->ChangeCode("") || Locker()->EnableLock("4321"));
    EXPECT_TRUE(Locker()->IsLocked());
    EXPECT_TRUE(Locker()->Unlock("1234", &failures));
    EXPECT_FALSE(Locker()->IsLocked());
  }
  {
    test::Client client(profile_.path());
    Start();
    // Unlocking lasts for one run: the next client starts locked again, but the right code has set
    // the stored count back to 0.
    EXPECT_TRUE(Locker()->IsLocked());
    EXPECT_EQ(Locker()->GetFailedTrials(), 0);
    EXPECT_TRUE(Locker()->DisableLock("1234", nullptr));
  }
  test::Client client(profile_.path());
  Start();
  EXPECT_FALSE(Locker()->IsEnabled() || Locker()->IsLocked());
}

// Who has a copy of the data, and the keys that come with every client, does not learn it.
TEST_F(AppLockerTest, ACodeIsKnownOnlyWhereItWasSet) {
  // Changes just the last setting, the computer, and leaves the other three alone. This plays the
  // part of a profile copied to another machine.
  const auto be_at = [](const char* computer) {
    shared::SetEncryptorSettings({"salt", "password", "0123456789ABCDEF", computer});
  };
  test::Client client(profile_.path());
  Start();
  test::AddOfflineAccount(&client);
  be_at("S-1-5-here");
  const std::string earlier = shared::EncryptWithFixedKey("1234");  // as earlier versions did
  // Loads a record sealed with the fixed key alone. It still opens with the right code.
  Locker()->Load({.state = AppLockRecord::kLocked, .sealed_code = earlier});
  EXPECT_FALSE(Locker()->Unlock("4321", nullptr));
  EXPECT_TRUE(Locker()->Unlock("1234", nullptr));
  const std::string stored = client.OnDb([] { return AppLocker::ReadLockRecord().sealed_code; });
  // After that unlock the stored code has been sealed anew: the fixed key no longer opens it,
  // which gives an empty string.
  EXPECT_EQ(shared::DecryptWithFixedKey(stored), "");

  be_at("S-1-5-elsewhere");
  // On the other computer even the right code fails, and CanCheckCode tells this apart from a
  // wrong code.
  EXPECT_FALSE(Locker()->CanCheckCode() || Locker()->VerifyCode("1234", nullptr));
  be_at("S-1-5-here");
  EXPECT_TRUE(Locker()->CanCheckCode() && Locker()->VerifyCode("1234", nullptr));
}

// Removes the single account and starts again without any. The lock then has nothing to guard, but
// it must return together with the account.
TEST_F(AppLockerTest, AStartWithoutAccountsDoesNotPassIt) {
  SetUpLockedProfile();
  int64_t account = 0;
  {
    test::Client client(profile_.path());
    Start();
    ASSERT_TRUE(Locker()->Unlock("1234", nullptr));
    account = cache::GetAccountIds().at(0);
    AccountLifeSpan::DoRemove(account, false, client.Expect<std::function<void(bool)>>());
  }
  test::Client client(profile_.path());
  EXPECT_FALSE(Locker()->Start());  // nothing could ask when the account is back
  // This time with a desktop, so the locker accepts the start.
  Start();
  EXPECT_FALSE(Locker()->IsLocked());
  const auto activated = client.Expect<std::function<void(bool)>>();
  // Activating the removed account brings back data worth guarding, so the client must be locked
  // as soon as the activation has succeeded.
  AccountLifeSpan::DoActive(account, activated);
  ASSERT_TRUE(std::get<0>(activated.Wait()));
  EXPECT_TRUE(Locker()->IsLocked());
}

// While the client waits for its code, a second process start passes it a file to open. The file
// may be opened only after the right code, and the order of the words in heard proves it.
TEST_F(AppLockerTest, ASecondStartWaitsForTheCode) {
  SetUpLockedProfile();
  std::thread second;
  std::string heard;
  Frontend frontend;
  frontend.get_lock_desktop = [&] {
    return AppLockerDesktop{.show_unlock_window = [&] {
      heard += "asked ";
      Locker()->Unlock("0000", nullptr);
      // The right code comes in a later task, not inside the callback, so the wrong one has been
      // dealt with by then and the window request has returned.
      shared::PostTaskToMain([&] {
        heard += "unlocked ";
        Locker()->Unlock("1234", nullptr);
      });
    }};
  };
  frontend.start_ui = [&] {
    EXPECT_TRUE(Locker()->IsLocked());
    // Sends from a thread of its own, so start_ui can return and the main loop can run whatever
    // Send waits for.
    second = std::thread([] { platform::InstanceChannel::Send(shared::kInstanceChannelName, "quorvane /a.eml"); });
  };
  frontend.windows.open_file = [&](const std::string& file) {
    heard += file;
    // Ends Run, which returns 0. If the file never arrived, the test would not come to an end.
    Application::GetCurrent()->Quit();
    return true;
  };
  EXPECT_EQ(RunApplication(frontend), 0);
  // The thread must be joined before its object is destroyed, or the program would terminate.
  second.join();
  EXPECT_EQ(heard, "asked unlocked /a.eml");
}

// Collects the handlers that the manager registers and calls them by hand, as a desktop would on a
// key press.
TEST_F(AppLockerTest, HotkeysDoNotPassIt) {
  SetUpLockedProfile();
  test::Client client(profile_.path());
  Start();
  std::map<int, std::function<void()>> keys;
  std::string heard;
  ShortcutManager::GetInstance()->SetHotkeyWindow({
      .register_hotkey = [&](int id, int, platform::Modifiers, auto pressed) { return bool(keys[id] = pressed); },
      .unregister_hotkey = [&](int id) { keys.erase(id); },
      .pressed = [&](int shortcut) { heard += std::to_string(shortcut); },
      .show_main_window = [&] { heard += "shown "; },
  });
  keys.at(kShortcutScreenShot)();
  keys.at(kShortcutShowMainWindow)();
  // Both presses together ask for the code once.
  EXPECT_EQ(asked_, 1);
  Locker()->Unlock("1234", nullptr);
  // Locks again at once. The request to show the main window is still waiting and must look at the
  // lock when its turn comes, not rely on the unlock that woke it.
  Locker()->Lock();  // before what has waited could run
  test::AwaitDatabase(&client);
  EXPECT_EQ(heard, "");
  Locker()->Unlock("1234", nullptr);
  test::AwaitDatabase(&client);
  keys.at(kShortcutScreenShot)();
  // "shown " is the request that waited through both locks. The 7 comes from the press just made;
  // the screenshot pressed while locked has left nothing behind.
  EXPECT_EQ(heard, "shown 7");
}

// Without a desktop nobody could enter a code, so setting, changing and locking are refused. A
// profile that is already locked must not open either: the application gives a reason and returns
// 1 before any window starts.
TEST_F(AppLockerTest, WithoutItsWindowItIsNeitherSetNorPassed) {
  {
    test::Client client(profile_.path());
    test::AddOfflineAccount(&client, "li@example.org");
    EXPECT_TRUE(Locker()->Start());
    EXPECT_FALSE(Locker()->EnableLock("1234") || Locker()->ChangeCode("1234"));
    Locker()->Lock();
    EXPECT_FALSE(Locker()->IsLocked());
  }
  SetUpLockedProfile();
  std::string reason;
  Frontend frontend;
  frontend.start_ui = [] { ADD_FAILURE() << "A window opened"; };
  frontend.show_failure = [&](const std::string& text) { reason = text; };
  EXPECT_EQ(RunApplication(frontend), 1);
  EXPECT_TRUE(reason.starts_with("邮箱已加锁")) << reason;
  test::Client client(profile_.path());
  Start();
  // The refused run has changed nothing: the lock is still there and takes the same code.
  EXPECT_TRUE(Locker()->IsLocked() && Locker()->Unlock("1234", nullptr));
}

TEST_F(AppLockerTest, LocksWhenTheUserIsAwayAndThereAreAccounts) {
  const char* words[] = {"quorvane", "--auto-lock-timeout=10"};
  platform::CommandLine::Start(2, words);
  test::Client client(profile_.path());
  Start();
  // The 10 seconds from the command line are raised to 30.
  EXPECT_EQ(Locker()->idle_timeout_seconds(), 30);
  idle_ms_ = 60'000;
  ASSERT_TRUE(Locker()->EnableLock("1234"));
  // An idle time of 60 seconds is long past the limit, but there is no account yet and so nothing
  // to lock.
  EXPECT_FALSE(Locker()->IsLocked());

  // Has to be set before the account is added, because the old 60,000 ms would lock at once. The
  // limit is 30 s = 30,000 ms, so 29,999 stays open and 30,000 locks.
  idle_ms_ = 29'999;  // it looks again and again
  const int64_t account = test::AddOfflineAccount(&client);
  EXPECT_FALSE(test::RunUntil([] { return Locker()->IsLocked(); }, 20));
  idle_ms_ = 30'000;
  EXPECT_TRUE(test::RunUntil([] { return Locker()->IsLocked(); }));

  bool ran = false;
  Locker()->RunWhenUnlocked([&] { ran = true; });
  // With the last account gone the lock opens by itself and runs what was waiting for it.
  AccountLifeSpan::DoRemove(account, false, {});
  EXPECT_TRUE(test::RunUntil([&] { return ran; }));
  EXPECT_FALSE(Locker()->IsLocked());
}

}  // namespace
}  // namespace qx
