#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "entity/mail_attachment.h"

namespace storage {

class AccountStorage;

enum class FileTransfer { kMove, kCopy };

// Puts a file into the account's file store as that of a stored attachment, whose path and sizes follow. The row does
// not: the caller updates it. False: the attachment is as it was.
bool TakeOverFile(AccountStorage* storage, const std::string& path, FileTransfer transfer,
                  entity::MailAttachment* attachment);

// Deletes the files of rows that the running transaction deletes, once it has ended and if the rows are gone then.
void DeleteFilesLater(int64_t account_id, std::vector<int64_t> attachment_ids);
void DeleteMessageLater(int64_t account_id, int64_t mail_id);

}  // namespace storage
