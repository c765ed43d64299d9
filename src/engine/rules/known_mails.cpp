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

bool WasStoredBefore(storage::AccountStorage* storage, const entity::MailMeta& mail, int64_t first_new_id) {
  storage::MailMetaProvider* const provider = storage->mailmeta_provider();
  std::vector<int64_t> ids;
  if (mail.MessageId.empty() || !provider->GetMailIdsByMessageId(mail.MessageId, &ids)) return false;
  return std::ranges::any_of(ids, [&](int64_t id) {
    entity::MailMetaPtr other;
    return id < first_new_id && provider->GetMailMeta(id, &other, storage::RowScope::kAll) &&
           other->ReceivedDate == mail.ReceivedDate && other->Size == mail.Size;
  });
}

}  // namespace qx
