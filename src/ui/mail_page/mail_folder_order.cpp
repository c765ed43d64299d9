/*
 * Puts the folders of an account into the order and nesting in which the tree shows them.
 * ArrangeFolders first drops what is not to show, then sorts by path, type and saved position; the
 * sorts are stable, so a later one keeps the earlier order among equals. Folders without a saved
 * position are then placed by type, and the parents are mended last, when it is settled which
 * folders remain.
 */
#include "ui/mail_page/mail_folder_order.h"

#include <algorithm>
#include <set>

#include "entity/account_traits.h"
#include "ui/utils/cache_util.h"

namespace ui {
namespace {

constexpr char kGmailFolder[] = "[Gmail]";  // holds the folders of the system

// A folder that can hold no mail shows only for the user's folders in it.
void DropHiddenFolders(entity::Mailboxes* mailboxes) {
  std::erase_if(*mailboxes, [](const entity::Mailbox& mailbox) {
    return mailbox.SyncState == entity::kHidden || mailbox.Type <= entity::kLocalDrafts;
  });
  // Collected after the first removal, so a hidden subfolder does not keep its parent visible.
  std::set<std::string> wanted;
  for (const entity::Mailbox& mailbox : *mailboxes) {
    if (!mailbox.IsTopLevel() && mailbox.Type == entity::kUserFolder) wanted.insert(mailbox.Parent);
  }
  std::erase_if(*mailboxes,
                [&](const entity::Mailbox& mailbox) { return !mailbox.Selectable && !wanted.contains(mailbox.Id); });
}

void OpenGmailFolder(entity::Mailboxes* mailboxes) {
  // The container goes only if it holds no mail, but its folders move to the top in either case.
  std::erase_if(*mailboxes,
                [](const entity::Mailbox& mailbox) { return mailbox.Id == kGmailFolder && !mailbox.Selectable; });
  for (entity::Mailbox& mailbox : *mailboxes) {
    if (mailbox.Parent == kGmailFolder) mailbox.Parent.clear();
  }
}

// Behind which type a new folder of this one stands.
int GetAnchorType(int type) {
  switch (type) {
    case entity::kStarred:
      return entity::kInbox;
    case entity::kDrafts:
      return entity::kStarred;
    case entity::kOutbox:
      return entity::kDrafts;
    case entity::kSent:
      return entity::kOutbox;
    case entity::kUserFolder:
    case entity::kSubscriptions:
      return entity::kUserFolder;
    case entity::kAdvertisements:
      return entity::kSubscriptions;
    case entity::kSpam:
      return entity::kAdvertisements;
    case entity::kDeletedItems:
      return entity::kSpam;
    default:
      return entity::kUnclassified;
  }
}

entity::Mailboxes::iterator FindPlace(entity::Mailboxes* ordered, int type) {
  const auto last = std::find_if(ordered->rbegin(), ordered->rend(),
                                 [anchor = GetAnchorType(type)](const auto& other) { return other.Type == anchor; });
  // The base of a reverse iterator is the place behind its element. With inbox, user, user, spam,
  // a new user folder goes in at index 3. Without an anchor it goes before a first folder of its
  // own type, or else to the end.
  if (last != ordered->rend()) return last.base();
  return !ordered->empty() && ordered->front().Type == type ? ordered->begin() : ordered->end();
}

// Each folder is below one that is there, or at the top; so is what is below itself, or deeper than anybody looks.
void MendParents(entity::Mailboxes* mailboxes) {
  constexpr size_t kMostLevels = 100;
  std::map<std::string, std::string> parents;
  for (const entity::Mailbox& mailbox : *mailboxes) parents[mailbox.Id] = mailbox.IsTopLevel() ? "" : mailbox.Parent;
  for (entity::Mailbox& mailbox : *mailboxes) {
    // A reference, so a cut made here counts for the folders that follow. If A and B are each
    // other's parent, A is moved to the top first, and B then finds a way up and stays below A.
    std::string& parent = parents[mailbox.Id];
    std::set<std::string> seen{mailbox.Id};
    std::string above = parent;
    while (parents.contains(above) && seen.size() < kMostLevels && seen.insert(above).second) above = parents[above];
    const bool has_no_top = parents.contains(above);
    if (has_no_top || !parents.contains(parent)) parent.clear();
    mailbox.Parent = parent;
  }
}

}  // namespace

entity::Mailboxes ArrangeFolders(entity::Mailboxes mailboxes, const FolderPositions& saved, bool gmail) {
  DropHiddenFolders(&mailboxes);
  if (gmail) OpenGmailFolder(&mailboxes);
  if (!mailboxes.empty() && entity::TraitsOf(mailboxes.front().account_kind).folder_ids_are_paths) {
    // A path is the beginning of the paths below it, so this puts parents before their subfolders.
    std::ranges::stable_sort(mailboxes, {}, &entity::Mailbox::Id);
  }
  SortMailboxesByTypeOrder(&mailboxes);
  const auto find_position = [&](const entity::Mailbox& mailbox) {
    const auto found = saved.find(mailbox.Id);
    // With three saved positions, a folder without one gets 4 and so comes behind positions 1 to
    // 3.
    return found == saved.end() ? static_cast<int>(saved.size()) + 1 : found->second;
  };
  std::ranges::stable_sort(mailboxes, {}, find_position);
  entity::Mailboxes ordered;
  constexpr size_t kMostOfUser = 10'000;  // each is a row, also when a server makes up a million
  size_t of_user = 0;
  for (entity::Mailbox& mailbox : mailboxes) {
    if (mailbox.Type == entity::kUserFolder && ++of_user > kMostOfUser) continue;
    // Only the user's folders nest; the others stand at the top.
    if (mailbox.Type != entity::kUserFolder) mailbox.Parent.clear();
    // Saved folders are appended in their sorted order, while others look for a place among those
    // already there.
    const auto place = saved.contains(mailbox.Id) ? ordered.end() : FindPlace(&ordered, mailbox.Type);
    ordered.insert(place, std::move(mailbox));
  }
  // Has to come last: a folder left out above may have been the parent of one that stayed.
  MendParents(&ordered);
  return ordered;
}

}  // namespace ui
