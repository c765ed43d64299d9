/*
 * Checks how requests for pages of the own scheme are answered. The tests put functions into
 * Pages() under a path; a request reaches its function as a shared pointer, which can be answered
 * at once, from a file, on another thread, later or not at all. What came of it is read from the
 * page by script, or from variables that the functions fill.
 */
#include "platform/base/worker_pool.h"
#include "tests/platform/web/browser.h"
#include "tests/platform/web/http_server.h"
#include "tests/support/becomes.h"

using platform::web::SchemeRequestPtr;
using test::Browser;

namespace {

// Fetches an address and gives "<status> <length> <last bytes>" to window.got.
constexpr char kFetchingPage[] = R"(<script>
  window.get = path => {
    window.got = '';
    const request = new XMLHttpRequest;
    request.open('GET', path);
    request.onload = () => got = request.status + ' ' + request.responseText.length + ' ' + request.responseText.slice(-4);
    request.onerror = () => got = 'error';
    request.send();
  };
</script>)";

TEST(Scheme, ShowsLargePages) {
  std::string page;
  while (page.size() < 6'000'000) page.append("<p>").append(20'000, 'm').append("</p>\n");
  // Each round adds 3 + 20,000 + 5 = 20,008 characters, so 300 rounds give 6,002,400. The marker
  // stands at the very end, so finding it shows that the whole page came.
  test::AddPage("large", page.append("<p id=last>the end</p>"));
  Browser browser;
  ASSERT_TRUE(browser.Open(test::PageUrl("large")));
  EXPECT_EQ(browser.status, 200);
  EXPECT_EQ(browser.Eval("last.textContent"), "the end");
  browser.view->Reload();
  ASSERT_TRUE(test::Becomes([&] { return browser.loads; }, 2, 60000));
  EXPECT_EQ(browser.Eval("last.textContent"), "the end");
}

TEST(Scheme, AnswersInEveryWay) {
  const std::string file = test::EngineFolder() + "/file.bin";
  std::string text(30'000'000, 'x');
  // 30,000,000 letters and "done" make the 30000004 expected below, and the last four show that
  // the end came through.
  test::WriteText(file, text.append("done"));
  test::AddPage("start", kFetchingPage);
  std::string initiator;
  test::Pages()["file"] = [&](const SchemeRequestPtr& request) {
    initiator = request->initiator();
    request->AnswerFile("text/plain", file);
  };
  test::Pages()["missing file"] = [&](const SchemeRequestPtr& request) {
    request->AnswerFile("text/plain", file + "x");
  };
  test::Pages()["pool"] = [](const SchemeRequestPtr& request) {
    // The copy in the task keeps the request alive until the pool gets to it. "from the pool" has
    // 13 characters.
    platform::WorkerPool::Post([request] { request->Answer("text/plain", "from the pool"); });
  };
  // The request goes away on a thread of the pool without an answer; the page must get an error,
  // not wait forever.
  test::Pages()["dropped"] = [](const SchemeRequestPtr& request) { platform::WorkerPool::Post([request] {}); };
  test::Pages()["denied"] = [](const SchemeRequestPtr& request) { request->Denied(); };

  Browser browser;
  ASSERT_TRUE(browser.Open(test::PageUrl("start")));
  for (const auto& [path, result] : std::map<std::string, std::string>{{"file", "200 30000004 done"},
                                                                       {"missing%20file", "error"},
                                                                       {"pool", "200 13 pool"},
                                                                       {"dropped", "error"},
                                                                       {"denied", "error"},
                                                                       {"unknown", "error"}}) {
    // get() empties window.got before it sends, so WaitFor cannot take the result of the round
    // before for this one.
    browser.Eval("get('/" + path + "'); ''");
    EXPECT_TRUE(browser.WaitFor("got", result)) << path;
  }
  EXPECT_EQ(initiator, "quorvane://webui");
}

TEST(Scheme, TellsWhoAsksAndWhenNobodyWaits) {
  std::map<std::string, std::string> initiators;
  SchemeRequestPtr slow;
  test::AddPage("start", R"(<iframe sandbox srcdoc="<img src='quorvane://webui/stranger'>"></iframe><img src=/slow>)");
  test::Pages()["stranger"] = [&](const SchemeRequestPtr& request) { initiators["frame"] = request->initiator(); };
  // Keeping the request unanswered holds up the load of the page. That is why the test calls Load
  // below and not Open, which would wait for the end.
  test::Pages()["slow"] = [&](const SchemeRequestPtr& request) { slow = request; };
  test::Pages()["next"] = [&](const SchemeRequestPtr& request) {
    initiators["native"] = request->initiator();
    request->Answer("text/html", "next");
  };
  Browser browser;
  browser.view->Load(test::PageUrl("start"));
  ASSERT_TRUE(test::RunUntil([&] { return slow && initiators.contains("frame"); }));
  EXPECT_FALSE(slow->cancelled());
  // The new page takes the place of the one that wanted the picture, so nobody waits for it any
  // more.
  ASSERT_TRUE(browser.Open(test::PageUrl("next")));
  EXPECT_TRUE(test::RunUntil([&] { return slow->cancelled(); }));
  // An answer that comes too late must do no harm.
  slow->Answer("image/png", "late");
  EXPECT_EQ(initiators["native"], "");
  // A sandboxed frame without allow-same-origin has an opaque origin, which is written "null".
  EXPECT_EQ(initiators["frame"], "null");
}

TEST(Scheme, OtherProfilesDoNotHaveIt) {
  test::AddPage("secret", "secret");
  Browser login({.profile = platform::web::WebProfile::MakePrivate("")});
  // Open is true for a load that failed, too; the negative error shows that the page was not found
  // there.
  ASSERT_TRUE(login.Open(test::PageUrl("secret")));
  EXPECT_LT(login.error, 0);
}

}  // namespace
