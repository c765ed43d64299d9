#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "model/notify/delegates.h"
#include "ui/base/window_ex.h"
#include "ui/mail_template/mail_template_controller.h"
#include "ui/mail_template/mail_template_view.h"
#include "ui/mail_write_window/edit_toolbar.h"
#include "ui/mail_write_window/recipients/recipient_rows.h"

namespace ui {

class MailTemplateTreeview;

// The window in which the user keeps his mail templates: the list, and the template that is selected there. Those of
// the product can only be read and taken over. There is one at most. UI thread.
class MailTemplateWindow final : public WindowEx {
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
  void OnRendererGone();

  // What is shown.
  void OnTemplateSelected(bool custom, const std::string& id);
  void ShowTemplate(bool custom, const std::string& id);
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
  void SaveTemplateContent(const std::string& html);
  void Save(Saved saved);
  void DidSave(bool saved);
  void AskSaveModified(std::function<void()> no, Saved saved);
  void ShowTipsBox(const std::string& text);

  bool OnClick(const EventArgs& args);
  void ShowMacroMenu(const Control* button);
  void InsertPictures(const std::vector<std::string>& paths);
  bool OnPageKey(const platform::KeyEvent& event);
  bool OnCloseRequest() override;
  bool OnShortcut(const platform::KeyEvent& event) override;
  void OnSize(Size size, platform::WindowState state) override;

  bool custom_ = true;
  std::string id_;  // of the template that is shown; "": none
  bool modified_ = false;
  int loading_ = 0;  // changes are the program's own
  bool discard_ = false;
  std::vector<Saved> after_save_;
  std::unique_ptr<RecipientRows> rows_;
  std::unique_ptr<EditToolbar> toolbar_;
  MailTemplateView* view_ = nullptr;
  MailTemplateTreeview* list_ = nullptr;
  RichEdit *name_ = nullptr, *subject_ = nullptr;
  notify::SpellCheckNotificationDelegate spell_check_;
};

MailTemplateWindow* GetMailTemplateWindow();   // null: it is not open
MailTemplateWindow* ShowMailTemplateWindow();  // the one that is open, or a new one. Null: it cannot be made

}  // namespace ui
