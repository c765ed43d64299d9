#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>

#include "engine/contacts/address_books.h"
#include "engine/contacts/sync_contact.h"

namespace qx {

// Groups lie in the address book of the account whose contacts they hold, and travel to its server with them. One that
// holds none yet goes where new contacts go. One with contacts of several books, or of a book without a server, lies in
// the local one until that changes.

constexpr uint8_t kStaysHere = 1;  // entity::VCard::MergeTag of a group that a server could not keep

// Changes the card of a group, marks it for the next synchronisation and adds the group to `stored`. False: there is no
// such group, or it was not stored. QX_DB.
bool EditGroupCard(int64_t group, const std::function<void(entity::ContactDetail* card)>& edit, StoredContacts* stored);

// A new one. book: for one without members. False: it was not stored. QX_DB.
bool CreateGroupCard(const std::string& name, const std::set<std::string>& members, StoredContacts* stored,
                     int64_t book = kLocalBook);

// Some servers take cards without a UID, by which a group could name them. Such a one gets it, and is added to
// `stored`.
// "": it cannot be read. QX_DB.
std::string EnsureContactUid(int64_t contact, StoredContacts* stored);

void AddGroupMembers(std::set<std::string> uids, entity::ContactDetail* card);  // each once
void RemoveGroupMember(const std::string& uid, entity::ContactDetail* card);

}  // namespace qx
