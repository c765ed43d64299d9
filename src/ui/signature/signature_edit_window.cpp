/*
 * Edits one signature, either as free text in a web page or as a card whose fields are sent to a
 * service that makes the text. Both ways of saving start in AskForContent, pass through
 * SignatureController and end in DidSave, which closes the window, or in DidNotSave, which unlocks
 * it. In between, saving_ blocks a second save. modified_ decides whether closing or quitting has
 * to ask first, and template_ decides which of the two editors is shown and saved.
 */
#include "ui/signature/signature_edit_window.h"

#include "engine/pages/js_storage_module.h"
#include "engine/pages/js_ui_module.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "model/cache/photo_cache.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "protocol/channel/session_manager.h"
#include "protocol/services/signature_card.h"
#include "ui/base/clipboard_util.h"
#include "ui/base/windows_manager.h"
#include "ui/editor/popups/toolbar_buttons.h"
#include "ui/framework/label.h"
#include "ui/framework/window_builder.h"
#include "ui/msgbox/msg_box.h"
#include "ui/signature/signature_card_form.h"
#include "ui/signature/signature_edit_view.h"
#include "ui/utils/embedded_pictures.h"
#include "ui/utils/mail_window_util.h"

namespace ui {

SignatureEditWindow::SignatureEditWindow(int64_t account, std::string id, SavedCallback saved)
    : DialogWindow(kName, "signature_edit_window", "signature_edit_window.xml"),
      account_(account),
      id_(std::move(id)),
      saved_(std::move(saved)) {
  EnableShadow();
}

void SignatureEditWindow::InitWindow() {
  // Made before CreateEditorView, which hands the view to the toolbar.
  toolbar_ = std::make_unique<EditToolbar>(
      this, std::set<int>{kToolAttachment, kToolScreenshot, kToolFaces, kToolSignature},
      ToWeakCallback([this](const std::vector<std::string>& paths) { InsertPictures(paths); }));
  static_cast<Box*>(GetRoot())->AttachBubbledEvent(kEventClick, [this](const EventArgs& args) {
    toolbar_->OnClick(args);
    return true;
  });
  CreateEditorView();
  spell_check_.OnSpellCheckChanged = [this](bool on) { view_->EnableSpellingChk(on); };
  // Kept for as long as the window lives, because GetIdToSave compares its content with the cache
  // at the time of saving.
  edited_ = cache::GetSignatureCache()->GetItem(id_);
  const auto* const card = dynamic_cast<const entity::SignatureAvatar*>(edited_.get());
  ShowTemplates();
  if (edited_ && !card) view_->SetSignature(edited_->content);
  if (!card_) return;
  entity::SignatureAvatar shown;
  // A new signature or a free text has no card fields yet, so the form starts with the account's
  // address, sender name and photo in case the user turns to a template.
  if (const cache::AccountInfoPtr account = cache::GetAccount(account_); account && !card) {
    bool is_alias = false;
    shown.email = account->meta.email;
    GetSenderDisplayName(account_, shown.email, &shown.name, &is_alias);
    std::string large_url;
    cache::GetPhotoCache()->GetPhotoInfo(shown.email, &shown.avatar, &large_url);
  }
  card_->SetCard(card ? *card : shown);
  // A card opens on its own template, a free text on kFreeStyle and a new signature on the first
  // template. front() needs a list that is not empty, which holds here because card_ is made only
  // when there are templates.
  SelectTemplate(card ? card->tid : edited_ ? kFreeStyle : GetSignatureTemplates().front().first);
  // Comes last: filling the form may run its change callback, and that is no work of the user's.
  modified_ = false;
}

// Above the text: to write it freely, or to have a card made from a template.
void SignatureEditWindow::ShowTemplates() {
  std::vector<std::pair<std::string, std::string>> templates = GetSignatureTemplates();
  if (templates.empty()) return;
  card_ = new SignatureCardForm(ToWeakCallback([this] {
    modified_ = true;
    UpdateButton();
  }));
  FindControl<Box>("signature_native_style")->Add(card_);
  auto* const list = FindControl<Box>("template_type_list");
  list->SetVisible(true);
  // The free style is put first, so it has number 0 and the cards count from 1: two templates give
  // three options, the last of them named with a 2. SelectTemplate relies on this place when it
  // falls back to item 0.
  templates.insert(templates.begin(), {kFreeStyle, ""});
  int number = 0;
  for (const auto& [id, url] : templates) {
    auto* const option = new OptionBox;
    list->Add(option);
    BuildBoxFromXmlCached(option, "signature_edit_window/template_style_item.xml");
    option->SetGroup("template");
    option->SetName(id);
    option->SetDataID(url);
    auto* const name = static_cast<Label*>(option->FindSubControl("op_name"));
    name->SetText(id == kFreeStyle ? "自由编辑" : "名片 " + std::to_string(number));
    ++number;
    option->AttachSelect([this, id](const EventArgs&) {
      // Another template counts as a change only for an existing signature; in a new one the
      // choice alone is nothing to lose. SelectTemplate sets template_ before it selects the
      // option, so an event that this raises finds equal ids and marks nothing.
      modified_ |= !id_.empty() && id != template_;
      SelectTemplate(id);
      return true;
    });
  }
  // Set before the pictures are requested below, so that one which is ready at once is not missed.
  // The URL in the data id leads from a picture to its option. An empty path changes nothing, and
  // the option keeps its name as text.
  photos_.OnImageReady = [list](const std::string& url, const std::string& path) {
    for (int i = 0; i < list->GetCount() && !path.empty(); ++i) {
      auto* const option = static_cast<OptionBox*>(list->GetItemAt(i));
      if (option->GetDataID() != url) continue;
      option->FindSubControl("op_image")->SetBkImage(path);
      option->FindSubControl("op_name")->SetVisible(false);
    }
  };
  for (const auto& [id, url] : templates) {
    if (!url.empty()) cache::GetPhotoCache()->EnsureSignaturePhoto(url);
  }
}

void SignatureEditWindow::SelectTemplate(const std::string& id) {
  const auto* const list = FindControl<Box>("template_type_list");
  Control* const option = list->FindSubControl(id);
  // An id without an option, such as a template that is no longer offered, falls back to the free
  // text, so that template_ and the selected option agree.
  template_ = option ? id : kFreeStyle;
  static_cast<OptionBox*>(option ? option : list->GetItemAt(0))->Selected(true);
  FindControl("signature_edit_view")->SetVisible(IsFree());
  FindControl("btn_box_date")->SetVisible(IsFree());
  FindControl("signature_native_style")->SetVisible(!IsFree());
  UpdateButton();
  TakeFocus();
}

void SignatureEditWindow::UpdateButton() {
  // The order of the test matters: card_ is null when there are no templates, but then template_
  // is still kFreeStyle and the form is not touched.
  FindControl("btn_ok")->SetEnabled(!saving_ && (IsFree() || card_->IsComplete()));
}

void SignatureEditWindow::TakeFocus() {
  IsFree() ? view_->SetEditFocus() : card_->TakeFocus();
}

void SignatureEditWindow::CreateEditorView() {
  const auto host = std::make_shared<qx::AppHost>();
  const auto page = std::make_shared<qx::JsUIModule>();
  page->SetToolbarStatusCallback(ToWeakCallback([this](const std::string& state) { toolbar_->ShowState(state); }));
  page->SetSignatureContentCallback(
      ToWeakCallback([this](int64_t, const std::string& html) { DidGetSignatureContent(html); }));
  page->SetEditTextChangedCallback(ToWeakCallback([this] { modified_ = true; }));
  host->RegisterModule(page);
  host->RegisterModule(std::make_shared<qx::JsStorageModule>());
  view_ = new SignatureEditView;
  toolbar_->SetView(view_);
  FindControl<Box>("signature_vebview_box")->Add(view_);
  // Reload brings back what was last set or remembered. If answer_ runs, the lost page still owed
  // its text and cannot deliver it, so the save fails now and not only when the time is up. A card
  // being made does not depend on the page and goes on.
  const auto page_lost = [this] {
    LOG(ERROR) << "The page of a signature was lost";
    view_->Reload();
    if (answer_.IsRunning()) DidNotSave("STRID_SIGNATURE_SAVE_FAILED");
  };
  view_->CreateBrowser({
      .app_host = host,
      .handler_hub = std::make_shared<DefaultCefHandlerHub>(true, true, ToWeakCallback(page_lost)),
      .on_key = ToWeakCallback([this](const platform::KeyEvent& event) { return OnPageKey(event); }),
      .on_files = ToWeakCallback([this](const std::vector<std::string>& paths) {
        InsertPictures(paths);
        return true;
      }),
  });
}

// Also after an unlocking. The fields of a card get it back by themselves.
void SignatureEditWindow::OnActivate(bool active) {
  DialogWindow::OnActivate(active);
  // The window may become active before InitWindow has made the view, hence the test for null.
  if (active && view_ && IsFree()) view_->SetEditFocus();
}

void SignatureEditWindow::OnClick(const std::string& name) {
  if (name == "btn_ok") {
    AskForContent();
  } else if (name == "btn_cancel" || name == "btn_close") {
    Close();
  } else if (name == "btn_box_date") {
    view_->InsertDate();
  }
}

bool SignatureEditWindow::OnCloseRequest() {
  // True keeps the window open while the question is asked. Both "no" and a finished save clear
  // modified_ before they call Close(), so the user is not asked a second time.
  if (!modified_) return false;
  AskToSave([this] { Close(); });
  return true;
}

bool SignatureEditWindow::OnPageKey(const platform::KeyEvent& event) {
  const std::vector<std::string> files = GetPastedFiles(event);
  if (files.empty()) return event.down && OnShortcut(event);
  // When the clipboard prefers a bitmap, the files are treated as temporary, and InsertPictures
  // either deletes them or passes the flag to the uploader.
  InsertPictures(files, ClipboardPrefersBitmap());
  return true;
}

void SignatureEditWindow::InsertPictures(const std::vector<std::string>& paths, bool temporary) {
  // With channel services the uploader takes over and its pictures arrive in InsertUploaded.
  // Otherwise each file is turned into a URL here. An empty URL means it was refused, but the
  // others still go in, and one message serves for all: of three files with one refused, two are
  // inserted and one box is shown. Temporary files are deleted in either case, after they were
  // read.
  if (xqp::HasChannelServices()) return uploader_.Upload(GetHandle(), paths, temporary);
  bool refused = false;
  for (const std::string& path : paths) {
    const std::string url = MakePictureUrl(path);
    url.empty() ? void(refused = true) : view_->InsertImage(url, platform::NameOf(path));
    if (temporary) platform::DeletePath(path, false);
  }
  if (refused) ShowTipsBox("STRID_SETTING_SIGNATURE_PICTURE_SIZE_EXCEED");
}

void SignatureEditWindow::InsertUploaded(const std::string& url) {
  view_->SetEditFocus();
  if (!url.empty()) view_->InsertImage(url);
}

// Saving.

void SignatureEditWindow::SaveBeforeQuit(std::function<void()> go_on) {
  if (!modified_ && !saving_) return go_on();
  ActivateWindow();
  // DidSave runs this once the text is stored. If a save is already under way, its result decides
  // and no question is needed. Otherwise go_on is also passed as give_up, so that "no" leads on as
  // well.
  after_saving_ = go_on;
  if (saving_) return;
  AskToSave(std::move(go_on));
}

void SignatureEditWindow::AskToSave(std::function<void()> give_up) {
  constexpr char kQuestionId[] = "SignatureQuestion";
  if (MsgBox* const open = WindowsManager::GetInstance()->FindWindow<MsgBox>(kQuestionId))
    return open->ActivateWindow();
  auto* const box = new MsgBox;
  box->SetWindowId(kQuestionId);
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_SIGNATURE_IS_MODIFIED");
  box->SetButtonTexts("STRID_SAVE", "STRID_NO_SAVE", "STRID_CANCEL");
  box->ShowModal(GetHandle(), ToWeakCallback([this, give_up = std::move(give_up)](int answer) {
                   if (answer == MsgBox::kYes) return AskForContent();
                   // "Yes" returned above and keeps after_saving_ for DidSave. "No" and cancel
                   // both drop it: the first runs give_up instead, and after the second a later
                   // save must not resume a quit that the user has called off.
                   after_saving_ = nullptr;
                   if (answer != MsgBox::kNo) return TakeFocus();
                   modified_ = false;
                   give_up();
                 }));
}

void SignatureEditWindow::AskForContent() {
  constexpr int64_t kLongestWaitMs = 10'000;
  if (saving_) return;
  // Checked here although the button is disabled for such a card, because the question about
  // saving leads here too.
  if (!IsFree() && !card_->IsComplete()) return DidNotSave("STRID_SIGNATURE_EMPTY");
  SetSaving(true);
  if (!IsFree()) return MakeCard();
  // Has to run before the page is asked, since DidGetSignatureContent saves only while the timer
  // runs. After 10,000 ms without an answer the save counts as failed.
  answer_.Start(kLongestWaitMs, [this] { DidNotSave("STRID_SIGNATURE_SAVE_FAILED"); });
  view_->GetSignature(account_);
}

// Nothing is written in a card that is being made: it would be lost.
void SignatureEditWindow::SetSaving(bool saving) {
  saving_ = saving;
  for (const char* name : {"template_type_list", "signature_native_style"}) FindControl(name)->SetEnabled(!saving);
  UpdateButton();
}

void SignatureEditWindow::DidGetSignatureContent(const std::string& html) {
  // Text that nobody waits for, also an answer that comes after the time is up, is not saved but
  // kept for Reload.
  if (!answer_.IsRunning()) return view_->Remember(html);  // of a page that goes
  if (html.empty()) return DidNotSave("STRID_SIGNATURE_EMPTY");
  answer_.Stop();
  SignatureController::SaveSignature(GetIdToSave(), html, OnSaved());
}

std::string SignatureEditWindow::GetIdToSave() const {
  const SignaturePtr now = cache::GetSignatureCache()->GetItem(id_);
  // Opened with text A while the cache now holds B: the answer is "", so the user's text becomes a
  // new signature and B stays. If the signature is gone, `now` is null and id_ is passed on;
  // SaveSignature then makes a new one.
  return now && edited_ && now->content != edited_->content ? "" : id_;
}

SignatureController::Saved SignatureEditWindow::OnSaved() {
  return ToWeakCallback([this](const std::string& id) { DidSave(id); });
}

void SignatureEditWindow::MakeCard() {
  const cache::AccountInfoPtr account = cache::GetAccount(account_);
  entity::SignatureAvatar card = card_->GetCard();
  card.tid = template_;
  card.uid = account ? account->meta.email : "";
  xqp::SignatureCardParams params{.uid = card.uid,
                                  .name = card.name,
                                  .template_id = card.tid,
                                  .icon_url = card.avatar,
                                  .company = card.company,
                                  .position = card.title,
                                  .items = {card.mobile, card.email, card.address, card.postcode, card.faxnumber}};
  // The five fixed fields come first and the notes after them. An empty field keeps its place:
  // without an address the postcode is still the fourth item.
  params.items.insert(params.items.end(), card.notes.begin(), card.notes.end());
  // The callback owns a copy of the card, so what is stored are the fields that were sent, joined
  // with the HTML that the service made from them.
  xqp::CreateSignatureCard(params, ToWeakCallback([this, card](bool made, const xqp::SignatureCard& made_card) mutable {
                             if (!made) return DidNotSave("STRID_SIGNATURE_SAVE_FAILED");
                             card.content = made_card.html;
                             SignatureController::SaveCard(GetIdToSave(), card, OnSaved());
                           }));
}

void SignatureEditWindow::DidSave(const std::string& id) {
  // Nothing was stored, so the window stays open with the text and modified_ is left as it is.
  if (id.empty()) return DidNotSave("STRID_SIGNATURE_NOT_STORED");
  modified_ = false;
  // Both callbacks are taken into locals before Close(), so calling them does not depend on the
  // window's members. The one who opened the window learns the id before go_on leads further.
  const SavedCallback saved = saved_;
  const std::function<void()> go_on = std::exchange(after_saving_, nullptr);
  Close();
  if (saved) saved(id);
  if (go_on) go_on();
}

void SignatureEditWindow::DidNotSave(const char* why_id) {
  // Stopping the timer also makes sure that a late answer is not saved after the user was told of
  // the failure. modified_ stays, so closing still asks.
  answer_.Stop();
  after_saving_ = nullptr;
  SetSaving(false);
  ShowTipsBox(why_id);
}

void SignatureEditWindow::ShowTipsBox(const char* text_id) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById(text_id);
  box->SetIconType(MsgBox::kIconWarning);
  box->SetButtonTexts("STRID_OK", "", "");
  box->ShowModal(GetHandle(), ToWeakCallback([this](int) { TakeFocus(); }));
}

SignatureEditWindow* GetSignatureEditWindow() {
  return WindowsManager::GetInstance()->FindWindow<SignatureEditWindow>(SignatureEditWindow::kName);
}

bool ShowSignatureEditWindow(platform::WindowId owner, int64_t account, const std::string& id,
                             SignatureEditWindow::SavedCallback saved) {
  // Only one such window exists at a time. An open one is brought forward and keeps its own
  // signature and callback; the ones given here are not used.
  if (DialogWindow::ActivateOpen(SignatureEditWindow::kName)) return true;
  auto* const window = new SignatureEditWindow(account, id, std::move(saved));
  if (!window->CreateOver(owner)) return false;
  window->ShowAsModal();
  return true;
}

}  // namespace ui
