/*
 * Holds the state of one mail while it is written: its files, its text and the keys of its drafts.
 * The page's content comes in through SetContent and PutContent, which settle the pictures and
 * replace the HTML body. SaveDraft and SwitchAccount then store a copy and, when the answer comes,
 * take over the new ids. `files_` is the source of the attachment list, so changes to it are
 * followed by UpdateFiles. `association_` names the drafts by which later savings and the cleaning
 * find what was stored.
 */
#include "ui/mail_write_window/mail_write_controller.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include "engine/pages/harmful_mails.h"
#include "engine/pages/mail_virtual_part_mapper.h"
#include "engine/sending/mail_send_service.h"
#include "entity/attachment_file.h"
#include "entity/attachment_scanners.h"
#include "entity/part_kinds.h"
#include "entity/send_state.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "platform/files/many_files.h"
#include "platform/files/path.h"
#include "platform/system/shell.h"
#include "protocol/mime/header_text.h"
#include "protocol/mime/message_header.h"
#include "protocol/mime/part.h"
#include "shared/address_text.h"
#include "shared/paths.h"
#include "shared/scheme_url.h"
#include "shared/thread_manager.h"
#include "storage/mail/attachment_provider.h"
#include "ui/base/clipboard_util.h"
#include "ui/base/sys_setting.h"
#include "ui/mail_write_window/mail_subject.h"
#include "ui/utils/embedded_pictures.h"
#include "ui/webview/copied_pictures.h"

namespace ui {
namespace {

// Null: it cannot be read. `may_be_gone`: then there is one without a file, which the user hears of when he sends.
entity::MailAttachmentPtr MakeFile(entity::AccountKey account, const std::string& path, int type,
                                   bool may_be_gone = false) {
  const entity::MailAttachmentPtr file = entity::CreateMailAttachmentForAccountType(account.kind);
  platform::File opened;
  const bool is_there = opened.Open(path, platform::File::kRead);
  // No record for this kind of account also gives null, even when the file may be gone.
  if (!file || !(is_there || may_be_gone)) return nullptr;
  file->account_id = account.id;
  file->AttachmentType = type;
  if (is_there) file->Size = file->TransferredSize = static_cast<uint64_t>(opened.size());
  file->Name = platform::NameOf(path);
  file->ContentType = platform::GetMimeType(platform::ExtensionOf(path));
  file->LocalPath = path;
  // The mapper's id becomes the file's own, so the page and the mapper speak of the same file.
  file->LocalId = qx::MailVirtualPartMapper::GetInstance()->AddPath(path);
  if (type == entity::kInlineFile) file->ContentId = shared::MakeFakeMailAddress();
  return file;
}

// As a record of this account's kind; its own id stays, since the page knows it.
entity::MailAttachmentPtr Convert(const entity::MailAttachment& file, entity::AccountKind kind) {
  const entity::MailAttachmentPtr converted = entity::CreateMailAttachmentForAccountType(kind);
  if (converted) *converted = file;
  return converted;
}

// Of an attached mail, whose file may have lost letters and the end of it. "": it is none.
std::string ReadMailSubject(const entity::MailAttachment& file) {
  constexpr int64_t kMostHeader = 256 << 10;
  platform::File opened;
  if (!platform::EqualsIgnoringCase(platform::ExtensionOf(file.Name), ".eml") ||
      !opened.Open(file.LocalPath, platform::File::kRead)) {
    return "";
  }
  // Only the first 256 KB are read, enough for the header without loading a large mail; a failed
  // read gives an empty text.
  std::string text(std::clamp<int64_t>(opened.size(), 0, kMostHeader), '\0');
  text.resize(std::max<int64_t>(opened.ReadAt(0, text.data(), static_cast<int64_t>(text.size())), 0));
  mime::MessageHeader header;
  header.Parse(text);
  // The charset found in the mail's parts helps to decode a subject that does not name its own.
  return mime::DecodeHeaderText(header.Get("Subject"), mime::FindTextCharset(mime::ParseStructure(text)));
}

}  // namespace

// An automatic draft alone does not end this state, for `auto_draft` is not asked; a manual draft,
// or a reference to another mail, does.
bool MailWriteController::IsNewMail() const {
  return source_mailbox_ != entity::kOutbox && source_mailbox_ != entity::kLocalDrafts &&
         association_.draft.mail_id == 0 && association_.type == entity::kNoReference;
}

// True for the edited mail and for both of its drafts, since each is a stored form of what stands
// in this window.
bool MailWriteController::Writes(const entity::MailKey& mail) const {
  const bool is_source = type_ == MailWriteType::Edit && source_ && source_->meta->key() == mail;
  return is_source || association_.draft == mail || association_.auto_draft == mail;
}

std::string MailWriteController::MakeSubject(std::string_view source) const {
  return ui::MakeSubject(type_, source, UseEnglishPrefix());
}

// The user's setting decides if it names a language. Else the source does: "Plan 7" gives English,
// and a mail without a source gets Chinese.
bool MailWriteController::UseEnglishPrefix() const {
  constexpr int kChinese = 1, kEnglish = 2;
  const int language = GetSysSettingConfig().PrefixLan;
  if (language == kEnglish || language == kChinese) return language == kEnglish;
  return source_ && IsLatinSubject(source_->meta->Subject);
}

entity::MailAttachmentPtr MailWriteController::AddAttachment(const std::string& path, int type) {
  const entity::MailAttachmentPtr file = MakeFile(account(), path, type);
  if (!file) return nullptr;
  files_.Add(file);
  UpdateFiles();
  return file;
}

void MailWriteController::RemoveAttachments(const std::set<int64_t>& ids) {
  files_.RemoveListed(ids);
  std::erase_if(mail_->huge_attachments, [&](const auto& file) { return ids.contains(file->LocalId); });
  // Ids without an upload are harmless here: Stop finds nothing to remove for them.
  for (const int64_t id : ids) uploads_.Stop(id);
  UpdateFiles();
}

// Copies the list from `files_` into the mail. Without this after a change, the size, the subject
// and the stored copies would be made from the old list.
void MailWriteController::UpdateFiles() {
  mail_->attachments = files_.GetAll();
  mail_->UpdateHasAttachments();
}

// Pictures within the text count too, as they travel with the mail. Huge files do not, being kept
// in a list of their own.
int64_t MailWriteController::GetAttachmentTotal() const {
  int64_t total = 0;
  for (const entity::MailAttachmentPtr& file : mail_->attachments) total += static_cast<int64_t>(file->Size);
  return total;
}

// Pictures within the text are no attachments in this sense, but huge files are.
bool MailWriteController::HasNoAttachment() const {
  return mail_->huge_attachments.empty() && std::ranges::none_of(mail_->attachments, [](const auto& file) {
           return file->AttachmentType == entity::kListedFile;
         });
}

// Suggests a subject from the first listed file, or from the first huge one if none is listed. An
// attached mail lends its own subject; any other file its name without the extension, so
// "report.pdf" gives "report".
std::string MailWriteController::GetAttachmentSubject() const {
  const auto& files = mail_->attachments;
  const auto& huge = mail_->huge_attachments;
  const auto first = std::ranges::find(files, entity::kListedFile, &entity::MailAttachment::AttachmentType);
  if (first == files.end() && huge.empty()) return "";
  if (std::string subject = first != files.end() ? ReadMailSubject(**first) : ""; !subject.empty()) return subject;
  const std::string& name = first != files.end() ? (*first)->Name : huge.front()->Name;
  return name.substr(0, name.size() - platform::ExtensionOf(name).size());
}

// The page keeps an embedded picture as it is, so each of them gets its file once.
std::string MailWriteController::GetPictureAddress(std::string_view embedded) {
  std::string& address = embedded_[std::hash<std::string_view>()(embedded)];
  if (!address.empty()) return address;
  const std::string path = WriteEmbeddedPicture(embedded);
  // The entry stays empty, so the next call tries to write the picture again.
  if (path.empty()) return std::string(embedded);
  const int64_t id = qx::MailVirtualPartMapper::GetInstance()->AddPath(path);
  return address = qx::MakeSchemeResourceUrl(qx::SchemeUrlKind::kVirtualPart, 0, id, platform::NameOf(path));
}

// Gives the address under which the page may show a pasted picture, or "" if it may not. Embedded
// data and outside addresses are first written to a file; an address of our own must pass the
// checks below.
std::string MailWriteController::TakePicture(const std::string& url) {
  if (url.starts_with("data:")) {
    const std::string address = GetPictureAddress(url);
    // GetPictureAddress returns its input when no file could be written, and that counts as a
    // failure here.
    return address == url ? "" : address;
  }
  if (const std::optional<qx::SchemeUrl> own = qx::ParseSchemeUrl(url)) {
    if (own->kind == qx::SchemeUrlKind::kVirtualPart) return url;  // nobody else can know it
    if (own->kind != qx::SchemeUrlKind::kMailPart) return "";
    const WrittenFiles::Key key{own->account_id, own->id};
    // A picture copied in this program is remembered first, so that MayShow accepts it now and
    // again in SetContent.
    if (WasCopiedHere(url)) pictures_.insert(key);
    return MayShow(key) ? url : "";
  }
  const std::string path = SaveClipboardPicture(url);
  if (path.empty()) return "";
  const int64_t id = qx::MailVirtualPartMapper::GetInstance()->AddPath(path);
  return qx::MakeSchemeResourceUrl(qx::SchemeUrlKind::kVirtualPart, 0, id, platform::NameOf(path));
}

bool MailWriteController::MayShow(const WrittenFiles::Key& picture) const {
  return files_.Knows(picture) || pictures_.contains(picture);
}

// Sorts the pictures of the text into those already known, local files that need a record, and
// those of other mails, which are read from the database. `done` may therefore be called before
// this returns or later, and the mail is changed only once all files are at hand.
void MailWriteController::SetContent(EditorContent content, Callback done) {
  ReplaceEmbeddedPictures(&content.html, [this](std::string_view url) { return GetPictureAddress(url); });
  shared::InlineImageCidScanner scanner(&content.html, mail_->attachments);
  const std::map<WrittenFiles::Key, std::string>& pictures = scanner.content_ids();
  std::vector<entity::MailAttachmentPtr> added;
  std::vector<WrittenFiles::Key> elsewhere;
  for (const auto& [key, id] : pictures) {
    if (files_.Knows(key)) continue;
    // Account 0 marks a local file known to the mapper, as in the addresses that GetPictureAddress
    // makes. Other keys belong to stored mails and are taken only if MayShow agrees.
    if (key.first != 0) {
      if (MayShow(key)) elsewhere.push_back(key);
      continue;
    }
    std::string path;
    if (!qx::MailVirtualPartMapper::GetInstance()->GetPath(key.second, &path)) continue;
    // A file that has vanished still gets a record here, so that the picture is not lost without a
    // word.
    const entity::MailAttachmentPtr file = MakeFile(account(), path, entity::kInlineFile, true);
    if (!file) return done(false);
    // MakeFile has set the id that AddPath gave; the page's address carries this one, and the two
    // must agree.
    file->LocalId = key.second;
    added.push_back(file);
  }
  if (elsewhere.empty()) {
    PutContent(content, content.html, pictures, added);
    return done(true);
  }
  // Pasted from another mail.
  const auto read = [elsewhere] {
    std::vector<entity::MailAttachmentPtr> files;
    for (const auto& [account, id] : elsewhere) files.push_back(storage::GetMailAttachments(account, id));
    return files;
  };
  // The database is read on its own thread. `pictures` belongs to the local scanner, so the
  // callback takes a copy of it.
  shared::PostTaskForResult(
      shared::QX_DB, read,
      ToWeakCallback([=, this, pictures = pictures](const std::vector<entity::MailAttachmentPtr>& files) {
        std::vector<entity::MailAttachmentPtr> all = added;
        for (const entity::MailAttachmentPtr& file : files) {
          if (!file || !file->ContentType.starts_with("image/")) continue;  // a gap: nobody has it
          // The other mail may be of another kind of account, so its record is converted, and it
          // becomes an inline file whatever it was there.
          all.push_back(Convert(*file, account().kind));
          all.back()->AttachmentType = entity::kInlineFile;
        }
        PutContent(content, content.html, pictures, all);
        done(true);
      }));
}

void MailWriteController::HoldFiles() {
  files_.Hold();
  UpdateFiles();
}

void MailWriteController::PutContent(const EditorContent& content, std::string html,
                                     const std::map<WrittenFiles::Key, std::string>& pictures,
                                     const std::vector<entity::MailAttachmentPtr>& added) {
  // Remembered before TakeShown may drop some of them: a picture that returns to the text, as
  // after an undo, is then still accepted by MayShow.
  for (const WrittenFiles::Key& key : files_.GetKeys()) pictures_.insert(key);
  files_.TakeShown(content.attachments, pictures, added);
  // One that was added here goes when the page says so: it may have answered before it got the file.
  std::erase_if(mail_->huge_attachments, [&](const auto& file) {
    const auto* const huge = dynamic_cast<const entity::HugeMailAttachment*>(file.get());
    return !(huge && huge->upload) && !content.attachments.contains(file->LocalId);
  });
  UpdateFiles();
  content.mentions.empty() ? mail_->meta->ClearAts() : mail_->meta->SetAts(content.mentions);

  // The page edits only the text, so a calendar body has to survive. The new HTML body goes in
  // front of it.
  std::erase_if(mail_->contents, [](const auto& text) { return text->ContentType != entity::kCalendarBody; });
  const entity::MailContentPtr text = entity::CreateMailContentForAccountType(account().kind);
  text->ContentType = entity::kHtmlBody;
  text->OrigBody = std::make_shared<std::string>(std::move(html));
  mail_->contents.insert(mail_->contents.begin(), text);
  // From here on there is content of the page's own, which GoBackToLastRead and LeaveLayout ask
  // for.
  was_read_ = true;
}

// Storing works on a copy, so that preparing the files and dropping huge links do not touch the
// mail still being written.
std::shared_ptr<entity::Mail> MailWriteController::CopyForStoring(bool with_unfinished) const {
  auto copy = std::make_shared<entity::Mail>();
  copy->CopyFrom(*mail_);
  files_.PrepareForStoring(account().id, copy->attachments);
  KeepHugeLinks(copy.get(), with_unfinished);
  return copy;
}

// Stores a copy and, on success, notes its key as the automatic or the manual draft, so that the
// next saving knows its predecessor. Only a manual one ends a scheduled delivery and gets the
// present time as its date.
void MailWriteController::SaveDraft(bool automatic, Callback saved) {
  const std::shared_ptr<entity::Mail> copy = CopyForStoring(automatic);
  if (!automatic) {
    copy->meta->SetScheduleDelivery(false);
    copy->meta->OrigDate = copy->meta->ReceivedDate = platform::NowMs();
  }
  LOG(INFO) << "SaveDraftMail " << (automatic ? "Do auto save" : "Do manual save");
  const qx::WriteMailCallback did_save =
      ToWeakCallback([=, this, keys = files_.GetKeys()](const entity::MailPtr& stored) {
        if (!stored) {
          LOG(ERROR) << "DidSaveDraftMail: save mail failed, is auto save: " << automatic;
          return saved(false);
        }
        if (stored->meta->account_id != account().id)
          return saved(false);  // which was removed meanwhile, with the draft
        (automatic ? association_.auto_draft : association_.draft) = stored->meta->key();
        // A mail of the outbox stays the one that this replaces.
        if (source_mailbox_ != entity::kOutbox) mail_->meta->LocalId = stored->meta->LocalId;
        mail_->meta->MessageId = stored->meta->MessageId;
        files_.DidStore(keys, stored->attachments);
        saved(true);
      });
  // This outer callback holds the flag itself and not `this`, so that a draft stored after the
  // user gave up is cleaned even if the controller has gone.
  qx::SaveDraft(automatic, copy, association_, [=, unwanted = unwanted_](const entity::MailPtr& stored) {
    // The user gave the mail up while it was written to the disk.
    if (stored && automatic && *unwanted) qx::CleanWriteMail(stored->meta->account_id, stored->meta->LocalId, {});
    did_save(stored);
  });
}

// The files of the stored draft are there for longer than those that they were made of.
entity::MailPtr MailWriteController::GoBackToLastRead() {
  // Before the first PutContent there is nothing to go back to.
  if (!was_read_) return nullptr;
  files_.BecomeStored(account().id);
  UpdateFiles();
  auto copy = std::make_shared<entity::Mail>();
  copy->CopyFrom(*mail_);
  KeepHugeLinks(copy.get(), false);  // the page gets the others when it is ready
  return copy;
}

// Gives up the layout that the page cannot show and goes on as a new mail. `left` gets false if
// the layout came from another mail and nothing was read yet, else true, even when the draft could
// not be saved.
void MailWriteController::LeaveLayout(std::function<void(bool own)> left) {
  if (!was_read_ && type_ != MailWriteType::Edit) return left(false);  // it is that of another mail
  SaveDraft(false, ToWeakCallback([this, left = std::move(left)](bool saved) {
              // What cannot be stored now was saved by itself before, and the next start opens that.
              if (saved) qx::HarmfulMails::GetInstance()->Add(association_.draft);
              // Comes after the draft was noted as harmful, because BecomeNewMail clears its key.
              files_.BecomeStored(account().id);
              BecomeNewMail();
              left(true);
            }));
}

// Only a mail opened for editing brings its own stored layout back, so other types are not looked
// up.
bool MailWriteController::HasHarmfulLayout() const {
  return source_ && type_ == MailWriteType::Edit && qx::HarmfulMails::GetInstance()->Contains(source_->meta->key());
}

// Cuts the ties to the stored drafts, so that the next saving makes a new one and leaves the old
// as it is.
void MailWriteController::BecomeNewMail() {
  association_.draft = association_.auto_draft = {};
  source_mailbox_ = entity::kLocalDrafts;  // it is saved by itself, and by nobody else yet
  // Otherwise Writes would still claim the mail that was edited.
  if (type_ == MailWriteType::Edit) source_ = nullptr;
  // The account stays the same; this is called to clear the local and remote ids.
  TakeAccount(account());
  mail_->meta->MessageId.clear();
}

std::vector<entity::MailAttachmentPtr> MailWriteController::GetFilesOnTheirWay() const {
  return files_.GetComing();
}

// Has the mail stored under the other account first and changes this object only when that has
// worked. After a failure it still belongs to the old account.
void MailWriteController::SwitchAccount(entity::AccountKey account, Callback switched) {
  const entity::AccountKey old = this->account();
  qx::SwitchWriteMailAccount(CopyForStoring(), association_, old.id, account.id,
                             ToWeakCallback([=, this, keys = files_.GetKeys()](const entity::MailPtr& stored) {
                               if (!stored) return switched(false);
                               TakeAccount(account);
                               mail_->meta->LocalId = stored->meta->LocalId;
                               if (stored->meta->LocalId != 0) {  // else the next saving replaces the old one
                                 association_.auto_draft = stored->meta->key();
                                 // Follows TakeAccount, so the stored files meet records already
                                 // converted to the new kind.
                                 files_.DidStore(keys, stored->attachments);
                               }
                               switched(true);
                             }));
}

// Moves the mail in memory to an account and stores nothing. The ids are cleared because they name
// records of the old account, and files and texts are rebuilt as records of the new kind.
void MailWriteController::TakeAccount(entity::AccountKey account) {
  entity::MailMeta& meta = *mail_->meta;
  meta.account_id = account.id;
  meta.account_kind = account.kind;
  meta.LocalId = 0;
  meta.RemoteId.clear();
  meta.RoravReferenceInfo = nullptr;
  files_.ChangeAccount(account.kind);
  UpdateFiles();
  for (entity::MailContentPtr& text : mail_->contents) {
    const entity::MailContentPtr converted = entity::CreateMailContentForAccountType(account.kind);
    *converted = *text;
    // The loop variable is a reference, so this replaces the entry in the mail's list.
    text = converted;
  }
}

// Unlike SwitchAccount, this stores nothing and forgets the drafts along with any reference to
// another mail.
void MailWriteController::LeaveAccount(entity::AccountKey other) {
  TakeAccount(other);
  association_ = {};
}

void MailWriteController::CleanLocalDraft() {
  *unwanted_ = true;
  // Cleans the draft already known. One still being written has no key yet and is cleaned by
  // SaveDraft's callback, which sees the flag set above.
  const entity::MailKey draft = association_.auto_draft;
  if (draft.mail_id != 0) qx::CleanWriteMail(draft.account_id, draft.mail_id, {});
}

}  // namespace ui
