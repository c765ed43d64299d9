/*
 * Turns a file on disk into a mail of the program. ParseExternalMail reads the file on QX_FILE,
 * passes the parsed mail to QX_DB for storing, and gives the stored mail to done. Text that begins
 * as a calendar or a contact card first goes through MakeInvitationMail, which wraps an invitation
 * in MIME headers, so that one parser serves both kinds of file. A step that fails, or cannot be
 * posted, answers done with null.
 */
#include "engine/fetching/external_mail_service.h"

#include <algorithm>

#include "engine/listing/recv_temp_file_deleter.h"
#include "entity/ical.h"
#include "model/cache/accounts.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "protocol/mime/message_header.h"
#include "protocol/mime/message_parser.h"
#include "shared/thread_manager.h"
#include "storage/account/account_path_provider.h"
#include "storage/mail/save_mail.h"

namespace qx {
namespace {

// QX_DB.
entity::MailPtr StoreMail(int64_t account, const std::shared_ptr<entity::Mail>& mail) {
  // Filled before the save, so that the received files are covered on the failing path as well.
  RecvTempFileDeleter deleter;
  deleter.Add(account, *mail);
  entity::MailPtr saved = storage::SaveExternalMail(account, mail);
  if (!saved) LOG(ERROR) << "Save mail to DB failed.";
  return saved;
}

FileKind GetKindOfText(std::string_view text) {
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF", kCalendar = "BEGIN:VCALENDAR", kCard = "BEGIN:VCARD";
  if (text.starts_with(kByteOrderMark)) text.remove_prefix(kByteOrderMark.size());
  // A blank text gives npos, which min turns into the size, so that the view becomes empty instead
  // of being cut past its end. "\r\nBEGIN:VCARD" loses 2 characters, and the next 11 then match
  // kCard.
  text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
  if (platform::EqualsIgnoringCase(text.substr(0, kCalendar.size()), kCalendar)) return FileKind::kCalendar;
  return platform::EqualsIgnoringCase(text.substr(0, kCard.size()), kCard) ? FileKind::kContacts : FileKind::kMail;
}

// As the mail that its organiser has sent, with nothing else in it. "": nobody is invited by it, or to nothing.
std::string MakeInvitationMail(const std::string& text) {
  ical::Calendar calendar;
  if (!calendar.Parse(text) || calendar.events.empty() || calendar.method == ical::kNoMethod) return {};
  const ical::Event& event = *calendar.events.front();
  std::string mail = std::string("MIME-Version: 1.0\r\nContent-Type: text/calendar; charset=utf-8; method=") +
                     ical::FormatMethod(calendar.method) + "\r\nContent-Transfer-Encoding: 8bit\r\n\r\n" + text;
  // The header is added after the calendar text is in place; subject and sender come from the
  // first event, whatever number follows.
  mime::AddHeader(&mail, "Subject", event.Summary);
  // Only that: what he takes back or others answer counts when it comes by mail.
  if (calendar.method == ical::kRequest) mime::AddHeader(&mail, "From", event.GetOrganizerEmail());
  return mail;
}

}  // namespace

FileKind GetKindOfFile(const std::string& path) {
  platform::File file;
  // 64 bytes hold a byte order mark of 3, up to 46 blanks and the 15 characters of the longest
  // keyword.
  std::string start(64, '\0');
  const int64_t size = file.Open(path, platform::File::kRead) ? file.ReadAt(0, start.data(), start.size()) : -1;
  // A file that cannot be opened has size -1, is seen as empty text, and so counts as kMail.
  return GetKindOfText(std::string_view(start).substr(0, std::max<int64_t>(size, 0)));
}

std::shared_ptr<entity::Mail> ReadMailFile(const entity::AccountKey& account, const std::string& path) {
  constexpr int64_t kMostBytes = 512 << 20;
  std::optional<std::string> raw = platform::ReadFile(path, kMostBytes);
  if (!raw) {
    LOG(ERROR) << "Read test_parse_message.eml fails";
    return nullptr;
  }
  if (GetKindOfText(*raw) != FileKind::kMail) *raw = MakeInvitationMail(*raw);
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
  // meta may be null when this is made. It is dereferenced only when the task runs, and the test
  // of meta below comes before the posting.
  const auto read = [meta, path] { return ReadMailFile({meta->id, meta->type}, path); };
  if (!meta || !shared::PostTaskForResult(shared::QX_FILE, read, store)) done(nullptr);
}

}  // namespace qx
