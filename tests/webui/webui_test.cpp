// Runs the cases of *_test.js, each in its page and the real engine, with harness.js in the place of native code.
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <thread>

#include "tests/platform/web/browser.h"
#include "tests/webui/served_pages.h"

namespace {

namespace fs = std::filesystem;
using platform::web::SchemeRequestPtr;

const fs::path kCases = WEBUI_CASES;  // this folder

// One test for each *_test.js, with the file name as its parameter. ServePages hands that file to
// the pages as cases.js, and each case is then run in a freshly opened page.
class Pages : public testing::TestWithParam<std::string> {};

TEST_P(Pages, DoWhatTheirCasesSay) {
  // Has to come before the browser is made, so that the engine starts with this zone. It stays set
  // for later tests in the same process.
  if (GetParam().starts_with("calendar")) setenv("TZ", "America/Santiago", 1);
  platform::web::SetSchemeHandler([](const SchemeRequestPtr& request) { test::ServePages(GetParam(), request); });
  test::Browser browser;
  // Serves only to read the list of cases, which any page with cases.js has. Their own pages
  // follow below.
  ASSERT_TRUE(browser.Open(test::PageUrl("pages/mailViewer/mailViewer.html")));
  browser.view->Focus();  // or the pages hear of no focus of their own
  const int count = std::stoi(browser.Eval("'' + cases.length"));
  ASSERT_GT(count, 0) << "the cases cannot be read";
  for (int i = 0; i < count; ++i) {
    const std::string number = std::to_string(i);
    const std::string name = browser.Eval("cases[" + number + "].name");
    const std::string path = browser.Eval("cases[" + number + "].path");
    // A case may bring a query of its own: "/a.html?x=1" becomes "a.html?x=1&case=3".
    const std::string sign = path.find('?') == std::string::npos ? "?" : "&";
    ASSERT_TRUE(browser.Open(test::PageUrl(path.substr(1) + sign + "case=" + number))) << name;
    std::string result;
    // An empty result means that the case still runs. If it stays empty until the time is up, the
    // comparison below fails.
    test::RunUntil([&] { return !(result = browser.Eval("result")).empty(); }, 40000);
    EXPECT_EQ(result, "done") << GetParam() << ": " << name;
  }
}

std::vector<std::string> FindCases() {
  std::vector<std::string> found;
  for (const auto& entry : fs::directory_iterator(kCases)) {
    if (entry.path().string().ends_with("_test.js")) found.push_back(entry.path().filename());
  }
  // Folders are listed in no certain order, and the tests should keep theirs.
  std::sort(found.begin(), found.end());
  return found;
}

// The engine itself would let some run before.
TEST(Page, BeginsWhenItsStylesAreThere) {
  std::jthread late;
  platform::web::SetSchemeHandler([&late](const SchemeRequestPtr& request) {
    if (request->url().ends_with(".html")) {
      // Answered without ServePages, which would add the harness and the cases to the page.
      return request->Answer("text/html", test::ReadText(fs::path(WEBUI_PAGES) / "pages/write/writemail.html"));
    }
    if (!request->url().ends_with("/palette.css")) return test::ServePages("writing_test.js", request);
    // The stylesheet comes half a second late, from a thread, so that the handler can return and
    // the other files are not held up.
    late = std::jthread([request] {
      std::this_thread::sleep_for(std::chrono::milliseconds(500));
      test::ServePages("", request);
    });
  });
  test::Browser browser;
  ASSERT_TRUE(browser.Open(test::PageUrl("pages/write/writemail.html")));
  EXPECT_EQ(browser.Eval("document.querySelector('#text').style.color"), "rgb(27, 38, 38)");
}

INSTANTIATE_TEST_SUITE_P(All, Pages, testing::ValuesIn(FindCases()),
                         [](const auto& info) { return info.param.substr(0, info.param.find("_test.js")); });

}  // namespace
