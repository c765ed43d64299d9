/*
 * Turns clicks, typed text and keys into actions on the mail. Shortcuts can arrive by two ways,
 * OnKey for the window and OnPageKey for keys meant for the page, and both end in OnShortcut. What
 * the user changes leads to SetModified, which ends a waiting send and reports the change to the
 * snapshots, unless program_changes_ says that the program itself is at work.
 */
#include "engine/lock/shortcut_manager.h"
#include "engine/usage/statistics.h"
#include "ui/base/clipboard_util.h"
#include "ui/editor/recipients/contact_list.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/mail_template/mail_template_window.h"
#include "ui/mail_write_window/compose.h"
#include "ui/mail_write_window/mail_write_window.h"

namespace ui {

void MailWriteWindow::ShowShortcutTips() {
  constexpr std::tuple<const char*, const char*, int> kTips[] = {
      {"btnbox_send", "TIPID_MAIL_SEND", qx::kShortcutSend},
      {"btn_box_screenshot", "STRID_TOOLTIPS_SCREENSHOT", qx::kShortcutScreenShot}};
  for (const auto& [name, text_id, shortcut] : kTips) {
    const std::string keys = qx::ShortcutManager::GetInstance()->GetHotkeyText(shortcut);
    // Without a hotkey the tip is the plain text, with no empty brackets behind it.
    FindControl(name)->SetToolTipText(GetStringById(text_id) + (keys.empty() ? "" : "（" + keys + "）"));
  }
}

bool MailWriteWindow::OnClick(const EventArgs& args) {
  const std::string name = args.sender->GetName();
  // The head gets each click first, and what it handles is not looked at again here. The result is
  // true even for a name that matches nothing.
  if (OnHeadClick(args)) return true;
  if (name == "btnbox_send") {
    SendByUser();
  } else if (name == "btnbox_sender") {
    ShowSenderMenu();
  } else if (name == "btn_clear") {
    FindControl<RichEdit>("search_edit")->SetText("");
  } else if (name == "btn_meeting") {
    ToggleMeetingPanel();
  } else if (name == "btn_close_meeting") {
    ConfirmCloseMeeting();
  } else if (name == "btn_mail_template_manager") {
    ShowMailTemplateWindow();
    qx::Statistics::IncreaseCount("op_write_mail_template_clicked_count");
  } else if (name == "btn_cancel_auto_send") {
    CancelAutoSend();
  } else if (name == "btn_box_atchmt") {
    ShowAttachMenu();
  } else if (name == "btn_box_screenshot") {
    TakeScreenshot();
  } else if (name == "btn_box_change_signature") {
    OpenSignatureManager();
  }
  return true;
}

bool MailWriteWindow::OnTextChange(const EventArgs& args) {
  if (args.sender->GetName() == "search_edit") {
    const std::string text = FindControl<RichEdit>("search_edit")->GetText();
    FindControl("btn_clear")->SetVisible(!text.empty());
    // The list does not exist until its panel is first opened.
    if (contact_list_) contact_list_->Search(text);
    return true;
  }
  // Text in other controls is no part of the mail and must not mark it as modified.
  if (args.sender != subject_ && !rows_->Owns(args.sender)) return true;
  SetModified();
  if (args.sender == subject_) {
    const std::string subject = subject_->GetText();
    platform::SetTitle(GetHandle(), subject.empty() ? GetStringById("STRID_MAIL_WRITE_NEWMAIL") : subject);
    // Once the user types a subject, adding files no longer replaces it. A subject set by the
    // program keeps the flag.
    if (program_changes_ == 0) subject_follows_files_ = false;
  }
  UpdateSendButton();
  return true;
}

bool MailWriteWindow::OnKey(const platform::KeyEvent& event) {
  return (event.down && OnShortcut(event)) || WindowEx::OnKey(event);
}

bool MailWriteWindow::OnShortcut(const platform::KeyEvent& event) {
  const auto [ctrl, shift, alt] = event.modifiers;
  const int shortcut = qx::ShortcutManager::GetInstance()->FindHotkey(ctrl, shift, alt, event.key);
  // A combination that IsTyped recognises is left to the text, even if a hotkey was found for it.
  if (qx::IsTyped(qx::MakeKeyCombination(event.key, event.modifiers))) return false;
  if (shortcut == qx::kShortcutWriteMail) {
    // Repeats of a held key do nothing but still count as handled, so holding it opens one window,
    // not many.
    if (!event.repeated) WriteMail(GetAccount().id);
  } else if (shortcut == qx::kShortcutSend) {
    // The key obeys the same conditions as the button, since it checks whether that is enabled.
    if (!event.repeated && FindControl("btnbox_send")->IsEnabled()) SendByUser();
  } else {
    return false;  // nor does Escape close a mail
  }
  return true;
}

// Of the keys that the page would get.
bool MailWriteWindow::OnPageKey(const platform::KeyEvent& event) {
  if (!event.down) return false;
  // Pasting is taken from the page only for pictures and files; for anything else the false below
  // leaves it to the page.
  if (!PastesByKey(event)) return OnShortcut(event);
  if (ClipboardPrefersBitmap()) {
    InsertClipboardPicture();
    return true;
  }
  std::vector<std::string> files;
  if (!ClipboardPrefersFiles() || !GetDroppedFiles(platform::GetClipboard(), &files)) return false;
  AddAttachments(files);
  return true;
}

void MailWriteWindow::DidChangePeople() {
  SetModified();
  UpdateSendButton();
}

void MailWriteWindow::FoldHead() {
  WritingWindow::FoldHead();
  FoldMeetingPanel();
}

// The central place for changes by the user. While program_changes_ is above zero the whole call
// is ignored, so loading a mail neither marks it as modified nor stops a waiting send.
void MailWriteWindow::SetModified() {
  if (program_changes_ > 0) return;
  CancelAutoSend();
  modified_ = true;
  snapshots_.DidChange();
}

}  // namespace ui
