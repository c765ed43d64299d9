// A page of the own scheme, shown as the client does it: with the platform of libquorvane.so, which loads the browser's
// library. No test support here, since that would bring a second platform along.
#include <cstdio>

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
  std::unique_ptr<platform::web::WebView> view;
  std::string text;
};

std::string ReadPage() {
  Reader reader;
  const platform::WindowId window = platform::CreateWindow(&reader, {.rect = {0, 0, 600, 400}});
  reader.view = platform::web::WebView::Create(window, &reader, {});
  if (reader.view) {
    reader.view->Load("quorvane://webui/page");
    reader.loop.Run();
  }
  reader.view.reset();
  platform::DestroyWindow(window);
  return reader.text;
}

}  // namespace

int main(int argc, char** argv) {
  platform::CommandLine::Start(argc, argv);
  const platform::ExitManager exit_manager;
  platform::web::RegisterScheme("quorvane");
  const platform::DesktopLoop desktop;
  platform::web::SetSchemeHandler([](const auto& request) { request->Answer("text/html", "<p>served"); });
  const std::string folder = argv[1];
  if (!platform::web::StartEngine({.cache_folder = folder, .data_folder = folder})) return 1;
  const std::string text = ReadPage();
  platform::web::StopEngine();
  printf("The page says \"%s\"\n", text.c_str());
  return text == "served" ? 0 : 1;
}
