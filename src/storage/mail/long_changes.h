#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "storage/base/statement_values.h"

namespace storage {

class Connection2;
class MailMetaProvider;

// What the user has decided about very many mails. It is made in parts, and a client that ends on the way goes on with
// it after the next start. A mail leaves the list in the transaction that changes it, whoever makes that: what was
// decided last counts. QX_DB.
class LongChanges {
 public:
  explicit LongChanges(Connection2* connection) : connection_(connection) {}
  bool CreateTable();

  // They are made in this order. target: of a move. hold: the user can still take it back, so nobody makes it until its
  // release; 0: he cannot.
  bool Add(entity::SyncType type, const std::string& target, const std::vector<int64_t>& mail_ids, int hold = 0);
  bool Release(entity::SyncType type, int hold);
  bool TakeBack(entity::SyncType type, int hold);
  bool ReleaseAll();                                    // the client that held them has ended
  bool GetTypes(std::vector<entity::SyncType>* types);  // of which there are any
  bool GetMailboxes(entity::SyncType type,
                    std::vector<std::string>* mailboxes);  // where its mails lie, and the targets
  bool HasTarget(const std::string& mailbox);              // mails have yet to come there
  // By mailbox: unread mails count where they are to go, as those of few mails that have gone at once.
  bool MoveUnreadCounts(std::map<std::string, int64_t>* counts);
  // The next mails of one target. `last` is 0 at first and goes on with each part. False: the end. Mails that are as
  // they should be leave the list.
  struct Part {
    std::string target;
    entity::MailMetas mails;
  };
  bool ReadPart(entity::SyncType type, MailMetaProvider* provider, int64_t* last, Part* part);
  bool Settle(int64_t mail_id, entity::SyncType type);  // a change of this kind is being made
  bool RenameMailbox(const std::string& old_id, const std::string& new_id);

 private:
  Connection2* const connection_;
  KeptStatement settle_;
};

}  // namespace storage
