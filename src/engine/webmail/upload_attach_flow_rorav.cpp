/*
 * Brings the attachments of an outgoing mail into a composition on the server and reports its id.
 * DoOpen begins the composition, either from an earlier mail or empty. DoReuse keeps or copies
 * what the server already has, DoUpload and DoSendFile send the rest one by one, and LinkPictures
 * points the inline pictures in the HTML body to their attachments. ids_ runs parallel to
 * mail_->attachments, with 0 for one whose id is not known, so the order of the attachments must
 * not change after DidOpen.
 */
#include "engine/webmail/upload_attach_flow_rorav.h"

#include <algorithm>
#include <map>
#include <set>

#include "entity/attachment_file.h"
#include "entity/part_kinds.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "protocol/rorav/core.h"
#include "protocol/rorav/token_manager.h"
#include "shared/html_entities.h"
#include "storage/mail/server_ids.h"

namespace qx {
namespace {

using rorav::ComposeAction;

// One of the types 1 to 4 that DoOpen uses to pick a mode: 3 leads to kRestore.
constexpr int32_t kRestoresDraft = 3;

// Calls found(begin, end, id) for each "cid:" link; what it returns is where to go on.
template <class Found>
void VisitPictureLinks(const std::string& html, Found found) {
  constexpr std::string_view kScheme = "cid:";
  // Found has to return a place beyond at, or the loop would not end. A "cid:" at the very end,
  // with no id behind it, is not visited.
  for (size_t at = 0; at + kScheme.size() < html.size();) {
    if (!platform::EqualsIgnoringCase(std::string_view(html).substr(at, kScheme.size()), kScheme)) {
      at = std::min(html.find_first_of("cC", at + 1), html.size());
      continue;
    }
    // In src="cid:img1" the link begins at 5 and the closing quote is at 13, so the id is the four
    // characters from 9 on, "img1". Without a delimiter the link runs to the end of the text.
    const size_t end = std::min(html.find_first_of("\"'()<> \t\r\n", at), html.size());
    at = found(at, end, html.substr(at + kScheme.size(), end - at - kScheme.size()));
  }
}

const entity::RoravAttachmentReferenceInfo* FindServerCopy(const entity::MailAttachment& attachment) {
  const auto* const file = dynamic_cast<const entity::RoravMailAttachment*>(&attachment);
  const auto* const copy = file ? file->RoravReferenceInfo.get() : nullptr;
  // The result points into the attachment and is valid only as long as that is.
  return copy && storage::IsValidRemoteId(copy->MailId) && copy->RemoteOffset > 0 ? copy : nullptr;
}

bool IsGone(const shared::ErrorPtr& error) {
  return error && error->domain == rorav::kMailErrorDomain &&
         (error->code == rorav::kMailNotFound || error->code == rorav::kPartNotFound);
}

// Bears the code that the server uses for a missing part, so a caller can treat both alike.
shared::ErrorPtr MakeNoFileError(const std::string& name) {
  return std::make_shared<shared::Error>(shared::Error::kNet, rorav::kPartNotFound, rorav::kMailErrorDomain, "", name);
}

}  // namespace

UploadAttachFlowRorav::Origin UploadAttachFlowRorav::FindOrigin(const entity::MailMeta& mail) {
  const auto& reference = mail.RoravReferenceInfo;
  // Relies on the order of the import states: from kNotReconciled on, the server's copy is not
  // used to begin with.
  if (mail.Imported >= entity::kNotReconciled) return {};
  if (reference && storage::IsValidRemoteId(reference->MailId)) {
    if (reference->Type >= 1 && reference->Type <= 4) return {reference->MailId, reference->Type};
    LOG(ERROR) << "RORAV not support reference type.";  // so the composition begins empty
  }
  // With no usable reference, the mail's own copy on the server is restored as a draft.
  if (storage::IsValidRemoteId(mail.RemoteId)) return {mail.RemoteId, kRestoresDraft};
  return {};
}

bool UploadAttachFlowRorav::IsLost(const entity::MailAttachment& file) {
  return !FindServerCopy(file) && !platform::PathExists(entity::GetFilePath(file));
}

UploadAttachFlowRorav::UploadAttachFlowRorav(std::shared_ptr<entity::Mail> mail)
    : mail_(std::move(mail)), account_(mail_->meta->account_id), origin_(FindOrigin(*mail_->meta)) {}

void UploadAttachFlowRorav::Start(ProgressCallback progress, Callback callback) {
  progress_ = std::move(progress);
  callback_ = std::move(callback);
  DoOpen();
}

void UploadAttachFlowRorav::DoOpen() {
  const auto opened = weak_.Bind(
      [this](const shared::ErrorPtr& error, const CompositionPtr& composition) { DidOpen(error, composition); });
  auto* const core = rorav::Core::GetInstance();
  if (origin_.mail.empty()) {
    rorav::ComposeData empty;
    empty.return_info = true;
    empty.action = ComposeAction::kContinue;
    return core->Compose(account_, empty, opened);
  }
  constexpr rorav::Core::ComposeMode kModes[] = {rorav::Core::kReply, rorav::Core::kForward, rorav::Core::kRestore,
                                                 rorav::Core::kReEdit};
  // FindOrigin lets only types 1 to 4 through, so the index stays within the table: type 1 gives
  // kReply, type 4 kReEdit.
  core->GetCompose(account_, kModes[origin_.type - 1], origin_.mail, opened);
}

void UploadAttachFlowRorav::DidOpen(const shared::ErrorPtr& error, const CompositionPtr& composition) {
  // The mail can be written without its origin. As origin_ is empty the second time, this happens
  // once at most.
  if (IsGone(error) && !origin_.mail.empty()) {
    LOG(WARNING) << "The mail that this one began with is gone.";
    origin_ = {};
    return DoOpen();
  }
  if (error) return Finish(error);
  if (!composition || composition->id.empty()) {
    return Finish(shared::MakeLogicError(0, "Rorav", "The server has begun no composition."));
  }
  composition_ = composition;
  std::string html;
  if (const auto text = mail_->FindContent(entity::kHtmlBody); text && text->OrigBody) html = *text->OrigBody;
  std::map<std::string, size_t> places;
  VisitPictureLinks(html, [&](size_t begin, size_t end, const std::string& id) {
    // emplace keeps the first place of a picture that is linked more than once.
    places.emplace(id, begin);
    return end;
  });
  // Inline pictures go in the order of their links, and other files after them. In a body of 500
  // characters with links at 40 and 200, the keys are 40, 200 and 501; a picture without a link
  // gets 0 and comes first. Content ids are escaped because the body holds them in that form.
  std::ranges::stable_sort(mail_->attachments, {}, [&](const entity::MailAttachmentPtr& attachment) {
    if (attachment->AttachmentType != entity::kInlineFile) return html.size() + 1;
    const auto place = places.find(shared::EscapeForHtml(attachment->ContentId));
    return place == places.end() ? 0 : place->second;
  });
  DoReuse();
}

void UploadAttachFlowRorav::DoReuse() {
  std::map<int64_t, int32_t> held;  // part of the mail with which it began → in the composition
  for (const auto& [id, part] : composition_->parts) held[part] = id;
  // What the composition brought along; whatever no attachment claims below is deleted from it.
  std::set<int32_t> unused;
  if (composition_->attachments) {
    for (const rorav::ComposeAttachment& file : *composition_->attachments) unused.insert(file.id);
  }
  rorav::ComposeData change;
  std::vector<rorav::ComposeAttachment>& files = change.attachments.emplace();
  std::vector<size_t> copied;
  // Starts from nothing, because DidReuse may call this a second time.
  ids_.assign(mail_->attachments.size(), 0);
  uploads_.clear();
  for (size_t i = 0; i < ids_.size(); ++i) {
    const entity::MailAttachment& file = *mail_->attachments[i];
    const auto* const copy = FindServerCopy(file);
    const auto own = copy && copy->MailId == origin_.mail ? held.find(copy->RemoteOffset) : held.end();
    // erase succeeds once per id, so two attachments cannot claim the same file of the
    // composition. If held maps part 3 to 17, the first attachment with part 3 gets id 17, and a
    // second one is copied or uploaded.
    if (own != held.end() && unused.erase(own->second) > 0) {
      ids_[i] = own->second;
      files.push_back({.id = own->second});
    } else if (copy && (copies_ || !entity::HasWholeFile(file))) {
      // While copies_ is set, the server's copy is preferred to an upload. Afterwards, only files
      // that are not wholly here are still copied.
      copied.push_back(i);
      files.push_back({.name = file.Name,
                       .type = "internal",
                       .size = static_cast<int32_t>(file.Size),
                       .mid = copy->MailId,
                       .part = static_cast<int32_t>(copy->RemoteOffset)});
    } else {
      uploads_.push_back(i);
    }
  }
  for (const int32_t id : unused) files.push_back({.id = id, .deleted = true});
  VLOG(2) << "Rorav upload attach reference " << ids_.size() - copied.size() - uploads_.size() << " cloud "
          << copied.size() << " deleted " << unused.size() << " attachments " << ids_.size();
  // With nothing to keep, copy or delete, the call is saved and the uploads begin.
  if (files.empty()) return DidReuse(nullptr, nullptr, {});
  // The answer is needed only to learn the ids of the copies.
  change.return_info = !copied.empty();
  change.id = composition_->id;
  change.action = ComposeAction::kContinue;
  rorav::Core::GetInstance()->Compose(
      account_, change, weak_.Bind([this, copied](const shared::ErrorPtr& error, const CompositionPtr& composition) {
        DidReuse(error, composition, copied);
      }));
}

void UploadAttachFlowRorav::DidReuse(const shared::ErrorPtr& error, const CompositionPtr& composition,
                                     const std::vector<size_t>& copied) {
  // One of the sources is gone, and the error does not say which. The second try uploads every
  // file that is wholly here; if it fails, too, the flow ends, since copies_ is then false.
  if (IsGone(error) && copies_ && !copied.empty()) {  // what is here, too, can go up
    copies_ = false;
    return DoReuse();
  }
  if (error) return Finish(error);
  if (composition && composition->attachments) {
    // The copies are the new ones, in the order in which they were asked for.
    std::vector<int32_t> added;
    for (const rorav::ComposeAttachment& file : *composition->attachments) {
      const bool known = composition_->attachments &&
                         std::ranges::find(*composition_->attachments, file.id, &rorav::ComposeAttachment::id) !=
                             composition_->attachments->end();
      if (!known) added.push_back(file.id);
    }
    // Matched by order, so only if the counts agree: copied {0, 2} and added {21, 22} give ids_[0]
    // = 21 and ids_[2] = 22. Otherwise the ids stay 0, and LinkPictures passes over these files.
    if (added.size() == copied.size()) {
      for (size_t i = 0; i < copied.size(); ++i) ids_[copied[i]] = added[i];
    }
  }
  for (const size_t i : uploads_) to_upload_ += static_cast<int64_t>(mail_->attachments[i]->Size);
  DoUpload();
}

void UploadAttachFlowRorav::DoUpload() {
  // Called before each file and once more when all are up.
  if (progress_) progress_(uploaded_, to_upload_);
  if (uploads_.empty()) {
    LinkPictures();
    return;
  }
  const entity::MailAttachment& file = *mail_->attachments[uploads_.front()];
  const std::string& path = entity::GetFilePath(file);
  const std::optional<platform::FileInfo> info = platform::GetFileInfo(path);
  // The file may have vanished since it was attached, so it is looked at right before its upload.
  if (path.empty() || !info || info->folder) return Finish(MakeNoFileError(file.Name));
  const auto size = static_cast<int64_t>(info->size);
  if (size != static_cast<int64_t>(file.Size)) LOG(ERROR) << "Attachment's size must same.";
  // The server first assigns an id, under which DoSendFile then sends the bytes.
  rorav::Core::GetInstance()->UploadPrepare(
      account_,
      {.compose_id = composition_->id, .file_name = file.Name, .attachment_id = -1, .size = static_cast<int32_t>(size)},
      weak_.Bind([this, path, size](const shared::ErrorPtr& error, const rorav::UploadInfo& prepared) {
        error ? Finish(error) : DoSendFile(prepared.attachment_id, path, size);
      }));
}

void UploadAttachFlowRorav::DoSendFile(int32_t id, const std::string& path, int64_t size) {
  rorav::Core::GetInstance()->UploadAttach(account_, composition_->id, id, path, size,
                                           weak_.Bind([this](int64_t done, int64_t) {
                                             // done counts within this file, so the files before
                                             // it are added.
                                             if (progress_) progress_(uploaded_ + done, to_upload_);
                                           }),
                                           weak_.Bind([=, this](const shared::ErrorPtr& error, const auto&) {
                                             if (error) return Finish(error);
                                             // The front is still the file just sent, because it
                                             // is removed only here. Files go up one at a time,
                                             // which this depends on.
                                             ids_[uploads_.front()] = id;
                                             uploads_.pop_front();
                                             uploaded_ += size;
                                             DoUpload();
                                           }));
}

void UploadAttachFlowRorav::LinkPictures() {
  std::map<std::string, int32_t> pictures;
  for (size_t i = 0; i < ids_.size(); ++i) {
    const entity::MailAttachment& file = *mail_->attachments[i];
    // A picture without a known id keeps its "cid:" link.
    if (file.AttachmentType == entity::kInlineFile && !file.ContentId.empty() && ids_[i] != 0) {
      pictures[shared::EscapeForHtml(file.ContentId)] = ids_[i];
    }
  }
  const entity::MailContentPtr text = mail_->FindContent(entity::kHtmlBody);
  // Nothing to link is a success: the composition is complete without it.
  if (pictures.empty() || !text || !text->OrigBody) return Finish(nullptr);
  const rorav::TokenInfoPtr token = rorav::TokenManager::GetInstance()->FindToken(account_);
  if (!token) return Finish(shared::MakeLogicError(1, "Rorav", "Token of account not found."));
  const std::string address =
      "http://" + token->host + "/app/s?mbox:getComposeData&sid=" + token->sid + "&composeId=" + composition_->id;
  std::string linked;
  size_t taken = 0;
  VisitPictureLinks(*text->OrigBody, [&](size_t begin, size_t end, const std::string& id) {
    if (const auto picture = pictures.find(id); picture != pictures.end()) {
      // taken marks how far the body has been copied. The text up to the link is copied and the
      // link replaced; an unknown link leaves taken alone and is copied with the next stretch.
      linked.append(*text->OrigBody, taken, begin - taken);
      linked += address + "&attachId=" + std::to_string(picture->second);
      taken = end;
    }
    return end;
  });
  linked.append(*text->OrigBody, taken);
  // Replaced as a whole and only now, because the visit above reads the old text.
  text->OrigBody = std::make_shared<std::string>(std::move(linked));
  Finish(nullptr);
}

void UploadAttachFlowRorav::Finish(const shared::ErrorPtr& error) {
  // Moved out first, so that the callback outlives this object. The id is likewise copied into the
  // argument before the call.
  const Callback callback = std::move(callback_);  // which may delete this
  callback(error, error ? "" : composition_->id);
}

}  // namespace qx
