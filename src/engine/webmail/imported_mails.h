#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

namespace qx {

// A message of a listing, as far as it is needed to recognise it.
struct ListedIds {
  std::string id, second_id, message_id, mailbox;  // the second one is the first where there is none
  int64_t date = 0;                                // when it was sent
};
struct KnownMessages {
  std::set<std::string> stored;   // by id: here, with their texts
  std::set<std::string> awaited;  // the import of the earlier client's mails brings them, or the user has deleted them
};

// Mails that came from the earlier client have the ids that it knew. Those that are listed get the ones of now, so that
// nobody sees them twice or fetches them again. QX_DB.
KnownMessages BindImportedMails(int64_t account, const std::vector<ListedIds>& listed);

}  // namespace qx
