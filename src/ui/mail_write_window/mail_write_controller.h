#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "entity/mail.h"
#include "entity/send_state.h"
#include "model/lookup/flow_types.h"
#include "ui/framework/weak_callback.h"
#include "ui/mail_write_window/huge_uploads.h"
#include "ui/mail_write_window/mail_write_type.h"
#include "ui/mail_write_window/mail_write_view.h"
#include "ui/mail_write_window/written_files.h"

namespace ui {

// The mail that a compose window writes: made from another one by the type of writing, kept in step with the page,
// saved and handed to the outbox. Knows no window. UI thread.
//
//   mail_write_controller_source.cpp   what it is made from, and the invitation that goes along
//   mail_write_controller.cpp          files, what the page holds, drafts, another account
//   mail_write_controller_huge.cpp     files too large for a mail
//   mail_write_controller_send.cpp     how it leaves
class MailWriteController final : public SupportWeakCallback {
 public:
  using Callback = std::function<void(bool ok)>;

  // One of these, once.
  void Init(entity::AccountKey account);                                    // an empty mail
  void InitWithMail(entity::AccountKey account, const entity::Mail& mail);  // a new one with these contents
  void InitWithAttachments(entity::AccountKey account, const std::vector<int64_t>& stored, Callback loaded);
  void Load(entity::AccountKey account, int64_t mail, MailWriteType type, Callback loaded);

  MailWriteType type() const { return type_; }
  entity::AccountKey account() const { return {meta().account_id, meta().account_kind}; }
  const entity::Mail& mail() const { return *mail_; }
  entity::MailMeta& meta() const { return *mail_->meta; }
  const entity::MailPtr& source() const { return source_; }  // the stored mail that it is made from; null: none
  entity::MailboxType source_mailbox() const { return source_mailbox_; }
  entity::MailKey draft() const { return association_.draft; }  // that the user saved
  bool IsNewMail() const;                                       // nothing binds it to its account
  bool Writes(const entity::MailKey& mail) const;               // a draft or a failed one, which this will replace

  std::string MakeSubject(std::string_view source) const;
  bool UseEnglishPrefix() const;

  // Files.
  void TakeFetchedMail(const entity::Mail& mail);  // the source with all its texts and files
  entity::MailAttachmentPtr AddAttachment(const std::string& path, int type);  // 1 within the text, 2 listed
  void RemoveAttachments(const std::set<int64_t>& ids);                        // listed ones, as the page names them
  int64_t GetAttachmentTotal() const;                                          // bytes
  bool HasNoAttachment() const;
  std::string GetAttachmentSubject() const;  // the name of the first file, without its extension; "" for none
  bool IsMissing(const entity::MailAttachment& file) const { return files_.IsMissing(file, account().kind); }

  // Files too large for a mail, which has links to them. They go to the account's space while the user writes on.
  using HugeCallback = std::function<void(const entity::HugeMailAttachment& file,
                                          const qx::HugeAttachUploadResult& result, const shared::ErrorPtr& error)>;
  entity::MailAttachmentPtr AddHugeAttachment(const std::string& path);
  void UploadHugeFile(int64_t id, HugeCallback done);  // again, after a failure; one that was removed is not answered
  void StopHugeUpload(int64_t id) { uploads_.Stop(id); }
  void SetHugeLogin(HugeUploads::Login log_in) { uploads_.SetLogin(std::move(log_in)); }
  void SetTransferCallback(std::function<void()> moved) { uploads_.SetMoveCallback(std::move(moved)); }
  std::optional<HugeUploads::Progress> GetHugeProgress(int64_t id) const { return uploads_.GetProgress(id); }
  std::vector<entity::MailAttachmentPtr> GetAddedHugeFiles() const;
  bool HasHugeUploads() const;
  bool IsUploading() const;                           // there is one whose link is still to come
  int CountFailedHugeAttachments() const;             // of the uploads
  int CountExpiredHugeAttachments(int64_t at) const;  // seconds; which nobody could download then
  // Asks the server for the files of the account's own links. Those that were deleted there have failed from then on.
  void CheckHugeLinks(std::function<void()> done);
  std::vector<std::pair<int64_t, MailWriteView::FileStatus>> GetGoneHugeFiles() const;
  bool HasRoomForFailed(int64_t free) const;        // bytes of the space
  std::pair<int64_t, int64_t> GetTransfer() const;  // bytes of the mail's files that need not go up any more, and all

  // The address of a pasted picture as a file of this mail. "": it cannot be had, or is nothing that a text of another
  // program may bring along.
  std::string TakePicture(const std::string& url);

  // For the calendars of the others. "": the mail invites to nothing.
  void SetInvitation(std::string text);
  std::string GetInvitation() const;
  bool PassesInvitationOn() const { return passes_invitation_on_; }  // somebody else's, or one that was sent already
  bool IsMeetingUpdate() const {
    return type_ == MailWriteType::MeetingChange || association_.type == entity::kMeetingChangeOf;
  }

  // Takes over what the page holds. Pictures within become parts of the mail; those of another mail are read first.
  // False: one of them cannot be had, and the mail is as it was.
  void SetContent(EditorContent content, Callback done);

  void SaveDraft(bool automatic, Callback saved);
  // The page was lost, and is to be made of this: what it held when it was read last, stored or not. Null: it never
  // was.
  entity::MailPtr GoBackToLastRead();
  // No page can show the mail as it is: that stays as a draft of its own, and what is written from now on replaces
  // nothing.
  void LeaveLayout(std::function<void(bool own)> left);
  bool HasHarmfulLayout() const;                                      // which was left so before
  std::vector<entity::MailAttachmentPtr> GetFilesOnTheirWay() const;  // listed ones that the page may not have got
  void Send(Callback handed_over);  // to the outbox, or to the drafts until its time has come
  void CleanLocalDraft();           // the user does not want it
  // Draft and answered mail stay with the account that has them. False: the mail could not be stored in the new one.
  void SwitchAccount(entity::AccountKey account, Callback switched);
  void HoldFiles();                             // the account goes, and soon all that is stored there
  void LeaveAccount(entity::AccountKey other);  // which was removed, with all that was stored there

 private:
  void TakeAccount(entity::AccountKey account);
  void BecomeNewMail();
  void MakeFrom(const std::shared_ptr<entity::Mail>& source);
  void ExamineInvitation();
  void CopyContent(const entity::Mail& source);
  std::string GetPictureAddress(std::string_view embedded);
  bool MayShow(const WrittenFiles::Key& picture) const;
  void KnowHugeFiles();  // of a stored mail: what lies in the account's own space, or was on its way there
  void UpdateFiles();    // the mail has what `files_` says
  void PutContent(const EditorContent& content, std::string html,
                  const std::map<WrittenFiles::Key, std::string>& pictures,
                  const std::vector<entity::MailAttachmentPtr>& added);
  std::shared_ptr<entity::Mail> CopyForStoring(bool with_unfinished = false) const;
  static void KeepHugeLinks(entity::Mail* mail, bool with_unfinished);

  MailWriteType type_ = MailWriteType::New;
  std::shared_ptr<entity::Mail> mail_;
  entity::MailPtr source_;
  bool was_read_ = false;  // the page: the mail holds its text
  entity::MailboxType source_mailbox_ = entity::kUserFolder;
  qx::WriteMailAssociation association_;
  WrittenFiles files_;
  HugeUploads uploads_;
  std::set<WrittenFiles::Key> pictures_;  // stored ones that this mail had once, or that the user has pasted
  const std::shared_ptr<bool> unwanted_ = std::make_shared<bool>(false);
  bool forwards_invitation_ = false;  // the draft of a forwarded one
  bool passes_invitation_on_ = false;
  std::map<size_t, std::string> embedded_;  // addresses of embedded pictures, by the hash of these
};

}  // namespace ui
