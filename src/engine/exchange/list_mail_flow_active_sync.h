#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "engine/exchange/collection_sync.h"
#include "engine/listing/list_mail_flow.h"
#include "engine/listing/save_listed_mails.h"
#include "platform/base/time.h"

namespace qx {

// Lists an ActiveSync folder: asks page after page what has happened there since the last time, until the server has no
// more to tell. New mails come whole, but for long ones, whose texts are fetched behind them; what others have done to
// known ones is done here, and who is gone there goes here.
//
// A server tells everything once, and some take an answer that was lost for heard. So as soon as anything is in doubt
// the folder starts over: its mails lose their ids, and get them back while all of it is listed. That forgets nothing
// of the user's. It ends: a folder that starts over is in doubt only when its listing was cut off once more.
class ListMailFlowActiveSync final : public ListMailFlow {
 public:
  explicit ListMailFlowActiveSync(const entity::Mailbox& mailbox) : ListMailFlow(mailbox) {}
  bool RaisePriority(int priority) override {
    if (priority >= kUserWaits && sync_) sync_->Hurry();
    return false;
  }

 private:
  struct Page {
    std::string address;                      // by which mails mention the user
    bool lists_all = true;                    // not only the mails of the last days
    bool keeps_vanished = false;              // as the user's backup
    std::string key, notes;                   // with which it was asked for, and what stood behind that
    bool starts_over = false;                 // its listing has begun with the first mail
    bool may_be_in_doubt = true;              // once for each flow
    std::set<int64_t> waiting;                // changes that lacked the ids of their mails then
    std::vector<storage::ServerPlace> moved;  // the user has moved them here, and the server has yet to tell of them
    std::set<std::string> unheard;            // ids of mails of which it has only told changes

    std::vector<std::shared_ptr<entity::Mail>> mails;
    bool has_more = false, is_in_doubt = false;
    bool is_empty = false, is_idle = false;  // idle: it leads no further
    std::vector<std::string> told;           // ids of mails
    SavedMails saved;
    std::vector<int64_t> cut;  // of the saved ones: their texts are missing
    entity::MailMetas changed;
    std::vector<int64_t> forwarded, vanished;
    entity::MailMetas left;  // the vanished ones
  };
  // On QX_DB; the last two within the transaction of Store.
  static void PreparePage(const entity::Mailbox& mailbox, storage::AccountStorage* storage, as::SyncCollection* wanted,
                          Page* page);
  static bool Store(const entity::Mailbox& mailbox, storage::AccountStorage* storage, as::SyncCollectionResult* answer,
                    Page* page);
  static bool TakeUnheard(const entity::Mailbox& mailbox, storage::AccountStorage* storage,
                          as::SyncCollectionResult* answer, Page* page);
  static bool Settle(const entity::Mailbox& mailbox, storage::AccountStorage* storage, as::SyncCollectionResult* answer,
                     Page* page);

  // The steps, in the order in which they run; again from the second for each page.
  void DoList(const ListMailOptions&, int) override { ListPage(); }
  void ListPage();
  void DidListPage(const shared::ErrorPtr& error, const Page& page);
  void Publish(const Page& page);
  void End(const shared::ErrorPtr& error);
  ListingFacts GetFacts() const override { return {.told = true}; }

  const int64_t begun_ = platform::TicksMs();
  std::unique_ptr<CollectionSync> sync_;
  entity::MailMetas listed_, added_;
  bool starts_over_ = false;  // the folder is listed from its beginning
  bool may_be_in_doubt_ = true;
  bool lists_all_ = true;
  int idle_pages_ = 0;             // one after the other
  std::vector<std::string> told_;  // by the last page
};

}  // namespace qx
