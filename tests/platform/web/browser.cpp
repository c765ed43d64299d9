/*
 * Runs one web engine for all tests of a process and gives them a window with a view to drive.
 * gtest starts the engine before the first test and stops it after the last. Pages come from
 * memory: `AddPage` fills a map, and the scheme handler looks up each request there. `Browser`
 * turns the engine's callbacks into blocking calls by running the loop until a counter or a flag
 * changes.
 */
#include "tests/platform/web/browser.h"

#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/web/web_engine.h"
#include "platform/window/desktop_loop.h"

namespace test {

using platform::web::SchemeRequestPtr;

namespace {

// The engine starts and ends once in a process, around all its tests.
class Engine : public ::testing::Environment {
 public:
  void SetUp() override {
    folder_ = std::make_unique<TemporaryFolder>();
    platform::StartLog({.file = *folder_ / "log", .web_file = *folder_ / "web.log"});
    exit_manager_ = std::make_unique<platform::ExitManager>();
    platform::web::RegisterScheme("quorvane");
    loop_ = std::make_unique<platform::DesktopLoop>();
    ASSERT_TRUE(loop_->ok());
    ASSERT_TRUE(platform::web::StartEngine({.cache_folder = *folder_ / "cache",
                                            .data_folder = *folder_ / "data",
                                            .dictionary_folder = folder_->path(),
                                            .accept_language = "de,en;q=0.5",
                                            .product_token = "QuorvanePC/1.2"}));
    platform::web::SetSchemeHandler([](const SchemeRequestPtr& request) {
      const std::string start = PageUrl("");
      const std::string path = request->url().substr(start.size(), request->url().find('?') - start.size());
      const auto page = Pages().find(path);
      page == Pages().end() ? request->NotFound() : page->second(request);
    });
  }
  // Undoes `SetUp` in reverse. The folder goes last, because the log, the cache and the data lie
  // in it.
  void TearDown() override {
    platform::web::StopEngine();
    loop_.reset();
    exit_manager_.reset();
    folder_.reset();
  }
  const TemporaryFolder& folder() const { return *folder_; }

 private:
  std::unique_ptr<TemporaryFolder> folder_;
  std::unique_ptr<platform::ExitManager> exit_manager_;
  std::unique_ptr<platform::DesktopLoop> loop_;
};

// gtest owns and deletes the environment; the pointer is kept so that `EngineFolder` can reach it.
// This runs during static initialisation, before `SetUp`.
auto* const engine = static_cast<Engine*>(::testing::AddGlobalTestEnvironment(new Engine));

}  // namespace

std::map<std::string, std::function<void(const SchemeRequestPtr&)>>& Pages() {
  // Built on first use, so a page can be added even while other static objects are being
  // initialised.
  static std::map<std::string, std::function<void(const SchemeRequestPtr&)>> pages;
  return pages;
}

void AddPage(const std::string& path, const std::string& html) {
  // The page keeps its own copy of `html`, and a second call with the same path replaces the
  // first.
  Pages()[path] = [html](const SchemeRequestPtr& request) { request->Answer("text/html; charset=utf-8", html); };
}

std::string PageUrl(const std::string& path) {
  return "quorvane://webui/" + path;
}

const std::string& EngineFolder() {
  // Valid only between the engine's `SetUp` and `TearDown`, as the folder does not exist outside
  // them.
  return engine->folder().path();
}

Browser::Browser(const platform::web::WebViewOptions& options) {
  window = platform::CreateWindow(&window_client_, {.rect = {0, 0, 600, 400}});
  platform::ShowWindow(window, platform::Show::kNormal);
  view = platform::web::WebView::Create(window, this, options);
  view->SetRect({0, 0, 600, 400});
  view->SetVisible(true);
}

Browser::~Browser() {
  // The view was created in this window, so it goes first.
  view.reset();
  platform::DestroyWindow(window);
}

bool Browser::Open(const std::string& url) {
  // A failed load counts too, so true means only that loading ended; `status` and `error` tell
  // how.
  const int before = loads;
  view->Load(url);
  return RunUntil([&] { return loads > before; }, 60000);  // beside other tests a page of a megabyte takes half of it
}

std::string Browser::Eval(const std::string& script) {
  std::string result = "no answer";
  bool done = false;
  view->RunScript(script, [&](bool ok, const std::string& text) {
    result = ok ? text : "failed";
    done = true;
  });
  // The answer has to come later, through the loop, and not from within `RunScript`.
  EXPECT_FALSE(done) << "answered before the call returned";
  EXPECT_TRUE(RunUntil([&] { return done; }, 20000)) << script;
  return result;
}

bool Browser::WaitFor(const std::string& script, const std::string& text) {
  // Kept outside the lambda, so that a timeout can report the last text seen.
  std::string last;
  const bool came = RunUntil([&] { return (last = Eval(script)) == text; });
  EXPECT_EQ(last, text) << script;
  return came;
}

void Browser::OnLoadEnd(const std::string& url, int http_status) {
  ++loads;
  ended_url = url;
  status = http_status;
  error = 0;
}

void Browser::OnLoadError(const std::string& url, int code, const std::string& text) {
  ++loads;
  ended_url = url;
  status = 0;
  error = code;
}

void Browser::OnScriptQuery(const std::string& page, const std::string& text,
                            const platform::web::ScriptQueryPtr& query) {
  queries.push_back(page + ":" + text);
  // Without an `answer` function the query is recorded and gets no reply from here.
  if (answer) answer(text, query);
}

bool Browser::OnKey(const platform::KeyEvent& event) {
  if (event.down) keys.push_back(event.key);
  return take_keys;
}

}  // namespace test
