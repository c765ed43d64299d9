/*
 * Loads, fetches and saves the attachments of stored mails for the pages, and records that a
 * warning was closed. Mail records are read and changed in database tasks, files are copied on the
 * worker pool, and results come back through callbacks. SaveFile builds on FetchFile, and
 * SaveListedFiles runs it for one file after the other; huge files take their own way through
 * SaveHugeFile. Where observers are told of an outcome, that happens before the caller's callback
 * runs.
 */
#include "engine/pages/mail_files.h"

#include "engine/cloud_files/download_huge_attachment.h"
#include "engine/fetching/mail_fetch_service.h"
#include "engine/pages/mail_virtual_part_mapper.h"
#include "entity/mail_json.h"
#include "entity/part_kinds.h"
#include "model/lookup/mail_cache_util.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "platform/base/worker_pool.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/files/saved_files.h"
#include "shared/file_util.h"
#include "shared/thread_manager.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {
namespace {

constexpr int kPriority = 3;  // the user waits

// TellState hands these out as plain ints, so observers depend on the numbers themselves.
enum State : int { kNotHere = 0, kHere = 1, kBeingFetched = 2, kFailed = 3, kDeleted = 4 };

void TellState(const AttachmentId& id, State state) {
  const std::vector<std::pair<int64_t, int>> states{{id.attachment, state}};
  notify::AttachmentNotification::GetList()->Notify(&notify::AttachmentNotificationObserver::OnAttachmentStates,
                                                    id.mail.account_id, id.mail.mail_id, states);
}

void TellSaved(const AttachmentId& id, const std::string& path, bool saved) {
  const auto event = saved ? &notify::AttachmentNotificationObserver::OnAttachmentSaved
                           : &notify::AttachmentNotificationObserver::OnAttachmentSaveFailed;
  notify::AttachmentNotification::GetList()->Notify(event, id.mail.account_id, id.mail.mail_id, id.attachment, path);
}

void LoadFetchedFile(const AttachmentId& id,
                     std::function<void(const entity::AttachmentPtr&, const std::string&)> done) {
  // Read anew, because the object loaded before the fetch describes an attachment that was not
  // downloaded then.
  LoadAttachment(id, [done = std::move(done)](const entity::AttachmentPtr& attachment) {
    const bool here = attachment && IsAttachmentDownloaded(*attachment);
    done(here ? attachment : nullptr, here ? "" : "The attachment has gone");
  });
}

bool CopyForUser(const std::string& from, const std::string& path) {
  return platform::SaveForUser(path, [&] { return platform::CopyPath(from, path); });
}

// Saves `ids[next]` and those behind it.
void SaveNext(std::shared_ptr<const std::vector<entity::AttachmentPtr>> files, size_t next, const entity::MailKey& mail,
              const std::string& folder, int failed, std::function<void(int)> done) {
  // Also the way out for an empty list, which gives done(0) at once.
  if (next == files->size()) return done(failed);
  const entity::MailAttachment& file = *(*files)[next];
  // The name is chosen only when the file's turn comes. If two attachments are both called a.txt,
  // the first save has ended by then, so the second gets a free name; saving them side by side
  // could give both the same path.
  const std::string path = shared::MakeUniqueFilePath(platform::JoinPath(folder, GetSaveName(file)));
  // The lambda copies `mail` and `folder`, as the references may end before the answer comes. A
  // failure adds 1 and the rest go on: if the second of three files fails, `failed` runs 0, 0, 1,
  // 1 and `done` gets 1.
  SaveFile({mail, file.LocalId}, path,
           [=](bool saved) { SaveNext(files, next + 1, mail, folder, failed + !saved, done); });
}

entity::MailMetaPtr StoreClosedWarning(const entity::MailKey& mail) {
  storage::MailMetaProvider* provider = storage::GetMailMetaProvider(mail.account_id);
  entity::MailMetaPtr stored;
  if (!provider || !provider->GetMailMeta(mail.mail_id, &stored) || !stored) return nullptr;
  // The extra info is copied as well as the mail's record: a copy of the record alone would still
  // share it with `stored`, and the change would show there before it is written.
  auto changed = std::make_shared<entity::MailMeta>(*stored);
  auto extra =
      std::make_shared<entity::MailExtraInfo>(stored->ExtraInfos ? *stored->ExtraInfos : entity::MailExtraInfo());
  extra->close_sys_fake = true;
  changed->ExtraInfos = std::move(extra);
  // Null thus covers a failed write as well as an unknown mail.
  return provider->UpdateMailMeta(*changed) ? changed : nullptr;
}

}  // namespace

void LoadAttachments(const entity::MailKey& mail, std::function<void(const std::vector<entity::AttachmentPtr>&)> done) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [mail] {
        std::vector<entity::AttachmentPtr> attachments;
        // A mail that cannot be loaded gives an empty list, just like one without attachments.
        if (const auto record = storage::LoadMailWithoutContent(mail.account_id, mail.mail_id)) {
          attachments.assign(record->attachments.begin(), record->attachments.end());
          // With the huge ones appended, LoadAttachment finds either kind by its id.
          attachments.insert(attachments.end(), record->huge_attachments.begin(), record->huge_attachments.end());
        }
        return attachments;
      },
      std::move(done));
}

void LoadAttachment(const AttachmentId& id, std::function<void(const entity::AttachmentPtr&)> done) {
  LoadAttachments(id.mail, [id, done = std::move(done)](const std::vector<entity::AttachmentPtr>& attachments) {
    const auto found = std::ranges::find(attachments, id.attachment, &entity::MailAttachment::LocalId);
    done(found == attachments.end() ? nullptr : *found);
  });
}

void FetchFile(const AttachmentId& id, std::function<void(const entity::AttachmentPtr&, const std::string&)> done) {
  LoadAttachment(id, [id, done = std::move(done)](const entity::AttachmentPtr& attachment) {
    if (!attachment) return done(nullptr, "No such attachment");
    // Nothing to fetch, so no state is told. A huge file comes back without having been fetched,
    // so callers have to check IsHuge before they use LocalPath.
    if (attachment->IsHuge() || IsAttachmentDownloaded(*attachment)) return done(attachment, "");
    TellState(id, kBeingFetched);
    FetchAttachment(id.mail.account_id, id.mail.mail_id, id.attachment, kPriority,
                    [id, done](const shared::ErrorPtr& error) {
                      // The category kNone marks a cancelled fetch. It sets the state back to
                      // kNotHere instead of kFailed, but the caller still gets null and the
                      // description.
                      const bool cancelled = error && error->category == shared::Error::kNone;
                      TellState(id, cancelled ? kNotHere : error ? kFailed : kHere);
                      if (error) return done(nullptr, error->description);
                      LoadFetchedFile(id, done);
                    });
  });
}

std::string GetSaveName(const entity::MailAttachment& attachment) {
  // The naming function takes a list, so a single clone goes in and `attachment` itself stays
  // untouched.
  return shared::SanitizeFileName(shared::AssignAttachmentFileNames({attachment.Clone()}).front());
}

void SaveHugeFile(const AttachmentId& id, const std::string& path, std::function<void(const shared::ErrorPtr&)> done) {
  TellState(id, kBeingFetched);
  GetHugeDownloads()->Download({id.mail.account_id, id.attachment}, path,
                               [id, done = std::move(done)](int64_t, const std::string& saved_as, const auto& error) {
                                 const bool cancelled = error && error->category == shared::Error::kNone;
                                 // The code counts only if the download was not cancelled, so a
                                 // cancelled one is not shown as deleted.
                                 const bool deleted = error && !cancelled && error->code == kHugeFileDeleted;
                                 TellState(id, cancelled ? kNotHere : deleted ? kDeleted : error ? kFailed : kHere);
                                 // After a cancel, observers hear neither of a save nor of a
                                 // failure, though `done` still gets the error. The path they get
                                 // is the one that the download reports, not the one asked for.
                                 if (!cancelled) TellSaved(id, saved_as, !error);
                                 done(error);
                               });
}

std::string GetSavedHugeFile(const AttachmentId& id) {
  const std::string path = GetHugeDownloads()->GetSavedPath({id.mail.account_id, id.attachment});
  // The file may have been moved or deleted since it was saved, so the disk is asked too.
  return !path.empty() && platform::PathExists(path) ? path : "";
}

void SaveFile(const AttachmentId& id, const std::string& path, std::function<void(bool saved)> done) {
  FetchFile(id, [id, path, done = std::move(done)](const entity::AttachmentPtr& file, const std::string& error) {
    const auto finish = [id, path, done](bool saved) {
      TellSaved(id, path, saved);
      done(saved);
    };
    // FetchFile lets a huge file through with nothing to copy, so it counts as not saved here.
    // SaveHugeFile is for those.
    if (!file || file->IsHuge()) {
      LOG(ERROR) << "An attachment cannot be saved: " << error;
      return finish(false);
    }
    const bool posted =
        platform::WorkerPool::PostForResult([from = file->LocalPath, path] { return CopyForUser(from, path); }, finish);
    // A job that was not posted brings no result, so the failure is reported here. Otherwise
    // SaveNext would wait for this file and not reach the ones behind it.
    if (!posted) finish(false);
  });
}

void SaveListedFiles(const entity::MailKey& mail, const std::string& folder, std::function<void(int failed)> done) {
  LoadAttachments(mail, [=, done = std::move(done)](const std::vector<entity::AttachmentPtr>& attachments) {
    auto listed = std::make_shared<std::vector<entity::AttachmentPtr>>();
    // As the page lists them: nothing in the text can show an inline part without an id.
    std::ranges::copy_if(attachments, std::back_inserter(*listed), [](const entity::AttachmentPtr& attachment) {
      return attachment->AttachmentType == entity::kListedFile ||
             (attachment->AttachmentType == entity::kInlineFile && attachment->ContentId.empty());
    });
    SaveNext(listed, 0, mail, folder, 0, done);
  });
}

void SavePagePicture(const SchemeUrl& url, const std::string& path, std::function<void(bool saved)> done) {
  const auto copy = [path, done = std::move(done)](const std::string& from) {
    const bool posted =
        !from.empty() && platform::WorkerPool::PostForResult([from, path] { return CopyForUser(from, path); }, done);
    // An empty path and a job that was not posted both end here, so `done` gets its answer in
    // these cases too.
    if (!posted) done(false);
  };
  std::string file;
  // The mapper is asked directly, without a database task. If it sets no path, `file` stays empty
  // and the save fails.
  if (url.kind == SchemeUrlKind::kVirtualPart) {
    MailVirtualPartMapper::GetInstance()->GetPath(url.id, &file);
    return copy(file);
  }
  // Other kinds have no file to copy; the empty path makes `copy` report a failure.
  if (url.kind != SchemeUrlKind::kMailPart) return copy("");
  shared::PostTaskForResult(
      shared::QX_DB,
      [url] {
        const entity::MailAttachmentPtr part = storage::GetMailAttachments(url.account_id, url.id);
        return part ? part->LocalPath : "";
      },
      copy);
}

void CloseFakeWarning(const entity::MailKey& mail, std::function<void(bool stored)> done) {
  shared::PostTaskForResult(
      shared::QX_DB, [mail] { return StoreClosedWarning(mail); },
      [mail, done = std::move(done)](const entity::MailMetaPtr& stored) {
        if (stored) {
          // Runs only after the change is stored. Just the extra info is taken over, so other
          // fields of the cached mail stay as they are. The cache is changed before the observers
          // are told, so one that reads it then finds the new value.
          cache::ChangeCachedMail(mail, [&](entity::MailMeta* cached) { cached->ExtraInfos = stored->ExtraInfos; });
          notify::MailNotification::GetList()->Notify(&notify::MailNotificationObserver::OnCloseSysFakeChanged, mail,
                                                      true);
        }
        done(stored != nullptr);
      });
}

}  // namespace qx
