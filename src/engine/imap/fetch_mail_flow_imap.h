#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/fetching/fetch_mail_flow_common.h"
#include "engine/imap/imap_listed_mail_reader.h"
#include "protocol/base/run_operation_proxy.h"
#include "protocol/imap/imap_operations.h"
#include "storage/mail/server_ids.h"

namespace qx {

// Fetches the missing bodies of one IMAP mail, stores them, and then, for a full fetch, has the missing pictures of its
// text downloaded. What came is stored, also when something else did not come.
class FetchMailFlowIMAP final : public FetchMailFlowCommon {
 public:
  FetchMailFlowIMAP(int64_t account, int priority) : FetchMailFlowCommon(account, priority), operations_(priority) {}
  bool RaisePriority(int priority) override { return operations_.RaisePriority(priority); }

 private:
  static storage::ServerPlace FindPlace(int64_t account, int64_t mail);  // QX_DB; without id: it cannot be read
  using Texts = std::map<int64_t, std::shared_ptr<std::string>>;         // by content
  static Texts PackBodies(const entity::Mail& mail);                     // any thread; what they were before
  // On QX_DB: the mail with the parts that it lacked. Null: failed.
  static std::shared_ptr<entity::Mail> SaveParts(int64_t account, int64_t id,
                                                 const std::shared_ptr<entity::Mail>& listed);
  // On QX_DB: the mail with what was found in its bodies. Null: failed.
  static std::shared_ptr<entity::Mail> SaveContents(int64_t account, const entity::Mail& fetched, const Texts& texts,
                                                    bool renamed, bool index);

  // The steps, in the order in which they run.
  void FetchFromServer() override;
  void DidFindPlace(const storage::ServerPlace& place);
  void Seek();  // its UID, once; then from the beginning
  void FetchParts();
  void DidFetchParts(const shared::ErrorPtr& error, const IMAPListedMailReader::Mails& listed);
  void FetchNextContent();
  void DidFetchContent(size_t index, const shared::ErrorPtr& error, const mail::ContentResult& content);
  void DidFetchContents();
  void FetchHeader();  // of a mail that names no charset
  void SaveFetched();
  void DidSaveContents(const std::shared_ptr<entity::Mail>& mail, const shared::ErrorPtr& disk_error);
  void ContentsDone();

  mail::RunOperationProxy operations_;
  int64_t remote_start_ = 0;  // ticks
  storage::ServerPlace place_;
  std::unique_ptr<IMAPListedMailReader> parts_reader_;  // of a mail that has lost all its rows of texts
  std::deque<size_t> missing_;                          // of the contents
  std::shared_ptr<entity::Mail> fetched_;               // a copy with the bodies that came; null: none did
  bool sought_ = false, renamed_ = false;
  shared::ErrorPtr error_;  // the first one
};

}  // namespace qx
