/*
 * Shows the signatures in a web page and keeps the choice for one account. Requests of the page
 * arrive in OnPageRequest; edits and deletions go through SignatureController, and the list
 * follows when the notifications about the signatures come in, not when the request is made.
 * InitWebuiData sends the whole list, the other handlers send single entries, and all of it goes
 * out through Push. selected_ is the state they share: the page, a saved edit, a deletion or a
 * change of the account can move it, and the OK button stores it.
 */
#include "ui/signature/signature_manage_window.h"

#include <algorithm>

#include "engine/pages/js_storage_module.h"
#include "engine/pages/js_ui_module.h"
#include "engine/usage/statistics.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "shared/json.h"
#include "shared/scheme_url.h"
#include "ui/base/html_loader.h"
#include "ui/framework/box.h"
#include "ui/msgbox/msg_box.h"
#include "ui/signature/signature_card_form.h"
#include "ui/signature/signature_edit_window.h"
#include "ui/utils/signature_text.h"
#include "ui/webview/cef_web_view.h"
#include "ui/webview/page_script.h"

namespace ui {
namespace {

using shared::Json;

// A card is changed in the form from which a service makes it, while that offers the card's template.
bool IsEditable(const cloud::Signature& signature) {
  const auto* const card = dynamic_cast<const entity::SignatureAvatar*>(&signature);
  // A free text can be changed in any case. A card whose template is not in the list, or any card
  // while the list is empty, is left with "delete" as its only action.
  return !card || std::ranges::any_of(GetSignatureTemplates(), [&](const auto& one) { return one.first == card->tid; });
}

Json MakeItem(const cloud::Signature& signature) {
  Json actions = Json::MakeArray(), item;
  if (IsEditable(signature)) actions.Add("modify");
  actions.Add("delete");
  item.Set("signatureId", signature.id);
  item.Set("content", FillSignature(signature.content));
  item.Set("actions", std::move(actions));
  return item;
}

// Needs no signature in the cache, so it also serves for the entry that stands for none and for
// naming one that has been deleted.
Json MakeBareItem(const std::string& id) {
  Json item;
  item.Set("signatureId", id);
  item.Set("actions", Json::MakeArray());
  return item;
}

}  // namespace

SignatureManageWindow::SignatureManageWindow(int64_t account, ChosenCallback chosen)
    : DialogWindow(kName, "signature_edit_window", "signature_manage_window.xml"),
      account_(account),
      chosen_(std::move(chosen)),
      selected_(SignatureController::GetAccountSignature(account)) {
  EnableShadow();
  using Ids = std::vector<std::string>;
  signatures_.OnReloaded = [this] { InitWebuiData(); };
  signatures_.OnCreated = [this](const Ids& ids, int) { OnCreated(ids); };
  signatures_.OnUpdated = [this](const Ids& ids, int) { OnUpdated(ids); };
  signatures_.OnDeleted = [this](const Ids& ids, int) { OnDeleted(ids); };
}

void SignatureManageWindow::InitWindow() {
  CreatePage();
  ApplyLimit();
  CloseOnAccountEvent(account_);
  // The account in the event is not compared with account_, because another account may keep the
  // signature for this one. It is read again instead, and the page hears of it only if it differs
  // from selected_.
  cloud_.OnAccountSignatureChanged = [this](int64_t) {
    const std::string id = SignatureController::GetAccountSignature(account_);
    if (id != selected_) Select(id);
  };
}

void SignatureManageWindow::CreatePage() {
  const auto host = std::make_shared<qx::AppHost>();
  const auto page = std::make_shared<qx::JsUIModule>();
  page->SetSignatureManageEventCallback(ToWeakCallback(
      [this](const std::string& request, const qx::JsQueryPtr& query) { OnPageRequest(request, query); }));
  host->RegisterModule(page);
  host->RegisterModule(std::make_shared<qx::JsStorageModule>());
  view_ = new CefWebView;
  scripts_ = std::make_unique<WebViewControllerBase>(view_);
  host->SetWebReadyCallback(scripts_->ToWeakCallback([this](const std::string& report) {
    scripts_->OnWebReady(report);
    view_->SetFocusToBrowser();
  }));
  FindControl<Box>("cef_browser_box")->Add(view_);
  // Used for the first load and again when the page is lost. The readiness of the old page is
  // reset first, so that the new list waits for the new page. Nothing has to be rescued from the
  // old one: the list comes from the cache and the choice from selected_.
  const auto load = [this] {
    scripts_->ResetWebReady();
    view_->LoadString(HtmlLoader::GetInstance()->GetSignatureListPage(),
                      qx::MakePageUrl(qx::WebUiPage::kSignatureList));
    InitWebuiData();
  };
  view_->CreateBrowser(
      {.app_host = host,
       .handler_hub = std::make_shared<DefaultCefHandlerHub>(true, true, ToWeakCallback(load)),
       .on_key = ToWeakCallback([this](const platform::KeyEvent& event) { return event.down && OnShortcut(event); })});
  load();
}

void SignatureManageWindow::OnClick(const std::string& name) {
  if (name == "btn_add_new") {
    qx::Statistics::IncreaseCount("op_create_signature_click_count");
    EditSignature("");
  } else if (name == "btn_ok") {
    SignatureController::SetAccountSignature(account_, selected_);
    const ChosenCallback chosen = chosen_;
    Close();
    if (chosen) chosen(account_, selected_);
  } else if (name == "btn_cancel" || name == "btn_close") {
    Close();
  }
}

// What the page asks for.

void SignatureManageWindow::OnPageRequest(const std::string& text, const qx::JsQueryPtr& query) {
  const Json request = shared::JsonRead(text);
  std::string id;
  // The action is the key and its value holds the id, as in {"modifySignature": {"signatureId":
  // "7"}}. A match also fills `id`, which the branches below use.
  const auto asks_for = [&](const char* action) {
    const Json* const value = request.Find(action);
    return value && value->Get("signatureId", &id);
  };
  // Here an empty id is valid and means no signature. To modify or delete, an id is required, and
  // without one the query fails like an unknown action.
  if (asks_for("selectSignature")) {
    selected_ = id;
  } else if (asks_for("modifySignature") && !id.empty()) {
    EditSignature(id);
  } else if (asks_for("deleteSignature") && !id.empty()) {
    AskDeleteSignature(id);
  } else {
    return query->Failure(-1, "");
  }
  // Tells the page only that the request was understood: the user can still cancel the edit or the
  // deletion.
  query->Success("{}");
}

void SignatureManageWindow::EditSignature(const std::string& id) {
  // The saved id may differ from the one that was edited, and the choice has to follow it. If "7"
  // is still selected and is saved as "9", "9" is selected; if "5" was edited instead, "7" stays.
  ShowSignatureEditWindow(GetHandle(), account_, id, ToWeakCallback([this, id](const std::string& saved) {
                            // Whoever writes one wants to use it.
                            if (id.empty() || id == selected_) Select(saved);
                            view_->SetFocusToBrowser();
                          }));
}

void SignatureManageWindow::AskDeleteSignature(const std::string& id) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_SIGNATURE_DELETE_WARNNING_TIPS");
  box->SetIconType(MsgBox::kIconWarning);
  box->SetButtonTexts("STRID_OK", "STRID_CANCEL", "");
  box->ShowModal(GetHandle(), ToWeakCallback([this, id](int result) {
                   // The entry is not removed from the page here; OnDeleted does that.
                   if (result == MsgBox::kYes) SignatureController::DeleteSignature(id);
                   view_->SetFocusToBrowser();
                 }));
}

// What the page shows.

void SignatureManageWindow::InitWebuiData() {
  auto signatures = cache::GetSignatureCache()->GetAllItems();
  // Oldest first. Signatures with an equal time keep the order the cache gave them: 5, 3, 5
  // becomes 3 and then both fives as they stood.
  std::ranges::stable_sort(signatures, {}, [](const SignaturePtr& one) { return one->created; });
  Json items = Json::MakeArray(), data;
  items.Add(MakeBareItem(""));  // to use none
  for (const SignaturePtr& one : signatures) items.Add(MakeItem(*one));
  data.Set("selectSignatureId", selected_);
  data.Set("signatures", std::move(items));
  Push("init", data);
  ApplyLimit();
}

void SignatureManageWindow::Push(const char* message, const Json& value) {
  // load() pushes the list right after it starts loading, so the script is tied to the readiness
  // that the page reports to OnWebReady.
  scripts_->ExecuteScript(WebUICall(message, shared::JsonWrite(value)), kDefaultWebReadyKey);
}

void SignatureManageWindow::Select(const std::string& id) {
  // For choices that do not come from the page. One that does is stored directly in OnPageRequest,
  // so it is not sent back.
  selected_ = id;
  Push("selectSignature", MakeBareItem(id));
}

void SignatureManageWindow::ApplyLimit() {
  // The button and the note about the limit exclude each other, so this has to run after whatever
  // may change the number of signatures.
  const bool full = SignatureController::IsFull();
  FindControl("btn_add_new")->SetVisible(!full);
  FindControl("lab_out_limit")->SetVisible(full);
}

void SignatureManageWindow::OnCreated(const std::vector<std::string>& ids) {
  const SignaturePtr one = ids.size() == 1 ? cache::GetSignatureCache()->GetItem(ids[0]) : nullptr;
  // Several new ones, or one that the cache no longer has, are handled by sending the whole list
  // again, which also applies the limit.
  if (!one) return InitWebuiData();
  Push("addSignature", MakeItem(*one));
  ApplyLimit();
}

void SignatureManageWindow::OnUpdated(const std::vector<std::string>& ids) {
  for (const std::string& id : ids) {
    // One that has left the cache meanwhile is skipped. The number does not change here, so the
    // limit needs no new look.
    if (const SignaturePtr one = cache::GetSignatureCache()->GetItem(id)) Push("updateSignature", MakeItem(*one));
  }
}

void SignatureManageWindow::OnDeleted(const std::vector<std::string>& ids) {
  for (const std::string& id : ids) {
    Push("removeSignature", MakeBareItem(id));
    // The choice must not point to a deleted signature and falls back to none.
    if (id == selected_) Select("");
  }
  ApplyLimit();
}

void ShowSignatureManageWindow(platform::WindowId owner, int64_t account,
                               SignatureManageWindow::ChosenCallback chosen) {
  // A window that is already open is only brought forward; it keeps its own account and callback.
  if (DialogWindow::ActivateOpen(SignatureManageWindow::kName)) return;
  auto* const window = new SignatureManageWindow(account, std::move(chosen));
  if (window->CreateOver(owner)) window->ShowAsModal();
}

}  // namespace ui
