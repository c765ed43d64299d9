#pragma once

// compose.h opens the windows in which mails are written. The mail itself is MailWriteController, the page
// MailWriteView. Whatever reads the page or stores the mail is a step (write_steps.h), and every end of a step calls
// EndStep. A change is among the local drafts within three seconds. bench/run compose and type measure how fast it
// opens and takes a key. When the page is lost it is made again of what was read of it last, stored or not; when it
// cannot answer, the mail stays as it was. What is answered or forwarded keeps the type that it has in the read page
// (pages/write/original.ts).
//
// The page knows a file by the id with which it entered the mail, below 0 for a local one; the stored draft has ids of
// its own, which WrittenFiles maps. Draft and answered mail keep their account when the sender changes.

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "engine/lock/shortcut_notification_delegate.h"
#include "engine/pages/js_module.h"
#include "entity/mail.h"
#include "model/notify/delegates.h"
#include "platform/base/timer.h"
#include "ui/base/unsaved_mails.h"
#include "ui/editor/recipients/regular_mail_panel.h"
#include "ui/editor/recipients/sender_list_menu.h"
#include "ui/editor/snapshots.h"
#include "ui/editor/writing_window.h"
#include "ui/mail_template/mail_template_controller.h"
#include "ui/mail_write_window/mail_write_controller.h"
#include "ui/mail_write_window/mail_write_type.h"
#include "ui/mail_write_window/mail_write_view.h"
#include "ui/mail_write_window/velmark_check.h"
#include "ui/mail_write_window/write_steps.h"

namespace ui {

class ExternalMailHolder;
class MailTemplateTreeview;
class MailWriteContactList;
class MeetingPanel;
class PhotoHelper;

// The window in which a mail is written; compose.h opens it. It owns the mail being written (MailWriteController) and
// the page of the editor (MailWriteView). Saving, sending and a change of the sender are steps that run one after the
// other (WriteSteps). What was typed is on the disk within seconds, and goes only when the user says so or when the
// mail is sent.
//
//   mail_write_window.cpp             how it is made, and its page
//   mail_write_window_fill.cpp        recipients, subject and sender, by the type of writing
//   mail_write_window_panels.cpp      contacts and templates beside the mail
//   mail_write_window_template.cpp    templates, and what the page asks for while somebody writes
//   mail_write_window_sender.cpp      another sender
//   mail_write_window_input.cpp       pointer, keys, buttons and focus
//   mail_write_window_meeting.cpp     a meeting to which the mail invites
//   mail_write_window_files.cpp       attachments and pictures
//   mail_write_window_huge.cpp        large files, which go as links
//   mail_write_window_save.cpp        reading the page, saving, closing
//   mail_write_window_send.cpp        the checks, and the way to the outbox
class MailWriteWindow final : public WritingWindow, public ComposeWindow {
 public:
  static constexpr char kName[] = "MailWriteWindow";

  MailWriteWindow();
  ~MailWriteWindow() override;

  // After Create, one of these. The window shows itself.
  void Start(entity::AccountKey account, const std::vector<entity::MailAddress>& recipients);
  void StartWithMail(entity::AccountKey account, const entity::Mail& mail);
  void StartWithAttachments(entity::AccountKey account, const std::vector<int64_t>& stored);
  void StartWithStoredMail(entity::AccountKey account, int64_t mail, MailWriteType type);

  // The client ends, or the session (see ComposeWindow).
  bool HasUnsavedChanges() const override;
  bool NeedsHugeAttachmentsAgain() const override { return model_->IsUploading(); }
  void SaveDraftAndClose(std::function<void(bool saved)> done) override;
  void CloseWithoutSaving() override;
  entity::MailKey GetSavedDraft() const override { return model_->draft(); }

  MailWriteType GetType() const { return model_->type(); }
  enum FileKind { kPictureWithin = 1, kListedFile = 2 };
  std::vector<std::string> GetWaitingFiles(FileKind kind) const;  // that come in when the page is ready
  entity::AccountKey GetAccount() const { return model_->account(); }
  bool Writes(const entity::MailKey& mail) const { return model_->Writes(mail); }  // sending puts this in its place

  // For whoever opened it.
  void SetSendResultCallback(std::function<void(bool sent)> callback) { sent_ = std::move(callback); }
  void AddAttachments(const std::vector<std::string>& paths);
  void InsertClipboardPicture();  // a screenshot, at the caret
  void InsertPictures(const std::vector<std::string>& paths) override;
  void TakeScreenshot();

  std::string GetWindowClassName() const override { return kName; }
  std::string GetSkinFolder() const override { return "mail_write_window"; }
  std::string GetSkinFile() const override { return "mail_write_window.xml"; }

 private:
  // While it lives, changes are the program's own.
  class ProgramChange {
   public:
    explicit ProgramChange(MailWriteWindow* window) : window_(window) { ++window->program_changes_; }
    ~ProgramChange() {
      if (window_) --window_->program_changes_;
    }

   private:
    const WeakReference<MailWriteWindow> window_;
  };

  // How it is made.
  void InitWindow() override;
  void DidLoadMail(bool loaded);
  void CreateEditorView();
  void WriteWholeText(const entity::MailPtr& forwarded);
  void AddWholeText();
  void SetEditReady(bool ready);
  void OnRendererGone() override;
  void BringPageBack();
  void RestorePage();
  void DoRestorePage(bool as_text);
  void OnAccountDeleted(int64_t account);
  void LeaveAccount();

  // What stands above the text.
  void FillHeader(const std::vector<entity::MailAddress>& recipients);
  void FillRecipientsByWriteType(const entity::MailMeta& source);
  void LoadSenderAddress();
  void ShowSenderAddress(const std::string& address);
  void ShowFirstUseTips();
  std::string GetSenderAddress() const;
  void ShowSenderMenu();
  void ChooseSender(const SenderEntry& sender);
  void EditSenderName();
  void OnSenderNameChanged(int64_t account, const std::string& address);
  void SwitchAccount();
  void DidSwitchAccount(bool switched);
  void FollowAccount();  // with what else is the sender's
  void SetInitialFocus();

  // Beside the mail.
  void UpdateSendButton();
  void InitSidePanel();
  void ToggleSidePanel(std::string_view box, bool shown);
  void SlideRightSide(bool shown);
  void FitOptions();
  void LeaveSearch();
  void CreateContactList();

  // Templates.
  void CreateTemplateList();
  MailTemplatePtr GetUsualTemplate() const;  // of the account, for this type of mail; null: none
  void OnTemplateSelected(const MailTemplatePtr& chosen);
  void ConfirmTemplateSwitch(const MailTemplatePtr& chosen);
  void ApplyTemplate(const MailTemplatePtr& chosen);
  void FillHeaderFromTemplate();
  void FillTemplateFields();
  TemplateFields GetTemplateFields() const;
  void OpenSignatureManager();

  // A meeting.
  void ToggleMeetingPanel();
  bool HasMeeting() const;
  void MeetingPanelBlingBling();
  void ConfirmCloseMeeting();
  void FoldMeetingPanel();
  void LoadMeeting();
  void BuildMeetingContent(bool to_send);

  // What the page asks for.
  void OnPageEvent(const std::string& request, const qx::JsQueryPtr& query);
  void ShowAtMatchWindow(const Rect& caret);
  void AddAtMentions(const std::vector<entity::MailAddress>& people);
  void ShowDeleteTableWindow(const qx::JsQueryPtr& query);

  // Input.
  void ShowShortcutTips();
  bool OnClick(const EventArgs& args);
  bool OnTextChange(const EventArgs& args);
  bool OnKey(const platform::KeyEvent& event) override;
  bool OnShortcut(const platform::KeyEvent& event) override;
  bool OnPageKey(const platform::KeyEvent& event) override;
  void DidChangePeople() override;
  void DidForgetContact(const std::string& address) override;
  void FoldHead() override;
  void SetModified();

  // Files.
  void ShowAttachMenu();
  void ChooseAttachments();
  void ChooseHugeAttachments();
  void TakeDroppedFiles(const std::vector<std::string>& paths) override { AddAttachments(paths); }
  bool CheckFiles(const std::vector<std::string>& paths);  // false: the user was told what is wrong
  void AddFiles(const std::vector<std::string>& paths, FileKind kind);
  void DoAddFiles(const std::vector<std::string>& paths, FileKind kind);
  void AddWhatFits(const std::vector<std::string>& paths);  // and offers to send the others as links
  void OnAttachmentsRemoved(const std::vector<std::string>& ids);

  // Files too large for a mail. They go up while the user writes on, and the mail waits for them.
  void OfferHugeFiles(const std::vector<std::string>& paths);
  void AskForHugeFiles(const std::vector<std::string>& paths);  // that the user wants to go so, whatever their size
  // Another account takes them, or one that is to be added. False: the mail is bound to this one.
  bool OfferHugeSender(const std::vector<std::string>& paths, bool must_be_links);
  void SendHugeFilesBy(const std::string& address, const std::vector<std::string>& paths);
  void ConfirmLosingHugeFiles();  // they lie in the space of the sender of now
  void AddHugeFiles(const std::vector<std::string>& paths);
  bool OnHugeFileEvent(const shared::Json& request, const qx::JsQueryPtr& query);  // false: it is none
  void DidUploadHugeFile(const entity::HugeMailAttachment& file, const qx::HugeAttachUploadResult& result,
                         const shared::ErrorPtr& error, const qx::JsQueryPtr& query);
  void OfferCleaning();
  void ShowEnterpriseSpaceNotEnough();
  std::string GetSpaceBoxId() const;
  void ShowCleaning();
  void ShowTransfer();  // on the task bar
  void OnUploadFailedNotice();
  bool CheckHugeUploads();
  void WaitForHugeUploads();
  void ShowAutoSend(bool waits);
  void CancelAutoSend();

  // Reading the page, saving, closing.
  void RunStep(WriteSteps::Step step);
  void EndStep();
  void GetMailContent(bool to_send, std::function<void(bool ok)> next);
  void RefreshMail(bool to_send = false);
  void AutoSaveMail();
  void DidAutoSave(bool saved);
  void ManualSaveMail();
  void DidManualSave(bool saved);
  std::string ExplainFailure(const char* usual) const;  // the id of the text for any other reason
  void AnswerSaving(bool saved);
  bool OnCloseRequest() override;
  void ShowCloseSavePrompt();
  void CloseWindow();
  void SaveWindowPos();

  // Sending. Each check goes on to the next one, or ends the step.
  void SendByUser();
  void StartSendMail();
  void ReadMailToSend();
  void CheckBeforeSendMail();
  bool CheckAttachValidity(std::string* problem);
  bool CheckReceivers();
  void CheckSubject();
  void CheckAttachmentMentioned();
  void CheckPicturesAndSize();
  bool IsAgreed(const std::string& question, std::function<void()> refused);
  void DoSendMail();
  void DidSendMail(bool handed_over);
  bool IsTimedMailTimeValid() const;
  void ShowTimedMailRemind();
  void ShowErrorBeforSendMail(const std::string& text, bool asks, std::function<void(bool yes)> answered);

  const std::shared_ptr<MailWriteController> model_;
  MailWriteView* view_ = nullptr;
  std::unique_ptr<PhotoHelper> portrait_;  // of the sender
  RegularMailPanel* timed_panel_ = nullptr;
  MailWriteContactList* contact_list_ = nullptr;   // made when it is first shown
  MailTemplateTreeview* template_list_ = nullptr;  // so is this
  MailTemplatePtr template_;
  MeetingPanel* meeting_ = nullptr;  // made when the user asks for it
  platform::Timer meeting_mark_;
  SmoothProgress slide_;
  WeakReference<Control> before_search_;            // what had the keys when the contacts were opened
  SenderEntry next_sender_;                         // of the change that waits
  std::vector<std::string> files_for_next_sender_;  // too large for the one of now
  bool changed_for_files_ = false;                  // the sender
  entity::MailKey suspended_;                       // the draft that does not go at its time while it is written on
  std::vector<entity::MailAddress> preset_recipients_;

  WriteSteps steps_;
  bool edit_ready_ = false;
  int losses_ = 0;  // of the page, one soon after the other
  int64_t lost_ms_ = 0;
  bool page_lost_ = false, page_returns_ = false;  // the second: what it has left is being stored
  bool modified_ = false;                          // by the user, or it was opened with content of its own
  bool text_modified_ = false;                     // likewise; a template would take its place
  bool discard_ = false;                           // closes without a question
  bool handing_over_ = false;                      // hidden, on its way to the outbox
  bool speaks_of_attachment_ = false;
  bool auto_send_ = false;    // when the last large file is up
  bool lacks_links_ = false;  // the text that was read last
  platform::Timer cancelled_tip_, link_check_;
  int64_t space_ = 0, free_space_ = 0;  // of the account, when a file found no room
  int transfer_percent_ = -1;
  VelmarkCheck velmark_check_{this};
  int lost_pictures_ = 0, caret_ = 0;
  std::set<std::string> agreed_;  // questions of this sending to which the user said yes
  bool subject_follows_files_ = false;
  int program_changes_ = 0;
  int expected_reports_ = 0;  // of changes that the page made for us
  Snapshots snapshots_;
  WeakCallbackFlag content_request_;
  std::map<FileKind, std::vector<std::string>> waiting_files_;  // until the page is ready
  std::string whole_text_;                                      // the same, of a forwarded mail that is quoted in part
  std::function<void(bool saved)> saving_done_;
  std::function<void(bool sent)> sent_;
  std::shared_ptr<ExternalMailHolder> external_;  // of a mail from a file, which is answered or forwarded
  notify::AccountNotificationDelegate account_events_;
  notify::SenderNameNotificationDelegate sender_name_;
  win::ShortcutNotificationDelegate shortcut_events_;
};

}  // namespace ui
