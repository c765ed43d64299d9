#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "entity/mail.h"

namespace storage {

class AccountStorage;

// Null: account or mail unknown, or the mail is marked deleted. The caller owns the record.
std::shared_ptr<entity::Mail> LoadFullMail(int64_t account_id, int64_t mail_id);
std::shared_ptr<entity::Mail> LoadFullMail(AccountStorage* storage, int64_t mail_id);
std::shared_ptr<entity::Mail> LoadCompressedMail(AccountStorage* storage, int64_t mail_id);  // its bodies are as stored
std::shared_ptr<entity::Mail> LoadMailWithoutContent(int64_t account_id, int64_t mail_id);

}  // namespace storage
