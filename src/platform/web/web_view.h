#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/web/script_query.h"
#include "platform/web/web_profile.h"
#include "platform/window/events.h"

namespace platform::web {

struct Navigation {
  enum Cause { kNative, kLink, kForm, kBackForward, kReload, kRedirect, kOther } cause;
  std::string url;
  bool main_frame;
};

struct ContextMenuInfo {
  int x = 0, y = 0;  // screen
  std::string selected_text, link_url, link_text, image_url, misspelled_word;
  std::vector<std::string> suggestions;  // at most five
  bool editable = false;
};

// What a view tells its owner. The view may be destroyed in a task posted from here, not here.
class WebViewClient {
 public:
  virtual ~WebViewClient() = default;
  virtual bool AllowNavigation(const Navigation&) { return false; }
  virtual void OnNewWindow(const std::string& url) {}      // a link that wants its own window; none is opened
  virtual void OnAddressChange(const std::string& url) {}  // that of the page that is shown from now on
  virtual void OnLoadStart(const std::string& url) {}      // loads are those of the main frame
  virtual void OnLoadEnd(const std::string& url, int http_status) {}
  virtual void OnLoadError(const std::string& url, int code, const std::string& text) {}  // net error, below 0
  virtual void OnLoadProgress(int percent) {}
  virtual void OnScriptQuery(const std::string& page, const std::string& text, const ScriptQueryPtr& query) {}
  virtual void OnContextMenu(const ContextMenuInfo&) {}
  virtual bool OnKey(const KeyEvent&) { return false; }                          // true: the page does not get it
  virtual bool OnWheel(const WheelEvent&) { return false; }                      // likewise
  virtual bool OnFiles(const std::vector<std::string>& paths) { return false; }  // dropped; pages never get files
  virtual void OnFocus(bool has_focus) {}
  virtual void OnTabOut(bool forward) {}     // the Tab key leads out of the page
  virtual void OnPrintFailed() {}            // what the user wanted on paper or in a file
  virtual void OnRendererGone(bool hung) {}  // hung: it no longer answered, and was ended
};

struct WebViewOptions {
  std::shared_ptr<WebProfile> profile;  // none: the own one
  uint32_t background = 0xFFFFFF;
  // kPage: the page's scripts may ask native code; such a view shows pages of the own scheme alone.
  enum Channel { kNone, kPage, kIsolated } channel = kNone;
  std::string isolated_script;  // kIsolated: runs at the start of every main document, unseen by the page
};

// kCopyLink and kCopyImage: of the last context menu.
enum class EditCommand { kCopy, kCut, kPaste, kPastePlain, kDelete, kSelectAll, kUndo, kRedo, kCopyLink, kCopyImage };

// A browser as a child of a native window.
class WebView {
 public:
  using ScriptResult = std::function<void(bool ok, const std::string& text)>;
  // Null: the browser is not installed. While no engine runs a view shows nothing, and its results are "failed".
  static std::unique_ptr<WebView> Create(WindowId parent, WebViewClient* client, const WebViewOptions& options);
  virtual ~WebView() = default;  // pending results are answered "failed" first

  virtual void Load(const std::string& url) = 0;
  virtual void Reload() = 0;
  virtual void Stop() = 0;
  virtual bool CanGoBack() const = 0;
  virtual void GoBack() = 0;
  // In the main frame; with kIsolated in that world. `done` gets the script's value when it is a text, else (false,
  // ""); it is always called, also when the renderer dies.
  virtual void RunScript(const std::string& script, ScriptResult done = {}) = 0;

  virtual void SetRect(const Rect& rect) = 0;  // in the parent
  virtual Rect ScreenRect() const = 0;
  virtual void SetVisible(bool visible) = 0;
  virtual void SetInputEnabled(bool enabled) = 0;  // false: no pointer, no keys
  virtual void HoldKeys(bool hold) = 0;            // true: what is typed reaches the page when it is false again
  virtual void SetCovered(bool covered) = 0;       // its background is all that one sees; the page goes on
  virtual void Focus() = 0;
  virtual void SetZoom(double factor) = 0;

  virtual void Edit(EditCommand command) = 0;
  virtual void ReplaceMisspelling(const std::string& word) = 0;
  // After the desktop's print dialog. What the page shows then is printed: `may_print` is asked last.
  virtual void Print(std::function<bool()> may_print, std::function<void(bool printed)> done) = 0;
  virtual void PrintToPdf(const std::string& path, std::function<void(bool ok)> done) = 0;
  // From http, https and data; the old file stays until the new one is whole.
  virtual void Download(const std::string& url, const std::string& path, std::function<void(bool ok)> done) = 0;
};

}  // namespace platform::web
