/*
 * Sends queued changes to the server and translates its errors into verdicts for the base loop.
 * The methods for marking, moving and deleting take their ids from GetIds and report success
 * without a call if no mail has a valid one. A move into a folder that is only here takes a detour
 * through DoMakeTarget, which has the folder made and then calls DoMoveMails again with the new
 * id. updated_for_ remembers for which move the folders were listed, so that Judge asks for this
 * once per move.
 */
#include "engine/webmail/sync_uplink_loop_rorav.h"

#include <charconv>

#include "engine/folders/folder_service.h"
#include "engine/webmail/write_flows_rorav.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/log.h"
#include "protocol/base/error_meaning.h"
#include "protocol/rorav/core.h"
#include "storage/mail/server_ids.h"

namespace qx {
namespace {

bool IsOnlyHere(const entity::Mailbox& mailbox) {
  return mailbox.SyncState == entity::kNotOnServer || mailbox.SyncState == entity::kAwaitsServerId;
}

}  // namespace

SyncUplinkLoop::Verdict SyncUplinkLoopRorav::Judge(const shared::ErrorPtr& error) const {
  if (error->category != shared::Error::kNet) {
    // A draft that cannot be read or noted now, as on a full disk, is still to go.
    return batch().front().Type == entity::kSaveDraft ? Verdict::kFailed : Verdict::kRefused;
  }
  // Such an error comes from the way to the server and says nothing about the change itself.
  if (error->domain != rorav::kMailErrorDomain) return Verdict::kUnreachable;
  switch (error->code) {
    case rorav::kMailNotFound:
    case rorav::kPartNotFound:
      return batch().size() > 1 ? Verdict::kFailed : Verdict::kRefused;  // the others may be there
    case rorav::kFolderNotFound:
      // For a move with LocalId 42, the first kFolderNotFound gives kOutdated. Once
      // DoUpdateFolders has set updated_for_ to 42, the next one gives kRefused, so the two cannot
      // alternate forever.
      return batch().front().Type != entity::kMoveMail || updated_for_ == batch().front().LocalId ? Verdict::kRefused
                                                                                                  : Verdict::kOutdated;
    case rorav::kSecondLoginNeeded:
    case rorav::kForbidden:
      return Verdict::kRefused;
    // The session or the service is at fault here, not the change.
    case rorav::kInvalidSession:
    case rorav::kServiceNotLocated:
      return Verdict::kUnreachable;
    default:
      return Verdict::kFailed;
  }
}

// Another client has deleted the target, which then is made again.
void SyncUplinkLoopRorav::DoUpdateFolders(std::function<void(bool ready)> ready) {
  // Set before the listing, so a listing that fails counts as well.
  updated_for_ = batch().front().LocalId;
  SyncFolders(account().id, priority(),
              weak_.Bind([this, ready](int64_t, const entity::Mailboxes&, const shared::ErrorPtr& error) {
                if (error) RetryLater(error);
                ready(!error);
              }));
}

std::vector<std::string> SyncUplinkLoopRorav::GetIds() const {
  std::vector<std::string> ids;
  for (const entity::SyncInfo& change : batch()) {
    if (storage::IsValidRemoteId(change.RemoteId)) ids.push_back(change.RemoteId);
  }
  return ids;
}

void SyncUplinkLoopRorav::DoMarkRead(bool unread, DoneCallback done) {
  const auto ids = GetIds();
  if (ids.empty()) return done(nullptr);
  rorav::Core::GetInstance()->UpdateMessageInfos(account().id, ids, {.read = !unread}, weak_.Bind(std::move(done)));
}

void SyncUplinkLoopRorav::DoMarkStar(bool star, DoneCallback done) {
  const auto ids = GetIds();
  if (ids.empty()) return done(nullptr);
  rorav::Core::GetInstance()->UpdateMessageInfos(account().id, ids, {.starred = star}, weak_.Bind(std::move(done)));
}

void SyncUplinkLoopRorav::DoMoveMails(const std::string& target, DoneCallback done) {
  // Has to come before the parsing, because a folder that is only here has no id from the server
  // yet.
  if (IsOnlyHere(cache::GetMailboxById(account().id, target))) return DoMakeTarget(target, done);
  int32_t folder = 0;
  const char* const end = target.data() + target.size();
  // The whole id has to be a positive number: "12" passes, while "12a" stops early and "0" is too
  // small. An empty or overflowing id leaves folder at 0 and fails, too.
  if (std::from_chars(target.data(), end, folder).ptr != end || folder <= 0) {
    LOG(ERROR) << "DoMoveMails: Error mailbox: " << target;
    return done(shared::MakeLogicError(0, rorav::kMailErrorDomain, "Error mailbox " + target));
  }
  const auto ids = GetIds();
  if (ids.empty()) return done(nullptr);
  LOG(INFO) << "Move mails count " << ids.size();
  rorav::Core::GetInstance()->UpdateMessageInfos(account().id, ids, {.folder = folder}, weak_.Bind(std::move(done)));
}

// With its id on the server, which the moves know then, too.
void SyncUplinkLoopRorav::DoMakeTarget(const std::string& target, const DoneCallback& done) {
  SyncLocalFolders(
      account().id, priority(), weak_.Bind([this, target, done](int64_t, bool, const shared::ErrorPtr& error) {
        // The old id is looked up again, because the flow may have renamed the folder. The error
        // is left aside at first: it may concern another folder while this one was made.
        const std::string made = cache::GetPresentMailboxId(account().id, target);
        if (!IsOnlyHere(cache::GetMailboxById(account().id, made))) return DoMoveMails(made, done);
        // A refusal was meant for the folder. Passed on as it is, it would make Judge refuse the
        // move, so a general network error takes its place.
        const bool may_pass = error && Judge(error) != Verdict::kRefused;
        done(may_pass
                 ? error
                 : shared::MakeNetError(0, rorav::kMailErrorDomain, "The server does not have the target folder yet."));
      }));
}

void SyncUplinkLoopRorav::DoDeleteMails(DoneCallback done) {
  const auto ids = GetIds();
  if (ids.empty()) return done(nullptr);
  rorav::Core::GetInstance()->DeleteMails(account().id, ids, weak_.Bind(std::move(done)));
}

void SyncUplinkLoopRorav::DoSaveDrafts(DoneCallback done) {
  // Only the first change is saved, so a batch of drafts has to hold just one.
  const auto flow = std::make_shared<SaveDraftFlowRorav>(account().id, batch().front().MailId, priority());
  flow->SetCallback(weak_.Bind(std::move(done)));
  flow->Run();
}

}  // namespace qx
