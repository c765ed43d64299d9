/*
 * Builds a mail in memory from one account's providers: first the record, then the attachments,
 * then the bodies, and gives null when one of these reads fails. The functions that return a mail
 * differ only in how they find the account and in the form of the bodies: unpacked, as stored, or
 * left out. The one with a reply reads on QX_DB, unpacks short texts there, and hands a mail with
 * a long text to a worker.
 */
#include "storage/mail/load_mail.h"

#include "platform/base/worker_pool.h"
#include "shared/thread_manager.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/mail_content_provider.h"
#include "storage/mail/mail_meta_provider.h"

namespace storage {
namespace {

// With kNone the list of contents stays empty, which does not mean that the mail has none.
enum class Bodies { kNone, kCompressed, kPlain };

bool LoadBodies(AccountStorage* storage, int64_t mail_id, Bodies bodies,
                std::vector<entity::MailContentPtr>* contents) {
  MailContentProvider* const provider = storage->content_provider();
  // kNone succeeds without a query, so the mail is still returned.
  return bodies == Bodies::kNone || (bodies == Bodies::kPlain ? provider->QueryByMailId(mail_id, false, contents)
                                                              : provider->QueryStoredByMailId(mail_id, contents));
}

// To unpack it takes longer than to go to another thread and back.
bool IsLong(const entity::Mail& mail) {
  // 64 << 10 is 65536 bytes, measured on the body as it is held, still packed. A packed body of
  // exactly 65536 bytes is not long, and one with CompressType 0 does not count at any size.
  constexpr size_t kLong = 64 << 10;
  return std::ranges::any_of(mail.contents, [](const entity::MailContentPtr& content) {
    return content->CompressType != 0 && content->OrigBody && content->OrigBody->size() > kLong;
  });
}

std::shared_ptr<entity::Mail> LoadMail(AccountStorage* storage, const entity::MailMetaPtr& meta, Bodies bodies) {
  auto mail = std::make_shared<entity::Mail>();
  // A copy, so that a caller who changes the record does not change the one that the provider
  // handed out.
  mail->meta = std::make_shared<entity::MailMeta>(*meta);
  const bool loaded = storage->attachment_provider()->GetAttachmentsByMailId(meta->LocalId, &mail->attachments,
                                                                             &mail->huge_attachments) &&
                      LoadBodies(storage, meta->LocalId, bodies, &mail->contents);
  return loaded ? mail : nullptr;
}

std::shared_ptr<entity::Mail> LoadMailById(AccountStorage* storage, int64_t mail_id, Bodies bodies) {
  entity::MailMetaPtr meta;
  // The account is not checked before this: a null storage ends here as a null mail.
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

std::shared_ptr<entity::Mail> LoadCompressedMail(int64_t account_id, int64_t mail_id) {
  return LoadMailById(GetAccountStorage(account_id), mail_id, Bodies::kCompressed);
}

std::shared_ptr<entity::Mail> LoadCompressedMail(AccountStorage* storage, int64_t mail_id) {
  return LoadMailById(storage, mail_id, Bodies::kCompressed);
}

std::shared_ptr<entity::Mail> LoadMailWithoutContent(int64_t account_id, int64_t mail_id) {
  return LoadMailById(GetAccountStorage(account_id), mail_id, Bodies::kNone);
}

void UnpackTexts(entity::Mail* mail) {
  for (const entity::MailContentPtr& content : mail->contents) content->UncompressBody();
}

void LoadFullMail(const entity::MailKey& key, std::function<void(const std::shared_ptr<entity::Mail>& mail)> reply) {
  const auto load = [key] {
    const std::shared_ptr<entity::Mail> mail = LoadCompressedMail(key.account_id, key.mail_id);
    // One long text is enough to leave the whole mail packed, its short texts too. The worker then
    // unpacks them all.
    if (mail && !IsLong(*mail)) UnpackTexts(mail.get());
    return mail;
  };
  const auto unpack = [reply](const std::shared_ptr<entity::Mail>& mail) {
    // Null goes to the caller as it is. A mail without a long packed text needs no second thread.
    if (!mail || !IsLong(*mail)) return reply(mail);
    // The lambda holds the mail by shared pointer, which keeps it alive until the worker is done.
    const auto work = [mail] {
      UnpackTexts(mail.get());
      return mail;
    };
    // A task that was not accepted will not answer, so the caller gets null from here instead of
    // waiting for ever.
    if (!platform::WorkerPool::PostForResult(work, reply)) reply(nullptr);
  };
  if (!shared::PostTaskForResult(shared::QX_DB, load, unpack)) reply(nullptr);
}

}  // namespace storage
