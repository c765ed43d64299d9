#include "storage/mail/load_mail.h"

#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/mail_content_provider.h"
#include "storage/mail/mail_meta_provider.h"

namespace storage {
namespace {

enum class Bodies { kNone, kCompressed, kPlain };

bool LoadBodies(AccountStorage* storage, int64_t mail_id, Bodies bodies,
                std::vector<entity::MailContentPtr>* contents) {
  MailContentProvider* const provider = storage->content_provider();
  return bodies == Bodies::kNone || (bodies == Bodies::kPlain ? provider->QueryByMailId(mail_id, false, contents)
                                                              : provider->QueryStoredByMailId(mail_id, contents));
}

std::shared_ptr<entity::Mail> LoadMail(AccountStorage* storage, const entity::MailMetaPtr& meta, Bodies bodies) {
  auto mail = std::make_shared<entity::Mail>();
  mail->meta = std::make_shared<entity::MailMeta>(*meta);
  const bool loaded = storage->attachment_provider()->GetAttachmentsByMailId(meta->LocalId, &mail->attachments,
                                                                             &mail->huge_attachments) &&
                      LoadBodies(storage, meta->LocalId, bodies, &mail->contents);
  return loaded ? mail : nullptr;
}

std::shared_ptr<entity::Mail> LoadMailById(AccountStorage* storage, int64_t mail_id, Bodies bodies) {
  entity::MailMetaPtr meta;
  if (!storage || !storage->mailmeta_provider()->GetMailMeta(mail_id, &meta)) return nullptr;
  return LoadMail(storage, meta, bodies);
}

}  // namespace

std::shared_ptr<entity::Mail> LoadFullMail(AccountStorage* storage, int64_t mail_id) {
  return LoadMailById(storage, mail_id, Bodies::kPlain);
}

std::shared_ptr<entity::Mail> LoadFullMail(int64_t account_id, int64_t mail_id) {
  return LoadMailById(GetAccountStorage(account_id), mail_id, Bodies::kPlain);
}

std::shared_ptr<entity::Mail> LoadCompressedMail(AccountStorage* storage, int64_t mail_id) {
  return LoadMailById(storage, mail_id, Bodies::kCompressed);
}

std::shared_ptr<entity::Mail> LoadMailWithoutContent(int64_t account_id, int64_t mail_id) {
  return LoadMailById(GetAccountStorage(account_id), mail_id, Bodies::kNone);
}

}  // namespace storage
