/*
 * Connects the control for a template's text with its web page. The view passes content on to its
 * controller, which keeps the latest html and kind, loads the page for that kind and sends the
 * html to it by script. What arrives before StartPage is only kept, and the first load then shows
 * it.
 */
#include "ui/mail_template/mail_template_view.h"

#include "engine/pages/app_host.h"
#include "engine/pages/foreign_html.h"
#include "platform/base/log.h"
#include "shared/json.h"
#include "shared/scheme_url.h"
#include "ui/base/html_loader.h"
#include "ui/base/sys_setting.h"
#include "ui/framework/global_resources.h"
#include "ui/webview/page_script.h"

namespace ui {

MailTemplateView::MailTemplateView() : controller_(std::make_shared<MailTemplateViewController>(this)) {}

WebViewControllerBase* MailTemplateView::GetScripts() const {
  return controller_.get();
}

void MailTemplateView::OnBrowserCreated(bool created) {
  CefWebView::OnBrowserCreated(created);
  LOG(INFO) << "BrowserCreate result : " << created;
  if (created) controller_->StartPage();
}

void MailTemplateView::InitMailTemplate(bool custom, const std::string& html) {
  controller_->Show(custom, html);
}

void MailTemplateView::GetMailContent() {
  Run(PageCall("mailtemplate.getContent"));
}

void MailTemplateView::InsertMacros(Macro macro) {
  // The editor gets the focus before the page is asked to insert.
  SetEditFocus();
  Run(PageCall("mailtemplate.insertMacro", {std::to_string(macro)}));
}

void MailTemplateView::Remember(const std::string& html) {
  controller_->Remember(html);
}

void MailTemplateView::Reload() {
  controller_->Reload();
}

void MailTemplateViewController::StartPage() {
  // Later calls do nothing, so the menu and the ready callback are installed once.
  if (std::exchange(started_, true)) return;
  view()->InstallContextMenu();
  view()->GetAppHost()->SetWebReadyCallback(ToWeakCallback([this](const std::string& params) { OnWebReady(params); }));
  Reload();
}

void MailTemplateViewController::Show(bool custom, const std::string& html) {
  html_ = html;
  // Only a change of kind needs another page: going from one own template to the next just sends
  // new content, while going to a common one loads its page.
  const bool other_page = std::exchange(custom_, custom) != custom;
  if (!started_) return;
  other_page ? Reload() : ShowContent();
}

void MailTemplateViewController::Reload() {
  // Reset before the load, so that the readiness of the old page does not count for the new one.
  ResetWebReady();
  const HtmlLoader& pages = *HtmlLoader::GetInstance();
  const std::string page = custom_ ? pages.GetMailTemplatePage() : pages.GetMailTemplateCommonPage();
  // The font name is written as JSON text and escaped, since it becomes part of the page's source.
  view()->LoadString(
      FillPageMacros(page, {{"#MACRO_DEFAULT_FONT_FAMILY#", qx::EscapeJsonForPage(JsonText(GetDefaultFontName()))}}),
      qx::MakePageUrl(qx::WebUiPage::kMailTemplate));
  view()->EnableSpellingChk(GetSysSettingConfig().EnableSpellCheck);
  ShowContent();
}

void MailTemplateViewController::ShowContent() {
  shared::Json content;
  // As a JSON value the html can hold quotes and line breaks without breaking the script call.
  content.Set("htmlContent", html_);
  ExecuteScript(WebUICall("initMailTemplate", shared::JsonWrite(content)), kDefaultWebReadyKey);
}

}  // namespace ui
