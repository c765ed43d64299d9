#include "ui/mail_read_view/mail_read_view.h"

#include "engine/pages/js_storage_module.h"
#include "engine/pages/js_ui_module.h"
#include "ui/mail_read_view/mail_read_view_controller.h"
#include "ui/webview/mail_context_menu.h"

namespace ui {

MailReadView::MailReadView() = default;
MailReadView::~MailReadView() = default;

void MailReadView::Start(const Options& options) {
  controller_ = std::make_shared<MailReadViewController>(this);
  controller_->SetSelectMailCallback(options.on_mail_selected);
  controller_->SetMailFetchedCallback(options.on_mail_fetched);
  const auto host = std::make_shared<qx::AppHost>();
  host->SetWebReadyCallback(
      controller_->ToWeakCallback([this](const std::string& params) { controller_->OnWebReady(params); }));
  if (options.mode != kPrintPage) {
    const auto module = std::make_shared<qx::JsUIModule>();
    const auto storage = std::make_shared<qx::JsStorageModule>();
    controller_->RegisterUIModule(module.get());
    controller_->RegisterStorageModule(storage.get());
    host->RegisterModule(module);
    host->RegisterModule(storage);
  }
  GetHandlerHub()->SetContextMenuHandler(std::make_shared<MailContextMenuHandler>(false, [](bool) {}));
  CreateBrowser({.background = options.background, .app_host = host, .on_key = options.on_key});
  controller_->Initialize(options.mode, {.translation = options.translation, .external = options.external});
}

void MailReadView::ShowMail(const MailReadViewShowRequest& request) {
  if (controller_) controller_->ShowMail(request);
}

void MailReadView::Clear() {
  if (controller_) controller_->ResetView();
}

void MailReadView::Refresh() {
  if (controller_) controller_->Refresh();
}

void MailReadView::ReloadUnloadedMails() {
  if (controller_) controller_->ReloadUnloadedMails();
}

void MailReadView::RefreshContact(int64_t account, const std::string& address) {
  if (controller_) controller_->RefreshContactMails(address);
}

}  // namespace ui
