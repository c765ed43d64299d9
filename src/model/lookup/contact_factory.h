#pragma once

// Whoever changes cards in contacts.db does it through ContactsStorage and hands the result to ContactFactory, which
// mends the cache, tells the observers and reads the views again: for each address the contact under whose name it is
// shown. The views are in the cache from the start (ReloadContactViews), contacts and groups once a window needs them
// (GroupFactory::EnsureGroupAndContact); storage::ContactMerger::MergeContacts looks for duplicates among those. Cards
// are merged as text (vcard::MergeCards), because a record has no room for all that a card may say. Of two titles,
// organisations or notes a record shows the last; the earlier ones travel in its field others, so an edit starts from
// the record that was read.

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "model/notify/contact_records.h"

namespace qx {

// Keeps the contacts cache in step with the database after a change, and tells the observers. UI thread.
class ContactFactory {
 public:
  // The view of an address is the contact under whose name it is shown. Addresses that differ in letter case are one.
  using Views = std::map<std::string, entity::ContactView>;  // by address
  using ViewsCallback = std::function<void(Views views)>;

  // Of the rows of one address and these accounts the one whose name says most, then the oldest. Null: none. Any
  // thread.
  static const entity::ContactView* PickContactView(const std::vector<entity::ContactView>& rows,
                                                    const std::set<int64_t>& accounts);
  // These two only read.
  static void GetAllContactViews(const std::set<int64_t>& accounts, ViewsCallback callback);
  static void ResetContactViews(const std::set<std::string>& addresses, const std::set<int64_t>& accounts,
                                ViewsCallback callback);

  // The cache has no view of these addresses until they are read again.
  static void RefreshContactViews(const std::set<std::string>& addresses);
  // removed: contact ids. changed: also new ones.
  static void UpdateContactViews(const std::vector<int64_t>& removed, const ContactInfos& changed);
  static void UpdateGroups(const std::vector<int64_t>& removed, const GroupInfos& changed);

 private:
  static void ApplyContactViews(const std::set<std::string>& addresses, const Views& views);
};

}  // namespace qx
