/*
 * Compares the folders that an IMAP server lists with the stored mailboxes, and works out what to
 * add, change and remove and which stored folders the server has under another path. It only
 * computes lists; storing them is left to the caller. MergeMailboxes is the base: the others pair
 * its removed mailboxes with its added ones by type or by UIDVALIDITY, and FindOtherPaths also
 * matches paths that differ only in their delimiter.
 */
#include "engine/imap/merge_mailboxes.h"

#include <algorithm>
#include <map>
#include <set>

#include "entity/remind_state.h"
#include "model/lookup/listable_mailbox.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "storage/mail/mailbox_names.h"

namespace qx {
namespace {

// IMAP takes INBOX in any case for the same folder, so "Inbox" and "INBOX" must give one key.
// Other paths keep their case, and so does "Inbox/Work".
std::string NormalizePath(const std::string& path) {
  return platform::EqualsIgnoringCase(path, "INBOX") ? "INBOX" : path;
}

// Only a folder with one role has a type by it.
entity::MailboxType TypeOfRole(const mail::IMAPFolder& folder) {
  constexpr std::pair<uint32_t, entity::MailboxType> kTypes[] = {
      {mail::kFolderInbox, entity::kInbox}, {mail::kFolderDrafts, entity::kDrafts},
      {mail::kFolderSent, entity::kSent},   {mail::kFolderTrash, entity::kDeletedItems},
      {mail::kFolderSpam, entity::kSpam},   {mail::kFolderStarred, entity::kStarred}};
  entity::MailboxType type = entity::kUnclassified;
  for (const auto& [role, role_type] : kTypes) {
    if (!(folder.flags & role)) continue;
    // A second role takes the type away again: a folder flagged as both sent and trash stays
    // unclassified.
    if (type != entity::kUnclassified) return entity::kUnclassified;
    type = role_type;
  }
  return folder.IsSelectable() ? type : entity::kUnclassified;
}

entity::Mailbox MakeMailbox(const entity::AccountKey& account, const mail::IMAPFolder& folder,
                            entity::MailboxType type) {
  return {.account_id = account.id,
          .account_kind = account.kind,
          .Id = NormalizePath(folder.path),
          .Parent = NormalizePath(folder.GetParentPath()),
          .DisplayName = folder.GetDisplayName(),
          .Type = type,
          .SyncState = entity::kOnServer,
          .Remind = type == entity::kInbox ? entity::kRemindOn : entity::kRemindOff,
          .UIFlags = type == entity::kInbox ? 2 : 3,
          .Selectable = folder.IsSelectable()};
}

// Deleted mails or spam, or below them.
bool IsThrownAway(const MergedMailboxes& merged, const entity::Mailbox& mailbox) {
  // The delimiter is put behind the path of the bin: with "/" and a bin "Trash", the folder
  // "Trash/Old" counts and "Trashcan" does not. Without a delimiter only the bin itself counts.
  const std::string delimiter = mailbox.Delimiter();
  const auto holds_it = [&](const entity::Mailbox& each) {
    const bool is_bin = each.Type == entity::kDeletedItems || each.Type == entity::kSpam;
    return is_bin && (each.Id == mailbox.Id || (!delimiter.empty() && mailbox.Id.starts_with(each.Id + delimiter)));
  };
  return std::ranges::any_of(merged.on_server, holds_it) || std::ranges::any_of(merged.removed, holds_it);
}

}  // namespace

bool MergedMailboxes::HasType(int32_t type) const {
  return std::ranges::find(on_server, type, &entity::Mailbox::Type) != on_server.end();
}

MergedMailboxes MergeMailboxes(const entity::AccountKey& account, const std::vector<mail::IMAPFolder>& remote,
                               const entity::Mailboxes& stored) {
  std::map<std::string, const entity::Mailbox*> stored_by_path;
  for (const entity::Mailbox& mailbox : stored) stored_by_path.emplace(NormalizePath(mailbox.Id), &mailbox);
  std::map<std::string, const mail::IMAPFolder*> folders;
  std::set<entity::MailboxType>
      types;  // that have their folder; one that the server has no more leaves its type to another
  for (const mail::IMAPFolder& folder : remote) {
    const std::string path = NormalizePath(folder.path);
    // The first folder of a path is kept and a second one left out, so no mailbox is added twice.
    if (!folders.emplace(path, &folder).second) {
      LOG(WARNING) << "MergeRemoteMailboxes: Duplicated mailbox found, path is " << path;
      continue;
    }
    // The types of all stored folders that are still listed are gathered before a new folder is
    // looked at. In one pass a new folder could take the type of a stored one that sorts behind
    // it.
    if (const auto known = stored_by_path.find(path); known != stored_by_path.end()) types.insert(known->second->Type);
  }

  MergedMailboxes merged;
  for (const auto& [path, folder] : folders) {
    const auto known = stored_by_path.find(path);
    if (known == stored_by_path.end()) {
      const entity::MailboxType type = TypeOfRole(*folder);
      // The insert tells whether the type is still free. If a stored folder or an earlier new one
      // has it, this one is added unclassified. The map runs in the order of paths, so of two new
      // folders "Sent" and "Sent Items", both with the role for sent mail, "Sent" gets the type
      // here.
      merged.on_server.push_back(
          MakeMailbox(account, *folder, types.insert(type).second ? type : entity::kUnclassified));
      continue;
    }
    // A known mailbox starts from its stored row, with its type and name; only its state and
    // whether it can be selected are taken from the listing.
    entity::Mailbox& mailbox = merged.on_server.emplace_back(*known->second);
    mailbox.SyncState = entity::kOnServer;
    mailbox.Selectable = folder->IsSelectable();
  }
  // Types may change here, so what is added or changed can be told only afterwards.
  storage::AssignSpecialMailboxTypes(&merged.on_server);

  for (const entity::Mailbox& mailbox : merged.on_server) {
    const auto known = stored_by_path.find(NormalizePath(mailbox.Id));
    if (known == stored_by_path.end()) {
      merged.added.push_back(mailbox);
    } else if (mailbox.Type != known->second->Type || mailbox.Selectable != known->second->Selectable ||
               mailbox.SyncState != known->second->SyncState) {
      merged.changed.push_back(mailbox);
    }
  }
  for (const auto& [path, mailbox] : stored_by_path) {
    // Only rows in these two states can count as gone. One in another state is not reported as
    // removed, though the listing lacks it.
    const bool was_on_server = mailbox->SyncState == entity::kMadeHere || mailbox->SyncState == entity::kOnServer;
    if (was_on_server && IsListableRemoteMailbox(*mailbox) && !folders.contains(path)) {
      merged.removed.push_back(*mailbox);
    }
  }
  return merged;
}

std::vector<std::pair<std::string, mail::IMAPFolder>> FindOtherPaths(const std::vector<mail::IMAPFolder>& remote,
                                                                     const entity::Mailboxes& stored) {
  std::map<std::string, const mail::IMAPFolder*> by_imported_path;
  for (const mail::IMAPFolder& folder : remote) {
    // With '.' as the delimiter, "Work.Old" is entered as "Work/Old", the id that an imported
    // mailbox would have. Where the delimiter is '/' already, or there is none, no path needs
    // this.
    if (folder.delimiter == 0 || folder.delimiter == '/') continue;
    std::string path = folder.path;
    std::ranges::replace(path, folder.delimiter, '/');
    if (path != folder.path) by_imported_path.emplace(std::move(path), &folder);
  }
  std::vector<std::pair<std::string, mail::IMAPFolder>> found;
  for (const entity::Mailbox& mailbox : stored) {
    const auto folder = by_imported_path.find(mailbox.Id);
    if (folder != by_imported_path.end() && mailbox.Delimiter() == "/") found.emplace_back(mailbox.Id, *folder->second);
  }
  if (stored.empty()) return found;
  const MergedMailboxes merged = MergeMailboxes({stored[0].account_id, stored[0].account_kind}, remote, stored);
  for (const entity::Mailbox& added : merged.added) {
    // Leans on the order of the enum: only types from kDrafts to kSpam are matched by type alone.
    if (added.Type < entity::kDrafts || added.Type > entity::kSpam) continue;
    const auto imported = std::ranges::find_if(merged.removed, [&](const entity::Mailbox& mailbox) {
      // A UidValid of 0 limits this to mailboxes without a stored UIDVALIDITY; those that have one
      // can be matched by it in FindRenamed.
      return mailbox.Type == added.Type && mailbox.SyncState == entity::kOnServer && mailbox.UidValid == 0;
    });
    const auto folder = std::ranges::find(remote, added.Id, &mail::IMAPFolder::path);
    if (imported != merged.removed.end() && folder != remote.end()) found.emplace_back(imported->Id, *folder);
  }
  return found;
}

bool MayBeRenamed(const MergedMailboxes& merged, const entity::Mailbox& removed, const std::string& path) {
  const auto added = std::ranges::find(merged.added, path, &entity::Mailbox::Id);
  // A new path among the thrown away is accepted only if the old one was there too: from "Work" to
  // "Trash/Work" is refused, from "Trash/A" to "Trash/B" is not.
  return added != merged.added.end() && added->Type == removed.Type &&
         (!IsThrownAway(merged, *added) || IsThrownAway(merged, removed));
}

std::vector<std::pair<std::string, mail::IMAPFolder>> FindRenamed(
    const MergedMailboxes& merged, const std::vector<mail::IMAPFolder>& remote,
    const std::map<std::string, entity::FolderStatus>& statuses) {
  std::multiset<uint32_t> known, now;  // some servers give all folders the same value
  for (const entity::Mailbox& mailbox : merged.on_server) known.insert(mailbox.UidValid);
  for (const entity::Mailbox& mailbox : merged.removed) known.insert(mailbox.UidValid);
  for (const auto& [path, status] : statuses) now.insert(status.uid_validity);
  std::vector<std::pair<std::string, mail::IMAPFolder>> found;
  for (const entity::Mailbox& mailbox : merged.removed) {
    // The value must be the only one of its kind on both sides. If "Work" and "Play" both had 7, a
    // new folder with 7 could be either, so neither is matched. That it is in now exactly once
    // also means that the find_if below finds an entry, whose path may then be read.
    if (mailbox.UidValid == 0 || known.count(mailbox.UidValid) != 1 || now.count(mailbox.UidValid) != 1) continue;
    const auto is_same = [&](const auto& entry) { return entry.second.uid_validity == mailbox.UidValid; };
    const auto folder =
        std::ranges::find(remote, std::ranges::find_if(statuses, is_same)->first, &mail::IMAPFolder::path);
    if (folder != remote.end() && MayBeRenamed(merged, mailbox, folder->path)) found.emplace_back(mailbox.Id, *folder);
  }
  return found;
}

}  // namespace qx
