/*
 * Checks which window a command line ends up in. MakeWindows gives the StartupCommandExecuter
 * hooks that pretend certain windows are open and write each request they accept into one string;
 * the tests compare it as a whole, so the order and any superfluous call count too. The last test
 * goes through StartupCommandHost, where the command of another start is kept until Open is
 * called.
 */
#include "engine/application/startup_command.h"
#include "tests/engine_harness/fake_services.h"

#include <gtest/gtest.h>

#include <thread>

#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/settings/services.h"
#include "platform/base/run_loop.h"
#include "shared/channel_name.h"
#include "tests/support/test_support.h"

namespace qx {
namespace {

// Writes down what was asked of the windows. `open`: the names of those that are.
StartupCommandWindows MakeWindows(std::string* asked, const std::string& open) {
  // Looks for the name anywhere in the text, so a name that is part of another one would count as
  // open as well.
  const auto has = [=](const std::string& name) { return open.find(name) != std::string::npos; };
  // Notes the request only if the window is open and returns whether it was, which lets the
  // executer fall back to something else. The hook for the login has no such condition.
  const auto ask = [=](const std::string& window, const std::string& what) {
    if (has(window)) *asked += what + " ";
    return has(window);
  };
  // The hooks keep copies of the names but write through the pointer, so the string behind asked
  // must outlive them.
  return {.activate = [=](const std::string& name) { return ask(name, name); },
          .show_login = [=] { *asked += "login "; },
          .show_main_window = [=] { return ask("Main", "main"); },
          .write_mail_with_attachments =
              [=](const std::vector<std::string>& files) {
                return ask("Main", "attach:" + std::to_string(files.size()) + files.back());
              },
          .open_file = [=](const std::string& file) { return ask("Main", "open:" + file); },
          .write_mail_to = [=](const std::string& mailto) { return has("Mailbox") && ask("Main", mailto); }};
}

TEST(StartupCommandTest, FurtherStartsReachTheirWindow) {
  const platform::ExitManager exit_manager;
  test::FakeServices::Install();
  // The rows share one cache and an added account stays in it, so the rows without an account must
  // come first. With an account, a mailto without the Mailbox falls back to the main window, a
  // file beside --check-for-update is ignored, and with no window open nothing is asked, not even
  // a login. In attach:2/b, 2 is the number of files and /b the last of them.
  const struct {
    bool has_account;
    const char *words, *open, *asked;
  } cases[] = {
      {false, "", "", "login "},
      {false, "/a.eml", "TavikLoginWindow", "TavikLoginWindow "},
      {true, "", "Main", "main "},
      {true, "--send-as-attachment /a /b", "Main", "attach:2/b "},
      {true, "/a.eml /b.eml", "Main", "open:/a.eml "},
      {true, "MailTo:li@example.com", "Main Mailbox", "MailTo:li@example.com "},
      {true, "mailto:li@example.com", "Main", "main "},
      {true, "--check-for-update /a.eml", "Main", "main "},
      {true, "/a.eml", "", ""},
      {true, "", "Main LoadMailDataWindow", "LoadMailDataWindow "},
  };
  for (const auto& [has_account, words, open, asked] : cases) {
    entity::AccountInfo account;
    account.meta.id = 1;
    if (has_account) cache::GetCacheManager()->AddAccountCache(account);
    std::string heard;
    StartupCommandExecuter(MakeWindows(&heard, open))
        .Execute(platform::CommandLine::Parse(std::string("quorvane ") + words));
    EXPECT_EQ(heard, asked) << words << " with " << open;
  }
}

TEST(StartupCommandTest, DuringAMigrationNobodyIsAskedToLogIn) {
  const platform::ExitManager exit_manager;
  const test::FakeServices services = test::FakeServices::Install();
  services.import->running = true;
  std::string heard;
  // The same windows as in the last row of the table, but while an import runs the main window is
  // asked and not LoadMailDataWindow, although no account was added.
  const StartupCommandExecuter executer(MakeWindows(&heard, "Main LoadMailDataWindow"));
  executer.Execute(platform::CommandLine::Parse("quorvane"));
  executer.Execute(platform::CommandLine::Parse("quorvane /a.eml"));
  EXPECT_EQ(heard, "main open:/a.eml ");
}

TEST(StartupCommandTest, ACloudAccountWithAddressesNeedsNoLogin) {
  const platform::ExitManager exit_manager;
  test::FakeServices::Install();
  std::string heard;
  const StartupCommandExecuter executer(MakeWindows(&heard, "Main TavikLoginWindow"));
  // A binding without addresses still leads to show_login, even with TavikLoginWindow open. The
  // address added below makes the difference.
  cache::GetAppCloudCache()->SetBinding(1, {.openid = "li"});
  executer.Execute(platform::CommandLine("quorvane"));
  cache::GetAppCloudCache()->AddRelateEmails({"li@example.com"});
  executer.Execute(platform::CommandLine("quorvane"));
  EXPECT_EQ(heard, "login main ");
}

TEST(StartupCommandTest, WaitsForTheFirstWindow) {
  const platform::ExitManager exit_manager;
  test::FakeServices::Install();
  const test::TemporaryFolder folder;
  const test::Environment environment({{"XDG_RUNTIME_DIR", folder.path()}});
  const platform::PlainLoop loop;
  std::string heard;
  StartupCommandHost host(MakeWindows(&heard, "EntranceWindow"));
  ASSERT_TRUE(host.Create());
  // A second host gets no channel while the first one has it.
  EXPECT_FALSE(StartupCommandHost({}).Create());
  std::atomic<bool> taken = false;
  // Sending from a thread of its own leaves this one free to run the loop in which the host takes
  // the command. Nothing before the join may leave the test early, since a std::thread destroyed
  // unjoined ends the process.
  std::thread sender(
      [&] { taken = platform::InstanceChannel::Send(shared::kInstanceChannelName, "quorvane") == true; });
  EXPECT_TRUE(test::RunUntil([&] { return taken.load(); }));
  sender.join();
  // A condition that stays false makes this a wait of 20 ms with the loop running, in which a
  // command carried out too early would show.
  test::RunUntil([] { return false; }, 20);
  EXPECT_EQ(heard, "");
  host.Open();
  EXPECT_EQ(heard, "EntranceWindow ");
}

}  // namespace
}  // namespace qx
