#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "entity/mail.h"

namespace qx {

// Reads a mail file of the user's into the temporary mailbox of an account, where a window can show it. Null: the file
// cannot be read, holds no mail, or was not stored. UI thread.
void ParseExternalMail(int64_t account, const std::string& path, std::function<void(const entity::MailPtr& mail)> done);

// The same without storing it. Null: it cannot be read, or holds no mail.
void ReadMailFile(int64_t account, const std::string& path,
                  std::function<void(const std::shared_ptr<entity::Mail>& mail)> done);

}  // namespace qx
