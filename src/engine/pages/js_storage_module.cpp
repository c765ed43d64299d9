/*
 * Answers what a page asks about the attachments of its mails, from opening and saving to progress
 * and dragging. Each method reads its ids from the JSON parameters, refuses incomplete ones, and
 * passes the work to functions that report through callbacks. Those callbacks capture the query
 * and plain values, never the module, so they do not depend on its lifetime. A dialog that was
 * cancelled yields an empty path, answered as a success with an empty text; a finished save is
 * answered with JSON instead.
 */
#include "engine/pages/js_storage_module.h"

#include "engine/cloud_files/download_huge_attachment.h"
#include "engine/fetching/mail_fetch_service.h"
#include "engine/pages/attachment_preview.h"
#include "engine/pages/js_hooks.h"
#include "engine/pages/mail_files.h"
#include "model/notify/notification_center.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/file_util.h"
#include "shared/json.h"

namespace qx {
namespace {

using shared::Json;

// Stops at the first id that is missing, so after false the key may be half filled and must not be
// used.
bool ReadMail(const Json& json, entity::MailKey* mail) {
  return json.Get("accountId", &mail->account_id) && json.Get("mailId", &mail->mail_id);
}

bool ReadAttachment(const std::string& params, AttachmentId* id) {
  const Json json = shared::JsonRead(params);
  return ReadMail(json, &id->mail) && json.Get("attachmentId", &id->attachment);
}

void RefuseParameters(const JsQueryPtr& query) {
  query->Failure(-1, "Invalid parameters");
}

Json MakeProgress(const AttachmentId& id, int64_t done, int64_t size) {
  Json json = Json::MakeObject();
  json.Set("attachmentId", id.attachment);
  json.Set("transferredSize", Json::Number(done));
  json.Set("size", Json::Number(size));
  return json;
}

}  // namespace

JsStorageModule::JsStorageModule() : JsModule("storage") {
  using Function = void (JsStorageModule::*)(const std::string&, const JsQueryPtr&);
  // The strings are what scripts call, behind the module's name, as in "storage.openAttachment". A
  // member can be renamed freely, a string only together with the pages.
  constexpr std::pair<const char*, Function> kMethods[] = {
      {"openAttachment", &JsStorageModule::OpenAttachment},
      {"saveAttachment", &JsStorageModule::SaveAttachment},
      {"saveAllAttachments", &JsStorageModule::SaveAllAttachments},
      {"fetchAttachment", &JsStorageModule::FetchAttachment},
      {"cancelAttachment", &JsStorageModule::CancelAttachment},
      {"getAttachmentProgress", &JsStorageModule::GetAttachmentProgress},
      {"downloadHugeAttachment", &JsStorageModule::DownloadHugeAttachment},
      {"attachmentMultiDrag", &JsStorageModule::DragAttachments},
      {"closeSysFake", &JsStorageModule::CloseSysFake},
  };
  for (const auto& [name, function] : kMethods) {
    // The handler keeps a bare pointer to this module. FindMethod hands out shared handlers, so
    // whoever holds one must not run it after the module is gone.
    RegisterMethod(name, [this, function = function](const std::string& params, const JsQueryPtr& query) {
      (this->*function)(params, query);
    });
  }
}

// DownloadHugeAttachment copies the callback when it is called, so a new one applies only to later
// requests.
void JsStorageModule::SetDownloadHugeAttachCallback(DownloadHugeAttachCallback callback) {
  download_huge_ = std::move(callback);
}

void JsStorageModule::OpenAttachment(const std::string& params, const JsQueryPtr& query) {
  AttachmentId id;
  if (!ReadAttachment(params, &id)) return RefuseParameters(query);
  // The owner window is asked for now, while the module certainly exists, and travels into the
  // callback as a value.
  FetchFile(id, [query, id, owner = GetOwnerWindow()](const entity::AttachmentPtr& file, const std::string& error) {
    if (!file) return query->Failure(-1, error);
    if (const auto* huge = dynamic_cast<const entity::HugeMailAttachment*>(file.get())) {
      // A huge attachment that was already saved is shown from that copy. Otherwise its link goes
      // to the open_link hook, with no link text to pass along.
      if (const std::string saved = GetSavedHugeFile(id); !saved.empty()) {
        win::PreviewAttachmentOnWorkerPool(owner, id.mail.account_id, saved, "", false, false);
        return query->Success();
      }
      if (!GetJsHooks().open_link) return query->Failure(-1, "No browser");
      GetJsHooks().open_link(owner, huge->HudgeAttachUrl, "");
    } else {
      const std::string shown = MakeAttachmentPreviewPath(id.mail.account_id, file.get());
      win::PreviewAttachmentOnWorkerPool(owner, id.mail.account_id, file->LocalPath, shown, true, true);
    }
    // Says only that the preview or the link was handed over; neither call is given the query to
    // report back.
    query->Success();
  });
}

void JsStorageModule::SaveAttachment(const std::string& params, const JsQueryPtr& query) {
  AttachmentId id;
  if (!ReadAttachment(params, &id)) return RefuseParameters(query);
  // Asked before anything is loaded, so that a client without dialogs answers at once. The
  // callback below relies on the hook staying set.
  if (!GetJsHooks().choose_file) return query->Failure(-1, "No file dialog");
  LoadAttachment(id, [query, id, owner = GetOwnerWindow()](const entity::AttachmentPtr& attachment) {
    // Huge ones are left to DownloadHugeAttachment, which in turn refuses ordinary ones.
    if (!attachment || attachment->IsHuge()) return query->Failure(-1, "No such attachment");
    GetJsHooks().choose_file(owner, GetSaveName(*attachment), [query, id](const std::string& path) {
      if (path.empty()) return query->Success("");
      SaveFile(id, path, [query, path](bool saved) {
        if (!saved) return query->Failure(-1, "The attachment was not saved");
        Json answer = Json::MakeObject();
        answer.Set("path", path);
        query->Success(shared::JsonWrite(answer));
      });
    });
  });
}

void JsStorageModule::SaveAllAttachments(const std::string& params, const JsQueryPtr& query) {
  entity::MailKey mail;
  if (!ReadMail(shared::JsonRead(params), &mail)) return RefuseParameters(query);
  if (!GetJsHooks().choose_folder) return query->Failure(-1, "No folder dialog");
  GetJsHooks().choose_folder(GetOwnerWindow(), [query, mail](const std::string& folder) {
    if (folder.empty()) return query->Success("");
    // Files that fail do not make the query fail. If 2 of 5 could not be saved, the page gets a
    // success with "failed" as 2 and has to look at that number.
    SaveListedFiles(mail, folder, [query, folder](int failed) {
      Json answer = Json::MakeObject();
      answer.Set("folder", folder);
      answer.Set("failed", failed);
      query->Success(shared::JsonWrite(answer));
    });
  });
}

// The same fetch as in OpenAttachment, but the file is only brought here and not shown.
void JsStorageModule::FetchAttachment(const std::string& params, const JsQueryPtr& query) {
  AttachmentId id;
  if (!ReadAttachment(params, &id)) return RefuseParameters(query);
  FetchFile(id, [query](const entity::AttachmentPtr& file, const std::string& error) {
    file ? query->Success() : query->Failure(-1, error);
  });
}

void JsStorageModule::CancelAttachment(const std::string& params, const JsQueryPtr& query) {
  AttachmentId id;
  if (!ReadAttachment(params, &id)) return RefuseParameters(query);
  // The ids do not tell whether the attachment is huge, so both kinds of transfer are told to
  // stop. Neither result is looked at, and the page gets a success in either case.
  CancelAttachmentFetch(id.mail.account_id, id.mail.mail_id, id.attachment);
  GetHugeDownloads()->Cancel({id.mail.account_id, id.attachment});
  query->Success();
}

void JsStorageModule::GetAttachmentProgress(const std::string& params, const JsQueryPtr& query) {
  const Json json = shared::JsonRead(params);
  entity::MailKey mail;
  std::vector<int64_t> ids;
  if (!ReadMail(json, &mail) || !json.Get("attachmentIds", &ids)) return RefuseParameters(query);
  LoadAttachments(mail, [query, mail, ids](const std::vector<entity::AttachmentPtr>& attachments) {
    Json list = Json::MakeArray();
    for (const entity::AttachmentPtr& attachment : attachments) {
      // Walks the attachments of the mail, not the ids asked for. If 3, 4 and 9 are asked for and
      // the mail has only 3 and 4, then 9 is missing from the answer without an error.
      if (std::ranges::find(ids, attachment->LocalId) == ids.end()) continue;
      // Without qx:: the name would find the member function being defined here, which hides the
      // free one and takes other parameters.
      const int64_t done = attachment->IsHuge()
                               ? GetHugeDownloads()->GetProgress({mail.account_id, attachment->LocalId}).second
                               : qx::GetAttachmentProgress(mail.account_id, mail.mail_id, attachment->LocalId);
      // A negative number means there is no progress to tell, and the attachment is left out. Zero
      // stays in, as a transfer with nothing done yet.
      if (done < 0) continue;
      list.Add(MakeProgress({mail, attachment->LocalId}, done, static_cast<int64_t>(attachment->Size)));
    }
    Json answer = Json::MakeObject();
    answer.Set("progress", std::move(list));
    query->Success(shared::JsonWrite(answer));
  });
}

void JsStorageModule::DownloadHugeAttachment(const std::string& params, const JsQueryPtr& query) {
  AttachmentId id;
  if (!ReadAttachment(params, &id)) return RefuseParameters(query);
  if (!GetJsHooks().choose_file) return query->Failure(-1, "No file dialog");
  // Takes a copy of download_huge_, as the dialog may answer when the module no longer exists.
  const auto download = [query, id, begun = download_huge_](const std::string& path) {
    if (path.empty()) return query->Success("");
    // Told once a path is chosen and before the download starts, so the listener hears of
    // downloads that fail later too, but not of cancelled dialogs.
    if (begun) begun(id.mail.account_id, id.mail.mail_id, id.attachment, path);
    SaveHugeFile(id, path, [query, path](const shared::ErrorPtr& error) {
      if (error) return query->Failure(-1, error->description);
      Json answer = Json::MakeObject();
      answer.Set("path", path);
      query->Success(shared::JsonWrite(answer));
    });
  };
  LoadAttachment(id, [query, download, owner = GetOwnerWindow()](const entity::AttachmentPtr& attachment) {
    if (!attachment || !attachment->IsHuge()) return query->Failure(-1, "No such attachment");
    GetJsHooks().choose_file(owner, GetSaveName(*attachment), download);
  });
}

void JsStorageModule::DragAttachments(const std::string& params, const JsQueryPtr& query) {
  const Json json = shared::JsonRead(params);
  entity::MailKey mail;
  const Json* attachments = json.Find("attachments");
  // Only the mail's ids and the presence of an array are checked. The hook gets the parameters as
  // they came, reads the entries itself and answers the query.
  if (!ReadMail(json, &mail) || !attachments || !attachments->IsArray()) return RefuseParameters(query);
  if (!GetJsHooks().drag_attachments) return query->Failure(-1, "No drags");
  GetJsHooks().drag_attachments(GetOwnerWindow(), params, query);
}

void JsStorageModule::CloseSysFake(const std::string& params, const JsQueryPtr& query) {
  entity::MailKey mail;
  if (!ReadMail(shared::JsonRead(params), &mail)) return RefuseParameters(query);
  // The page hears of success only when the change to the mail was stored.
  CloseFakeWarning(
      mail, [query](bool stored) { stored ? query->Success() : query->Failure(-1, "The mail cannot be changed"); });
}

}  // namespace qx
