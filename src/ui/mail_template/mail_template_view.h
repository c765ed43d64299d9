#pragma once

#include <functional>
#include <memory>
#include <string>

#include "ui/editor/editor_view.h"
#include "ui/webview/web_view_controller.h"

namespace ui {

class MailTemplateViewController;

// The control in which the text of a template is edited, or only read. UI thread.
class MailTemplateView final : public EditorView {
 public:
  MailTemplateView();
  void OnBrowserCreated(bool created) override;

  void InitMailTemplate(bool custom, const std::string& html);  // of the user's own ones, or of the product's
  void GetMailContent();                                        // the page answers with "saveMailTemplateContent"
  enum Macro { kCursor, kSignature, kName, kDate, kTime, kReceiver };
  void InsertMacros(Macro macro);
  void Remember(const std::string& html);  // what is written there now
  void Reload();                           // after its renderer has died: what was shown or remembered last

 private:
  WebViewControllerBase* GetScripts() const override;
  const std::shared_ptr<MailTemplateViewController> controller_;
};

// Has the page loaded that suits the template.
class MailTemplateViewController final : public WebViewController<MailTemplateView> {
 public:
  using WebViewController::WebViewController;
  void StartPage();
  void Show(bool custom, const std::string& html);
  void Remember(const std::string& html) { html_ = html; }
  void Reload();

 private:
  void ShowContent();

  bool started_ = false, custom_ = true;
  std::string html_;
};

}  // namespace ui
