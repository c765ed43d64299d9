/*
 * Creates and edits the cards of contact groups and picks the address book they lie in. A change
 * reads the row, works on the parsed card, writes it back into the text of the row, marks it for
 * upload and saves it; the contact as stored is then added to `stored` for the caller. FindBook
 * chooses the account by the members, and EnsureContactUid gives a contact the UID by which a
 * group can name it.
 */
#include "engine/contacts/group_card.h"

#include "entity/vcard.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "storage/account/account_config_provider.h"
#include "storage/contacts/contact_ex_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/vcard_sync_provider.h"

namespace qx {
namespace {

// `book` counts only without members. Members that all belong to account 5 lead to 5; members of 5
// and 8, or unknown ones, lead to the local book. An account without a server host leads there
// too.
int64_t FindBook(const std::set<std::string>& members, int64_t book) {
  std::set<int64_t> accounts;
  storage::ContactExProvider* const contacts = storage::ContactsStorage::GetInstance()->contact_ex_provider();
  if (!members.empty()) {
    const bool known = contacts && contacts->GetAccountsByUids(members, &accounts) && accounts.size() == 1;
    book = known ? *accounts.begin() : kLocalBook;
  }
  storage::AccountConfigProvider* const account = storage::GetAccountConfigProvider(book);
  std::shared_ptr<const entity::ContactConfig> server;
  const bool has_server = account && account->GetContactConfig(&server) && server && !server->host.empty();
  return has_server ? book : kLocalBook;
}

}  // namespace

bool EditGroupCard(int64_t group, const std::function<void(entity::ContactDetail* card)>& edit,
                   StoredContacts* stored) {
  storage::ContactsStorage* const storage = storage::ContactsStorage::GetInstance();
  entity::VCard row;
  if (!storage->vcard_provider() || !storage->vcard_provider()->GetVCard(group, &row) ||
      row.Type != entity::kContactGroup) {
    return false;
  }
  const auto card = storage->MakeContactDetail(&row);
  if (!card || card->uid.value.empty()) {
    LOG(ERROR) << "Group card cannot be read, cid=" << group;
    return false;
  }
  edit(card.get());
  // The book is chosen again only for a local group that has never been on a server, for example
  // when it gets its first member. With an etag it stays in its account, whoever joins, and
  // kStaysHere holds a group that a server could not keep.
  if (row.AccountId == kLocalBook && row.Etag.empty() && row.MergeTag != kStaysHere)
    row.AccountId = FindBook(card->GetMembers(), kLocalBook);
  vcard::WriteVCard(*card, &row.Raw);
  row.Status = entity::kCardToBeUploaded;
  return storage->SaveContact(&row, true) && ReadStoredContact(group, stored);
}

bool CreateGroupCard(const std::string& name, const std::set<std::string>& members, StoredContacts* stored,
                     int64_t book) {
  entity::ContactDetail card(entity::kContactGroup);
  // Serves both as the UID in the card and, with ".vcf", as its name on the server.
  const std::string uid = platform::NewGuid();
  card.SetUid(uid);
  card.SetFormattedName(name);
  card.SetName(name);
  card.SetKind("group");
  for (const std::string& member : members) card.AddMember(member);
  // The etag stays empty, which marks the group as never uploaded: JoinNewGroup may still unite it
  // with one of the same name from the server.
  entity::VCard row{.AccountId = FindBook(members, book),
                    .Status = entity::kCardToBeUploaded,
                    .Type = entity::kContactGroup,
                    .Href = uid + ".vcf"};
  vcard::WriteVCard(card, &row.Raw);
  return storage::ContactsStorage::GetInstance()->SaveContact(&row, true) && ReadStoredContact(row.CID, stored);
}

std::string EnsureContactUid(int64_t contact, StoredContacts* stored) {
  storage::ContactsStorage* const storage = storage::ContactsStorage::GetInstance();
  entity::VCard row;
  if (!storage->vcard_provider() || !storage->vcard_provider()->GetVCard(contact, &row)) return "";
  const auto card = storage->MakeContactDetail(&row);
  // A UID that exists is returned with nothing written and nothing added to `stored`.
  if (!card || !card->uid.value.empty()) return card ? card->uid.value : "";
  card->SetUid(platform::NewGuid());
  vcard::WriteVCard(*card, &row.Raw);
  row.Status = entity::kCardToBeUploaded;
  // The new UID is returned only once it is stored, so no group comes to name one that the contact
  // does not have.
  return storage->SaveContact(&row, true) && ReadStoredContact(contact, stored) ? card->uid.value : "";
}

// With b in the card already, the uids "", b and c add only c.
void AddGroupMembers(std::set<std::string> uids, entity::ContactDetail* card) {
  uids.erase("");
  for (const entity::ContactDetailItem& member : card->members) uids.erase(member.value);
  for (const std::string& uid : uids) card->AddMember(uid);
}

void RemoveGroupMember(const std::string& uid, entity::ContactDetail* card) {
  // Removes every line with this uid, and does nothing when there is none.
  std::erase_if(card->members, [&](const entity::ContactDetailItem& member) { return member.value == uid; });
}

}  // namespace qx
