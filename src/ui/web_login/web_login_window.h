#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/base/timer.h"
#include "ui/base/window_ex.h"
#include "ui/webview/cef_web_view.h"

namespace ui {

// The sign-in page of somebody else in a window of ours. Its band, which no page can draw into, names the host of the
// page that is shown. Only encrypted pages open, and each login has cookies of its own. UI thread.
//
// Who derives names the first page, knows the address of its result, and tells what came of it:
//
//   void InitWindow() override { WebLoginWindow::InitWindow(); ShowPage({.url = …, .service = "Letterbox"}); }
//   bool IsResult(const std::string& url, const std::string& from) const override { return IsSamePage(url, …); }
//   void OnResult(const std::string& url) override { …; ShowFinishing(address); }
// and tells in its OnFinalMessage that the user has left, unless it has told of a result.
class WebLoginWindow : public WindowEx {
 public:
  bool OpenBeside(WindowId owner, Size size = {720, 560});  // over what owns the owner. False: use it no more

  std::string GetWindowClassName() const override { return name_; }
  std::string GetSkinFolder() const override { return "login_window"; }
  std::string GetSkinFile() const override { return "oauth_window.xml"; }
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;
  void OnSize(Size size, platform::WindowState state) override;

 protected:
  struct Page {
    std::string url;                               // https
    std::string service;                           // whose page it is; "": its host stands for it
    std::string note;                              // at the foot: what the program gets by the login
    std::string isolated_script;                   // beside the pages' own; it alone may ask `app_host`
    std::shared_ptr<qx::AppHost> app_host;         // of that script
    std::optional<platform::web::WebProxy> proxy;  // none: the user's
    std::string user_agent;                        // "": of an ordinary browser
    std::string cookies;                           // "name=value; …" that the page gets to begin with
  };

  WebLoginWindow(std::string name, std::string id);  // a window with both is there once

  void ShowPage(Page page);                        // once
  void LoadPage(const std::string& url);           // instead of the one that is shown
  void ShowWaiting();                              // in place of the page, until the next one has come
  void ShowFinishing(const std::string& address);  // the permission was given, and the page is no longer needed
  void ShowLoadFailed(const std::string& reason);  // with a button that tries again
  void AskFor(const std::string& address);         // the band says who is to log in
  bool IsFinishing() const { return state_ == kFinishing; }
  CefWebView* view() const { return view_; }                          // null before ShowPage
  std::vector<std::string> GetCookies(const std::string& url) const;  // "name=value"
  const std::string& shown() const { return shown_; }                 // the address of the page

  // The same scheme, host, port and path; queries may differ. Both have to be encrypted.
  static bool IsSamePage(const std::string& url, const std::string& expected);
  static bool IsOnHost(const std::string& url, const std::string& expected);  // the same without the path

  // Asked before an address is shown; one that is the result never is. from: the page that leads there.
  virtual bool IsResult(const std::string& url, const std::string& from) const { return false; }
  virtual void OnResult(const std::string& url) {}  // in a task, so the window may close
  virtual void OnPageStart(const std::string& url) {}
  virtual void OnPageEnd(const std::string& url, int http_status) {}

  bool has_gone_back() const { return back_; }  // the user left by the button that leads to where the window came from

 private:
  class LoadHandler;
  class RequestHandler;
  enum State { kOpening, kShown, kWaiting, kFailed, kUnsafe, kFinishing };

  bool OnClick(const std::string& name);
  void GoBack();
  void Retry();
  void CreateView();
  void StartPatience();

  // From the view.
  bool MayOpen(const std::string& url);
  void OnRefused(const std::string& url) { refused_ = url; }
  void OnAddressChange(const std::string& url);
  void DidOpen(const std::string& url);  // the first page
  void OnLoadEnd(const std::string& url, int http_status);
  void OnLoadError(int code, const std::string& text, const std::string& url);
  void OnLoadProgress(int percent);
  void TakeResult(const std::string& url);

  void Show(State state);
  void ShowBand();

  const std::string name_;
  Page page_;
  State state_ = kOpening;
  CefWebView* view_ = nullptr;
  std::string shown_;    // the address of the page in the view; "": none yet
  std::string asked_;    // that the view was allowed to open last
  std::string refused_;  // that it was not
  std::string user_;     // whose login is awaited, or is being finished
  bool back_ = false;
  platform::Timer patience_;
};

}  // namespace ui
