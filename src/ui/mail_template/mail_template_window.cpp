/*
 * Drives the window in which templates are picked, edited, saved, copied and deleted. Saves and
 * snapshots both call GetMailContent, and the page's answer reaches DidGetContent, where saving_
 * tells them apart. modified_ decides whether leaving a template, closing or quitting first goes
 * through AskSaveModified. Whoever waits for a save stands in after_save_ until DidSave reports
 * how it ended. custom_ and id_ name the shown template, and loading_ keeps the window's own
 * filling of the fields from counting as an edit.
 */
#include "ui/mail_template/mail_template_window.h"

#include "engine/pages/js_ui_module.h"
#include "engine/usage/statistics.h"
#include "platform/base/log.h"
#include "platform/files/path.h"
#include "shared/thread_manager.h"
#include "ui/base/clipboard_util.h"
#include "ui/base/html_loader.h"
#include "ui/base/window_size_config.h"
#include "ui/base/windows_manager.h"
#include "ui/editor/popups/toolbar_buttons.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/mail_template/mail_template_tree_view.h"
#include "ui/menu/menu_ex.h"
#include "ui/msgbox/msg_box.h"
#include "ui/utils/embedded_pictures.h"

namespace ui {

MailTemplateWindow::MailTemplateWindow()
    : snapshots_([this] {
        if (snapshots_.Begin()) view_->GetMailContent();
      }) {
  SetWindowId(kName);
}

void MailTemplateWindow::InitWindow() {
  constexpr int kLongestName = 20;
  name_ = FindControl<RichEdit>("rchedt_template_name");
  name_->SetLimitText(kLongestName);
  InitHead({kToolAttachment, kToolScreenshot, kToolFaces, kToolSignature});
  auto* const root = static_cast<Box*>(GetRoot());
  root->AttachBubbledEvent(kEventClick, [this](const EventArgs& args) { return OnClick(args); });
  root->AttachBubbledEvent(kEventTextChange, [this](const EventArgs& args) {
    if (args.sender == name_ || args.sender == subject_ || rows_->Owns(args.sender)) SetModified();
    return true;
  });
  CreateEditorView();
  // Read before the list exists: a selection reported while the list is set up goes through
  // ShowTemplate to ClearModified, which forgets the stored draft. For the same reason the draft
  // is stored again below.
  const MailTemplatePtr draft = MailTemplateController::GetDraft();
  list_ = new MailTemplateTreeview(
      ToWeakCallback([this](bool custom, const std::string& id) { OnTemplateSelected(custom, id); }),
      ToWeakCallback([this] { CreateTemplate(); }));
  FindControl<Box>("box_template_list")->Add(list_);
  if (!draft) return;
  MailTemplateController::StoreDraft(*draft);
  ShowTemplate(true, draft->uid, draft);
  // Has to follow ShowTemplate, because SetModified does nothing while loading_ is above 0.
  SetModified();
}

void MailTemplateWindow::CreateEditorView() {
  const auto page = std::make_shared<qx::JsUIModule>();
  page->SetMailTemplateContentCallback(ToWeakCallback([this](const std::string& html) { DidGetContent(html); }));
  page->SetEditTextChangedCallback(ToWeakCallback([this] { SetModified(); }));
  view_ = new MailTemplateView;
  ShowEditor(view_, page);
}

void MailTemplateWindow::OnRendererGone() {
  LOG(ERROR) << "The page of a template was lost";
  // The lost page answers no save any more. If saving_ stayed set, the text of the next snapshot
  // would be taken for that save.
  saving_ = false;
  view_->Reload();
  if (modified_) snapshots_.DidChange();
  DidSave(false);
}

// What is shown.

void MailTemplateWindow::OnTemplateSelected(bool custom, const std::string& id) {
  // A repeated report of the shown template stops here, also one that SelectTemplate may cause. An
  // empty id always goes on, even if id_ is empty too.
  if (!id.empty() && id == id_ && custom == custom_) return;
  const auto show = [this, custom, id] { ShowTemplate(custom, id); };
  if (!modified_) return show();
  AskSaveModified(show, [this, show, id](bool saved) {
    if (!saved) return SelectShownAgain();
    if (!id.empty()) show();  // else the one that was shown had gone, and is there again
  });
}

// `draft`: as it was when the last run ended.
void MailTemplateWindow::ShowTemplate(bool custom, const std::string& id, const MailTemplatePtr& draft) {
  // A counter and not a flag, so that a nested call does not end the protection of the outer one.
  // custom_ and id_ are set before the list is told, so a selection it reports back compares equal
  // in OnTemplateSelected.
  ++loading_;
  custom_ = custom;
  id_ = id;
  // Gives up whatever was unsaved, so the user must have been asked before. A recovered draft is
  // still unsaved and has to stay stored.
  if (!draft) ClearModified();
  const MailTemplatePtr shown = draft ? draft : GetMailTemplate(custom, id);
  FindControl("box_empty_tips")->SetVisible(!shown);
  FindControl("box_edit_template")->SetVisible(shown != nullptr);
  FindControl("box_edit_head")->SetVisible(custom);
  FindControl("box_append_template")->SetVisible(!custom);
  if (shown) {
    if (custom) ShowHead(*shown);
    view_->InitMailTemplate(custom, shown->content);
    list_->SelectTemplate(custom, id);
  }
  --loading_;
}

void MailTemplateWindow::ShowHead(const cloud::MailTemplate& shown) {
  rows_->Unfold();
  name_->SetText(shown.name);
  subject_->SetText(shown.subject);
  rows_->SetSeparate(false);
  rows_->Replace({shown.tos, shown.ccs, shown.bccs});
  rows_->SetSeparate(shown.showOneRcpt);
}

void MailTemplateWindow::SelectShownAgain() {
  list_->SelectTemplate(custom_, id_);
}

void MailTemplateWindow::SetModified() {
  // Not an edit: the window fills its own fields, the template is one of the product's, or none is
  // shown.
  if (loading_ > 0 || !custom_ || id_.empty()) return;
  modified_ = true;
  snapshots_.DidChange();
  FindControl("btn_save_template")->SetEnabled(true);
}

// Drops the unsaved state as a whole. A draft left behind would be opened again by
// RecoverMailTemplate at the next start.
void MailTemplateWindow::ClearModified() {
  modified_ = false;
  snapshots_.Forget();
  MailTemplateController::ForgetDraft();
  FindControl("btn_save_template")->SetEnabled(false);
}

// What is done with it.

void MailTemplateWindow::CreateTemplate() {
  if (!CheckTemplateLimit()) return;
  const auto create = [this] {
    MailTemplateController::CreateTemplate(MailTemplateController::DefaultTemplateName(),
                                           HtmlLoader::GetInstance()->GetMailTemplateDefaultPage());
    name_->SetFocusByKey();  // it wants a name of its own
  };
  if (!modified_) return create();
  AskSaveModified(
      [this, create] {
        // Comes before create: if the new template is then selected through OnTemplateSelected, a
        // modified_ that is still set would bring the same question again.
        ClearModified();
        create();
      },
      [create](bool saved) {
        if (saved) create();
      });
}

void MailTemplateWindow::AppendToMyTemplates() {
  const MailTemplatePtr sample = GetMailTemplate(custom_, id_);
  if (!sample || !CheckTemplateLimit()) return;
  MailTemplateController::CreateTemplate(MailTemplateController::MakeUniqueName(sample->name), sample->content);
  qx::Statistics::IncreaseCount("op_common_mailtemplate_as_normal_count");
}

void MailTemplateWindow::OnDeleteClick() {
  const MailTemplatePtr shown = GetMailTemplate(custom_, id_);
  if (!shown) return LOG(ERROR) << "Get template info failed. uid=" << id_, void();
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(FormatString(GetStringById("STRID_MAIL_TEMPLATE_DELETE_CHECK"), shown->name));
  box->SetIconType(MsgBox::kIconWarning);
  box->SetButtonTexts("STRID_DELETE", "STRID_CANCEL", "");
  // The id is copied, since id_ may name another template by the time the box is answered. Changes
  // are dropped before the deletion, or a selection that follows it would ask to save them.
  box->ShowModal(GetHandle(), ToWeakCallback([this, id = id_](int result) {
                   if (result != MsgBox::kYes) return;
                   ClearModified();
                   const bool builtin = MailTemplateController::IsBuiltin(id);
                   builtin ? MailTemplateController::DeleteBuiltin() : MailTemplateController::DeleteTemplate(id);
                 }));
}

void MailTemplateWindow::OnSaveClick() {
  saving_ = CheckTemplateName();
  saving_ ? view_->GetMailContent() : DidSave(false);
}

bool MailTemplateWindow::CheckTemplateName() {
  const std::string name(Trim(name_->GetText()));
  // Compared trimmed, as ReadTemplate stores it: " Offer " collides with the "Offer" of another
  // template. The id is passed so that a template may keep its own name.
  const bool used = MailTemplateController::IsNameUsedByOther(id_, name);
  if (!name.empty() && !used) return true;
  ShowTipsBox(used ? FormatString(GetStringById("STRID_MAIL_TEMPLATE_IS_EXISTS"), name)
                   : GetStringById("STRID_MAIL_TEMPLATE_NOT_EMPTY"));
  return false;
}

bool MailTemplateWindow::CheckTemplateLimit() {
  if (!MailTemplateController::IsFull()) return true;
  ShowTipsBox(GetStringById("STRID_MAIL_TEMPLATE_OUT_LIMITE"));
  return false;
}

void MailTemplateWindow::DidGetContent(const std::string& html) {
  if (std::exchange(saving_, false)) return SaveTemplateContent(html);
  // A snapshot that arrives after a save or a discard is dropped; storing it would bring back the
  // draft that ClearModified forgot.
  if (!modified_) return;
  view_->Remember(html);
  MailTemplateController::StoreDraft(ReadTemplate(html));
}

cloud::MailTemplate MailTemplateWindow::ReadTemplate(const std::string& html) {
  const MailTemplatePtr stored = GetMailTemplate(true, id_);
  // Starting from the stored record keeps the fields that are not set below. If the template is
  // gone, a blank record is filled under the old id.
  cloud::MailTemplate record = stored ? *stored : cloud::MailTemplate();
  const RecipientRows::People people = rows_->GetPeople(true);
  record.uid = id_;
  record.tos = people.to;
  record.ccs = people.cc;
  record.bccs = people.bcc;
  record.showOneRcpt = rows_->IsSeparate();
  record.name = Trim(name_->GetText());
  record.subject = subject_->GetText();
  record.content = html;
  return record;
}

void MailTemplateWindow::SaveTemplateContent(const std::string& html) {
  if (!custom_ || id_.empty()) return DidSave(false);
  // Precedes ReadTemplate, so that an address still being typed gets into the record. Snapshots
  // skip this step and leave the rows as they are.
  rows_->ConvertTypedText();
  const MailTemplatePtr stored = GetMailTemplate(true, id_);
  const cloud::MailTemplate record = ReadTemplate(html);
  const auto done = ToWeakCallback([this](bool saved) {
    if (!saved) {
      SetModified();
      ShowTipsBox(GetStringById("STRID_MAIL_TEMPLATE_SAVE_FAILED"));
    }
    DidSave(saved);
  });
  // Cleared before the store is asked and not in `done`: what is typed while it works then counts
  // as a new change. If saving fails, `done` sets the mark again.
  ClearModified();
  if (stored && !MailTemplateController::IsBuiltin(id_)) {
    MailTemplateController::UpdateTemplate(record, done);
  } else {
    // The example becomes one of the user's own; and so does what another client has deleted meanwhile.
    if (stored) MailTemplateController::DeleteBuiltin();
    MailTemplateController::CreateTemplateFrom(record, done);
  }
}

void MailTemplateWindow::Save(Saved saved) {
  // Queued first, because OnSaveClick calls DidSave at once when the name is refused.
  after_save_.push_back(std::move(saved));
  OnSaveClick();
}

void MailTemplateWindow::DidSave(bool saved) {
  // The list is emptied before the calls, so a callback that starts another save waits for that
  // one's outcome and does not disturb this loop.
  for (const Saved& callback : std::exchange(after_save_, {})) callback(saved);
}

// Yes saves and hands the outcome to `saved`, No runs `no`. Any other answer calls neither and
// only puts the list back on the shown template.
void MailTemplateWindow::AskSaveModified(std::function<void()> no, Saved saved) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(FormatString(GetStringById("STRID_MAIL_TEMPLATE_IS_MODIFIED"), name_->GetText()));
  box->SetButtonTexts("STRID_SAVE", "STRID_NO_SAVE", "STRID_CANCEL");
  ActivateWindow();
  box->ShowModal(GetHandle(), ToWeakCallback([this, no, saved](int result) {
                   if (result == MsgBox::kYes) return Save(saved);
                   result == MsgBox::kNo ? no() : SelectShownAgain();
                 }));
}

// Input.

bool MailTemplateWindow::OnClick(const EventArgs& args) {
  const std::string name = args.sender->GetName();
  if (OnHeadClick(args)) return true;
  if (name == "btn_save_template") {
    OnSaveClick();
  } else if (name == "btn_delete_template") {
    OnDeleteClick();
  } else if (name == "btn_append_to_my_template") {
    AppendToMyTemplates();
  } else if (name == "btnbox_insert_macros") {
    ShowMacroMenu(args.sender);
  }
  return true;
}

void MailTemplateWindow::ShowMacroMenu(const Control* button) {
  // The order must match MailTemplateView::Macro, because the index is cast to it: "macros_date"
  // stands at index 3 and becomes the macro with value 3.
  static constexpr const char* kItems[] = {"macros_cursor_pos", "macros_signature", "macros_name",
                                           "macros_date",       "macros_time",      "macros_recv_name"};
  const Rect rect = button->GetPos(), window = GetPos(true);
  auto* const menu = new MenuEx;
  // The button's place is added to the window's. With the window at 300, 200, the button's left at
  // 100, its bottom at 50 and a scale of 1, the menu is placed at 404, 247.
  const Point place{window.left + rect.left + ScaleInt(4), window.top + rect.bottom - ScaleInt(3)};
  if (!menu->Init("../mail_template/mail_template_macros_menu.xml", place)) return;
  menu->SetCallback(ToWeakCallback([this](const std::string& item, const std::string&) {
    const auto* const chosen = std::ranges::find(kItems, item);
    if (chosen != std::end(kItems)) view_->InsertMacros(static_cast<MailTemplateView::Macro>(chosen - kItems));
  }));
  menu->AdjustPosition();
}

void MailTemplateWindow::InsertPictures(const std::vector<std::string>& paths) {
  bool refused = false;
  for (const std::string& path : paths) {
    const std::string url = MakePictureUrl(path);
    url.empty() ? void(refused = true) : view_->InsertImage(url, platform::NameOf(path));
  }
  // Told once, after the loop: of three pictures with one refused, two are inserted and one
  // message is shown.
  if (refused) ShowTipsBox(GetStringById("STRID_SETTING_SIGNATURE_PICTURE_SIZE_EXCEED"));
}

// Pictures from the clipboard come as files.
bool MailTemplateWindow::OnPageKey(const platform::KeyEvent& event) {
  const std::vector<std::string> files = custom_ ? GetPastedFiles(event) : std::vector<std::string>();
  if (files.empty()) return event.down && OnShortcut(event);
  InsertPictures(files);
  return true;
}

bool MailTemplateWindow::OnShortcut(const platform::KeyEvent& event) {
  const bool saves = event.key == 'S' && event.modifiers.ctrl && !event.modifiers.shift && !event.modifiers.alt;
  // Holding the keys down does not save again. Ctrl+S still counts as handled then, and also when
  // nothing has changed.
  if (saves && modified_ && !event.repeated) OnSaveClick();
  return saves;  // nor does Escape close it
}

// True holds the close back while the user is asked; `close` finishes it later. After Cancel or a
// failed save the window stays.
bool MailTemplateWindow::OnCloseRequest() {
  if (!modified_) return false;
  const auto close = [this] {
    ClearModified();
    Close();
  };
  AskSaveModified(close, [close](bool saved) {
    if (saved) close();
  });
  return true;
}

void MailTemplateWindow::SaveBeforeQuitApp(std::function<void()> go_on) {
  // `go_on` runs in a task of its own, after the callback of the message box has returned. Cancel
  // or a failed save never gets here.
  const auto go = [go_on = std::move(go_on)] { shared::PostTaskToMain([go_on] { go_on(); }); };
  if (!modified_) return go();
  const auto give_up = [this, go] {
    ClearModified();
    go();
  };
  AskSaveModified(give_up, [go](bool saved) {
    if (saved) go();
  });
}

MailTemplateWindow* GetMailTemplateWindow() {
  return WindowsManager::GetInstance()->FindWindow<MailTemplateWindow>(MailTemplateWindow::kName);
}

MailTemplateWindow* ShowMailTemplateWindow() {
  constexpr platform::Size kFirstSize = {980, 720};
  if (MailTemplateWindow* const open = GetMailTemplateWindow()) {
    open->ActivateWindow();
    return open;
  }
  auto* const window = new MailTemplateWindow;
  if (!window->Create({.title = GetStringById("STRID_MAIL_TEMPLATE")})) return nullptr;
  RestorePlace(window, {}, kFirstSize);
  window->ShowWindow();
  return window;
}

void RecoverMailTemplate() {
  // Only looks whether there is a draft; InitWindow reads it itself and fills the window with it.
  if (MailTemplateController::GetDraft()) ShowMailTemplateWindow();
}

}  // namespace ui
