#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "entity/mail.h"

namespace qx {

// What a file that the user opens holds, by its first line; kMail: anything else. QX_FILE.
enum class FileKind { kMail, kCalendar, kContacts };
FileKind GetKindOfFile(const std::string& path);

// Null: the file cannot be read, or holds neither a mail nor an invitation. Its attachments lie in the account's
// receive folder: give the mail to a RecvTempFileDeleter. QX_FILE.
std::shared_ptr<entity::Mail> ReadMailFile(const entity::AccountKey& account, const std::string& path);

// Reads a mail file of the user's into the temporary mailbox of an account, where a window can show it. Null: the file
// cannot be read, holds no mail, or was not stored. UI thread.
void ParseExternalMail(int64_t account, const std::string& path, std::function<void(const entity::MailPtr& mail)> done);

}  // namespace qx
