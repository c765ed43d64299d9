#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "entity/mailbox.h"

namespace migration {

// A folder as the earlier product lists it ("mboxs" in the account's settings).
struct EarlierFolder {
  enum Number : int32_t { kInbox = 1, kOutbox, kDrafts, kSent, kSpam, kDeleted };  // others are the user's own
  enum Flag : uint32_t { kOnServer = 1 };

  int32_t number = 0;
  int32_t parent = -1;  // its number; -1: at the top
  uint32_t flags = 0;
  std::string name;
};
// In the order of the lines, each number once. Every folder has a name, and can be reached from the top.
std::vector<EarlierFolder> ReadFolderList(std::string_view text);
// Of an account's settings; where these tell none, those that have files.
std::vector<EarlierFolder> ReadFolders(const std::string& account_folder);

// The folders of an account as they are to be here. Nothing is ever sent by itself because it was imported: there is
// none for the earlier outbox, whose mails become drafts.
struct MappedFolders {
  entity::Mailboxes mailboxes;
  std::map<std::string, int32_t> numbers;  // by id: the folder there whose mails they get
};
MappedFolders MapFolders(const entity::AccountKey& account, std::vector<EarlierFolder> folders);
// The same with those that a new account has.
MappedFolders MakeMailboxes(const entity::AccountKey& account, std::vector<EarlierFolder> folders);
// Among those that the account has: one with the same role or name is the same. `mailboxes` are those that it lacks.
MappedFolders MapFoldersInto(const entity::AccountKey& account, std::vector<EarlierFolder> folders,
                             const entity::Mailboxes& known);

}  // namespace migration
