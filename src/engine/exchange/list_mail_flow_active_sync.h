#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "engine/exchange/collection_sync.h"
#include "engine/exchange/mail_finder.h"
#include "engine/listing/list_mail_flow.h"
#include "engine/listing/save_listed_mails.h"
#include "platform/base/time.h"

namespace storage {
class SyncCache;
}

namespace qx {

// Lists an ActiveSync folder: asks page after page what has happened there since the last time, until the server has no
// more to tell. New mails come whole, but for long ones, whose texts are fetched behind them; what others have done to
// known ones is done here, and who is gone there goes here. When another device has deleted a mail in the folder into
// which the user had just moved it, the server tells neither that it came nor that it went. So it is asked for those.
class ListMailFlowActiveSync final : public ListMailFlow {
 public:
  explicit ListMailFlowActiveSync(const entity::Mailbox& mailbox) : ListMailFlow(mailbox) {}

 private:
  struct Page {
    std::vector<std::shared_ptr<entity::Mail>> mails;
    std::string key;  // for which it was asked
    bool has_more = false, starts_over = false;
    bool is_idle = false;  // it leads no further
    SavedMails saved;
    std::vector<int64_t> cut;  // of the saved ones: their texts are missing
    entity::MailMetas changed;
    std::vector<int64_t> forwarded, vanished;
    entity::MailMetas left;                    // the vanished ones
    bool keeps_vanished = false;               // as the user's backup
    std::vector<std::string> unseen;           // ids of mails that have changed, and are not here
    std::vector<storage::ServerPlace> untold;  // the user has moved them here, and the server says nothing of them
    bool is_first = false;                     // of this flow
    bool was_unfinished = false;               // the last one that was stored: the server had more mails behind it
    bool lacks_rest = false;                   // which the server takes for told
  };
  static bool Store(const entity::Mailbox& mailbox, bool lists_all, storage::AccountStorage* storage,
                    as::SyncCollectionResult* answer, Page* page);  // QX_DB

  // lists_all: what is not there when the answer has no more to tell is nowhere.
  CollectionSync::Job MakeJob(const std::shared_ptr<Page>& page, bool lists_all) const;
  void Publish(const Page& page);

  // The steps, in the order in which they run; again from the first for each page.
  void DoList(const ListMailOptions& options, int filter) override;
  void ListPage();
  void DidListPage(const shared::ErrorPtr& error, const Page& page);
  bool LacksIds() const;
  void StartOver();
  void Finish(const shared::ErrorPtr& error) { error ? End(error) : starts_over_ ? GiveUpLost() : FetchUnseen(); }
  void GiveUpLost();
  void FetchUnseen();
  void FindWitnesses();
  void AskForUntold(const std::vector<storage::ServerPlace>& witnesses);
  void DidAskForUntold(const MailFinder::Answer& answer);
  void End(const shared::ErrorPtr& error);
  std::shared_ptr<storage::SyncCache> GetChanges() const;
  ListingFacts GetFacts() const override { return {.told = true}; }

  const int64_t begun_ = platform::TicksMs();
  std::unique_ptr<CollectionSync> sync_;
  entity::MailMetas listed_, added_;
  std::set<std::string> unseen_;
  std::vector<storage::ServerPlace> untold_;
  MailFinder finder_;
  FolderTurns::Turn turn_;     // while it starts over
  std::set<int64_t> waiting_;  // changes that lacked the ids of their mails when this began
  bool starts_over_ = false;   // the folder is listed from its beginning
  bool has_asked_ = false;
  bool lists_all_ = true;  // not only the mails of the last days
  int idle_pages_ = 0;     // one after the other
};

}  // namespace qx
