// Pages of the own scheme, shown as the client does it: with the platform of libquorvane.so, which loads the browser's
// library. No test support here, since that would bring a second platform along.
#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "platform/base/command_line.h"
#include "platform/base/exit_manager.h"
#include "platform/base/run_loop.h"
#include "platform/web/scheme_request.h"
#include "platform/web/web_engine.h"
#include "platform/web/web_view.h"
#include "platform/window/desktop_loop.h"
#include "platform/window/window.h"

namespace {

struct Reader : platform::WindowClient, platform::web::WebViewClient {
  Reader() {
    if (view) view->Load("quorvane://webui/page");
  }
  ~Reader() override {
    view.reset();
    platform::DestroyWindow(window);
  }
  std::string Read() {
    if (view) loop.Run();
    return text;
  }

  void OnPaint(platform::Canvas*, const platform::Rect&) override {}
  bool AllowNavigation(const platform::web::Navigation&) override { return true; }
  void OnLoadError(const std::string&, int, const std::string&) override { loop.Quit(); }
  void OnLoadEnd(const std::string&, int) override {
    view->RunScript("document.body.textContent", [this](bool, const std::string& result) {
      text = result;
      loop.Quit();
    });
  }

  platform::RunLoop loop;
  std::string text;
  const platform::WindowId window = platform::CreateWindow(this, {.rect = {0, 0, 600, 400}});
  std::unique_ptr<platform::web::WebView> view = platform::web::WebView::Create(window, this, {});
};

// The second is asked for while the engine has only just begun.
std::string ReadPages() {
  Reader first, second;
  const std::string text = first.Read();
  return text + " " + second.Read();
}

}  // namespace

int main(int argc, char** argv) {
  platform::CommandLine::Start(argc, argv);
  const platform::ExitManager exit_manager;
  platform::web::RegisterScheme("quorvane");
  const platform::DesktopLoop desktop;
  platform::web::SetSchemeHandler([](const auto& request) { request->Answer("text/html", "<p>served"); });
  char folder[] = "/tmp/quorvane-show-page-XXXXXX";
  if (!mkdtemp(folder)) return 1;
  if (!platform::web::StartEngine({.cache_folder = folder, .data_folder = folder})) return 1;
  const std::string text = ReadPages();
  platform::web::StopEngine();
  std::error_code error;
  std::filesystem::remove_all(folder, error);
  printf("The pages say \"%s\"\n", text.c_str());
  return text == "served served" ? 0 : 1;
}
