#pragma once

// Listings and the sender give the addresses of their mails to LocalContactsFlow, which bounds and cleans what
// strangers call themselves. A recipient field asks match_input_contacts_flow.h at each key, and
// engine/contacts/contact_search.h for groups; what is proposed and in which order stands in contact_matches.h. One
// letter can bring tens of thousands of proposals: show them in a virtual list.

#include <cstdint>
#include <vector>

#include "entity/mail_meta.h"
#include "entity/search_hit.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"

namespace qx {

// Remembers everybody whom the user exchanges mail with, for completion: one row for each account, address and name.
// One transaction is under way at a time; what comes meanwhile is written together in the next. UI thread.
class LocalContactsFlow {
 public:
  LocalContactsFlow() = default;
  // touch: who is known already was used just now. Else he keeps the later of the two dates.
  void Insert(std::vector<MatchContactResult> contacts, bool touch);

 protected:
  explicit LocalContactsFlow(int64_t limit_delay_ms) : recent_(true), limit_delay_ms_(limit_delay_ms) {}

 private:
  struct Batch {
    bool touch = false;
    std::vector<MatchContactResult> contacts;
  };
  void DoNext();
  void DoInsert();
  void DidInsert();
  void DoLimit();

  const bool recent_ = false;
  const int64_t limit_delay_ms_ = 0;
  std::vector<Batch> pending_;
  bool busy_ = false;
  platform::Timer limit_timer_;
  platform::WeakBinder weak_;
};

// The same for those whom the user has written to. A while after the last write only the newest 50 are kept.
class RecentContactsFlow : public LocalContactsFlow {
 public:
  explicit RecentContactsFlow(int64_t limit_delay_ms = 15'000) : LocalContactsFlow(limit_delay_ms) {}
};

// Hand the flow manager's two flows whom these mails name: the senders of those in the inbox and the recipients of
// those in the sent folder; the recipients of mails that have just left.
void RememberContactsOfListedMails(int64_t account, const entity::MailMetas& mails);
void RememberContactsOfSentMails(const entity::MailMetas& mails);

}  // namespace qx
