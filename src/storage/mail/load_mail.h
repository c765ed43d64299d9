#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "entity/mail.h"

namespace storage {

class AccountStorage;

// Null: account or mail unknown, or the mail is marked deleted. The caller owns the record.
std::shared_ptr<entity::Mail> LoadFullMail(int64_t account_id, int64_t mail_id);
std::shared_ptr<entity::Mail> LoadFullMail(AccountStorage* storage, int64_t mail_id);
// Its bodies are as stored. To unpack a long one takes long: others wait for QX_DB.
std::shared_ptr<entity::Mail> LoadCompressedMail(int64_t account_id, int64_t mail_id);
std::shared_ptr<entity::Mail> LoadCompressedMail(AccountStorage* storage, int64_t mail_id);
void UnpackTexts(entity::Mail* mail);
std::shared_ptr<entity::Mail> LoadMailWithoutContent(int64_t account_id, int64_t mail_id);

// Answers once on the calling thread, which must have a loop. The database, for which everybody waits, only reads: a
// long text is unpacked beside it.
void LoadFullMail(const entity::MailKey& mail, std::function<void(const std::shared_ptr<entity::Mail>& mail)> reply);

}  // namespace storage
