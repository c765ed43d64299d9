/*
 * Keeps the signature's text in html_ and pushes it into the editor page, so a page that is loaded
 * again is filled from the same string. Text set before the browser exists only waits there; the
 * first successful creation loads the page and shows it.
 */
#include "ui/signature/signature_edit_view.h"

#include "engine/pages/app_host.h"
#include "engine/pages/foreign_html.h"
#include "shared/json.h"
#include "shared/scheme_url.h"
#include "ui/base/html_loader.h"
#include "ui/base/sys_setting.h"
#include "ui/framework/global_resources.h"
#include "ui/webview/page_script.h"

namespace ui {

SignatureEditView::SignatureEditView() : scripts_(std::make_unique<WebViewControllerBase>(this)) {}

void SignatureEditView::OnBrowserCreated(bool created) {
  CefWebView::OnBrowserCreated(created);
  // A failed creation leaves started_ false, so a later one can still load the page; after a
  // success, another call stops here and installs nothing twice.
  if (!created || std::exchange(started_, true)) return;
  InstallContextMenu();
  GetAppHost()->SetWebReadyCallback(scripts_->ToWeakCallback([this](const std::string& report) {
    scripts_->OnWebReady(report);
    if (IsVisible()) SetEditFocus();  // else a card is written
  }));
  LoadPage();
}

void SignatureEditView::Reload() {
  scripts_->ResetWebReady();
  LoadPage();
}

void SignatureEditView::LoadPage() {
  LoadString(FillPageMacros(HtmlLoader::GetInstance()->GetSignaturePage(),
                            {{"#MACRO_DEFAULT_FONT_FAMILY#", qx::EscapeJsonForPage(JsonText(GetDefaultFontName()))}}),
             qx::MakePageUrl(qx::WebUiPage::kSignature));
  EnableSpellingChk(GetSysSettingConfig().EnableSpellCheck);
  ShowSignature();
}

void SignatureEditView::SetSignature(const std::string& html) {
  html_ = html;
  // Before the start there is no page to tell: LoadPage shows html_ itself.
  if (started_) ShowSignature();
}

void SignatureEditView::ShowSignature() {
  shared::Json content;
  content.Set("signature", html_);
  Run(PageCall("signature.resetContent", {shared::JsonWrite(content)}));
}

void SignatureEditView::GetSignature(int64_t account) {
  Run(PageCall("signature.getContent", {std::to_string(account)}));
}

void SignatureEditView::InsertDate() {
  RunFocused("signature.setDate");
}

}  // namespace ui
