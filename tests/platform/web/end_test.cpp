/*
 * Checks that stopping the engine closes the views that are left and ends its processes. Two tests
 * call StopEngine in their own process, with a script still running, and use the views afterwards.
 * The last runs this program again as a child, to see from outside how it ends.
 */
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/web/web_engine.h"
#include "tests/platform/web/browser.h"

using test::Browser;

namespace {

constexpr char kMark[] = "QUORVANE_TEST_MARK";  // names a file for the process that the last test starts

TEST(End, ClosesViewsThatTheirOwnersForget) {
  test::AddPage("page", "<p id=text>here</p>");
  auto* forgotten = new Browser;
  ASSERT_TRUE(forgotten->Open(test::PageUrl("page")));
  Browser login({.profile = platform::web::WebProfile::MakePrivate("")});
  ASSERT_TRUE(login.Open("about:blank"));
  // The script never ends by itself, so its callback can only come from the stop, and without a
  // result.
  forgotten->view->RunScript("for (;;);", [](bool ok, const std::string&) { EXPECT_FALSE(ok); });
  platform::web::StopEngine();
  forgotten->view->Load(test::PageUrl("page"));
  EXPECT_EQ(forgotten->Eval("text.textContent"), "failed");
  EXPECT_FALSE(platform::web::WebProfile::Own());
  if (const char* mark = getenv(kMark)) test::WriteText(mark, "done");
}

TEST(End, AViewThatIsMadeMeanwhileGetsNoPage) {
  Browser first;
  const auto profile = platform::web::WebProfile::MakePrivate("");
  ASSERT_TRUE(first.Open("about:blank"));
  std::optional<Browser> late;
  // StopEngine gives up the endless script and so runs this callback, which makes a view in the
  // midst of the stop.
  first.view->RunScript(
      "for (;;);", [&](bool, const std::string&) { late.emplace(platform::web::WebViewOptions{.profile = profile}); });
  platform::web::StopEngine();
  ASSERT_TRUE(late);
  EXPECT_TRUE(late->view->ScreenRect().empty());
  EXPECT_EQ(late->Eval("'text'"), "failed");
}

TEST(End, LeavesNoProcessBehind) {
  const std::string mark = test::EngineFolder() + "/mark";
  const pid_t child = fork();
  if (child == 0) {
    setpgid(0, 0);  // the engine's helpers stay in the group
    setenv(kMark, mark.c_str(), 1);
    execl("/proc/self/exe", "platform_web_test", "--gtest_filter=End.ClosesViews*", nullptr);
    // Reached only when execl fails; 127 then fails the check of the exit status.
    _exit(127);
  }
  ASSERT_GT(child, 0);
  int status = -1;
  ASSERT_TRUE(test::RunUntil([&] { return waitpid(child, &status, WNOHANG) == child; }, 60000));
  EXPECT_TRUE(WIFEXITED(status)) << "ended by signal " << WTERMSIG(status);
  EXPECT_EQ(WEXITSTATUS(status), 0);
  // A filter that matches no test also exits with 0; the mark proves that the test ran to its end.
  EXPECT_EQ(test::ReadText(mark), "done");
  // Signal 0 only asks whether the group still has a process.
  EXPECT_TRUE(test::RunUntil([&] { return kill(-child, 0) != 0; })) << "helpers are left";
  kill(-child, SIGKILL);
}

}  // namespace
