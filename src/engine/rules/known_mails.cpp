#include "engine/rules/known_mails.h"

#include <algorithm>

#include "platform/crypto/crypto.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {

std::optional<int64_t> MakeFingerprint(const entity::MailMeta& mail) {
  if (mail.MessageId.empty()) return std::nullopt;
  // Different mails may share a Message-ID.
  const std::string hash =
      platform::crypto::Hash(platform::crypto::HashKind::kSha256, std::to_string(mail.ReceivedDate) + ' ' +
                                                                      std::to_string(mail.Size) + ' ' + mail.MessageId);
  uint64_t number = 0;
  for (const unsigned char byte : hash.substr(0, sizeof number)) number = number << 8 | byte;
  return static_cast<int64_t>(number);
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
