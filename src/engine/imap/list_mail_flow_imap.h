#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "engine/imap/imap_listed_mail_reader.h"
#include "engine/imap/imap_unload_remote_id_getter.h"
#include "engine/imap/tnef_mail_analyser_imap.h"
#include "engine/listing/list_mail_flow.h"
#include "engine/listing/save_listed_mails.h"
#include "protocol/base/run_operation_proxy.h"

namespace qx {

// Lists one page of an IMAP mailbox: finds which of its messages are not stored, fetches their headers and structure,
// and stores them. Where the user keeps a backup of his mail, messages are fetched and stored whole, a few at a time.
class ListMailFlowIMAP final : public ListMailFlow {
 public:
  ListMailFlowIMAP(const entity::Mailbox& mailbox, int priority);
  bool RaisePriority(int priority) override { return operations_.RaisePriority(priority); }
  // Before the listing starts: pages come from there, and mails with their bodies.
  void SetGetter(std::shared_ptr<IMAPUnloadRemoteIDGetterForPreload> getter);
  // Likewise: it lists these messages, and answers also with those that a rule has moved.
  void SetUids(uint32_t uid_validity, const shared::IndexSet& uids);

 private:
  using Mails = IMAPListedMailReader::Mails;
  struct Saved : SavedMails {
    std::optional<entity::MailMetas> conversations;  // the other mails of theirs; none: not read
  };

  // The steps, in the order in which they run.
  void DoList(const ListMailOptions& options, int filter) override;
  void DidGetPage(const shared::ErrorPtr& error, const UnloadedPage& page);
  void FetchMails();
  void DidFetchMails(const shared::ErrorPtr& error, const Mails& mails);
  void SaveMails(Mails mails);
  void DidSaveMails(const Saved& saved);
  void Finish();

  int64_t GetListCursor() const override { return cursor_; }
  ListingFacts GetFacts() const override;

  mail::RunOperationProxy operations_;
  IMAPListedMailReader::Extent extent_ = IMAPListedMailReader::kHeaders;
  std::shared_ptr<IMAPUnloadRemoteIDGetter> getter_;
  std::optional<UnloadedPage> chosen_;
  std::unique_ptr<IMAPListedMailReader> reader_;
  std::unique_ptr<TNEFMailAnalyserForImap> tnef_analyser_;

  std::shared_ptr<const std::vector<entity::SyncInfo>> departures_;  // since the mails were asked for
  uint32_t uid_validity_ = 0;
  int64_t cursor_ = 0;                              // the lowest UID of the page
  shared::IndexSet uids_;                           // not fetched yet
  entity::MailMetas listed_;                        // stored in this run, or by somebody else meanwhile
  std::optional<entity::MailMetas> conversations_;  // theirs
  shared::ErrorPtr error_;
};

// Messages that a search has found, wherever they lie in their mailbox. UI thread.
void ListByUids(const entity::Mailbox& mailbox, uint32_t uid_validity, const shared::IndexSet& uids, int priority,
                ListMailCallback callback);

}  // namespace qx
