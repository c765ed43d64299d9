#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "engine/listing/list_mail_flow.h"
#include "platform/base/timer.h"
#include "protocol/base/run_operation_proxy.h"
#include "protocol/pop/pop_operations.h"

namespace qx {

class MailFilterContext;

// Lists the inbox of a POP3 account: asks the server which messages it has, downloads whole those that were never
// stored, and stores them in batches. Some servers give all of their messages new ids at times: what comes again is
// recognised. While one is downloaded the one before is parsed. The newest come first, as far
// as their dates show the server's order.
class ListMailFlowPOP final : public ListMailFlow {
 public:
  ListMailFlowPOP(const entity::Mailbox& mailbox, int priority);
  void SetProgressCallback(ProgressCallback callback) override;
  bool RaisePriority(int priority) override { return operations_.RaisePriority(priority); }

 private:
  using Mails = std::vector<std::shared_ptr<entity::Mail>>;
  using Uids = std::unordered_set<std::string>;
  static std::optional<Uids> GetKnownUids(int64_t account, const std::string& mailbox);  // QX_DB; none: unreadable
  struct Saved {
    size_t recognised = 0;
    Mails mails;  // those that were stored, as the rules left them
    shared::ErrorPtr disk_error;
  };
  // QX_DB.
  static Saved SavePendingMails(int64_t account, const Mails& mails, const Uids& on_server, const Uids& not_to_forward);
  static void ApplyRules(const Mails& mails, const Uids& not_to_forward, MailFilterContext* rules);
  static bool SaveReceivedMail(int64_t account, const std::shared_ptr<entity::Mail>& mail);
  static bool Recognise(int64_t account, const entity::MailMeta& mail, const Uids& on_server);

  // The steps, in the order in which they run.
  void DoList(const ListMailOptions& options, int filter) override;
  void DidFetchList(const shared::ErrorPtr& error, std::vector<mail::POPMessageEntry> messages);
  void DidGetKnownUids(const std::optional<Uids>& known);
  void Continue();  // whatever can be done next; the end, when nothing is left
  void FetchMessage();
  void DidFetchMessage(const std::string& uidl, const shared::ErrorPtr& error, std::shared_ptr<const std::string> raw);
  void StopAfterFailure(const shared::ErrorPtr& error);
  void ParseMessage(const std::string& uidl, std::shared_ptr<const std::string> raw);
  void DidParseMessage(const std::string& uidl, const shared::ErrorPtr& error, std::shared_ptr<entity::Mail> mail);
  void LearnOrder(int64_t date);
  void SaveAllPendingMails();
  void DidSaveMails(size_t count, const Saved& result);
  void Finish();
  ListingFacts GetFacts() const override { return {.told = true}; }

  mail::RunOperationProxy operations_;
  const int64_t save_interval_;              // ms
  std::deque<mail::POPMessageEntry> queue_;  // by message number
  std::shared_ptr<const Uids> on_server_;
  int total_ = 0, started_ = 0;
  int broken_connections_ = 0, failed_saves_ = 0;  // one after the other
  bool newest_last_ = true;
  std::vector<int64_t> first_dates_;
  bool downloading_ = false, saving_ = false;
  int64_t download_start_ = 0;  // ticks
  int parsing_ = 0;
  Mails pending_;        // parsed, not stored yet
  Uids not_to_forward_;  // the store does not keep the headers that tell
  platform::Timer save_timer_;
  entity::MailMetas listed_;  // stored in this run
  shared::ErrorPtr error_;
  ProgressCallback progress_;
};

}  // namespace qx
