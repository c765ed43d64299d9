#pragma once

#include <cstdint>
#include <string>

#include "ui/editor/editor_view.h"
#include "ui/webview/web_view_controller.h"

namespace ui {

// The control in which the text of a signature is edited. UI thread.
class SignatureEditView final : public EditorView {
 public:
  SignatureEditView();
  void OnBrowserCreated(bool created) override;

  void SetSignature(const std::string& html);
  void GetSignature(int64_t account);                       // the page answers with "setSignatureContent"
  void InsertDate();                                        // a mark for the day on which a mail is written
  void Remember(const std::string& html) { html_ = html; }  // what is written there now
  void Reload();  // after its renderer has died: what was set or remembered last

 private:
  void LoadPage();
  WebViewControllerBase* GetScripts() const override { return scripts_.get(); }
  void ShowSignature();

  const std::unique_ptr<WebViewControllerBase> scripts_;
  std::string html_;
  bool started_ = false;
};

}  // namespace ui
