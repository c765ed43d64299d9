#pragma once

// This window has the same list, controller and buttons; found mails lie in the second search cache, which is how the
// controller knows (IsCorrespondence).

#include <memory>
#include <set>
#include <string>

#include "model/notify/delegates.h"
#include "ui/mail_read_window/reading_window.h"

namespace ui {

class Box;
class MailController;
class MailList;
class MailToolBar;
class UndoTipsBar;

// All mails that were exchanged with one person, whichever account and folder they are in. List, buttons and text are
// those of the mail page. There is one such window, for the last person that was asked for. UI thread.
class CorrespondencesWindow final : public ReadingWindow {
 public:
  CorrespondencesWindow();
  ~CorrespondencesWindow() override;
  void SetContact(const std::string& name, const std::set<std::string>& addresses);

  std::string GetWindowClassName() const override { return "CorrespondencesWindow"; }
  std::string GetSkinFolder() const override { return "correspondences"; }
  std::string GetSkinFile() const override { return "correspondences_window.xml"; }
  void InitWindow() override;
  void OnSize(Size size, platform::WindowState state) override;
  void OnClose() override;

 private:
  enum Kind { kAll, kReceived, kSent };
  bool RunShortcut(int shortcut) override;
  bool DeleteByKey() override;
  bool HasText() const override;
  void InitList();
  void InitReadView();
  void InitSizes();
  void LoadMails(Kind kind);
  void ShowSelection();
  void ShowName();
  void ResizeList(int width);
  bool OnSplitter(const EventArgs& args);

  std::string name_;
  std::set<std::string> addresses_;
  int wished_width_ = 0;  // of the list, at 96 DPI
  Box *column_ = nullptr, *view_column_ = nullptr;
  MailList* list_ = nullptr;
  std::shared_ptr<MailController> controller_;
  std::unique_ptr<MailToolBar> tool_bar_;
  std::unique_ptr<UndoTipsBar> undo_tips_;
  bool dragging_splitter_ = false;
  notify::AccountNotificationDelegate account_events_;
  notify::MailNotificationDelegate mail_events_;
};

// Null: the person has no name or no address.
CorrespondencesWindow* ShowCorrespondencesWindow(const std::string& name, const std::set<std::string>& addresses);

}  // namespace ui
