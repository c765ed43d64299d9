#include "storage/mail/server_ids.h"

#include <algorithm>
#include <charconv>
#include <tuple>

#include "entity/account_traits.h"
#include "entity/message_identity.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/outgoing_mail.h"
#include "storage/mail/sync_provider.h"

namespace storage {
namespace {

// What the queue says of the mails that a listing of one mailbox finds.
class QueueOfMailbox {
 public:
  QueueOfMailbox(const std::vector<entity::SyncInfo>& changes, const std::string& mailbox) {
    for (const entity::SyncInfo& change : changes) {
      if (change.Mailbox != mailbox) continue;
      changed_mails_.insert(change.MailId);
      if (!IsLeaving(change)) continue;
      const bool is_next = leaving_mails_.insert(change.MailId).second;  // else it comes back before, with another id
      if (IsValidRemoteId(change.RemoteId)) {
        leaving_ids_.insert(change.RemoteId);
      } else if (is_next) {
        waiting_.insert(change.MailId);
      }
    }
  }
  bool HasChanges(int64_t mail_id) const { return changed_mails_.contains(mail_id); }
  // The user has moved or deleted these, and the server has yet to learn it. A moved one may have come back: its row
  // waits for another id then.
  bool IsIdLeaving(const std::string& remote_id) const { return leaving_ids_.contains(remote_id); }
  bool IsMailLeaving(int64_t mail_id) const { return leaving_mails_.contains(mail_id); }
  // The same, while the id is not known.
  std::vector<int64_t> GetWaitingMails() const { return {waiting_.begin(), waiting_.end()}; }

 private:
  std::unordered_set<std::string> leaving_ids_;
  std::set<int64_t> changed_mails_, leaving_mails_, waiting_;
};

uint32_t ReadUidValidity(AccountStorage* storage, const std::string& mailbox) {
  uint32_t value = 0;
  if (entity::TraitsOf(storage->account().kind).ids_count_per_folder)
    storage->mailbox_provider()->GetUidValidity(mailbox, &value);
  return value;
}

// One listing: what of it is stored, what waits for its id.
class Binder {
 public:
  Binder(AccountStorage* storage, const std::string& mailbox, QueueOfMailbox queue, std::vector<ServerPlace>* given)
      : mails_(storage->mailmeta_provider()),
        changes_(storage->sync_provider()),
        mailbox_(mailbox),
        uid_validity_(ReadUidValidity(storage, mailbox)),
        keeps_ids_(entity::TraitsOf(storage->account().kind).keeps_ids),
        queue_(std::move(queue)),
        given_(given) {}

  bool BindAll(std::vector<ServerCopy>* copies) {
    std::vector<std::string> remote_ids;
    for (const ServerCopy& copy : *copies) remote_ids.push_back(copy.remote_id);
    std::unordered_map<std::string, int64_t> known;
    entity::MailMetas leaving;
    if (!mails_->FindRemoteIds(mailbox_, remote_ids, &known) ||
        !mails_->GetMailMetasByIds(queue_.GetWaitingMails(), &leaving, RowScope::kAll)) {
      return false;
    }
    for (const entity::MailMetaPtr& mail : leaving) leaving_.emplace(mail->MessageId, mail);
    for (ServerCopy& copy : *copies) {
      const auto found = known.find(copy.remote_id);
      copy.mail_id = found == known.end() ? 0 : found->second;
      copy.newly_bound = false;
      copy.skip = copy.mail_id == 0 && queue_.IsIdLeaving(copy.remote_id);
    }
    // One message may lie there twice: what fits in arrival and size, too, has the first choice.
    return std::ranges::all_of(std::array{true, false}, [&](bool exactly) {
      return std::ranges::all_of(
          *copies, [&](ServerCopy& copy) { return copy.mail_id != 0 || copy.skip || Bind(&copy, exactly); });
    });
  }

 private:
  // One that no row has.
  bool Bind(ServerCopy* copy, bool exactly) {
    const int64_t leaving = TakeLeavingMail(*copy, exactly);
    copy->skip = leaving != 0;
    if (copy->skip) return Give(leaving, copy->remote_id);
    if (!mails_->FindWaitingMail(mailbox_, *copy, exactly, &copy->mail_id)) return false;
    if (!exactly && copy->message_id.empty() && copy->mail_id == 0) copy->mail_id = FindImported(*copy);
    if (queue_.IsMailLeaving(copy->mail_id)) copy->mail_id = 0;
    copy->newly_bound = copy->mail_id != 0;
    if (!copy->newly_bound) return true;
    const bool settled = keeps_ids_ ? mails_->ResetImportedState({copy->mail_id}, entity::kNotImported)
                                    : mails_->SetOnServer({copy->mail_id});
    return settled && mails_->SetRemoteId(copy->mail_id, copy->remote_id) && Give(copy->mail_id, copy->remote_id);
  }

  // The earlier client may have noted another second of its arrival. 0: there is none.
  int64_t FindImported(const ServerCopy& copy) const {
    constexpr int64_t kMostApart = 60'000;
    std::vector<entity::MailSizeMetaPtr> near;
    std::vector<int64_t> ids;
    entity::MailMetas mails;
    mails_->GetMailboxMetasInRange(mailbox_, copy.received_date - kMostApart, copy.received_date + kMostApart, &near);
    for (const entity::MailSizeMetaPtr& mail : near) {
      if (mail->Size == copy.size && mail->RemoteId == entity::kIdLost) ids.push_back(mail->LocalId);
    }
    mails_->GetMailMetasByIds(ids, &mails);
    std::erase_if(mails, [](const entity::MailMetaPtr& mail) {
      return mail->Imported != entity::kNothingToUpload || !mail->MessageId.empty();
    });
    const auto nearest = std::ranges::min_element(
        mails, {}, [&](const entity::MailMetaPtr& mail) { return std::abs(mail->ReceivedDate - copy.received_date); });
    return nearest == mails.end() ? 0 : (*nearest)->LocalId;
  }

  int64_t TakeLeavingMail(const ServerCopy& copy, bool exactly) {  // 0: it is none of them
    if (!exactly && copy.message_id.empty()) return 0;
    for (auto [each, end] = leaving_.equal_range(copy.message_id); each != end; ++each) {
      const entity::MailMeta& mail = *each->second;
      if (!copy.message_id.empty() && !entity::IsSameMessage(mail, {copy.message_id, copy.orig_date})) continue;
      const bool has_subject = !copy.subject || mail.Subject == *copy.subject;
      const bool fits = has_subject && (copy.size == 0 ? mail.OrigDate == copy.orig_date : mail.Size == copy.size);
      if (exactly && (mail.ReceivedDate != copy.received_date || !fits)) continue;
      return leaving_.extract(each).mapped()->LocalId;
    }
    return 0;
  }

  bool Give(int64_t mail_id, const std::string& remote_id) {
    given_->push_back({mail_id, mailbox_, remote_id, uid_validity_});
    return !queue_.HasChanges(mail_id) || changes_->SetRemoteId(given_->back());
  }

  MailMetaProvider* const mails_;
  SyncProvider* const changes_;
  const std::string& mailbox_;
  const uint32_t uid_validity_;
  const bool keeps_ids_;  // its imported mails are reconciled by them
  const QueueOfMailbox queue_;
  std::multimap<std::string, entity::MailMetaPtr> leaving_;  // whose changes wait for an id; by Message-ID
  std::vector<ServerPlace>* const given_;
};

// Who has moved this mail on has made its earlier moves, too. One whose answer was lost, and that has waited for an id
// in a folder that started over, would take the id of a later stay there, and undo what the user did since.
bool RemoveEarlierMoves(AccountStorage* storage, const ServerPlace& place) {
  std::vector<entity::SyncInfo> changes;
  std::vector<int64_t> earlier;
  if (!storage->sync_provider()->ReadByMail(place.mail_id, &changes)) return false;
  for (const entity::SyncInfo& change : changes) {
    if (change.Type != entity::kMoveMail) continue;
    if (!IsValidRemoteId(change.RemoteId)) {
      earlier.push_back(change.LocalId);
    } else if (change.MailboxDest == place.mailbox) {  // the one that was answered now
      return earlier.empty() || storage->sync_provider()->RemoveSyncInfos(earlier);
    }
  }
  return true;
}

bool SetMovedRemoteId(AccountStorage* storage, const ServerPlace& place) {
  if (!RemoveEarlierMoves(storage, place)) return false;
  bool counts = true;  // an id counts only with the UIDVALIDITY that its mailbox has here
  // Whatever it was taken for, the server has it: from now on it is compared with the server's mails.
  if (entity::TraitsOf(storage->account().kind).moves_change_ids &&
      !storage->mailmeta_provider()->SetOnServer({place.mail_id})) {
    return false;
  }
  if (entity::TraitsOf(storage->account().kind).ids_count_per_folder) {
    const uint32_t known = ReadUidValidity(storage, place.mailbox);
    if (known == 0 && place.uid_validity != 0 &&
        !storage->mailbox_provider()->SetUidValidity(place.mailbox, place.uid_validity)) {
      return false;
    }
    counts = known == 0 || known == place.uid_validity;
  }
  entity::MailMetaPtr mail;
  std::vector<entity::SyncInfo> changes;
  if ((counts && !storage->sync_provider()->SetRemoteId(place)) ||
      !storage->sync_provider()->ReadByMail(place.mail_id, &changes)) {
    return false;
  }
  const bool moves_on = std::ranges::any_of(changes, [&](const entity::SyncInfo& change) {
    return change.Type == entity::kMoveMail && change.Mailbox == place.mailbox;
  });
  if (moves_on || !storage->mailmeta_provider()->GetMailMeta(place.mail_id, &mail, RowScope::kAll) ||
      mail->Mailbox != place.mailbox) {
    return true;
  }
  // With a void id the next listing finds the mail, or finds that it is gone.
  return storage->mailmeta_provider()->SetRemoteId(place.mail_id, counts ? place.remote_id : entity::kIdLost);
}

// Of a mail that goes back to where it was, what says where the server has it.
std::string GetIdInSource(const entity::SyncInfo& move, const entity::MailMeta& mail,
                          const std::vector<entity::SyncInfo>& changes) {
  // Its upload may bring the id for which the move waits, or an earlier move.
  const bool is_on_its_way = std::ranges::any_of(changes, [&](const entity::SyncInfo& change) {
    return change.Type == entity::kSaveDraft ||
           (change.Type == entity::kMoveMail && change.LocalId < move.LocalId && change.MailboxDest == move.Mailbox);
  });
  if (move.RemoteId != entity::kIdOnItsWay || is_on_its_way || !mail.SentId.empty()) return move.RemoteId;
  // The server refused to take it, and has never had it.
  if (mail.RemoteId == entity::kToBeUploaded) return mail.RemoteId;
  // The source starts over, and the row has lost its id like those beside it: the end of the listing tells whether the
  // server has the mail.
  return entity::kIdLost;
}

bool RestoreRefusedMove(AccountStorage* storage, const entity::SyncInfo& move) {
  std::vector<entity::SyncInfo> changes;
  if (!storage->sync_provider()->ReadByMail(move.MailId, &changes)) return false;
  RefusedMove refused(move);
  for (entity::SyncInfo& change : changes) {
    if (change.LocalId <= move.LocalId) continue;
    const RefusedMove::Result result = refused.Correct(&change);
    if (result == RefusedMove::kCorrected && !storage->sync_provider()->UpdatePlace(change)) return false;
    if (result == RefusedMove::kNeedless && !storage->sync_provider()->RemoveSyncInfos({change.LocalId})) return false;
  }
  entity::MailMetaPtr mail;
  if (!storage->mailmeta_provider()->GetMailMeta(move.MailId, &mail, RowScope::kAll) ||
      mail->Mailbox != refused.believed_mailbox()) {
    return true;
  }
  entity::Mailbox source;
  if (!storage->mailbox_provider()->GetMailbox(move.Mailbox, &source)) return true;  // gone: nobody would see it there
  return storage->mailmeta_provider()->MoveMails({move.MailId}, source) &&
         storage->mailmeta_provider()->SetRemoteId(move.MailId, GetIdInSource(move, *mail, changes));
}

}  // namespace

bool IsValidRemoteId(std::string_view remote_id) {
  return !remote_id.empty() && remote_id != entity::kIdOnItsWay && remote_id != entity::kToBeUploaded &&
         remote_id != entity::kIdLost && remote_id != entity::kOnlyHere;
}

uint32_t ParseUid(std::string_view remote_id) {
  uint32_t uid = 0;
  const char* const end = remote_id.data() + remote_id.size();
  return std::from_chars(remote_id.data(), end, uid).ptr == end ? uid : 0;
}

bool FindSameMails(AccountStorage* storage, const entity::MailMeta& message, RowScope scope, entity::MailMetas* mails) {
  constexpr int64_t kMostApart = 60'000;
  MailMetaProvider* const provider = storage->mailmeta_provider();
  entity::Mailboxes mailboxes;
  std::vector<int64_t> ids;
  mails->clear();
  if (!message.MessageId.empty()) return provider->FindSameMessages(message, scope, mails);
  if (message.ReceivedDate <= 0) return true;
  if (!storage->mailbox_provider()->ReadMailboxes(&mailboxes)) return false;
  for (const entity::Mailbox& mailbox : mailboxes) {
    std::vector<entity::MailSizeMetaPtr> near;
    if (!provider->GetMailboxMetasInRange(mailbox.Id, message.ReceivedDate - kMostApart,
                                          message.ReceivedDate + kMostApart, &near)) {
      return false;
    }
    for (const entity::MailSizeMetaPtr& mail : near) {
      if (mail->Size == message.Size) ids.push_back(mail->LocalId);
    }
  }
  if (!provider->GetMailMetasByIds(ids, mails)) return false;
  std::erase_if(*mails, [&](const entity::MailMetaPtr& mail) {
    return !mail->MessageId.empty() || mail->Subject != message.Subject || !entity::HasSameDate(*mail, message);
  });
  return true;
}

bool FindCopies(AccountStorage* storage, const entity::MailMeta& message, const std::string& mailbox,
                entity::MailMetas* copies) {
  if (!FindSameMails(storage, message, RowScope::kLive, copies)) return false;
  if (copies->empty()) return true;
  const std::string sent = FindMailboxOfType(storage, entity::kSent).Id;
  std::erase_if(*copies, [&](const auto& copy) { return (copy->Mailbox == sent) != (mailbox == sent); });
  std::ranges::stable_sort(*copies, {}, [&](const auto& copy) {
    return std::tuple(copy->Mailbox != mailbox, copy->Subject != message.Subject,
                      std::abs(copy->OrigDate - message.OrigDate), std::abs(copy->ReceivedDate - message.ReceivedDate));
  });
  return true;
}

bool BindServerCopies(AccountStorage* storage, const std::string& mailbox, std::vector<ServerCopy>* copies,
                      std::vector<ServerPlace>* given) {
  given->clear();
  const bool bound = storage->ExecuteInTransaction([&] {
    std::vector<entity::SyncInfo> changes;
    if (!storage->sync_provider()->ReadAll(&changes)) return false;
    return Binder(storage, mailbox, QueueOfMailbox(changes, mailbox), given).BindAll(copies);
  });
  if (!bound) given->clear();
  return bound;
}

bool SetMovedRemoteIds(AccountStorage* storage, const std::vector<ServerPlace>& moved) {
  return storage->ExecuteInTransaction([&] {
    return std::ranges::all_of(moved, [&](const ServerPlace& place) { return SetMovedRemoteId(storage, place); });
  });
}

bool RestoreRefusedMoves(AccountStorage* storage, const std::vector<entity::SyncInfo>& moves) {
  return storage->ExecuteInTransaction([&] {
    return std::ranges::all_of(moves, [&](const entity::SyncInfo& move) { return RestoreRefusedMove(storage, move); });
  });
}

bool GetServerPlace(AccountStorage* storage, int64_t mail_id, ServerPlace* place) {
  entity::MailMetaPtr mail;
  std::vector<entity::SyncInfo> changes;
  if (!storage->mailmeta_provider()->GetMailMeta(mail_id, &mail, RowScope::kAll) ||
      !storage->sync_provider()->ReadByMail(mail_id, &changes)) {
    return false;
  }
  const auto move = std::ranges::find_if(changes, [](const entity::SyncInfo& change) {
    return change.Type == entity::kMoveMail && IsValidRemoteId(change.RemoteId);
  });
  const bool moving = move != changes.end();
  *place = {mail_id, moving ? move->Mailbox : mail->Mailbox, moving ? move->RemoteId : mail->RemoteId};
  place->uid_validity = ReadUidValidity(storage, place->mailbox);
  return IsValidRemoteId(place->remote_id);
}

// The key of an Exchange folder says which mails have got their ids, so it goes with them.
bool ForgetRemoteIds(AccountStorage* storage, const std::string& mailbox, uint32_t uid_validity) {
  return storage->ExecuteInTransaction([&] {
    return storage->mailmeta_provider()->ForgetRemoteIds(mailbox) &&
           storage->sync_provider()->ForgetRemoteIds(mailbox) &&
           (entity::TraitsOf(storage->account().kind).ids_count_per_folder
                ? storage->mailbox_provider()->SetUidValidity(mailbox, uid_validity) &&
                      storage->mailbox_provider()->SetAgreedStatus(mailbox, {})
                : storage->mailbox_provider()->UpdateActiveSyncKey(mailbox, "0"));
  });
}

bool GetUnboundMails(AccountStorage* storage, const std::string& mailbox, std::vector<int64_t>* mail_ids) {
  return storage->mailmeta_provider()->GetUnboundMails(mailbox, mail_ids);
}

}  // namespace storage
