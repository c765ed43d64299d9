#pragma once

#include <deque>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "entity/signature.h"
#include "platform/base/weak.h"
#include "protocol/cloud/cloud_replies.h"
#include "protocol/cloud/token_registry.h"

namespace storage {
class CloudRowProvider;
class MainStorage;
}  // namespace storage

namespace qx {

// How an item stands to its copy in the cloud account, in the store and in cache::CloudDataCache. What was there before
// the cloud account, or was in step before a logout, gives way to a copy that it has.
enum CloudDataState { kBeforeCloud, kInStep, kUploading, kDeleting, kChanged, kDeleted };

// Signatures, or templates of one kind: where they are kept here, and how the cloud is asked for them.
struct CloudDataKind {
  using Rows = std::vector<entity::CloudRow>;
  using Ids = std::vector<std::string>;
  using Provider = storage::CloudRowProvider;

  std::function<Provider*(const storage::MainStorage& storage)> get_provider;  // on QX_DB; null: there is no store
  std::function<bool()> is_ready;                                              // the cache, and the login
  std::function<int(const std::string& id)> get_state;
  std::function<void(const std::string& id, int state)> set_state;
  std::function<void(const Rows& rows)> take;  // into the cache; windows hear of it
  std::function<void(const Ids& ids)> drop;    // likewise

  protocol::TokenRegistry::Slot slot;
  cloud::CommandKind save, remove, list, fetch;
  void (*rename)(const std::string& id, entity::CloudRow* row);
  std::string (*build_row)(const entity::CloudRow& row);
  std::string (*build_ids)(const Ids& ids);
  bool (*parse_list)(const shared::Json& body, xqp::cloud::DataList* list);
  bool (*parse_rows)(const shared::Json& body, Rows* rows);
  const char* tag_key;  // the setting with the tag of the last complete list
};

// Brings them into step: first what was changed and deleted here goes, then what is new there comes. What was changed
// here meanwhile is neither overwritten nor deleted. Nor is what another computer has changed since both had the same:
// one that was deleted here comes back, and of one that was changed here, too, both versions stay. UI thread.
class CloudDataSync {
 public:
  explicit CloudDataSync(CloudDataKind kind) : kind_(std::move(kind)) {}
  void Run();   // a call during a run makes it run once more
  void Stop();  // what is still to come is dropped

 private:
  using Rows = CloudDataKind::Rows;
  using Ids = CloudDataKind::Ids;

  // The steps, in the order in which they run.
  void DidReadChanged(const Rows& rows);
  void DoAskForCopies();
  void DidAskForCopies(const shared::Json& answer);
  void DoAskForTheirs();
  void DidAskForTheirs(const shared::Json& answer);
  void DoUpload();
  void DoSend(const entity::CloudRow& row);
  void DidUpload(const entity::CloudRow& sent, const shared::Json& answer);
  void DoDelete();
  void DidDelete(const Ids& ids, const shared::Json& answer);
  void DoList();
  void DidList(const shared::Json& answer);
  void DoFetch();
  void DidFetch(const shared::Json& answer);
  void DoDropDeleted();
  void Finish(bool complete);

  // `next` gets a good answer; any other ends the run.
  void Send(cloud::CommandKind kind, const std::string& body, std::function<void(const shared::Json& answer)> next);
  // `work` on QX_DB, with the provider; without one the run ends.
  template <class Result>
  void Store(std::function<Result(CloudDataKind::Provider* provider)> work, std::function<void(const Result&)> next);

  const CloudDataKind kind_;
  bool running_ = false, again_ = false;
  Rows mine_;  // what the user has changed or deleted, as it was read
  std::deque<entity::CloudRow> changed_;
  Ids deleted_, missing_;                     // here; of which we lack the present state
  Ids theirs_;                                // of `mine_`, which another computer may have changed, too
  std::string tag_;                           // of the list that came
  std::map<std::string, std::string> etags_;  // in it
  platform::WeakBinder weak_;
};

// After a logout. Without `keep_tags` it is as if no cloud account had ever seen them. QX_DB.
bool ForgetStoredCopies(storage::CloudRowProvider* provider, bool keep_tags);

}  // namespace qx
