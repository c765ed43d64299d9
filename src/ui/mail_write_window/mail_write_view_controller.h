#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <string>

#include "entity/mail.h"
#include "platform/base/timer.h"
#include "shared/error.h"
#include "shared/json.h"
#include "ui/mail_write_window/mail_write_type.h"
#include "ui/mail_write_window/mail_write_view.h"
#include "ui/webview/web_view_controller.h"

namespace ui {

// What the page of the editor is made of.
struct MailWriteViewModel {
  MailWriteType type = MailWriteType::New;
  // That is answered, forwarded or edited, or a new one with a text. Null: none.
  entity::MailPtr mail;
  bool fetch = false;  // it is a stored mail whose text and files may still be on the server
  bool english = false;
  std::string template_html;  // with which a new text begins
  TemplateFields fields;
  int caret = 0;  // EditorContent::caret, of a text that comes back
};

// Brings the editor's page: fetches what is missing of the mail, shows a waiting page when that takes a moment, and
// makes the page of it all. A page whose renderer has died is made anew with Reload. UI thread.
class MailWriteViewController final : public WebViewController<MailWriteView> {
 public:
  MailWriteViewController(MailWriteView* view, MailWriteViewModel model);

  // The mail whole, with the files that are written on. Before the page is loaded.
  void SetFetchedCallback(std::function<void(const entity::MailPtr& mail)> callback) { fetched_ = std::move(callback); }
  // True: the page can take calls. False: the mail cannot be had, or there is no browser.
  void SetLoadedCallback(std::function<void(bool ready)> callback) { loaded_ = std::move(callback); }
  void InitController(bool has_browser);  // by the view, once its browser is there
  void Reload(const entity::MailPtr& draft, int caret, bool as_text);

  void OnWebReady(const std::string& params) override;

 private:
  // The steps, in the order in which they run.
  void DoFetchMail();
  void DidFetchMail(const entity::MailPtr& mail, const shared::ErrorPtr& error);
  void DoFetchFile();
  void DidFetchFile(const shared::ErrorPtr& error);
  void DoReadMail();
  void DoBuildPage();
  void LoadPage(const std::string& html);
  void Fail(const char* why);

  shared::Json MakeMeta() const;

  MailWriteViewModel model_;
  std::deque<int64_t> missing_files_;
  platform::Timer waiting_page_;
  bool editor_loaded_ = false;
  std::function<void(const entity::MailPtr&)> fetched_;
  std::function<void(bool)> loaded_;
};

}  // namespace ui
