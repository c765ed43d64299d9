// Runs the cases of *_test.js, each in its page and the real engine, with harness.js in the place of native code.
#include <gtest/gtest.h>

#include <filesystem>

#include "tests/platform/web/browser.h"

namespace {

namespace fs = std::filesystem;
using platform::web::SchemeRequestPtr;

const fs::path kCases = WEBUI_CASES;  // this folder
const fs::path kPages = WEBUI_PAGES;  // what the build packs into webui.zip

std::string TypeOf(const fs::path& file) {
  static const std::map<std::string, std::string> types = {{".html", "text/html; charset=utf-8"},
                                                           {".js", "text/javascript; charset=utf-8"},
                                                           {".css", "text/css; charset=utf-8"},
                                                           {".json", "application/json"},
                                                           {".svg", "image/svg+xml"}};
  const auto type = types.find(file.extension());
  return type == types.end() ? "application/octet-stream" : type->second;
}

// Pages get the harness and their cases before their own script. Bodies of mails lie in data/<mail>.html.
void Serve(const std::string& script, const SchemeRequestPtr& request) {
  const std::string start = test::PageUrl("");
  std::string path = request->url().substr(start.size());
  path = path.substr(0, path.find('?'));
  fs::path file = kPages / path;
  if (path == "harness.js") file = kCases / path;
  if (path == "cases.js") file = kCases / script;
  if (path.starts_with("mail")) {
    file = kCases / "data" / (fs::path(path).parent_path().filename().string() + fs::path(path).extension().string());
  }
  if (!fs::exists(file)) return request->NotFound();
  std::string text = test::ReadText(file);
  const size_t own_script = text.find("<script defer");
  if (path.starts_with("pages/") && own_script != std::string::npos) {
    text.insert(own_script, "<script src=\"/harness.js\"></script><script src=\"/cases.js\"></script>");
  }
  request->Answer(TypeOf(file), std::move(text));
}

class Pages : public testing::TestWithParam<std::string> {};

TEST_P(Pages, DoWhatTheirCasesSay) {
  if (GetParam().starts_with("calendar")) setenv("TZ", "America/Santiago", 1);
  platform::web::SetSchemeHandler([](const SchemeRequestPtr& request) { Serve(GetParam(), request); });
  test::Browser browser;
  ASSERT_TRUE(browser.Open(test::PageUrl("pages/mailViewer/mailViewer.html")));
  browser.view->Focus();  // or the pages hear of no focus of their own
  const int count = std::stoi(browser.Eval("'' + cases.length"));
  ASSERT_GT(count, 0) << "the cases cannot be read";
  for (int i = 0; i < count; ++i) {
    const std::string number = std::to_string(i);
    const std::string name = browser.Eval("cases[" + number + "].name");
    const std::string path = browser.Eval("cases[" + number + "].path");
    const std::string sign = path.find('?') == std::string::npos ? "?" : "&";
    ASSERT_TRUE(browser.Open(test::PageUrl(path.substr(1) + sign + "case=" + number))) << name;
    std::string result;
    test::RunUntil([&] { return !(result = browser.Eval("result")).empty(); }, 40000);
    EXPECT_EQ(result, "done") << GetParam() << ": " << name;
  }
}

std::vector<std::string> FindCases() {
  std::vector<std::string> found;
  for (const auto& entry : fs::directory_iterator(kCases)) {
    if (entry.path().string().ends_with("_test.js")) found.push_back(entry.path().filename());
  }
  std::sort(found.begin(), found.end());
  return found;
}

INSTANTIATE_TEST_SUITE_P(All, Pages, testing::ValuesIn(FindCases()),
                         [](const auto& info) { return info.param.substr(0, info.param.find("_test.js")); });

}  // namespace
