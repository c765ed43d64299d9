/*
 * Builds the mail to be written from nothing, from given contents, from stored files or from a
 * stored mail, and settles what becomes of an invitation in it. Each way in makes an empty mail
 * for the account first, since the other methods rely on `mail_` and its meta being there. A
 * stored mail is read on QX_DB; back in the controller, its mailbox and association are set, then
 * MakeFrom fills the headers, CopyContent the texts and files, and ExamineInvitation comes last. A
 * source that is fetched in full later goes through the last two again.
 */
#include "ui/mail_write_window/mail_write_controller.h"

#include <algorithm>

#include "entity/account_traits.h"
#include "entity/ical.h"
#include "entity/login_address.h"
#include "entity/part_kinds.h"
#include "entity/send_state.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/calendar/meeting_mails.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/mail_text.h"
#include "storage/mail/sent_mail.h"

namespace ui {
namespace {

bool IsReply(MailWriteType type) {
  return type == MailWriteType::Reply || type == MailWriteType::ReplyAll;
}

entity::ReferenceType GetAssociationType(MailWriteType type) {
  switch (type) {
    case MailWriteType::Reply:
    case MailWriteType::ReplyAll:
      return entity::kAnswerTo;
    case MailWriteType::Forward:
      return entity::kForwardOf;
    case MailWriteType::ReEdit:
      return entity::kNewVersionOf;
    case MailWriteType::MeetingChange:
      return entity::kMeetingChangeOf;
    // An edited mail has no relation to itself; Load gives it the one that was stored with it.
    default:
      return entity::kNoReference;
  }
}

std::shared_ptr<entity::Mail> MakeMail(entity::AccountKey account) {
  auto mail = std::make_shared<entity::Mail>();
  mail->meta = std::make_shared<entity::MailMeta>();
  mail->meta->account_id = account.id;
  mail->meta->account_kind = account.kind;
  mail->meta->OrigDate = mail->meta->ReceivedDate = platform::NowMs();
  return mail;
}

// By which mail programs put a mail below the one that it answers or passes on. Only an answer says what it answers.
void SetThread(const entity::MailMeta& source, bool answers, entity::MailMeta* meta) {
  // A source C with the references A and B gives A, B, C, and an answer names C as what it
  // answers. If C already ends the list it is not added twice, and without an id the list stays as
  // it was.
  std::vector<std::string> references = source.ReferenceIds.items();
  if (!source.MessageId.empty()) {
    if (answers) meta->InReplyTos = std::vector<std::string>{source.MessageId};
    if (references.empty() || references.back() != source.MessageId) references.push_back(source.MessageId);
  }
  // Must come before the list is moved away. A source without a topic gets the oldest reference, A
  // in the case above.
  meta->Topicid = !source.Topicid.empty() ? source.Topicid : !references.empty() ? references.front() : "";
  meta->ReferenceIds = std::move(references);
}

// What the server of a webmail account does with its own copy.
std::shared_ptr<const entity::RoravMailReferenceInfo> MakeReference(MailWriteType type, const entity::MailMeta& source,
                                                                    entity::MailboxType mailbox) {
  // Null tells that the server has no copy to refer to, or that this kind of account does not work
  // that way.
  if (!entity::TraitsOf(source.account_kind).reuses_files || source.Imported == entity::kNothingToUpload)
    return nullptr;
  // A mail edited again still refers to the mail that it was first made from.
  if (source.RoravReferenceInfo && type == MailWriteType::Edit) return source.RoravReferenceInfo;
  auto reference = std::make_shared<entity::RoravMailReferenceInfo>();
  reference->MailId = source.RemoteId;
  if (type == MailWriteType::Edit) {
    reference->Type = mailbox == entity::kDrafts ? 3 : 0;
  } else {
    // Replies give 1, a forward 2, and what is left, as ReEdit and MeetingChange, 4.
    reference->Type = IsReply(type) ? 1 : type == MailWriteType::Forward ? 2 : 4;
  }
  return reference;
}

std::string ReadInvitation(const entity::Mail& mail) {
  std::string text, charset;
  const entity::MailContentPtr part = mail.GetCalendarContent();
  // Without a calendar part, or with one whose body is not there, the text stays empty, which
  // callers read as no invitation.
  if (part && part->OrigBody) storage::ConvertContentToText({part}, &text, &charset);
  return text;
}

// What ReadMail brings back from the database in one go. A null `mail` means that it could not be
// loaded; 0 in `ref` or `draft` means none.
struct StoredMail {
  std::shared_ptr<entity::Mail> mail;
  int64_t ref_type = 0, ref = 0, draft = 0;
  bool forwards_invitation = false;
};

// QX_DB. Of a failed mail the user edits the draft with which he has gone on since, or he would write over that. Where
// he replies to his own word on an invitation, he means the invitation.
StoredMail ReadMail(int64_t account, int64_t id, MailWriteType type, const std::vector<std::string>& own_addresses) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  const int64_t edited = storage && type == MailWriteType::Edit ? storage::FindEditedDraft(storage, id) : 0;
  // From here on the draft stands in for the failed mail, also when its reference and draft id are
  // looked up.
  if (edited != 0) id = edited;
  StoredMail stored{.mail = storage::LoadFullMail(account, id)};
  if (stored.mail && IsReply(type)) {
    // Load takes the key from this mail, so the reply will refer to the invitation and not to the
    // user's answer.
    if (auto invitation = shared::LoadAnsweredInvitation(*stored.mail, own_addresses)) stored.mail = invitation;
  }
  if (storage::MailPropertyProvider* const properties = storage::GetMailPropertyProvider(account)) {
    properties->GetReference(id, &stored.ref_type, &stored.ref);
    properties->GetDraftId(id, &stored.draft);
  }
  const std::string invitation = stored.mail ? ReadInvitation(*stored.mail) : "";
  if (stored.ref_type == entity::kForwardOf && !invitation.empty()) {
    const std::shared_ptr<entity::Mail> forwarded = storage::LoadFullMail(account, stored.ref);
    // Only the same text counts as passed on. If the calendar differs from that of the forwarded
    // mail, or that mail is gone, this stays false.
    stored.forwards_invitation = forwarded && ReadInvitation(*forwarded) == invitation;
  }
  return stored;
}

}  // namespace

void MailWriteController::Init(entity::AccountKey account) {
  mail_ = MakeMail(account);
}

void MailWriteController::InitWithMail(entity::AccountKey account, const entity::Mail& mail) {
  mail_ = MakeMail(account);
  entity::MailMeta meta = mail.meta ? *mail.meta : entity::MailMeta();
  // The contents are those of another mail, but this one is not stored yet and belongs to the
  // given account.
  meta.LocalId = 0;
  meta.account_id = account.id;
  meta.account_kind = account.kind;
  *mail_->meta = std::move(meta);
  for (const entity::MailContentPtr& content : mail.contents) {
    // The parts are made anew because their class depends on the kind of account. Only type and
    // body are taken over.
    mail_->contents.push_back(entity::CreateMailContentForAccountType(account.kind));
    mail_->contents.back()->ContentType = content->ContentType;
    mail_->contents.back()->OrigBody = content->OrigBody;
  }
  // A mail object of its own, since `mail_` changes while the user writes.
  auto source = std::make_shared<entity::Mail>();
  source->CopyFrom(*mail_);
  source_ = source;
}

void MailWriteController::InitWithAttachments(entity::AccountKey account, const std::vector<int64_t>& stored,
                                              Callback loaded) {
  Init(account);
  const auto read = [account, stored] {
    std::vector<entity::MailAttachmentPtr> files;
    for (const int64_t id : stored) files.push_back(storage::GetMailAttachments(account.id, id));
    return files;
  };
  shared::PostTaskForResult(shared::QX_DB, read,
                            ToWeakCallback([=, this](const std::vector<entity::MailAttachmentPtr>& files) {
                              // One file that cannot be read fails the whole call. This is checked
                              // before anything is added, so the mail is still empty then.
                              if (std::ranges::find(files, nullptr) != files.end()) {
                                LOG(ERROR) << "load mail failed, account id: " << account.id;
                                return loaded(false);
                              }
                              for (const entity::MailAttachmentPtr& file : files) {
                                // A file may have been a picture within its old mail; here no text
                                // shows it, so it has to be listed.
                                if (!file->IsHuge()) file->AttachmentType = entity::kListedFile;
                                if (file->IsHuge()) mail_->huge_attachments.push_back(file);
                              }
                              WrittenFiles::Attachments listed = files;
                              // Huge files are in the mail already and do not go through `files_`.
                              std::erase_if(listed, [](const auto& file) { return file->IsHuge(); });
                              files_.TakeSource(listed);
                              UpdateFiles();
                              loaded(true);
                            }));
}

void MailWriteController::Load(entity::AccountKey account, int64_t mail, MailWriteType type, Callback loaded) {
  // Makes the account known and `mail_` valid while the stored mail is still being read.
  Init(account);
  type_ = type;
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account.id);
  // Gathered before the task starts, which gets its own copy. Without a configuration the list is
  // empty.
  const auto own = config ? entity::GetOwnAddresses(*config) : std::vector<std::string>();
  shared::PostTaskForResult(
      shared::QX_DB, [=] { return ReadMail(account.id, mail, type, own); },
      ToWeakCallback([=, this](const StoredMail& stored) {
        if (!stored.mail) {
          LOG(ERROR) << "DidLoadMail: Load mail<" << mail << "> failed.";
          return loaded(false);
        }
        // Need not be the mail that was asked for: ReadMail may have put a newer draft or the
        // answered invitation in its place.
        const entity::MailKey key = stored.mail->meta->key();
        const std::string& mailbox = stored.mail->meta->Mailbox;
        // Local drafts and outbox are asked for first; only other mailboxes are looked up in the
        // cache.
        source_mailbox_ = storage::IsLocalDraftMailbox(account, mailbox) ? entity::kLocalDrafts
                          : storage::IsOutboxMailbox(account, mailbox)
                              ? entity::kOutbox
                              : cache::GetMailboxById(account.id, mailbox).Type;
        if (type_ == MailWriteType::Edit) {
          association_.type = static_cast<int>(stored.ref_type);
          association_.ref = {account.id, stored.ref};
          // One that the user saved while there was no folder for it lies among the automatic ones, and is no such.
          const bool saved_by_user = source_mailbox_ == entity::kDrafts || stored.draft == key.mail_id;
          // Say an automatic copy 12 was stored for the saved draft 9: then `draft` is 9 and
          // `auto_draft` 12, so both can be replaced. If 12 has itself as its draft, the user
          // saved it, and only `draft` is set.
          association_.draft = saved_by_user ? key : entity::MailKey{account.id, stored.draft};
          if (source_mailbox_ == entity::kLocalDrafts && !saved_by_user) association_.auto_draft = key;
        } else {
          // For any other type the source is not replaced, but is what the new mail refers to.
          association_.type = GetAssociationType(type_);
          association_.ref = key;
        }
        MakeFrom(stored.mail);
        // ExamineInvitation reads this, so it has to be set before.
        forwards_invitation_ = stored.forwards_invitation;
        ExamineInvitation();
        loaded(true);
      }));
}

void MailWriteController::MakeFrom(const std::shared_ptr<entity::Mail>& source) {
  source_ = source;
  const entity::MailMeta& from = *source->meta;
  const bool is_own_draft = source_mailbox_ == entity::kOutbox || source_mailbox_ == entity::kDrafts ||
                            source_mailbox_ == entity::kLocalDrafts;
  // The user's own draft goes on with all its headers, in a copy that leaves the source as it is.
  // Any other source gives only the headers picked below to a new mail.
  if (type_ == MailWriteType::Edit && is_own_draft) {
    mail_->meta = std::make_shared<entity::MailMeta>(from);
  } else {
    entity::MailMeta& meta = *mail_->meta;
    meta.Subject = from.Subject;
    meta.RoravReferenceInfo = MakeReference(type_, from, source_mailbox_);
    // Relies on the order of MailWriteType: replies and forwards come before Edit and must not
    // take over sender or options of the source.
    if (type_ >= MailWriteType::Edit) {
      meta.Froms = from.Froms;  // the window takes it only when it is the user's own
      meta.ExtraInfos = from.ExtraInfos;
      meta.ShowOneRcpt = from.ShowOneRcpt;
      meta.DispositionNotifycationTos = from.DispositionNotifycationTos;
      // A delivery time of the old mail must not hold back the new one.
      meta.SetScheduleDelivery(false);
    }
    // The notice of a changed meeting belongs below the invitation, so it names that as a reply
    // would.
    const bool answers = IsReply(type_) || type_ == MailWriteType::MeetingChange;
    if (answers || type_ == MailWriteType::Forward) SetThread(from, answers, &meta);
  }
  CopyContent(*source);
}

void MailWriteController::CopyContent(const entity::Mail& source) {
  // The parts are moved out below, and the source must keep its own.
  entity::Mail copy;
  copy.CopyFrom(source);
  mail_->contents = std::move(copy.contents);
  if (IsReply(type_)) {
    // A reply quotes the text, so it needs the pictures within, but sends no listed files or links
    // back.
    std::erase_if(copy.attachments, [](const auto& file) { return file->AttachmentType != entity::kInlineFile; });
    copy.huge_attachments.clear();
  }
  files_.TakeSource(copy.attachments);
  mail_->huge_attachments = std::move(copy.huge_attachments);
  // Needs the huge files in place, as it restores the upload records from what was stored with
  // them.
  KnowHugeFiles();
  UpdateFiles();
}

void MailWriteController::TakeFetchedMail(const entity::Mail& mail) {
  CopyContent(mail);
  // The calendar part may have come only with the full mail, so the earlier result may no longer
  // hold.
  ExamineInvitation();
}

std::string MailWriteController::GetInvitation() const {
  return ReadInvitation(*mail_);
}

void MailWriteController::ExamineInvitation() {
  const bool goes_on = type_ == MailWriteType::Edit || type_ == MailWriteType::ReEdit;
  // A forward always passes the invitation on. A draft or a mail edited again does so if it came
  // from a forward; for new mails, replies and meeting changes it is false.
  passes_invitation_on_ = type_ == MailWriteType::Forward || (goes_on && forwards_invitation_);
  ical::Calendar calendar;
  const std::string text = GetInvitation();
  // Returns with the value set above, which the check of the organizer would otherwise overwrite.
  // A text that is empty or cannot be parsed also ends here.
  if (passes_invitation_on_ || !goes_on || !calendar.Parse(text) || calendar.events.empty()) return;
  const std::string organizer = calendar.events.front()->GetOrganizerEmail();
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account().id);
  // The organizer of the first event decides, whatever the case of the letters. If there is none,
  // or the account has no configuration, the invitation counts as the user's own.
  passes_invitation_on_ =
      !organizer.empty() && config && std::ranges::none_of(entity::GetOwnAddresses(*config), [&](const auto& own) {
        return platform::EqualsIgnoringCase(own, organizer);
      });
}

void MailWriteController::SetInvitation(std::string text) {
  // An invitation set here is the user's own, whatever the mail was made from.
  passes_invitation_on_ = false;
  // Removes the earlier part even if the new text is empty, so the mail never holds two
  // invitations and "" takes the only one out.
  std::erase_if(mail_->contents, [](const auto& part) { return part->ContentType == entity::kCalendarBody; });
  meta().has_calendar = !text.empty();
  if (text.empty()) return;
  const entity::MailContentPtr part = entity::CreateMailContentForAccountType(account().kind);
  part->ContentType = entity::kCalendarBody;
  part->calendar_kind = ical::kRequest;
  part->OrigBody = std::make_shared<std::string>(std::move(text));
  mail_->contents.push_back(part);
}

}  // namespace ui
