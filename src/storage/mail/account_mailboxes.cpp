// Changes of mailboxes and mails that concern several providers.
#include "entity/account_traits.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "storage/account/vfs.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_files.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/calendar_reply_provider.h"
#include "storage/mail/long_changes.h"
#include "storage/mail/mail_content_provider.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/search_provider.h"
#include "storage/mail/sync_provider.h"
#include "storage/mail/uid_providers.h"

namespace storage {
namespace {

// Whether a mail lies there that the user has moved in, and that the server still has elsewhere; or is still to come.
bool HasMailsOnTheirWay(AccountStorage* storage, const std::string& mailbox, bool* found) {
  std::vector<entity::SyncInfo> changes;
  // The result tells only whether the changes could be read; the answer itself is in *found.
  if (!storage->sync_provider()->ReadAll(&changes)) return false;
  *found = std::ranges::any_of(changes, [&](const entity::SyncInfo& change) {
    // A queued move counts only while the mail still lies in its target. If a mail was moved to A
    // and then on to B, the move to A no longer keeps A.
    entity::MailMetaPtr mail;
    return change.Type == entity::kMoveMail && change.MailboxDest == mailbox &&
           storage->mailmeta_provider()->GetMailMeta(change.MailId, &mail) && mail->Mailbox == mailbox;
  });
  *found = *found || storage->sync_provider()->long_changes()->HasTarget(mailbox);
  return true;
}

}  // namespace

// Follows the server when it has dropped a mailbox. With imported mails in it, or moves on their
// way to it, the mailbox stays as kNotOnServer and only the mails that were not imported are
// recycled; otherwise it goes with all its mails. Both questions are settled before anything is
// written, and if either cannot be answered nothing changes.
bool AccountStorage::RemoveMailbox(const entity::Mailbox& mailbox) {
  bool has_imported = false, has_coming = false;
  if (!mailmeta_provider_->HasImportedMails(mailbox.Id, &has_imported) ||
      !HasMailsOnTheirWay(this, mailbox.Id, &has_coming)) {
    return false;
  }
  if (has_imported || has_coming) {
    LOG(INFO) << "Server remove but local retain mailbox " << mailbox;
    // One transaction, so that the mailbox is not marked while its mails are still as before.
    return ExecuteInTransaction([&] {
      return RemoveWebmailUids() && mailbox_provider_->UpdateSyncState(mailbox.Id, entity::kNotOnServer) &&
             mailmeta_provider_->RecycleNonImportedMails(mailbox.Id) &&
             mailmeta_provider_->RetainMailsOnlyHere(mailbox.Id);
    });
  }
  LOG(INFO) << "Server and local both remove mailbox " << mailbox;
  return ExecuteInTransaction([&] {
    return RemoveWebmailUids() && mailbox_provider_->DeleteMailbox(mailbox.Id) &&
           mailmeta_provider_->RecycleMailboxMails(mailbox.Id);
  });
}

bool AccountStorage::RemoveWebmailUids() {
  // Just the kinds of account with second ids have this provider, see InitializeProviders. The
  // others have nothing to do here, and true lets the callers' chains go on.
  if (!rorav_uid_provider_) return true;
  std::vector<std::string> remote_ids;
  // No mailbox is passed, so this covers queued mails of the whole account, not just those of the
  // mailbox being removed.
  return mailmeta_provider_->GetRemoteIdsByImported(entity::kQueuedForUpload, &remote_ids) &&
         rorav_uid_provider_->Remove(remote_ids);
}

bool AccountStorage::ReplaceMailbox(const std::string& old_mailbox, const entity::Mailbox& new_mailbox) {
  // The new mailbox is there before mails and queued changes are pointed at it, and the old one
  // goes only when nothing refers to it any more. If both have the same id, deleting the old one
  // would remove the one just inserted.
  return ExecuteInTransaction([&] {
    return mailbox_provider_->InsertMailbox(new_mailbox) &&
           mailmeta_provider_->MoveMailboxMails(old_mailbox, new_mailbox.Id) &&
           sync_provider_->RenameMailbox(old_mailbox, new_mailbox.Id) &&
           mailmeta_provider_->SetImportedInMailbox(new_mailbox.Id, entity::kNotReconciled) &&
           (old_mailbox == new_mailbox.Id || mailbox_provider_->DeleteMailbox(old_mailbox));
  });
}

// Renames a mailbox and those below it. The new values are first worked out in memory as pairs of
// old id and changed mailbox, then written in one transaction. The list is filled before the
// writing starts, so it holds only if the result is true.
bool AccountStorage::RenameMailbox(const std::string& old_id, const entity::Mailbox& new_mailbox, char delimiter,
                                   RenamedMailboxes* renamed) {
  entity::Mailboxes mailboxes;
  if (!mailbox_provider_->ReadMailboxes(&mailboxes)) return false;
  renamed->clear();
  // The delimiter belongs to the prefix: for "Work" and '/', "Work/A" lies below but "Workshop"
  // does not. Without a delimiter there are no levels, and only the mailbox itself is renamed.
  const std::string below = delimiter ? old_id + delimiter : "";
  for (entity::Mailbox& mailbox : mailboxes) {
    // A copy, because mailbox.Id is overwritten below while the old id is still needed for the
    // pair.
    const std::string id = mailbox.Id;
    if (id == old_id) {
      mailbox.Id = new_mailbox.Id;
      mailbox.Parent = new_mailbox.Parent;
      mailbox.DisplayName = new_mailbox.DisplayName;
    } else if (!below.empty() && id.starts_with(below)) {
      // Only the front part is exchanged. With "Work" renamed to "Jobs/Old", "Work/A/B" keeps
      // "/A/B" and becomes "Jobs/Old/A/B"; its parent, cut at the last delimiter, is "Jobs/Old/A".
      mailbox.Id = new_mailbox.Id + id.substr(old_id.size());
      mailbox.Parent = mailbox.Id.substr(0, mailbox.Id.rfind(delimiter));
    } else {
      continue;
    }
    renamed->emplace_back(id, std::move(mailbox));
  }
  return ExecuteInTransaction([&] {
    // For each pair the new id is cleared first, so that the old row can take it over; mails and
    // queued changes follow under the same id. The first step that fails ends the walk and fails
    // the transaction.
    return std::ranges::all_of(*renamed, [&](const auto& entry) {
      const auto& [id, mailbox] = entry;
      // A listing of the server's folders may have brought the new one already.
      return id == mailbox.Id ||
             (mailbox_provider_->DeleteMailbox(mailbox.Id) &&
              mailbox_provider_->UpdateMailboxPath(id, mailbox.Id, mailbox.Parent, mailbox.DisplayName) &&
              mailmeta_provider_->MoveMailboxMails(id, mailbox.Id) && sync_provider_->RenameMailbox(id, mailbox.Id));
    });
  });
}

bool AccountStorage::DeleteLocalMailbox(const std::string& mailbox) {
  return ExecuteInTransaction(
      [&] { return mailmeta_provider_->RecycleMailboxMails(mailbox) && mailbox_provider_->DeleteMailbox(mailbox); });
}

bool AccountStorage::RecycleMailboxMails(const std::string& mailbox) {
  return mailmeta_provider_->RecycleMailboxMails(mailbox);
}

bool AccountStorage::RecycleMails(const std::vector<int64_t>& mail_ids) {
  // One mail that cannot be recycled fails the whole list.
  return ExecuteInTransaction(
      [&] { return std::ranges::all_of(mail_ids, [&](int64_t id) { return mailmeta_provider_->RecycleMail(id); }); });
}

bool AccountStorage::MarkMailboxesRetained(const std::vector<std::string>& mailboxes, bool mails_too) {
  return ExecuteInTransaction([&] {
    return std::ranges::all_of(mailboxes, [&](const std::string& mailbox) {
      return mailbox_provider_->UpdateSyncState(mailbox, entity::kOnServer) &&
             (!mails_too || mailmeta_provider_->RetainMailsOnlyHere(mailbox));
    });
  });
}

// Removes a mail for good. The rows go in one transaction, which also collects the ids of the
// attachment files. The files follow only after it has succeeded, since a failed transaction keeps
// the rows, and those still need their files.
bool AccountStorage::DeleteMail(int64_t mail_id) {
  std::vector<int64_t> files;
  const bool deleted = ExecuteInTransaction([&] {
    return attachment_provider_->DeleteOthers(mail_id, {}, &files) && content_provider_->DeleteByMailId(mail_id) &&
           mailmeta_provider_->DeleteMails({mail_id}) && search_provider_->DeleteMail(mail_id);
  });
  if (deleted) {
    DeleteFilesLater(account_.id, std::move(files));
    DeleteMessageLater(account_.id, mail_id);
  }
  return deleted;
}

std::string AccountStorage::TrashTable() const {
  // Both steps of the cleaning build the name here, so the second finds what the first has
  // gathered.
  return "TempTrashTable_" + std::to_string(account_.id);
}

// Gathers up to 500 mails of the mailbox in a temporary table and lists their files, but deletes
// no mail yet; CleanTrashStep2 removes the rows. A temporary table belongs to its connection, so
// both steps need the same one. A mailbox with 1200 mails would take three rounds of 500, 500 and
// 200.
bool AccountStorage::CleanTrashStep1(const std::string& mailbox, int* count, std::vector<std::string>* files) {
  *count = 0;
  files->clear();
  if (mailbox.empty() || !connection_) return false;
  const std::string trash = TrashTable();
  // The table may still hold ids from a round whose second step did not succeed. They are cleared,
  // so that step two deletes only what this round has listed.
  if (!connection_->Execute("CREATE TEMP TABLE IF NOT EXISTS " + trash + "(LocalId INTEGER PRIMARY KEY);DELETE FROM " +
                            trash)) {
    LOG(ERROR) << "CleanTrashStep1: Create temp table fail. " << connection_->error_text();
    return false;
  }
  // Mails with a change still waiting in Sync are left out, since that change refers to the mail
  // by its id.
  if (!RunWith(connection_
                   ->Prepare("INSERT INTO " + trash +
                             " SELECT LocalId FROM MailMeta WHERE Mailbox=? AND LocalId NOT IN (SELECT MailId FROM "
                             "Sync) LIMIT 500")
                   .get(),
               mailbox)) {
    LOG(ERROR) << "CleanTrashStep1: Insert into temp table fail. " << connection_->error_text();
    return false;
  }
  *count = connection_->changed_rows();
  VLOG(2) << "CleanTrashStep1： " << *count << " recycled mail(s) detected";
  const StatementPtr attachments =
      connection_->Prepare("SELECT LocalId FROM MailAttachment WHERE MailId IN (SELECT LocalId FROM " + trash + ")");
  const StatementPtr mails = connection_->Prepare("SELECT LocalId FROM " + trash);
  if (!attachments || !mails) return false;
  const bool read =
      ReadRows(attachments.get(), [&](const Statement& row) { files->push_back(vfs_->PathOf(row.GetInt64(0))); }) &&
      ReadRows(mails.get(), [&](const Statement& row) {
        // A mail may have no message file, so the path is listed only if something is there.
        // Attachment paths are listed without a look.
        std::string message = vfs_->MessagePathOf(row.GetInt64(0));
        if (platform::PathExists(message)) files->push_back(std::move(message));
      });
  // Half a list would leave files behind once the rows are gone.
  if (!read) files->clear();
  return read;
}

// Deletes the rows of the mails that CleanTrashStep1 gathered, and takes its list from the
// temporary table alone.
bool AccountStorage::CleanTrashStep2() {
  if (!connection_) return false;
  const std::string trash = TrashTable();
  // Names of tables and columns cannot be bound as parameters, so they are joined into the
  // statement; the calls below pass fixed names.
  const auto delete_from = [&](const std::string& table, const std::string& column) {
    return connection_->Execute("DELETE FROM " + table + " WHERE " + column + " IN (SELECT LocalId FROM " + trash +
                                ")");
  };
  // What refers to a mail goes before its row in MailMeta, as foreign keys are enforced on this
  // connection.
  const bool deleted = ExecuteInTransaction([&] {
    return delete_from("MailAttachment", "MailId") && delete_from("MailContent", "MailId") &&
           search_provider_->DeleteByTable(trash, "LocalId") && delete_from("MailMeta", "LocalId") &&
           calendar_reply_provider_->PurgeExpired();
  });
  // Emptied only after success, so a failed step can be tried again with the same ids. If this
  // statement fails, the next CleanTrashStep1 clears the table anyway.
  if (deleted) connection_->Execute("DELETE FROM " + trash);
  return deleted;
}

}  // namespace storage
