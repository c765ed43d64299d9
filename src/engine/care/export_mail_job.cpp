/*
 * Looks for the best source of a mail's bytes and writes them to a file. The search starts on
 * QX_DB and tries the local message file, then the server, then a message built from the stored
 * mail. Whichever source is found hands Write a function that fills a given path; Write runs it on
 * QX_FILE, and Finish reports the result. The job has no owner: each pending callback holds a
 * reference to it, and it goes with the last one.
 */
#include "engine/care/export_mail_job.h"

#include "engine/care/mail_for_others.h"
#include "engine/fetching/mail_fetch_service.h"
#include "engine/frame/mail_server.h"
#include "engine/server_ids/server_place.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/files/saved_files.h"
#include "protocol/mime/message_builder.h"
#include "shared/file_util.h"
#include "shared/text.h"
#include "shared/thread_manager.h"
#include "shared/utf8.h"
#include "shared/visible_text.h"
#include "storage/account/vfs.h"
#include "storage/mail/account_storage.h"

namespace qx {
namespace {

constexpr int kPriority = 1;
constexpr char kExtension[] = ".eml";

// QX_FILE. The name is free until the file is there, because everything is exported on this thread.
std::string WriteTo(const std::string& target, const std::string& name, MailReader reader,
                    const std::function<bool(const std::string& path)>& write) {
  if (target.empty()) return "";  // the folder could not be made; never into the current one
  // An existing folder counts as a folder even when its name ends in ".eml". So /x/a.eml is
  // written as it stands, while /x gets a file such as /x/Hello.eml.
  const bool is_file = platform::ExtensionOf(target) == kExtension && !platform::IsFolder(target);
  const std::string path = is_file ? target : shared::MakeUniqueFilePath(platform::JoinPath(target, name));
  if (reader == MailReader::kUser) return platform::SaveForUser(path, [&] { return write(path); }) ? path : "";
  if (!write(path)) return "";
  // The file is written in full first and then changed in place. If that fails it is deleted, so
  // that no file with the hidden recipients stays behind.
  if (HideRecipients(path)) return path;
  platform::DeletePath(path, false);
  return "";
}

struct KnownMessage {
  storage::ServerPlace place;
  std::string path;  // "": not here
};

// QX_DB
KnownMessage FindKnownMessage(const entity::MailKey& mail) {
  const storage::AccountStorage* const storage = storage::GetAccountStorage(mail.account_id);
  KnownMessage known{.place = FindServerPlace(mail)};
  if (storage) known.path = storage->vfs()->MessagePathOf(mail.mail_id);
  // A path alone does not prove that the file is still there; without this check the copy would
  // fail instead of moving on to the server.
  if (!platform::PathExists(known.path)) known.path.clear();
  return known;
}

}  // namespace

std::string MakeMailFileName(const std::string& subject) {
  constexpr int kMostUnits = 200;
  // sizeof counts the closing zero as well, so this is 255 - 13 = 242 bytes, which leaves room for
  // the extension and a number that tells equal names apart.
  constexpr size_t kMostBytes = 255 - sizeof " (99999).eml";  // of a name on a Linux disk
  std::string name = shared::KeepVisibleLine(subject);
  shared::NormalizeWhitespace(&name);
  // A subject of nothing but dots and spaces finds no position and is erased whole, so it gets the
  // replacement name below.
  name.erase(0, name.find_first_not_of(". "));  // else it would be a hidden file
  if (name.empty()) name = "(无主题)";
  name.resize(shared::Utf16Offset(name, kMostUnits));
  // With 100 characters of three bytes each, the cut at 242 falls inside the 81st; stepping back
  // over its continuation bytes gives 240, which is 80 whole characters.
  size_t size = std::min(name.size(), kMostBytes);
  while (size < name.size() && (name[size] & 0xC0) == 0x80) --size;  // never inside a character
  return shared::SanitizeFileName(name.substr(0, size) + kExtension);
}

ExportMailJob::ExportMailJob(const entity::MailMetaPtr& mail, const std::string& target, MailReader reader,
                             Callback callback, bool asks_server)
    : mail_(mail), target_(target), reader_(reader), callback_(std::move(callback)), asks_server_(asks_server) {}

void ExportMailJob::Run(const entity::MailMetaPtr& mail, const std::string& target, MailReader reader,
                        Callback callback, bool asks_server) {
  // The constructor is private, which rules out make_shared.
  const std::shared_ptr<ExportMailJob> job(new ExportMailJob(mail, target, reader, std::move(callback), asks_server));
  job->FindMessage();
}

void ExportMailJob::FindMessage() {
  const auto reply = [self = shared_from_this()](const KnownMessage& known) {
    const storage::ServerPlace& place = known.place;
    if (!known.path.empty()) {
      return self->Write([path = known.path](const std::string& target) { return platform::CopyPath(path, target); });
    }
    if (place.remote_id == entity::kOnlyHere) return self->Rebuild();
    // A mail that still waits for its id counts as being on the server. One that does not belong
    // there is built from storage without being marked as rebuilt.
    const bool on_server =
        self->mail_->BelongsToServer() && (storage::IsValidRemoteId(place.remote_id) || WaitsForRemoteId(place));
    on_server ? self->FetchFromServer() : self->FetchStoredMail();
  };
  const auto find = [key = mail_->key()] { return FindKnownMessage(key); };
  if (!shared::PostTaskForResult(shared::QX_DB, find, reply)) Finish("");
}

void ExportMailJob::FetchFromServer() {
  // The server may well have the original bytes, so the result is marked as rebuilt.
  if (!asks_server_) return Rebuild();
  const auto made = MailServer::Of(mail_->account_kind)->MakeFetchMessageFlow(mail_->key(), kPriority);
  if (!made.flow) return FetchStoredMail();
  made.flow->Fetch([self = shared_from_this()](const shared::ErrorPtr& error, const FetchedMessage& message) {
    self->DidFetchMessage(error, message);
  });
}

void ExportMailJob::DidFetchMessage(const shared::ErrorPtr& error, const FetchedMessage& message) {
  // An error means that the original could not be had, so the result is marked; an empty answer
  // without an error leads to the same building without the mark.
  if (error) return Rebuild();
  if (message.empty()) return FetchStoredMail();
  Write([message](const std::string& target) {
    if (message.text) return platform::WriteFile(target, *message.text);
    // The fetched file is moved, not copied, and deleted when that fails, so it does not stay
    // behind either way.
    const bool moved = platform::MovePath(message.path, target);
    if (!moved) platform::DeletePath(message.path, false);
    return moved;
  });
}

void ExportMailJob::Rebuild() {
  // Set before the fetch, because Finish passes it on at the end of the chain.
  rebuilt_ = true;
  FetchStoredMail();
}

void ExportMailJob::FetchStoredMail() {
  FetchMail(mail_->account_id, mail_->LocalId, false, kPriority,
            {.fetch_done = [self = shared_from_this()](const entity::MailPtr& mail, const shared::ErrorPtr& error) {
              self->DidFetchStoredMail(mail, error);
            }});
}

void ExportMailJob::DidFetchStoredMail(const entity::MailPtr& mail, const shared::ErrorPtr& error) {
  if (error || !mail) {
    LOG(ERROR) << "Fetch Mail failed, " << error;
    return Finish("");
  }
  Write([mail](const std::string& target) {
    const int result = mime::MessageBuilder(*mail).WriteToFile(target);
    if (result != mime::kBuilt) LOG(ERROR) << "Build message failed, err=" << result;
    return result == mime::kBuilt;
  });
}

void ExportMailJob::Write(std::function<bool(const std::string& path)> write) {
  // The task gets copies of what it needs and does not touch the job on the other thread.
  const auto work = [target = target_, name = MakeMailFileName(mail_->Subject), reader = reader_,
                     write = std::move(write)] { return WriteTo(target, name, reader, write); };
  const auto reply = [self = shared_from_this()](const std::string& path) { self->Finish(path); };
  if (!shared::PostTaskForResult(shared::QX_FILE, work, reply)) Finish("");
}

void ExportMailJob::Finish(const std::string& path) {
  // The callback is taken out before it is called, so the job no longer holds what it captured.
  // Finish must therefore run once for each job.
  std::exchange(callback_, nullptr)(!path.empty(), path.empty() ? target_ : path, rebuilt_);
}

}  // namespace qx
