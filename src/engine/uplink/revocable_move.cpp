/*
 * Two kinds of moves that the user can take back. HeldMove changes the client at once and only
 * holds back what the server would hear: End lets it go, TakeBack puts records, store and search
 * index back. NotedMove is for very many mails: it writes the move to the store, and the mails
 * move only after End. In both, TakeBack has to come before End to keep the server from hearing of
 * the move.
 */
#include "engine/uplink/revocable_move.h"

#include <algorithm>
#include <set>
#include <utility>
#include <vector>

#include "engine/uplink/apply_change.h"
#include "engine/uplink/changes_in_parts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mail_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "model/lookup/search_index_util.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

using Changes = storage::SyncCache::Changes;

// Needs at least one mail, as the account comes from the first, and all have to be of that
// account.
class HeldMove final : public RevocableMove {
 public:
  HeldMove(entity::MailMetas mails, const std::string& target)
      : account_(mails.front()->account_id), target_(target), queue_(GetQueue(account_)) {
    std::set<int64_t> ids;
    for (const entity::MailMetaPtr& mail : mails) ids.insert(mail->LocalId);
    // Before Run, which may make the first part at once: its moves must not reach the server
    // before the hold is there.
    hold_ = queue_->Hold(std::move(ids));
    ChangesInParts::GetInstance()->Run(std::move(mails),
                                       [moved = moved_, account = account_, target](const entity::MailMetas& part) {
                                         if (moved->is_taken_back) return;
                                         const entity::MailMetas before = ApplyMove(account, part, target);
                                         // A long move comes in parts, so the earlier records add
                                         // up here.
                                         moved->before.insert(moved->before.end(), before.begin(), before.end());
                                       });
  }

  void End() override { hold_.reset(); }

  void TakeBack() override {
    moved_->is_taken_back = true;  // perhaps they still wait behind another change
    // Emptied, so that a second call would find nothing to put back.
    const entity::MailMetas before = std::exchange(moved_->before, {});
    const std::string target = cache::GetPresentMailboxId(account_, target_);
    Changes moves;
    // A move is described from the record as it was before. Folder ids are translated to present
    // ones, because a folder may have got another id since.
    for (const entity::MailMetaPtr& mail : before) {
      moves.push_back({.account_id = account_,
                       .account_kind = mail->account_kind,
                       .MailId = mail->LocalId,
                       .RemoteId = mail->RemoteId,
                       .Mailbox = cache::GetPresentMailboxId(account_, mail->Mailbox),
                       .MailboxDest = target,
                       .Type = entity::kMoveMail});
    }
    // First out of the queue in memory, then out of the store. The hold goes along to the answer
    // and ends after that, so the server hears nothing while the store is still at work.
    queue_->Withdraw(moves);
    shared::PostTaskForResult(
        shared::QX_DB, [account = account_, moves] { return TakeBackInStore(account, moves); },
        [account = account_, hold = std::exchange(hold_, nullptr)](const Answer& answer) {
          cache::TakeRemoteIds(account, answer.places);  // the folder may have been rebuilt meanwhile
          if (!answer.moved.empty()) ShowWhereTheyAre(account, answer.moved);
        });
    // Does not wait for the store: the user sees the mails back at once. If the store fails, the
    // answer above corrects that.
    ShowWhereTheyWere(moves, before);
  }

 private:
  struct Moved {
    entity::MailMetas before;  // the records
    bool is_taken_back = false;
  };

  struct Answer {
    std::vector<storage::ServerPlace> places;  // where the server has the mails
    entity::MailMetas moved;                   // instead of these: the disk is full, say, and they stay where they are
  };

  static std::shared_ptr<storage::SyncCache> GetQueue(int64_t account) {
    return storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account);
  }

  static Answer TakeBackInStore(int64_t account, const Changes& moves) {
    storage::AccountStorage* const storage = storage::GetAccountStorage(account);
    std::vector<storage::ServerPlace> places;
    const auto take_back = [&](const entity::SyncInfo& move) {
      entity::MailMetaPtr mail;
      // Put back first: the record read below then tells the place that has been restored.
      if (!TakeBackMove(storage, move)) return false;
      if (storage->mailmeta_provider()->GetMailMeta(move.MailId, &mail)) {
        places.push_back({move.MailId, mail->Mailbox, mail->RemoteId});
      }
      return true;
    };
    // One transaction for all: the first move that fails ends all_of, and the whole is given up.
    // Without a storage there is nothing to do, and the answer is empty.
    if (!storage || storage->ExecuteInTransaction([&] { return std::ranges::all_of(moves, take_back); })) {
      return {.places = std::move(places)};
    }
    LOG(ERROR) << "Moves cannot be taken back";
    Answer answer;
    for (const entity::SyncInfo& move : moves) {
      entity::MailMetaPtr mail;
      // Read anew, as these show where the mails really are. One that can no longer be read is
      // left out.
      if (storage->mailmeta_provider()->GetMailMeta(move.MailId, &mail)) answer.moved.push_back(std::move(mail));
    }
    storage->sync_provider()->PublishAll();  // the server will hear of them after all
    return answer;
  }

  static void ShowWhereTheyAre(int64_t account, const entity::MailMetas& mails) {
    // There may be no list cache for the account; the folders and unread counts are updated all
    // the same.
    if (cache::MailListCache* const listed = cache::GetMailListCache(account)) {
      for (const entity::MailMetaPtr& mail : mails) listed->UpdateMail(mail);
    }
    MailUtil::HandleMovedMails(account, mails);
    MailboxUtil::GetMailboxUnreads(account);
  }

  // As if the server had refused it: what the user did to the mail since starts from where it was. The mail may have
  // been there before, and the server may not know that yet: it is the last one.
  static bool TakeBackMove(storage::AccountStorage* storage, const entity::SyncInfo& move) {
    Changes queued;
    if (!storage->sync_provider()->ReadByMail(move.MailId, &queued)) return false;
    // Only moves to the same folder are left. If a mail went to A, to B and to A again, two
    // remain, and the last one is the move to take back.
    std::erase_if(queued, [&](const entity::SyncInfo& change) {
      return change.Type != entity::kMoveMail || change.MailboxDest != move.MailboxDest;
    });
    if (queued.empty()) return storage::RestoreRefusedMoves(storage, {move});  // the server has nothing of that mail
    // Restored and then taken out of the stored queue. If either fails, the whole transaction
    // does.
    return storage::RestoreRefusedMoves(storage, {queued.back()}) &&
           storage->sync_provider()->RemoveSyncInfos({queued.back().LocalId});
  }

  // Those that have gone for good meanwhile stay away. Of what no list has, as it was deleted in a window of its own,
  // the search has to hear all the same.
  void ShowWhereTheyWere(const Changes& moves, const entity::MailMetas& before) const {
    entity::MailMetas back, unlisted;
    // moves and before run in parallel: the same index is the same mail in both.
    for (size_t i = 0; i < moves.size(); ++i) {
      const auto put_back = [&move = moves[i]](entity::MailMeta* mail) {
        mail->Mailbox = move.Mailbox;
        mail->RemoteId = move.RemoteId;
      };
      if (const entity::MailMetaPtr mail = cache::ChangeCachedRecord({account_, moves[i].MailId}, put_back)) {
        back.push_back(mail);
      } else {
        // A copy, because others may hold the old record. It still needs put_back, as its folder
        // may have another id by now.
        const auto copy = std::make_shared<entity::MailMeta>(*before[i]);
        put_back(copy.get());
        unlisted.push_back(copy);
      }
    }
    MailUtil::HandleMovedMails(account_, back);
    // These are in no list, so they go to the search index alone.
    search::SearchIndexUtil::MoveIndex(account_, unlisted);
    MailboxUtil::GetMailboxUnreads(account_);
  }

  const int64_t account_;
  const std::string target_;
  const std::shared_ptr<storage::SyncCache> queue_;
  // Shared with the parts that wait in ChangesInParts. It tells them that the move is off, and
  // they leave their records in it.
  const std::shared_ptr<Moved> moved_ = std::make_shared<Moved>();
  // As long as this or the answer to TakeBack has it, the moves stay with the client. It ends with
  // the object, too.
  std::shared_ptr<const void> hold_;  // of what the server would hear
};

class NotedMove final : public RevocableMove {
 public:
  // Noted at once, so that the move outlives the client even if End is never called.
  explicit NotedMove(LongChange change) : change_(std::move(change)) { change_.Note(); }
  void TakeBack() override { change_.TakeBack(); }
  void End() override { change_.Run(); }

 private:
  LongChange change_;
};

}  // namespace

std::unique_ptr<RevocableMove> RevocableMove::Begin(entity::MailMetas mails, const std::string& target) {
  // The mails must not be empty: HeldMove looks at the first.
  return std::make_unique<HeldMove>(std::move(mails), target);
}

std::unique_ptr<RevocableMove> RevocableMove::Note(LongChange change) {
  return std::make_unique<NotedMove>(std::move(change));
}

}  // namespace qx
