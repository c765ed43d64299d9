/*
 * Recognises a mail seen earlier, either by a number made of received date, size and Message-ID,
 * or by a lower-numbered row with the same date and size.
 */
#include "engine/rules/known_mails.h"

#include <algorithm>

#include "shared/fingerprint.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {

std::optional<int64_t> MakeFingerprint(const entity::MailMeta& mail) {
  if (mail.MessageId.empty()) return std::nullopt;
  // Different mails may share a Message-ID.
  return shared::MakeFingerprint(std::to_string(mail.ReceivedDate) + ' ' + std::to_string(mail.Size) + ' ' +
                                 mail.MessageId);
}

// A failed search answers false, as if there were no earlier row. Rows from first_new_id on do not
// count.
bool WasStoredBefore(storage::AccountStorage* storage, const entity::MailMeta& mail, int64_t first_new_id) {
  entity::MailMetas same;
  return storage->mailmeta_provider()->FindSameMessages(mail, storage::RowScope::kAll, &same) &&
         std::ranges::any_of(same, [&](const entity::MailMetaPtr& other) {
           return other->LocalId < first_new_id && other->ReceivedDate == mail.ReceivedDate && other->Size == mail.Size;
         });
}

}  // namespace qx
