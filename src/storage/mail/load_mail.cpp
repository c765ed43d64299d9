#include "storage/mail/load_mail.h"

#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/mail_content_provider.h"
#include "storage/mail/mail_meta_provider.h"

namespace storage {
namespace {

std::shared_ptr<entity::Mail> LoadMail(AccountStorage* storage, const entity::MailMetaPtr& meta, bool with_content) {
  auto mail = std::make_shared<entity::Mail>();
  mail->meta = std::make_shared<entity::MailMeta>(*meta);
  const bool loaded =
      storage->attachment_provider()->GetAttachmentsByMailId(meta->LocalId, &mail->attachments,
                                                             &mail->huge_attachments) &&
      (!with_content || storage->content_provider()->QueryByMailId(meta->LocalId, false, &mail->contents));
  return loaded ? mail : nullptr;
}

std::shared_ptr<entity::Mail> LoadMailById(AccountStorage* storage, int64_t mail_id, bool with_content) {
  entity::MailMetaPtr meta;
  if (!storage || !storage->mailmeta_provider()->GetMailMeta(mail_id, &meta)) return nullptr;
  return LoadMail(storage, meta, with_content);
}

}  // namespace

std::shared_ptr<entity::Mail> LoadFullMail(AccountStorage* storage, int64_t mail_id) {
  return LoadMailById(storage, mail_id, true);
}

std::shared_ptr<entity::Mail> LoadFullMail(int64_t account_id, int64_t mail_id) {
  return LoadMailById(GetAccountStorage(account_id), mail_id, true);
}

std::shared_ptr<entity::Mail> LoadMailWithoutContent(int64_t account_id, int64_t mail_id) {
  return LoadMailById(GetAccountStorage(account_id), mail_id, false);
}

std::shared_ptr<entity::Mail> LoadMailByRemoteId(int64_t account_id, const std::string& mailbox,
                                                 const std::string& remote_id) {
  AccountStorage* storage = GetAccountStorage(account_id);
  entity::MailMetas metas;
  if (!storage ||
      !storage->mailmeta_provider()->GetMailMetasByRemoteIds(mailbox, {remote_id}, RowScope::kLive, &metas) ||
      metas.empty()) {
    return nullptr;
  }
  return LoadMail(storage, metas.front(), true);
}

}  // namespace storage
