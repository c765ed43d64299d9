/*
 * Moves messages between folders so that a repeated attempt neither copies twice nor loses track
 * of the copies. Work selects the source, settles the messages that were tried before, lets the
 * session leave out others, and moves the rest. Where the server does not tell the new UIDs, they
 * are found by comparing the arrivals in the target. Found records each pair and takes it out of
 * messages_ and arrivals_, on which the later steps rely. The steps change the selected folder, so
 * their order matters.
 */
#include "protocol/imap/imap_move_operations.h"

#include <algorithm>

#include "entity/message_identity.h"
#include "platform/crypto/crypto.h"
#include "protocol/imap/imap_session.h"

namespace mail {
namespace {

bool HaveOneId(const KnownMessage& one, const KnownMessage& other) {
  return entity::IsSameMessage({one.message_id, one.orig_date}, {other.message_id, other.orig_date});
}

// As far as a server tells without their texts.
bool LookTheSame(const KnownMessage& one, const KnownMessage& other) {
  // Two messages without an id are compared by size alone; if just one lacks it, HaveOneId
  // decides. Unlike in KnownMessage::IsSame, a size of 0 is not a wildcard.
  const bool are_nameless = one.message_id.empty() && other.message_id.empty();
  return one.size == other.size && (are_nameless || HaveOneId(one, other));
}

}  // namespace

void IMAPFolderMarkOperation::Work(Session* session) {
  auto* const imap = static_cast<IMAPSession*>(session);
  ErrorCode code = imap->Select(folder_, uid_validity_);
  // While the UID validity stays the same, whatever arrives later gets a UID of at least uid_next.
  // CameAfterMark builds on this.
  if (code == ErrorCode::None) code = imap->ReadNextUid(destination_, &result_.uid_validity, &result_.uid_next);
  SetError(code, imap->server_text());
}

void IMAPMoveOperation::SetMessages(const std::vector<MovingMessage>& messages) {
  // If a UID is given twice, the first entry stays.
  for (const MovingMessage& message : messages) messages_.emplace(message.uid, message);
}

void IMAPMoveOperation::SetDestination(std::string path, shared::IndexSet taken) {
  destination_ = std::move(path);
  taken_ = std::move(taken);
}

void IMAPMoveOperation::Work(Session* session) {
  session_ = static_cast<IMAPSession*>(session);
  shared::IndexSet to_move;
  for (const auto& [uid, message] : messages_) to_move.AddIndex(uid);
  ErrorCode code = session_->Select(folder_, uid_validity_);
  result_.uid_validity = session_->uid_validity();
  if (code == ErrorCode::None) code = FinishEarlierAttempts(&to_move);
  if (code == ErrorCode::None) code = LeaveOutOthers(&to_move);
  if (code == ErrorCode::None) code = Move(to_move);
  SetError(code, session_->server_text());
  if (code != ErrorCode::None) return;
  // When this fails there is no mark, and the move is done all the same.
  session_->ReadNextUid(next_destination_, &result_.next_mark.uid_validity, &result_.next_mark.uid_next);
}

// Begins and ends in the source.
ErrorCode IMAPMoveOperation::FinishEarlierAttempts(shared::IndexSet* to_move) {
  shared::IndexSet tried;
  for (const auto& [uid, message] : messages_) {
    if (message.tried) tried.AddIndex(uid);
  }
  if (tried.IsEmpty()) return ErrorCode::None;
  Identities originals;
  ErrorCode code = ReadIdentities(tried, &originals);
  if (code == ErrorCode::None) code = ReadArrivals();
  if (code != ErrorCode::None) return code;
  // Tried messages that are no longer in the source have left it, so they are not moved again but
  // looked for in the target. Those still there may have been copied without being deleted.
  shared::IndexSet gone = tried;
  for (const auto& [uid, identity] : originals) gone.RemoveIndex(uid);
  to_move->RemoveIndexSet(gone);
  code = DeleteCopiedOriginals(originals, to_move);
  if (code != ErrorCode::None) return code;
  Recognise(gone);
  // Otherwise Move, when it reads the arrivals again, could take an older message for a new copy.
  for (const auto& [uid, identity] : arrivals_) taken_.AddIndex(uid);  // the copies that are made now come later
  return ErrorCode::None;
}

// Begins in the target and ends in the source.
ErrorCode IMAPMoveOperation::DeleteCopiedOriginals(const Identities& originals, shared::IndexSet* to_move) {
  // Looking the same only makes a message a suspect. Its original is deleted only if the digests
  // of the whole texts agree too.
  shared::IndexSet suspects, suspected_copies, copied;
  for (const auto& [uid, original] : originals) {
    for (const auto& [new_uid, arrival] : arrivals_) {
      if (!LookTheSame(arrival, original)) continue;
      suspects.AddIndex(uid);
      suspected_copies.AddIndex(new_uid);
    }
  }
  Digests of_originals, of_copies;
  ErrorCode code = ReadDigests(suspected_copies, &of_copies);
  // The copies had to be read first, while the target was selected. From here on the source is
  // needed, for the digests and for the deletion.
  if (code == ErrorCode::None) code = session_->Select(folder_, result_.uid_validity);
  if (code == ErrorCode::None) code = ReadDigests(suspects, &of_originals);
  if (code != ErrorCode::None) return code;
  for (const auto& [uid, digest] : of_originals) {
    const auto copy = std::ranges::find_if(of_copies, [&](const auto& each) {
      // An equal mail that stood in the target before the mark is not the copy.
      return each.second == digest && CameAfterMark(messages_.at(uid), each.first);
    });
    if (copy == of_copies.end()) continue;
    Found(uid, copy->first);
    // One copy accounts for one original. Of two equal originals with a single copy, one is
    // deleted and the other is still moved.
    of_copies.erase(copy);
    copied.AddIndex(uid);
  }
  to_move->RemoveIndexSet(copied);
  return copied.IsEmpty() ? ErrorCode::None : session_->DeleteMessages(copied);
}

ErrorCode IMAPMoveOperation::LeaveOutOthers(shared::IndexSet* to_move) {
  std::map<uint32_t, KnownMessage> known;
  // Messages that were found are gone from messages_ by now, so they are not checked again.
  for (const auto& [uid, message] : messages_) known[uid] = message.known;
  return session_->LeaveOutOthers(known, to_move);
}

ErrorCode IMAPMoveOperation::Move(const shared::IndexSet& uids) {
  if (uids.IsEmpty()) return ErrorCode::None;
  MovedResult told;
  ErrorCode code = session_->CopyMessages(uids, destination_, true, &told);
  if (told.target_uid_validity != 0) result_.target_uid_validity = told.target_uid_validity;
  shared::IndexSet untold = uids;
  // Read even if the command failed, so that the pairs it did tell are kept. A UID that was not
  // asked for, or comes a second time, is skipped.
  for (const auto& [uid, new_uid] : told.uids) {
    if (!untold.ContainsIndex(uid)) continue;
    untold.RemoveIndex(uid);
    Found(uid, new_uid);
  }
  if (code != ErrorCode::None || untold.IsEmpty()) return code;
  code = ReadArrivals();
  if (code == ErrorCode::None) Recognise(untold);
  return code;
}

ErrorCode IMAPMoveOperation::ReadIdentities(const shared::IndexSet& uids, Identities* identities) {
  std::vector<std::shared_ptr<IMAPMessage>> messages;
  const ErrorCode code = session_->FetchMessages(uids, kFetchIdentity, {}, &messages);
  for (const auto& message : messages) {
    KnownMessage& identity = (*identities)[message->uid] = KnownMessage::Of(*message->ToMail({}, {})->meta);
    // ToMail keeps another date when the server gives none. Comparisons need the server's own
    // value, even 0.
    identity.internal_date = message->internal_date;
  }
  return code;
}

ErrorCode IMAPMoveOperation::ReadDigests(const shared::IndexSet& uids, Digests* digests) {
  if (uids.IsEmpty()) return ErrorCode::None;
  return session_->FetchWhole(uids, [digests](uint32_t uid, std::shared_ptr<const std::string> raw) {
    platform::crypto::Hasher hasher(platform::crypto::HashKind::kSha256);
    hasher.Add(*raw);
    // Two empty texts would have equal digests, and an original could be deleted for a copy that
    // is none.
    if (!raw->empty()) (*digests)[uid] = hasher.Finish();  // what a server cannot read it may give as nothing
    return true;
  });
}

ErrorCode IMAPMoveOperation::ReadArrivals() {
  arrivals_.clear();
  ErrorCode code = session_->Select(destination_, 0);
  // A target that does not exist has no arrivals, which is no error here.
  if (code != ErrorCode::None) return code == ErrorCode::NonExistantFolder ? ErrorCode::None : code;
  // Must be set before the loop, as CameAfterMark compares with it.
  result_.target_uid_validity = session_->uid_validity();
  shared::IndexSet wanted, there;
  for (const auto& [uid, message] : messages_) {
    // With a mark of validity 7 and next UID 120, the search covers 120 and above if the target
    // still has validity 7, but everything if it now has 8.
    wanted.AddRange({CameAfterMark(message, 1) ? 1 : message.mark.uid_next, shared::Range::kOpen});
    // The supposed UID may lie below the mark, so it is asked for by itself.
    if (message.supposed_uid != 0) wanted.AddIndex(message.supposed_uid);
  }
  code = session_->Search({.uids = wanted}, &there);
  there.RemoveIndexSet(taken_);
  return code == ErrorCode::None ? ReadIdentities(there, &arrivals_) : code;
}

// In a target that was rebuilt since, any message may have.
bool IMAPMoveOperation::CameAfterMark(const MovingMessage& message, uint32_t uid) const {
  return message.mark.uid_validity != result_.target_uid_validity || uid >= message.mark.uid_next;
}

// Servers copy in the order of the UIDs, which tells those apart that look the same.
void IMAPMoveOperation::Recognise(const shared::IndexSet& uids) {
  // Each call goes through all the UIDs before the next, different test begins, so that a match on
  // size and date as well gets its copy before one on the id alone. If 5 takes 201 of two equal
  // arrivals, Found has removed it before 6 is looked up, so 6 gets 202.
  const auto match = [&](auto is_copy) {
    for (shared::IndexSetIterator uid(uids); uid.Next();) {
      const auto message = messages_.find(static_cast<uint32_t>(uid.value()));
      // Found in an earlier round.
      if (message == messages_.end()) continue;
      const MovingMessage& moving = message->second;
      const auto copy = std::ranges::find_if(arrivals_, [&](const auto& each) {
        const bool same =
            each.second.internal_date == moving.known.internal_date && LookTheSame(each.second, moving.known);
        return is_copy(moving, each.first, each.second, same);
      });
      // Found erases the entry that `moving` refers to, so nothing may use it afterwards.
      if (copy != arrivals_.end()) Found(moving.uid, copy->first);
    }
  };
  match([this](const MovingMessage& message, uint32_t uid, const KnownMessage&, bool same) {
    return same && CameAfterMark(message, uid);
  });
  // Of a mail that was written here the size and the date on the server are not known.
  match([this](const MovingMessage& message, uint32_t uid, const KnownMessage& arrival, bool) {
    return HaveOneId(arrival, message.known) && CameAfterMark(message, uid);
  });
  // Another client has moved it there before.
  match([](const MovingMessage& message, uint32_t uid, const KnownMessage&, bool same) {
    return same && uid == message.supposed_uid;
  });
}

// Takes both UIDs by value, since the entries they come from are erased here. With new_uid in
// taken_, a later ReadArrivals does not offer the same copy again.
void IMAPMoveOperation::Found(uint32_t uid, uint32_t new_uid) {
  result_.uids.emplace_back(uid, new_uid);
  taken_.AddIndex(new_uid);
  arrivals_.erase(new_uid);
  messages_.erase(uid);
}

}  // namespace mail
