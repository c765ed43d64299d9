#pragma once

// The templates: their window, and the list from which one is chosen for a mail. What the windows that edit text share
// is written once, in ui/editor/: EditorView is the page, EditToolbar its tools, RecipientRows the people,
// WritingWindow the window around them, Snapshots when it saves by itself; their skins include the parts. What is typed
// into a template is a setting until it is saved, and the next start opens it again. Pictures of templates and
// signatures stand within their HTML (ui/utils/embedded_pictures.h) and become files of the mail that is written with
// them. MeetingPanel writes the invitation that goes along as a calendar part; what the others answer is noted when
// their mails are stored (storage/calendar/meeting_mails.h).

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "ui/editor/snapshots.h"
#include "ui/editor/writing_window.h"
#include "ui/mail_template/mail_template_controller.h"
#include "ui/mail_template/mail_template_view.h"

namespace ui {

class MailTemplateTreeview;

// The window in which the user keeps his mail templates: the list, and the template that is selected there. Those of
// the product can only be read and taken over. What is written is kept meanwhile, so that it outlives its page and the
// client. There is one such window at most. UI thread.
class MailTemplateWindow final : public WritingWindow {
 public:
  static constexpr char kName[] = "MailTemplateWindow";
  MailTemplateWindow();

  // The client ends. `go_on` comes unless the user wants to stay; changes are saved first when he says so.
  void SaveBeforeQuitApp(std::function<void()> go_on);

  std::string GetWindowClassName() const override { return kName; }
  std::string GetSkinFolder() const override { return "mail_template"; }
  std::string GetSkinFile() const override { return "mail_template_window.xml"; }

 private:
  using Saved = std::function<void(bool saved)>;

  void InitWindow() override;
  void CreateEditorView();
  void OnRendererGone() override;

  // What is shown.
  void OnTemplateSelected(bool custom, const std::string& id);
  void ShowTemplate(bool custom, const std::string& id, const MailTemplatePtr& draft = nullptr);
  void ShowHead(const cloud::MailTemplate& shown);
  void SelectShownAgain();
  void SetModified();
  void ClearModified();

  // What is done with it.
  void CreateTemplate();
  void AppendToMyTemplates();
  void OnDeleteClick();
  void OnSaveClick();
  bool CheckTemplateName();
  bool CheckTemplateLimit();
  void DidGetContent(const std::string& html);
  cloud::MailTemplate ReadTemplate(const std::string& html);
  void SaveTemplateContent(const std::string& html);
  void Save(Saved saved);
  void DidSave(bool saved);
  void AskSaveModified(std::function<void()> no, Saved saved);

  bool OnClick(const EventArgs& args);
  void ShowMacroMenu(const Control* button);
  void InsertPictures(const std::vector<std::string>& paths) override;
  void TakeDroppedFiles(const std::vector<std::string>& paths) override { InsertPictures(paths); }
  void DidChangePeople() override { SetModified(); }
  bool OnPageKey(const platform::KeyEvent& event) override;
  bool OnCloseRequest() override;
  bool OnShortcut(const platform::KeyEvent& event) override;

  bool custom_ = true;
  std::string id_;  // of the template that is shown; "": none
  bool modified_ = false;
  int loading_ = 0;      // changes are the program's own
  bool saving_ = false;  // the page is asked for its text, and not for a snapshot
  std::vector<Saved> after_save_;
  Snapshots snapshots_;
  MailTemplateView* view_ = nullptr;
  MailTemplateTreeview* list_ = nullptr;
  RichEdit* name_ = nullptr;
};

MailTemplateWindow* GetMailTemplateWindow();   // null: it is not open
MailTemplateWindow* ShowMailTemplateWindow();  // the one that is open, or a new one. Null: it cannot be made
void RecoverMailTemplate();                    // at the start: what was being written when the last run ended

}  // namespace ui
