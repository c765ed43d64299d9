#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "entity/folder_status.h"
#include "entity/mail_address.h"
#include "entity/mailbox.h"
#include "protocol/imap/imap_folder.h"

namespace qx {

// What has to change in the store for an IMAP account to have the folders that its server has.
struct MergedMailboxes {
  bool HasType(int32_t type) const;

  entity::Mailboxes on_server;  // all of them, as they are to be
  entity::Mailboxes added, changed, removed;
};

// `remote` is the whole listing of the server, `stored` what was there before it was asked for: a folder that came
// since is in neither, and stays.
MergedMailboxes MergeMailboxes(const entity::AccountKey& account, const std::vector<mail::IMAPFolder>& remote,
                               const entity::Mailboxes& stored);

// Imported folders have "/" between their levels until the server has told what it has there, and those for drafts,
// sent mail and the like the names of the earlier client. By the path here: the folder that each is.
std::vector<std::pair<std::string, mail::IMAPFolder>> FindOtherPaths(const std::vector<mail::IMAPFolder>& remote,
                                                                     const entity::Mailboxes& stored);

// Whether the folder that is new at this path may be one of those that are gone. Not when another client has thrown it
// away by moving it to the deleted mails: rules and moves would bring new mails there.
bool MayBeRenamed(const MergedMailboxes& merged, const entity::Mailbox& removed, const std::string& path);
// Another client has renamed these: by the path here, the folder that each is now. `statuses` is what the server tells
// of the folders that are new here; a folder keeps its UIDVALIDITY, which no other one has.
std::vector<std::pair<std::string, mail::IMAPFolder>> FindRenamed(
    const MergedMailboxes& merged, const std::vector<mail::IMAPFolder>& remote,
    const std::map<std::string, entity::FolderStatus>& statuses);

}  // namespace qx
