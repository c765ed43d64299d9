#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "entity/contact.h"
#include "model/notify/contact_records.h"

namespace qx {

// What the contacts cache keeps of stored cards.
struct StoredContacts {
  ContactInfos contacts;
  GroupInfos groups;
};
// False: it is not stored, or its card cannot be read. QX_DB.
bool ReadStoredContact(int64_t cid, StoredContacts* stored);

// What the user does to his address book. It is stored at once, with its mark for the next synchronisation, and the
// contacts cache follows. UI thread; each call is answered once.
class SyncContact {
 public:
  // All of them or, after a failure, none.
  static void Delele(const std::vector<int64_t>& cids, std::function<void()> callback);
  // A card with CID 0 is a new one. An edited one keeps its place on the server, whatever it says of it. `original`:
  // the text that the editor began with; what a synchronisation has brought since then stays. One that was deleted
  // meanwhile is there again, as a new one. The callback gets the contact's id; 0: it could not be stored.
  static void Modify(const entity::VCardPtr& vcard, std::function<void(int64_t cid)> callback,
                     const std::string& original = {});

  // What the user changed in his contacts or groups could not be stored: who tells him.
  static void SetFailureHook(std::function<void()> hook);
  static void TellFailure();
};

}  // namespace qx
