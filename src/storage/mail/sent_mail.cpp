/*
 * Takes outgoing mails from the outbox to their end and settles the drafts they came from. The
 * send state stored with a mail decides what happens next: BeginSending sets it to being sent,
 * RecordSent or RecordSendFailure ends that, and FileSentMails takes only mails recorded as sent.
 * A failed mail stays in the outbox, and its draft is shown again. Where it is unclear whether a
 * mail arrived, copies listed from the server are compared by message id or by contents. Changes
 * are gathered in MailChanges, often in a copy that replaces the caller's only after the
 * transaction has succeeded.
 */
#include "storage/mail/sent_mail.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>

#include "entity/account_traits.h"
#include "entity/part_kinds.h"
#include "entity/send_state.h"
#include "platform/base/log.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_provider.h"

namespace storage {
namespace {

// Null: it is not in the outbox any more.
entity::MailMetaPtr FindInOutbox(AccountStorage* storage, int64_t mail_id) {
  entity::MailMetaPtr mail;
  const bool found =
      storage->mailmeta_provider()->GetMailMeta(mail_id, &mail) && IsOutboxMailbox(storage->account(), mail->Mailbox);
  return found ? mail : nullptr;
}

// One list for all accounts, so an entry carries the id of its account. It grows until
// TakeInterruptedMails empties it.
std::vector<entity::MailKey>& GetInterruptedMails() {
  static std::vector<entity::MailKey> mails;
  return mails;
}

bool MarkReplied(AccountStorage* storage, const entity::MailMeta& mail, MailChanges* changes) {
  // Where the account kind does not learn of replies, the mark is set here alone. Elsewhere it is
  // applied and queued as a change for the server.
  if (!entity::TraitsOf(storage->account().kind).learns_replies)
    return storage->mailmeta_provider()->SetReplied(mail.LocalId, true);
  entity::SyncInfo change{.account_id = storage->account().id,
                          .account_kind = storage->account().kind,
                          .MailId = mail.LocalId,
                          .RemoteId = mail.RemoteId,
                          .Mailbox = mail.Mailbox,
                          .Type = entity::kMarkReplied};
  if (!storage->sync_provider()->ApplyAndQueue({}, &change)) return false;
  if (change.LocalId != 0) changes->queued.push_back(change);
  return true;
}

// A draft that was on its way to the server while it was hidden: a listing has stored its copy as another mail.
bool TakeListedCopy(AccountStorage* storage, const entity::MailMeta& draft, MailChanges* changes) {
  // Where drafts are replaced, or without a message id to go by, there is nothing to look for,
  // which counts as success.
  const bool has_own_id = !entity::TraitsOf(storage->account().kind).replaces_drafts && !draft.MessageId.empty();
  if (!has_own_id || draft.RemoteId != entity::kIdOnItsWay) return true;
  MailMetaProvider* const mails = storage->mailmeta_provider();
  std::vector<int64_t> same;
  entity::MailMetas copies;
  if (!mails->GetMailIdsByMessageId(draft.MessageId, &same) || !mails->GetMailMetasByIds(same, &copies)) return false;
  const auto copy = std::ranges::find_if(copies, [&](const entity::MailMetaPtr& mail) {
    return mail->Mailbox == draft.Mailbox && IsValidRemoteId(mail->RemoteId);
  });
  if (copy == copies.end()) return true;
  // The copy goes and the draft takes over its server id: of draft 5 and copy 9, draft 5 is left
  // with the id of 9. What refers to the draft by its local id still holds.
  changes->removed.push_back((*copy)->LocalId);
  return storage->DeleteMail((*copy)->LocalId) && mails->SetRemoteId(draft.LocalId, (*copy)->RemoteId);
}

// While it was hidden, whoever was to file or upload it took it for deleted.
bool RestoreDraft(AccountStorage* storage, int64_t draft_id, MailChanges* changes) {
  entity::MailMetaPtr draft;
  // Shown again first, because the reads below do without RowScope::kAll, which is used for hidden
  // rows. A draft that is not found afterwards is no failure.
  if (!storage->mailmeta_provider()->SetDeleted(draft_id, false)) return false;
  if (!storage->mailmeta_provider()->GetMailMeta(draft_id, &draft)) return true;
  // Read a second time, since TakeListedCopy may just have given the stored draft another server
  // id.
  if (!TakeListedCopy(storage, *draft, changes) || !storage->mailmeta_provider()->GetMailMeta(draft_id, &draft)) {
    return false;
  }
  changes->saved.push_back(draft);
  const entity::Mailbox drafts = FindMailboxOfType(storage, entity::kDrafts);
  // The draft is still in the local folder although the server's is known: FileKeptDrafts sees to
  // it, and no upload is queued here.
  if (!drafts.Id.empty() && IsLocalDraftMailbox(storage->account(), draft->Mailbox)) {
    return FileKeptDrafts(storage, changes);
  }
  // An upload that was due or had begun when the draft was hidden may have been given up, so it is
  // queued anew. Drafts scheduled for delivery are left out.
  const bool is_missing = draft->Mailbox == drafts.Id &&
                          (draft->RemoteId == entity::kIdOnItsWay || draft->RemoteId == entity::kToBeUploaded ||
                           storage->property_provider()->HasUploadBegun(draft_id));  // this version
  return !is_missing || draft->IsScheduleDelivery() || QueueUpload(storage, *draft, drafts, changes);
}

bool DeleteSentDraft(AccountStorage* storage, int64_t draft_id, MailChanges* changes) {
  entity::MailMetaPtr draft;
  // The draft may be hidden, hence RowScope::kAll. The listed copy is taken over first, so that
  // the draft has its server id when it is deleted. A draft that is already gone counts as done.
  return !storage->mailmeta_provider()->GetMailMeta(draft_id, &draft, RowScope::kAll) ||
         (TakeListedCopy(storage, *draft, changes) && DeleteStoredMail(storage, draft_id, changes));
}

// Does nothing to a draft that is not hidden, or that a mail in the outbox will yet bring back or delete.
bool SettleHiddenDraft(AccountStorage* storage, int64_t draft_id, MailChanges* changes) {
  MailPropertyProvider* const properties = storage->property_provider();
  entity::MailMetaPtr draft;
  std::vector<int64_t> copies;
  // A draft in the recycle mailbox was deleted rather than hidden, so it must not come back.
  if (!storage->mailmeta_provider()->GetMailMeta(draft_id, &draft, RowScope::kAll) || !draft->Deleted ||
      IsLocalRecycleMailbox(storage->account(), draft->Mailbox)) {
    return true;
  }
  if (!properties->FindMailsByDraft(draft_id, &copies)) return false;
  bool was_sent = false;
  // Failed mails have no say. Any other mail still in the outbox ends the matter for now.
  // Otherwise one sent mail is enough to delete the draft: with 12 failed and 15 sent it goes,
  // with 12 alone it returns.
  for (const int64_t id : copies) {
    int64_t state = entity::kSendFailed;
    if (!properties->GetSendState(id, &state) || state == entity::kSendFailed) continue;
    if (FindInOutbox(storage, id)) return true;
    was_sent |= state == entity::kSendDone;
  }
  return was_sent ? DeleteSentDraft(storage, draft_id, changes) : RestoreDraft(storage, draft_id, changes);
}

bool IsSameSecond(int64_t date, int64_t other) {  // a server may know only that
  // The distance counts, not the second on the clock: 5900 and 6100 ms match, 5000 and 6000 do
  // not.
  return std::abs(date - other) < 1000;
}

bool IsInDoubt(AccountStorage* storage, int64_t mail_id) {
  std::string reason;
  entity::SendFailureKind kind = entity::kOtherFailure;
  return storage->property_provider()->GetSendError(mail_id, &reason, nullptr, &kind) && kind == entity::kInDoubt;
}

bool WaitsForServer(entity::SendFailureKind why) {
  return why == entity::kLoginRefused || why == entity::kServerMissing;
}

// A mail with files as a webmail server was to put it together.
struct Composition {
  entity::MailMeta mail;
  std::vector<entity::MailAttachmentPtr> files;
};

Composition ReadComposition(AccountStorage* storage, const entity::MailMeta& mail) {
  Composition composition{.mail = mail};
  std::vector<entity::MailAttachmentPtr> links;
  storage->attachment_provider()->GetAttachmentsByMailId(mail.LocalId, &composition.files, &links);
  return composition;
}

// Keeps just a few of the fields that IsComposedCopy compares. ReadVersion reads the same keys
// back, so the two must change together.
shared::Json DescribeVersion(const entity::Mail& draft) {
  shared::Json to = shared::Json::MakeArray(), files = shared::Json::MakeArray();
  for (const entity::MailAddress& address : draft.meta->Tos) to.Add(address.mail);
  for (const entity::MailAttachmentPtr& file : draft.GetAttachmentsOfType2()) {
    files.Add(shared::Json::Object{{"name", file->Name}, {"size", static_cast<int64_t>(file->Size)}});
  }
  return shared::Json::Object{
      {"subject", draft.meta->Subject}, {"to", to}, {"date", draft.meta->OrigDate}, {"files", files}};
}

Composition ReadVersion(const shared::Json& version, const entity::MailMeta& draft) {
  // Starts from the draft as it is now and puts the noted fields in place, so the local id and the
  // account are those of the draft.
  Composition composition{.mail = draft};
  std::vector<std::string> to;
  std::vector<entity::MailAddress> addresses;
  version.Get("to", &to);
  for (const std::string& address : to) addresses.emplace_back("", address);
  composition.mail.Tos = addresses;
  composition.mail.Subject = version.Get("subject", std::string());
  composition.mail.OrigDate = version.Get("date", int64_t{0});
  // It was not noted, and null makes the comparison skip it.
  composition.mail.Summary = nullptr;
  // NoteDraftUpload lists only versions with attachments, and IsComposedCopy refuses mails without
  // them.
  composition.mail.HasAttachments = true;
  composition.mail.SetScheduleDelivery(false);
  const shared::Json* const files = version.Find("files");
  for (const shared::Json& file : files ? files->items() : shared::Json::Array()) {
    composition.files.push_back(entity::CreateMailAttachmentForAccountType(draft.account_kind));
    composition.files.back()->Name = file.Get("name", std::string());
    composition.files.back()->Size = static_cast<uint64_t>(file.Get("size", int64_t{0}));
  }
  return composition;
}

// Before the copy's files are listed, its size tells: they stand there in letters, four for three bytes.
bool HasFiles(AccountStorage* storage, const entity::MailMeta& copy,
              const std::vector<entity::MailAttachmentPtr>& files) {
  constexpr double kText = 256 * 1024, kGrowth = 1.45;
  std::vector<entity::MailAttachmentPtr> listed, links;
  if (!storage->attachment_provider()->GetAttachmentsByMailId(copy.LocalId, &listed, &links)) return false;
  if (!listed.empty()) return HaveSameFiles(files, listed);
  // For files of 3,000,000 bytes a copy passes from 3,000,000 up to 4,612,144: 1.45 times the
  // total, plus 262,144 for the text.
  double total = 0;
  for (const entity::MailAttachmentPtr& file : files) total += static_cast<double>(file->Size);
  const auto size = static_cast<double>(copy.Size);
  return size >= total && size <= total * kGrowth + kText;
}

// Of the mail here nothing but its contents tells then that it is the server's copy.
bool ComposesMails(AccountStorage* storage) {
  return entity::TraitsOf(storage->account().kind).reuses_files;
}

// Nothing but its contents tells that it is this one.
bool IsComposedCopy(AccountStorage* storage, const entity::MailMeta& copy, const Composition& composition,
                    const std::string& folder) {
  const entity::MailMeta& mail = composition.mail;
  // Clocks may differ by ten minutes, and sending may take an hour: for a mail of 12:00, copies
  // dated after 11:50 and before 13:00 qualify.
  constexpr int64_t kClocksMs = 600'000, kLongestSendingMs = 3'600'000;
  const auto is_same = [](const entity::MailAddress& one, const entity::MailAddress& other) {
    return one.mail == other.mail;
  };
  // The copy must have been stored after the mail, hence the larger local id. Summaries are
  // compared only if both are known, and HasFiles comes last because it reads from the storage.
  return ComposesMails(storage) && copy.LocalId > mail.LocalId && mail.HasAttachments && copy.HasAttachments &&
         !mail.ShowOneRcpt && IsValidRemoteId(copy.RemoteId) &&
         copy.IsScheduleDelivery() == mail.IsScheduleDelivery() && copy.Mailbox == folder &&
         copy.Subject == mail.Subject && std::ranges::equal(copy.Tos.items(), mail.Tos.items(), is_same) &&
         copy.OrigDate > mail.OrigDate - kClocksMs && copy.OrigDate < mail.OrigDate + kLongestSendingMs &&
         (!copy.Summary || !mail.Summary || *copy.Summary == *mail.Summary) &&
         HasFiles(storage, copy, composition.files);
}

// draft_date: of the draft when the mail had failed; 0: an earlier version has not noted it.
bool WasEdited(const entity::MailMeta& draft, const entity::MailMeta& mail, int64_t draft_date) {
  // With a noted date, a shift of a second or more in either direction is an edit. Without one,
  // only a draft dated later than the mail counts as edited.
  return draft_date == 0 ? draft.OrigDate > mail.OrigDate : !IsSameSecond(draft.OrigDate, draft_date);
}

bool IsLatestVersion(AccountStorage* storage, const entity::MailMeta& mail, int64_t draft_id, int64_t draft_date) {
  entity::MailMetaPtr draft;
  std::vector<int64_t> versions;
  // Without a draft there is nothing the user could have gone on with.
  if (draft_id == 0) return true;
  // False too if the draft cannot be read, or the versions cannot. With mails 8 and 9 made from
  // draft 5, only 9 is the latest.
  return storage->mailmeta_provider()->GetMailMeta(draft_id, &draft) && !WasEdited(*draft, mail, draft_date) &&
         storage->property_provider()->FindMailsByDraft(draft_id, &versions) &&
         std::ranges::none_of(versions, [&](int64_t id) { return id > mail.LocalId && id != draft_id; });
}

// Files one mail, within a transaction.
class SentMailFiler {
 public:
  // Works on a copy of the mail, so the caller's object keeps its folder and server id. The
  // changes are borrowed and must outlive the filer.
  SentMailFiler(AccountStorage* storage, const entity::MailMeta& mail, MailChanges* changes)
      : storage_(storage),
        mails_(storage->mailmeta_provider()),
        mail_(std::make_shared<entity::MailMeta>(mail)),
        changes_(changes) {}

  bool File(const std::string& folder) {
    MailPropertyProvider* const properties = storage_->property_provider();
    int64_t type = 0, referenced = 0, draft = 0;
    // Reference and draft are read first, since the mail may be deleted below and its properties
    // are.
    properties->GetReference(mail_->LocalId, &type, &referenced);
    properties->GetDraftId(mail_->LocalId, &draft);
    // A step that fails returns false and so undoes the whole transaction. A draft id equal to the
    // mail's own is passed over, or the mail just filed would be deleted as its draft.
    if (!(ComposesMails(storage_) ? Delete() : MoveTo(folder)) ||
        !MarkReferencedMail(storage_, type, referenced, changes_) ||
        (draft != 0 && draft != mail_->LocalId && !DeleteSentDraft(storage_, draft, changes_))) {
      return false;
    }
    // These served the sending only. A filed mail must no longer turn up in later searches by
    // draft, such as the one in SettleHiddenDraft.
    for (const int kind : {MailPropertyProvider::kDraft, MailPropertyProvider::kReference,
                           MailPropertyProvider::kSendState, MailPropertyProvider::kSendError}) {
      if (!properties->DeleteProperty(mail_->LocalId, kind)) return false;
    }
    return properties->ForgetReached(mail_->MessageId);
  }

 private:
  // The server has a copy of its own, which the next listing brings.
  bool Delete() {
    changes_->removed.push_back(mail_->LocalId);
    return storage_->DeleteMail(mail_->LocalId);
  }

  bool MoveTo(const std::string& folder) {
    // Folder and marker are set before the search: TakeListedCopy compares the folder and puts a
    // real server id in place of the marker. If it finds none, FindUnsavedSentMails later finds
    // the mail by the marker.
    mail_->Mailbox = folder;
    mail_->RemoteId = entity::kIdOnItsWay;
    if (!TakeListedCopy() || !mails_->UpdateMailMeta(*mail_)) return false;
    changes_->saved.push_back(mail_);
    return true;
  }

  // A listing may have found the server's own copy before this mail came here. An earlier version of the mail has the
  // same message id, and stays.
  bool TakeListedCopy() {
    std::vector<int64_t> same;
    if (mail_->MessageId.empty()) return true;
    if (!mails_->GetMailIdsByMessageId(mail_->MessageId, &same)) return false;
    for (const int64_t id : same) {
      entity::MailMetaPtr copy;
      // The sent id tells versions with the same message id apart. Only the first match is taken:
      // its row is deleted, and its server id goes to this mail.
      if (id == mail_->LocalId || !mails_->GetMailMeta(id, &copy) || copy->Mailbox != mail_->Mailbox ||
          copy->SentId != mail_->SentId || !IsValidRemoteId(copy->RemoteId)) {
        continue;
      }
      mail_->RemoteId = copy->RemoteId;
      changes_->removed.push_back(id);
      return storage_->DeleteMail(id);
    }
    return true;
  }

  AccountStorage* const storage_;
  MailMetaProvider* const mails_;
  // Shared, because MoveTo hands it to the saved changes, where it outlives the filer.
  const std::shared_ptr<entity::MailMeta> mail_;
  MailChanges* const changes_;
};

}  // namespace

bool BeginSending(AccountStorage* storage, int64_t mail_id, const std::string& sent_id) {
  return storage->ExecuteInTransaction([&] {
    // Fails if the mail has left the outbox or is already recorded as sent, so that a late task
    // does not send it again.
    const entity::MailMetaPtr mail = FindInOutbox(storage, mail_id);
    int64_t state = entity::kBeingSent;
    if (!mail || (storage->property_provider()->GetSendState(mail_id, &state) && state == entity::kSendDone))
      return false;
    entity::MailMeta changed = *mail;
    // Stored in one transaction with the state, so that HasServerCopy can later tell the copy of
    // this sending from those of others.
    changed.SentId = sent_id;
    return storage->mailmeta_provider()->UpdateMailMeta(changed) &&
           storage->property_provider()->SetSendState(mail_id, entity::kBeingSent, true);
  });
}

bool IsQueued(AccountStorage* storage, int64_t mail_id) {
  int64_t state = entity::kSendFailed;
  return FindInOutbox(storage, mail_id) && storage->property_provider()->GetSendState(mail_id, &state) &&
         state == entity::kBeingSent;
}

bool RecordSent(AccountStorage* storage, int64_t mail_id) {
  int64_t state = entity::kBeingSent;
  entity::MailMetaPtr mail;
  // True when nothing is left to record: it was recorded before, is recorded now, or the mail no
  // longer exists even among hidden rows. False means that the mail is there but its state could
  // not be stored.
  return (storage->property_provider()->GetSendState(mail_id, &state) && state == entity::kSendDone) ||
         storage->property_provider()->SetSendState(mail_id, entity::kSendDone) ||
         !storage->mailmeta_provider()->GetMailMeta(mail_id, &mail, RowScope::kAll);  // the user has deleted it
}

bool HasServerCopy(AccountStorage* storage, const entity::MailMeta& mail) {
  std::vector<int64_t> same;
  entity::MailMetas copies;
  // Where the server files all that it sends, each version has its message id alone.
  if (mail.SentId.empty() && !entity::TraitsOf(storage->account().kind).files_sent_mails) return false;
  if (mail.MessageId.empty()) return false;
  if (mail.ShowOneRcpt) return false;            // one copy says nothing of the other recipients
  const bool waits = mail.IsScheduleDelivery();  // there, among the drafts
  const std::string folder = FindMailboxOfType(storage, waits ? entity::kDrafts : entity::kSent).Id;
  int64_t draft = 0;  // which may have waited there before
  storage->property_provider()->GetDraftId(mail.LocalId, &draft);
  return storage->mailmeta_provider()->GetMailIdsByMessageId(mail.MessageId, &same) &&
         storage->mailmeta_provider()->GetMailMetasByIds(same, &copies) &&
         std::ranges::any_of(copies, [&](const entity::MailMetaPtr& copy) {
           // A scheduled mail may lie among the drafts in several versions. Only a copy scheduled
           // for the same time, to within a second, stands for this one.
           const bool same_time = copy->IsScheduleDelivery() && IsSameSecond(copy->OrigDate, mail.OrigDate);
           // The draft itself may have the same message id and folder, and proves nothing about
           // the sending.
           return copy->SentId == mail.SentId && copy->Mailbox == folder && IsValidRemoteId(copy->RemoteId) &&
                  (!waits || same_time) && copy->LocalId != draft;
         });
}

bool HaveSameFiles(const std::vector<entity::MailAttachmentPtr>& some,
                   const std::vector<entity::MailAttachmentPtr>& others) {
  constexpr double kInexact = 0.05;  // servers estimate
  const auto get_listed = [](const std::vector<entity::MailAttachmentPtr>& files) {
    std::vector<entity::MailAttachmentPtr> listed;
    std::ranges::copy_if(files, std::back_inserter(listed),
                         [](const auto& file) { return file->AttachmentType == entity::kListedFile; });
    return listed;
  };
  const auto is_same = [](const entity::MailAttachmentPtr& one, const entity::MailAttachmentPtr& other) {
    const auto size = static_cast<double>(one->Size), other_size = static_cast<double>(other->Size);
    // Measured against the larger size: 1000 and 960 match, 1000 and 940 do not.
    return one->Name == other->Name && std::abs(size - other_size) <= kInexact * std::max(size, other_size);
  };
  // Order does not count but number does: two files of one name need two partners, and lists of
  // different length do not match.
  return std::ranges::is_permutation(get_listed(some), get_listed(others), is_same);
}

bool MayHaveArrived(AccountStorage* storage, int64_t mail_id) {
  int64_t state = entity::kBeingSent;
  // Only a failed mail whose failure was stored as in doubt qualifies. While it is still being
  // sent the answer is no.
  return FindInOutbox(storage, mail_id) && storage->property_provider()->GetSendState(mail_id, &state) &&
         state == entity::kSendFailed && IsInDoubt(storage, mail_id);
}

std::vector<int64_t> RecordTakenMails(AccountStorage* storage, const entity::MailMetas& listed) {
  MailPropertyProvider* const properties = storage->property_provider();
  std::vector<int64_t> outbox, recorded;
  storage->mailmeta_provider()->GetMailIdsOfMailbox(GetOutboxMailboxId(storage->account()), &outbox);
  for (const int64_t id : outbox) {
    int64_t state = entity::kBeingSent, draft = 0, draft_date = 0;
    std::string reason;
    const entity::MailMetaPtr mail = FindInOutbox(storage, id);
    if (!mail || !properties->GetSendState(id, &state) || state != entity::kSendFailed) continue;
    properties->GetDraftId(id, &draft);
    properties->GetSendError(id, &reason, &draft_date);
    const std::string folder =
        FindMailboxOfType(storage, mail->IsScheduleDelivery() ? entity::kDrafts : entity::kSent).Id;
    // Contents are a weaker sign than a message id, so they count only for mails in doubt. The row
    // of the mail's own draft is no copy.
    const bool is_listed =
        IsInDoubt(storage, id) && std::ranges::any_of(listed, [&](const auto& copy) {
          return copy->LocalId != draft && IsComposedCopy(storage, *copy, ReadComposition(storage, *mail), folder);
        });
    if (!is_listed && !HasServerCopy(storage, *mail)) continue;
    // Filing it deletes the draft, with which the user may have gone on.
    if (IsLatestVersion(storage, *mail, draft, draft_date) && properties->SetSendState(id, entity::kSendDone)) {
      // Only the state has been set. The filing is done by FileSentMails when it is called next.
      recorded.push_back(id);
    }
  }
  return recorded;
}

bool NoteDraftUpload(AccountStorage* storage, const entity::Mail& draft) {
  std::string stored;
  storage->property_provider()->HasUploadBegun(draft.meta->LocalId, &stored);
  shared::Json versions = shared::JsonRead(stored);
  // Anything but a list, such as when nothing was noted yet, is replaced by an empty one.
  if (!versions.IsArray()) versions = shared::Json::MakeArray();
  const shared::Json version = DescribeVersion(draft);
  // A version without attachments is not listed, as IsComposedCopy could not match it. The note is
  // written all the same, because RestoreDraft asks whether an upload has begun.
  if (!draft.attachments.empty() && std::ranges::count(versions.items(), version) == 0) versions.Add(version);
  return storage->property_provider()->SetUploadBegun(draft.meta->LocalId, shared::JsonWrite(versions));
}

std::vector<int64_t> FindDraftCopies(AccountStorage* storage, const entity::MailMeta& draft) {
  constexpr int kNewest = 50;
  const std::string folder = FindMailboxOfType(storage, entity::kDrafts).Id;  // a deleted one is elsewhere
  entity::MailMetas newest;
  std::vector<int64_t> copies;
  // At most 50 mails of the folder are looked through, so a copy beyond them is not found.
  storage->mailmeta_provider()->GetMailsOfMailbox(folder, 0, kNewest, 0, &newest);
  std::string stored;
  storage->property_provider()->HasUploadBegun(draft.LocalId, &stored);
  // The draft may have changed since an upload, so the noted versions are tried besides the
  // present one.
  std::vector<Composition> versions = {ReadComposition(storage, draft)};
  const shared::Json sent = shared::JsonRead(stored);
  for (const shared::Json& version : sent.items()) versions.push_back(ReadVersion(version, draft));
  for (const entity::MailMetaPtr& copy : newest) {
    int64_t own_draft = 0;  // another one of the user's
    // A copy was stored after the draft and has another server id than the draft's own. A mail
    // that has a draft noted for it was written here and is no copy.
    const bool is_new = copy->LocalId > draft.LocalId && IsValidRemoteId(copy->RemoteId) &&
                        copy->RemoteId != draft.RemoteId &&
                        !storage->property_provider()->GetDraftId(copy->LocalId, &own_draft);
    // It may be the mail itself by now, which waits there for its time.
    const bool is_same = !draft.MessageId.empty() && copy->MessageId == draft.MessageId &&
                         copy->IsScheduleDelivery() == draft.IsScheduleDelivery();
    const auto is_copy = [&](const Composition& version) { return IsComposedCopy(storage, *copy, version, folder); };
    if (is_new && (is_same || std::ranges::any_of(versions, is_copy))) copies.push_back(copy->LocalId);
  }
  return copies;
}

bool FileSentMails(AccountStorage* storage, MailChanges* changes) {
  std::vector<int64_t> outbox;
  storage->mailmeta_provider()->GetMailIdsOfMailbox(GetOutboxMailboxId(storage->account()), &outbox);
  bool filed = true;
  for (const int64_t id : outbox) {
    int64_t state = entity::kBeingSent;
    const entity::MailMetaPtr mail = FindInOutbox(storage, id);
    if (!mail || !storage->property_provider()->GetSendState(id, &state) || state != entity::kSendDone) continue;
    const std::string folder = FindMailboxOfType(storage, entity::kSent).Id;
    // Each mail gets its own copy of the changes: if its transaction fails, what it noted is
    // dropped, while the changes of earlier mails remain.
    MailChanges done = *changes;
    // Without a sent folder the mail stays in the outbox, recorded as sent, for a later call.
    // Where the server composes mails no folder is needed, as the mail here is only deleted.
    if ((!folder.empty() || ComposesMails(storage)) &&
        storage->ExecuteInTransaction([&] { return SentMailFiler(storage, *mail, &done).File(folder); })) {
      *changes = std::move(done);
    } else {
      filed = false;
    }
  }
  return filed;
}

std::vector<int64_t> FindUnsavedSentMails(AccountStorage* storage) {
  std::vector<int64_t> waiting;
  MailMetaProvider* const mails = storage->mailmeta_provider();
  mails->GetMailIdsByMarker(FindMailboxOfType(storage, entity::kSent).Id, entity::kIdOnItsWay, &waiting);
  std::erase_if(waiting, [&](int64_t id) {
    // Others were moved there by the user, and are on their way. A star waits for the upload, not the other way round.
    entity::MailMetaPtr mail;
    std::vector<entity::SyncInfo> queued;
    // When something cannot be read, the mail is left out rather than uploaded. So is one without
    // a sent id, which was not sent from here, and one whose move or upload is already queued, so
    // that it is not queued twice.
    return !mails->GetMailMeta(id, &mail) || mail->SentId.empty() ||
           !storage->sync_provider()->ReadByMail(id, &queued) ||
           std::ranges::any_of(queued, [](const entity::SyncInfo& change) {
             return change.Type == entity::kMoveMail || change.Type == entity::kSaveDraft;
           });
  });
  return waiting;
}

bool QueueUnsavedSentMails(AccountStorage* storage, MailChanges* changes) {
  const entity::Mailbox folder = FindMailboxOfType(storage, entity::kSent);
  // Stops at the first mail that cannot be queued. With none waiting it succeeds.
  return std::ranges::all_of(FindUnsavedSentMails(storage), [&](int64_t id) {
    entity::MailMetaPtr mail;
    return storage->mailmeta_provider()->GetMailMeta(id, &mail) && QueueUpload(storage, *mail, folder, changes);
  });
}

bool MarkReferencedMail(AccountStorage* storage, int64_t type, int64_t mail_id, MailChanges* changes) {
  MailMetaProvider* const mails = storage->mailmeta_provider();
  entity::MailMetaPtr mail;
  // An original that is gone, or a mail that refers to none, must not keep File from filing, so
  // both count as success.
  if ((type != entity::kAnswerTo && type != entity::kForwardOf) || !mails->GetMailMeta(mail_id, &mail)) return true;
  (type == entity::kAnswerTo ? changes->replied : changes->forwarded).push_back(mail_id);
  return type == entity::kAnswerTo ? MarkReplied(storage, *mail, changes) : mails->SetForwarded(mail_id, true);
}

bool RecordSendFailure(AccountStorage* storage, int64_t mail_id, const std::string& reason, MailChanges* changes,
                       entity::SendFailureKind kind) {
  MailPropertyProvider* const properties = storage->property_provider();
  int64_t draft = 0, state = entity::kBeingSent;
  MailChanges done = *changes;
  const bool stored = storage->ExecuteInTransaction([&] {
    entity::MailMetaPtr version;
    // Nothing is changed if the mail has left the outbox, has no state or was recorded as sent
    // meanwhile: a late failure must not turn a sent mail into a failed one.
    if (!FindInOutbox(storage, mail_id) || !properties->GetSendState(mail_id, &state) || state == entity::kSendDone)
      return false;
    if (properties->GetDraftId(mail_id, &draft) && draft != 0) {
      if (!RestoreDraft(storage, draft, &done)) return false;
      // Read after restoring. Its date is stored with the error, and WasEdited later compares the
      // draft with it. Without a draft 0 is stored.
      storage->mailmeta_provider()->GetMailMeta(draft, &version);
    }
    return properties->SetSendError(mail_id, reason, version ? version->OrigDate : 0, kind) &&
           properties->SetSendState(mail_id, entity::kSendFailed);
  });
  if (stored) *changes = std::move(done);
  return stored;
}

std::vector<FailedMail> FindWaitingMails(AccountStorage* storage) {
  MailPropertyProvider* const properties = storage->property_provider();
  std::vector<int64_t> outbox;
  std::vector<FailedMail> failed;
  storage->mailmeta_provider()->GetMailIdsOfMailbox(GetOutboxMailboxId(storage->account()), &outbox);
  for (const int64_t id : outbox) {
    int64_t state = entity::kBeingSent, draft = 0, draft_date = 0;
    std::string reason;
    entity::SendFailureKind why = entity::kOtherFailure;
    if (!properties->GetSendState(id, &state) || state != entity::kSendFailed) continue;
    if (!properties->GetSendError(id, &reason, &draft_date, &why) || !WaitsForServer(why)) continue;
    properties->GetDraftId(id, &draft);
    const entity::MailMetaPtr mail = FindInOutbox(storage, id);
    // If the user has gone on with the draft or sent it again, the older mail is not offered for
    // another try.
    if (mail && IsLatestVersion(storage, *mail, draft, draft_date)) failed.push_back({id, draft});
  }
  return failed;
}

bool LeaveToUser(AccountStorage* storage, int64_t mail_id) {
  std::string reason;
  int64_t draft_date = 0;
  entity::SendFailureKind why = entity::kOtherFailure;
  // Stores the reason and the draft date again but passes no kind along, since the kind is what
  // makes FindWaitingMails pick a mail. Mails that do not wait for the server are left as they
  // are, with success.
  return !storage->property_provider()->GetSendError(mail_id, &reason, &draft_date, &why) || !WaitsForServer(why) ||
         storage->property_provider()->SetSendError(mail_id, reason, draft_date);
}

int64_t FindEditedDraft(AccountStorage* storage, int64_t mail_id) {
  MailPropertyProvider* const properties = storage->property_provider();
  int64_t state = entity::kBeingSent, draft_id = 0, draft_date = 0;
  std::string reason;
  entity::MailMetaPtr draft;
  const entity::MailMetaPtr mail = FindInOutbox(storage, mail_id);
  if (!mail || !properties->GetSendState(mail_id, &state) || state != entity::kSendFailed ||
      !properties->GetDraftId(mail_id, &draft_id) || !storage->mailmeta_provider()->GetMailMeta(draft_id, &draft)) {
    return 0;
  }
  // Without a stored error draft_date stays 0, and WasEdited goes by the date of the mail.
  properties->GetSendError(mail_id, &reason, &draft_date);
  return WasEdited(*draft, *mail, draft_date) ? draft_id : 0;
}

void SettleWithdrawnMails(AccountStorage* storage, MailChanges* changes) {
  std::vector<int64_t> drafts;
  storage->property_provider()->FindSavedDrafts(&drafts);
  for (const int64_t id : drafts) {
    MailChanges done = *changes;
    // One transaction for each draft, so that one which cannot be settled does not hold up the
    // others.
    if (storage->ExecuteInTransaction([&] { return SettleHiddenDraft(storage, id, &done); }))
      *changes = std::move(done);
  }
}

// Takes whatever is marked as being sent for interrupted, so it must run while no mail of the
// account is on its way.
void FailInterruptedMails(AccountStorage* storage, MailChanges* changes) {
  std::vector<int64_t> outbox;
  storage->mailmeta_provider()->GetMailIdsOfMailbox(GetOutboxMailboxId(storage->account()), &outbox);
  for (const int64_t id : outbox) {
    int64_t state = entity::kSendFailed, begun = 0;
    const entity::MailMetaPtr mail = FindInOutbox(storage, id);
    if (!mail || !storage->property_provider()->GetSendState(id, &state, &begun) || state != entity::kBeingSent)
      continue;
    // The server has it: recorded as sent, it is filed by the next FileSentMails and not reported
    // as interrupted.
    if (begun && HasServerCopy(storage, *mail) && RecordSent(storage, id)) continue;
    // One that goes to each recipient separately reaches only the others when it is sent again.
    const bool in_doubt = begun && !mail->ShowOneRcpt;
    const char* const reason =
        in_doubt ? "发送意外中止，邮件可能已经送达，请核实后再重新发送" : "发送意外中止，请重新发送";
    // Only a mail in doubt is later compared by contents in RecordTakenMails. If the sending had
    // not begun, nothing can have arrived.
    const auto kind = in_doubt ? entity::kInDoubt : entity::kOtherFailure;
    if (!RecordSendFailure(storage, id, reason, changes, kind)) {
      LOG(ERROR) << "An interrupted mail cannot be marked";
    }
    // Reported even if the failure could not be stored.
    GetInterruptedMails().push_back({storage->account().id, id});
  }
}

std::vector<entity::MailKey> TakeInterruptedMails() {
  // Hands the list over and leaves it empty, so that a mail is not reported twice.
  return std::exchange(GetInterruptedMails(), {});
}

void SettleOutgoingMails(AccountStorage* storage) {
  MailChanges unseen;
  // The order matters: this may record mails as sent, which FileSentMails then files along with
  // their drafts. Only drafts still hidden after that are left to SettleWithdrawnMails.
  FailInterruptedMails(storage, &unseen);
  FileSentMails(storage, &unseen);
  SettleWithdrawnMails(storage, &unseen);
  FileKeptDrafts(storage, &unseen);
}

}  // namespace storage
