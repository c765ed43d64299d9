#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "model/notify/delegates.h"
#include "platform/base/timer.h"
#include "ui/base/dialog_window.h"
#include "ui/editor/edit_toolbar.h"
#include "ui/portrait/picture_uploader.h"
#include "ui/signature/signature_controller.h"

namespace ui {

class SignatureCardForm;
class SignatureEditView;

// The window in which one signature is written. Closed without saving it changes nothing, and it asks first. UI thread.
class SignatureEditWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "SignatureEditWindow";
  using SavedCallback = std::function<void(const std::string& id)>;  // under which the text is kept now

  SignatureEditWindow(int64_t account, std::string id, SavedCallback saved);

  // go_on: the user wants to lose nothing that is written here, or nothing is. Not called when he changes his mind.
  void SaveBeforeQuit(std::function<void()> go_on);

 private:
  void InitWindow() override;
  void CreateEditorView();
  void ShowTemplates();
  void SelectTemplate(const std::string& id);
  bool IsFree() const { return template_ == kFreeStyle; }
  void UpdateButton();
  void TakeFocus();
  void OnActivate(bool active) override;
  void OnClick(const std::string& name) override;
  bool OnCloseRequest() override;
  bool OnPageKey(const platform::KeyEvent& event);
  void InsertPictures(const std::vector<std::string>& paths, bool temporary = false);
  void InsertUploaded(const std::string& url);

  // Saving.
  void AskToSave(std::function<void()> give_up);
  void AskForContent();
  void SetSaving(bool saving);
  void MakeCard();
  // "" when another computer has changed the signature meanwhile: then the user's is one more.
  std::string GetIdToSave() const;
  SignatureController::Saved OnSaved();
  void DidGetSignatureContent(const std::string& html);
  void DidSave(const std::string& id);
  void DidNotSave(const char* why_id);
  void ShowTipsBox(const char* text_id);

  static constexpr char kFreeStyle[] = "-1";  // no template: the user writes the text

  const int64_t account_;
  const std::string id_;
  const SavedCallback saved_;
  SignaturePtr edited_;  // as it was when the window opened; null: a new one
  std::unique_ptr<EditToolbar> toolbar_;
  SignatureEditView* view_ = nullptr;
  SignatureCardForm* card_ = nullptr;  // null: no service makes cards
  std::string template_ = kFreeStyle;
  PictureUploader uploader_{ToWeakCallback([this](const std::string& url) { InsertUploaded(url); })};
  notify::PhotoNotificationDelegate photos_;
  platform::Timer answer_;  // runs while the page is asked for its content
  bool modified_ = false, saving_ = false;
  std::function<void()> after_saving_;
  notify::SpellCheckNotificationDelegate spell_check_;
};

SignatureEditWindow* GetSignatureEditWindow();  // null: none is open

// Over `owner`, which waits for it. An empty id: a new signature. False: there is no window.
bool ShowSignatureEditWindow(platform::WindowId owner, int64_t account, const std::string& id,
                             SignatureEditWindow::SavedCallback saved);

}  // namespace ui
