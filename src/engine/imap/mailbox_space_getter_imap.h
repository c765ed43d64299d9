/*
 * Declares the IMAP getter, which begins with the listing of the server and compares it with the
 * stored ids later. Each step starts the next one when its answer has come.
 */
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_set>

#include "engine/care/mailbox_space_getter.h"
#include "protocol/imap/imap_operations.h"

namespace qx {

class IMAPMailboxSpaceGetter final : public MailboxSpaceGetter {
 public:
  using MailboxSpaceGetter::MailboxSpaceGetter;

 private:
  // Filled on QX_DB and carried back whole. The default, with read false, stands for a failed
  // read, also when the task cannot be posted.
  struct LocalIds {
    bool read = false;
    uint32_t uid_validity = 0;
    std::unordered_set<std::string> remote_ids;
  };
  static LocalIds ReadLocalIds(const entity::Mailbox& mailbox);  // QX_DB

  // The steps, in the order in which they run.
  void DoRun() override { GetRemoteUIDs(); }
  bool IsServerListed() const override { return true; }
  void GetRemoteUIDs();
  void FetchInternalDate();
  void DidFetchInternalDate(const mail::DatesResult& dates);
  void GetExistRemoteUIDs();
  void DidReadLocalIds(const LocalIds& local);

  template <class Operation>
  std::shared_ptr<Operation> MakeOperation();  // null: it has finished
  bool rebound_ = false;
};

}  // namespace qx
