/*
 * Answers the browser's requests from folders on disk. The address without its start and query
 * picks a file: a test script, the body of a mail or else a packed page. Pages under pages/ get
 * two script tags added on the way, so the files on disk stay as they are.
 */
#include "tests/webui/served_pages.h"

#include <filesystem>
#include <map>

#include "tests/platform/web/browser.h"

namespace test {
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

}  // namespace

void ServePages(const std::string& script, const SchemeRequestPtr& request) {
  const std::string start = PageUrl("");
  // The address must begin with PageUrl(""), as its length is cut off unchecked.
  std::string path = request->url().substr(start.size());
  path = path.substr(0, path.find('?'));
  fs::path file = kPages / path;
  if (path == "harness.js") file = kCases / path;
  if (path == "cases.js") file = kCases / script;
  if (path.starts_with("mail")) {
    // The folder names the mail, not the file: mail/plain/body.html is read from data/plain.html.
    file = kCases / "data" / (fs::path(path).parent_path().filename().string() + fs::path(path).extension().string());
  }
  if (!fs::exists(file)) return request->NotFound();
  std::string text = ReadText(file);
  // Scripts of this kind run in the order of their tags, so the harness has to stand before the
  // first one of the page.
  const size_t own_script = text.find("<script src");
  if (path.starts_with("pages/") && own_script != std::string::npos) {
    text.insert(own_script, "<script src=\"/harness.js\"></script><script src=\"/cases.js\"></script>");
  }
  request->Answer(TypeOf(file), std::move(text));
}

}  // namespace test
