#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>

#include "engine/lock/shortcut_notification_delegate.h"
#include "platform/base/timer.h"
#include "ui/mail_read_window/mail_read_types.h"
#include "ui/mail_read_window/reading_window.h"
#include "ui/mail_write_window/external_mail_holder.h"
#include "ui/mail_write_window/mail_write_type.h"
#include "ui/menu/menu_item.h"

namespace ui {

class MailReadView;
class MailReadViewController;

// Mails in a window of their own, outside the main window. It goes with the last of them. UI thread.
class MailReadWindow final : public ReadingWindow {
 public:
  // whole_conversation: what else belongs to the first mail is read from the store.
  MailReadWindow(MailReadViewData data, bool whole_conversation, bool external);
  ~MailReadWindow() override;
  static std::string MakeWindowId(const MailReadViewData& data);
  entity::MailMetaPtr GetMail() const;  // that commands mean; null: none is left

  std::string GetWindowClassName() const override { return "MailReadWindow"; }
  std::string GetSkinFolder() const override { return "read_mail_window"; }
  std::string GetSkinFile() const override { return "read_mail_window.xml"; }
  void InitWindow() override;
  void OnClose() override;

 private:
  bool RunShortcut(int shortcut) override;
  bool DeleteByKey() override;
  void InitView();
  void LoadConversation();
  void ShowMails();
  void TakeBack(const entity::MailMetas& undone);
  void ShowShortcutTips();
  bool IsForAll() const;
  void UpdateToolbar();
  bool OnToolbarClicked(const std::string& name);
  void AnswerMail(MailWriteType type);
  void DeleteMails();
  void ShowMoveMenu();
  void ShowMoreMenu();
  void ShowMenu(const MenuItems& items, const char* button);
  void CloseChecker();  // closes the window when it shows no mail, a moment later
  Point GetMenuPlace(const char* button) const;

  MailReadViewData data_;
  const std::string mailbox_;  // of the mail that was opened: answers of the user lie elsewhere
  const bool whole_conversation_;
  const std::shared_ptr<ExternalMailHolder> external_;  // null: the mails are in folders
  entity::MailKey selected_;                            // of several, the newest at first; none: all are folded
  platform::Timer close_timer_;
  win::ShortcutNotificationDelegate shortcut_events_;
};

// Brings the window that shows these mails to the front, or opens one. Null: there is nothing to show.
WindowEx* ShowMailReadWindow(MailReadViewData data, bool whole_conversation, bool external);
WindowEx* ShowMailReadWindow(const entity::MailMetaPtr& mail, bool whole_conversation, bool external);
void OpenMailFile(int64_t account, const std::string& path);  // a file that cannot be read is told

}  // namespace ui
