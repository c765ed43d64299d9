#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>

#include "entity/mailbox.h"
#include "entity/mailbox_renames.h"

namespace cache {

// The folders of one account, as they are stored. The functions of model/lookup/mailbox_cache_util.h add what is
// virtual and tell the observers.
class MailboxCache {
 public:
  using Map = std::map<std::string, entity::Mailbox, std::less<>>;  // by id

  const Map& all() const { return mailboxes_; }
  entity::Mailboxes GetMailboxes() const;
  entity::Mailbox GetMailboxByType(int type) const;       // the first by id; a default record: none
  entity::Mailbox GetMailbox(std::string_view id) const;  // a default record: none
  void AddMailboxes(const entity::Mailboxes& mailboxes);  // one that is there stays as it is
  void UpdateMailbox(const entity::Mailbox& mailbox);     // one that is not there is not added
  bool RemoveMailbox(std::string_view id);
  void Clear() { mailboxes_.clear(); }

  void NoteRenaming(const std::string& old_id, const std::string& new_id) { renames_.Add(old_id, new_id); }
  std::string GetPresentId(const std::string& id) const;  // of one that may have been renamed since

  // Folders that are only here and that the server refuses to make: it is not asked again before the next start.
  void SetRefused(const std::string& id) { refused_.insert(id); }
  bool IsRefused(const std::string& id) const { return refused_.contains(id); }

 private:
  Map mailboxes_;
  std::set<std::string> refused_;
  entity::MailboxRenames renames_;
};

}  // namespace cache
