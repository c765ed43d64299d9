#include "engine/fetching/external_mail_service.h"

#include "engine/listing/recv_temp_file_deleter.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "protocol/mime/message_parser.h"
#include "shared/thread_manager.h"
#include "storage/account/account_path_provider.h"
#include "storage/mail/save_mail.h"

namespace qx {
namespace {

// QX_DB.
entity::MailPtr StoreMail(int64_t account, const std::shared_ptr<entity::Mail>& mail) {
  RecvTempFileDeleter deleter;
  deleter.Add(account, *mail);
  entity::MailPtr saved = storage::SaveExternalMail(account, mail);
  if (!saved) LOG(ERROR) << "Save mail to DB failed.";
  return saved;
}

}  // namespace

std::shared_ptr<entity::Mail> ReadMailFile(const entity::AccountKey& account, const std::string& path) {
  constexpr int64_t kMostBytes = 512 << 20;
  std::optional<std::string> raw = platform::ReadFile(path, kMostBytes);
  if (!raw) {
    LOG(ERROR) << "Read test_parse_message.eml fails";
    return nullptr;
  }
  const auto parser =
      mime::MessageParser::Create(std::make_shared<const std::string>(std::move(*raw)), account,
                                  storage::AccountPathProvider::GetInstance()->GetReceiveDir(account.id));
  parser->SetOnlyMessages(true);
  return parser->ParseNow();
}

void ParseExternalMail(int64_t account, const std::string& path, std::function<void(const entity::MailPtr&)> done) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  const auto store = [account, done](const std::shared_ptr<entity::Mail>& mail) {
    if (!mail || !shared::PostTaskForResult(
                     shared::QX_DB, [=] { return StoreMail(account, mail); }, done))
      done(nullptr);
  };
  const auto read = [meta, path] { return ReadMailFile({meta->id, meta->type}, path); };
  if (!meta || !shared::PostTaskForResult(shared::QX_FILE, read, store)) done(nullptr);
}

}  // namespace qx
