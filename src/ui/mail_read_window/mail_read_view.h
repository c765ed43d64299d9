#pragma once

#include <functional>
#include <memory>
#include <set>
#include <string>

#include "entity/mail_address.h"
#include "ui/mail_read_window/mail_read_types.h"
#include "ui/webview/cef_web_view.h"

namespace ui {

class MailReadViewController;
class WebviewFindWindow;

// The control that shows mails: the text of one, a conversation, or how many are selected. It is put into its window,
// started once the window has been created and the browser engine is there, and told what to show at any time. It
// comes back with the same mails when its renderer has died. UI thread.
class MailReadView final : public CefWebView {
 public:
  enum PageMode : int { kMailPage = 0, kMultiMailPage = 2, kPrintPage = 3 };
  struct Options {
    PageMode mode = kMailPage;  // kMultiMailPage is entered by itself
    bool external = false;      // the mails were opened from a file
    bool translation = false;   // the translated text is shown
    uint32_t background = 0xFFFFFF;
    std::function<bool(const platform::KeyEvent&)> on_key;  // true: taken, the page does not get it
    // This one of the mails that are shown is open now; with no key: none. by_user: he has opened it himself, so that
    // commands mean it and not all of them.
    std::function<void(const entity::MailKey& mail, bool by_user)> on_mail_selected;
    std::function<void()> on_emptied;                                     // the last mail that was shown has gone
    std::function<void(const entity::MailKey& mail)> on_mail_is_foreign;  // it is here, and may want translation
    std::function<void()> on_fetch_failed;
  };
  MailReadView();
  ~MailReadView() override;

  void Start(const Options& options);  // once
  void ShowMail(const MailReadViewShowRequest& request);
  void PrepareMails(const entity::MailMetas& mails);  // that are probably shown next, such as the rows beside this one
  void Clear();                                       // an empty page
  void Refresh();
  void TurnPage(bool forward);  // scrolls by what is seen
  void EnterText();             // by the keyboard: it scrolls with the arrows, and Tab goes on from its top
  void ShowFindBar();
  void FindAgain();     // the page has been given its mails, and knows nothing of what was typed before
  bool CloseFindBar();  // false: none is open
  // Ctrl with plus, minus or 0 makes the text larger or smaller: in all windows alike, and at the next start. False: it
  // is another key.
  static bool ZoomByKey(const platform::KeyEvent& event);
  MailReadViewController* GetController() const { return controller_.get(); }  // null before Start

 private:
  bool ZoomByWheel(const platform::WheelEvent& event);
  void OnFindRequest(int action, const std::string& text);
  void OnFindResult(int active, int count);
  bool SelectionDiffers(const std::set<entity::MailKey>& remembered, std::set<entity::MailKey>* current) const;

  std::shared_ptr<MailReadViewController> controller_;
  WeakReference<WebviewFindWindow> find_window_;
  int wheel_ = 0;  // what a touch pad has turned since the last step
};

}  // namespace ui
