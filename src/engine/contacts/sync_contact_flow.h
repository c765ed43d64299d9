#pragma once

// Address books are brought into step with their CardDAV server here: first what the user did here, then what others
// did there, and what has come of both goes up again. A card is never rebuilt from its fields: lines that we do not
// know stay, and those that have not changed keep the words of the program that wrote them (vcard::WriteVCard). A
// server that misses nearly all of a book has lost it: nothing is deleted here, and the user is asked
// (ContactSyncProblem). A card that was edited here remembers the text that both sides had, and each that was sent
// since (VCardSyncProvider::GetBase): when the server's is another one by then, it gets what the user has changed
// since, and goes up again; so a lost answer does no harm. A group lies in the address book of the account whose
// contacts it holds (group_card.h); with contacts of several it outlives that account, and a server that cannot keep
// groups gives it back. New cards go there last: another device may have brought the same person, or made a group of
// that name, and both are one. What the user does to contacts enters by SyncContact (sync_contact.h), and goes there
// some seconds later; where new contacts, groups and imports belong says address_books.h. An account of which no server
// is known finds it when the contacts tab is opened (find_contact_server.h), as the calendars do, by
// protocol/dav/server_search.h, and keeps only one that opens to its own login; else the user types it
// (engine/calendar/typed_servers.h). Answers of WebDAV servers are read by protocol/dav/multistatus.h alone: nothing
// but a whole one counts, since a list that seems empty deletes everything here.

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "engine/contacts/sync_downlink_contact_flow.h"
#include "engine/contacts/sync_uplink_contact_flow.h"
#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "engine/frame/mission_complete.h"
#include "platform/base/timer.h"

namespace qx {

// Why an address book is not in step with its server. Each is one thing that the user can do about it.
struct ContactSyncProblem {
  enum Kind {
    kNone,
    kNoAnswer,
    kLogin,
    kRefusedCard,  // the server does not take `contact`
    kLostCards,    // it has lost so many, which are still here
    kOther
  };
  Kind kind = kNone;
  int64_t contact = 0;
  size_t cards = 0;
  bool operator==(const ContactSyncProblem&) const = default;
};

// Brings the address books of one account, or that of the cloud account (kLocalBook), into step with their CardDAV
// server: first what the user did here, then what others did there, then what has come of both, then the company's
// book. An error of one step does not end the others. UI thread.
class SyncContactFlow final : public MissionComplete {
 public:
  using TellProblem = std::function<void(const ContactSyncProblem& problem)>;
  // restore: a server that has lost its cards gets ours.
  SyncContactFlow(int64_t account, bool restore, TellProblem tell_problem)
      : account_id_(account), restore_(restore), tell_problem_(std::move(tell_problem)) {}
  void Start(DoneCallback done);  // joins a run that has begun
  void Abort(const shared::ErrorPtr& error) { Finish(error); }

 private:
  // The steps, in the order in which they run.
  void DoGetToken();
  void DoUplink();
  void DoDownlink(bool enterprise);
  void DidDownlink(bool enterprise, const shared::ErrorPtr& error);
  void DoEnterpriseDownlink();
  ContactSyncProblem FindProblem(const shared::ErrorPtr& error) const;
  void Finish(const shared::ErrorPtr& error);

  std::shared_ptr<const ContactSyncContext> MakeContext(bool enterprise) const;

  const int64_t account_id_;
  const bool restore_;
  const TellProblem tell_problem_;
  std::string access_token_;
  std::optional<cloud::CloudContext> cloud_;
  bool started_ = false;
  bool uplinked_again_ = false;
  shared::ErrorPtr first_error_;  // of a downlink, or of the last uplink
  int64_t refused_ = 0;           // contact id of a card that the server does not take
  size_t lost_ = 0;               // cards
  std::vector<DoneCallback> callbacks_;
  std::unique_ptr<SyncUplinkContactFlow> uplink_;
  std::unique_ptr<SyncDownlinkContactFlow> downlink_;
};

// One run at a time for each account.
class SyncContactFlowScheduler final : public FlowScheduler {
 public:
  void Sync(int64_t account, DoneCallback done);
  // After a change here: when nobody has called for five seconds, because more may follow.
  void DelaySync(int64_t account);
  void Restore(int64_t account);  // the next run gives a server that has lost its cards ours
  void Stop(int64_t account);
  void OnAccountEvent(const entity::AccountMeta& account) override { Stop(account.id); }

  // Of the last runs. When it changes the contacts observers hear OnContactsChanged.
  const std::map<int64_t, ContactSyncProblem>& problems() const { return problems_; }

 private:
  void SetProblem(int64_t account, const ContactSyncProblem& problem);

  FlowTable<int64_t, SyncContactFlow> flows_;
  std::map<int64_t, platform::Timer> delayed_;      // by account
  std::map<int64_t, ContactSyncProblem> problems_;  // by account
  std::set<int64_t> restored_;
};

class SyncContactService {
 public:
  // kLocalBook: the cloud account's, when the user is logged in.
  static void SyncAccount(int64_t account, DoneCallback done = {});
  static void SyncLater(const std::set<int64_t>& accounts);  // whose contacts the user has changed
  static void SyncLater(const StoredContacts& changed);
  // When the user looks at the address book. anew: he wants the server to be looked for at once.
  static void FindServerAndSync(int64_t account, DoneCallback done = {}, bool anew = false);
  static const std::map<int64_t, ContactSyncProblem>& GetProblems();    // by account
  static void RestoreAndSync(int64_t account, DoneCallback done = {});  // for kLostCards
  static void Stop(int64_t account);                                    // the account is gone
};

}  // namespace qx
