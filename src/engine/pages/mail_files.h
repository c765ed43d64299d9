#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "entity/mail_address.h"
#include "entity/mail_attachment.h"
#include "shared/error.h"
#include "shared/scheme_url.h"

// What the pages do with the attachments of stored mails. UI thread; each answer comes once, there.
namespace qx {

struct AttachmentId {
  entity::MailKey mail;
  int64_t attachment = 0;
};

// Null: this mail has no such attachment.
void LoadAttachment(const AttachmentId& id, std::function<void(const entity::AttachmentPtr&)> done);
void LoadAttachments(const entity::MailKey& mail, std::function<void(const std::vector<entity::AttachmentPtr>&)> done);

// Brings the file here when it is not, and tells the observers how that ends. Null: it cannot be had, and why. One of a
// file service is only its link.
void FetchFile(const AttachmentId& id,
               std::function<void(const entity::AttachmentPtr&, const std::string& error)> done);

std::string GetSaveName(const entity::MailAttachment& attachment);  // that may stand in any folder
// These two fetch what is not here, and tell the observers of each file.
void SaveFile(const AttachmentId& id, const std::string& path, std::function<void(bool saved)> done);
// One of a file service.
void SaveHugeFile(const AttachmentId& id, const std::string& path, std::function<void(const shared::ErrorPtr&)> done);
std::string GetSavedHugeFile(const AttachmentId& id);  // "": it was not saved since the start, or has gone
// All that the mail lists, one after the other, under free names.
void SaveListedFiles(const entity::MailKey& mail, const std::string& folder, std::function<void(int failed)> done);

// A picture of a page that has an address of ours: a part of a mail, or a file being attached.
void SavePagePicture(const SchemeUrl& url, const std::string& path, std::function<void(bool saved)> done);

// The user has read the warning that the sender may be forged.
void CloseFakeWarning(const entity::MailKey& mail, std::function<void(bool stored)> done);

}  // namespace qx
