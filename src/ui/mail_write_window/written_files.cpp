/*
 * Keeps a record of where each file of a mail being written lies, between the page, the stored
 * draft and a place of its own on disk. Files enter through Add, TakeSource and TakeShown, and
 * TakeShown sets their states by what the page displays. For a saving, GetKeys notes the files in
 * their order, and DidStore later pairs those keys with the stored copies. BecomeStored turns the
 * remembered copies into the files themselves, while Hold and ChangeAccount end the tie to them.
 */
#include "ui/mail_write_window/written_files.h"

#include <algorithm>
#include <filesystem>

#include "entity/account_traits.h"
#include "entity/attachment_file.h"
#include "entity/part_kinds.h"
#include "platform/files/files.h"
#include "platform/files/many_files.h"
#include "platform/files/path.h"
#include "shared/paths.h"

namespace ui {

// Local ids need no account, so id -3 under account 7 gives {0, -3} and still matches when
// account_id changes; id 42 there gives {7, 42}.
WrittenFiles::Key WrittenFiles::KeyOf(const entity::MailAttachment& file) {
  return {file.LocalId < 0 ? 0 : file.account_id, file.LocalId};
}

WrittenFiles::File* WrittenFiles::Find(const Key& key) {
  const auto found = std::ranges::find(files_, key, [](const File& file) { return KeyOf(*file.data); });
  return found == files_.end() ? nullptr : &*found;
}

WrittenFiles::Attachments WrittenFiles::GetAll() const {
  Attachments all;
  for (const File& file : files_) {
    if (file.state != File::kCut) all.push_back(file.data);
  }
  return all;
}

WrittenFiles::Attachments WrittenFiles::GetComing() const {
  Attachments coming;
  for (const File& file : files_) {
    if (file.state == File::kComing && file.data->AttachmentType == entity::kListedFile) coming.push_back(file.data);
  }
  return coming;
}

bool WrittenFiles::IsMissing(const entity::MailAttachment& file, entity::AccountKind kind) const {
  // Three ways not to be missing: the server has it and this kind of account reuses files, the
  // draft's copy is still on disk, or the file itself is there, which for ids from 0 up
  // HasWholeFile decides.
  const bool is_on_server = entity::TraitsOf(kind).reuses_files && file.LocalId > 0 && file.LocalPath.empty();
  const auto own = std::ranges::find(files_, KeyOf(file), [](const File& one) { return KeyOf(*one.data); });
  const bool has_copy = own != files_.end() && own->copy && platform::PathExists(own->copy->path);
  if (is_on_server || has_copy) return false;
  return !(file.LocalId < 0 ? platform::PathExists(file.LocalPath) : entity::HasWholeFile(file));
}

void WrittenFiles::Add(const entity::MailAttachmentPtr& file) {
  files_.push_back({.data = file, .state = File::kComing});
}

void WrittenFiles::TakeSource(const Attachments& files) {
  // Local files stay, behind the new ones: ids [5, -1, 6, -2] with source files [8, 9] become [8,
  // 9, -1, -2].
  std::erase_if(files_, [](const File& file) { return file.data->LocalId >= 0; });
  std::vector<File> all;
  for (const entity::MailAttachmentPtr& file : files) all.push_back({.data = file});
  files_.insert(files_.begin(), all.begin(), all.end());
}

void WrittenFiles::RemoveListed(const std::set<int64_t>& ids) {
  std::erase_if(files_, [&](const File& file) {
    return file.data->AttachmentType != entity::kInlineFile && ids.contains(file.data->LocalId);
  });
}

bool WrittenFiles::Knows(const Key& picture) const {
  return std::ranges::any_of(files_, [&](const File& file) {
    return file.data->AttachmentType == entity::kInlineFile && KeyOf(*file.data) == picture;
  });
}

void WrittenFiles::TakeShown(const std::set<int64_t>& listed, const std::map<Key, std::string>& pictures,
                             const Attachments& added) {
  std::vector<File> kept;
  for (File& file : files_) {
    const bool is_picture = file.data->AttachmentType == entity::kInlineFile;
    // Pictures with a content id are sought by key, the others by id. A cut picture that shows
    // again becomes kInMail here.
    const bool is_shown = is_picture && !file.data->ContentId.empty() ? pictures.contains(KeyOf(*file.data))
                                                                      : listed.contains(file.data->LocalId);
    if (is_shown) {
      file.state = File::kInMail;
    } else if (is_picture && file.state != File::kCut) {
      // Who moves a picture cuts it out first, and the saved draft loses its file then.
      file.state = File::kCut;
      if (!TakeAside(&file)) continue;
    } else if (!is_picture && file.state != File::kComing) {
      continue;  // but the page may have answered before it got a file that was added meanwhile
    }
    kept.push_back(std::move(file));
  }
  files_ = std::move(kept);
  for (const entity::MailAttachmentPtr& file : added) files_.push_back({.data = file});
  // After the new files are in, so that their pictures get their ids in the mail as well.
  for (const File& file : files_) {
    const auto picture = pictures.find(KeyOf(*file.data));
    if (picture != pictures.end()) file.data->ContentId = picture->second;
  }
}

void WrittenFiles::Become(const Copy& copy, int64_t account, entity::MailAttachment* file) {
  file->account_id = account;
  file->LocalId = copy.id;
  file->LocalPath = copy.path;
  if (!file->LocalPath.empty()) file->Size = file->TransferredSize = copy.size;
}

// Changes the files in `copies`, not the records. One that the draft has already takes the id and
// path of that copy. Else a local or foreign one gets id 0: for account 7, {0, -3} and {4, 42}
// become 0, while {7, 42} keeps 42.
void WrittenFiles::PrepareForStoring(int64_t account, const Attachments& copies) const {
  for (const entity::MailAttachmentPtr& file : copies) {
    const auto own = std::ranges::find(files_, KeyOf(*file), [](const File& one) { return KeyOf(*one.data); });
    if (own != files_.end() && own->copy) {
      Become(*own->copy, account, file.get());
      continue;
    }
    if (file->LocalId < 0 || file->account_id != account) file->LocalId = 0;
    file->account_id = account;
  }
}

std::vector<WrittenFiles::Key> WrittenFiles::GetKeys() const {
  std::vector<Key> keys;
  for (const entity::MailAttachmentPtr& file : GetAll()) keys.push_back(KeyOf(*file));
  return keys;
}

void WrittenFiles::DidStore(const std::vector<Key>& keys, const Attachments& stored) {
  // Keys and stored files are matched by position, so with unequal counts nothing can be paired
  // and the old copies stay remembered.
  if (stored.size() != keys.size()) return;
  for (File& file : files_) file.copy.reset();
  for (size_t i = 0; i < keys.size(); ++i) {
    const entity::MailAttachment& copy = *stored[i];
    File* const own = Find(keys[i]);
    // It was not there, or the disk is full: the next saving looks again.
    if (!own || (copy.LocalPath.empty() && !own->data->LocalPath.empty())) continue;
    own->copy = {copy.LocalId, copy.LocalPath, copy.Size};
  }
}

void WrittenFiles::BecomeStored(int64_t account) {
  for (File& file : files_) {
    if (!file.copy || file.state == File::kCut) continue;
    // Done in place, so that from here on KeyOf gives the draft's id.
    Become(*std::exchange(file.copy, {}), account, file.data.get());
    file.state = File::kInMail;
  }
}

// Takes the draft's copy before the file's own path, and leaves the record as it was unless the
// link or copy succeeds. The data is cloned before its path changes, so that other holders of the
// old object do not see the new path.
bool WrittenFiles::TakeAside(File* file) {
  std::error_code error;
  const std::string from =  // of a link the file that it names
      std::filesystem::canonical(file->copy ? file->copy->path : file->data->LocalPath, error);
  const std::string folder = platform::CreateTemporaryFolder(shared::GetPath(shared::paths::DIR_TMP), "kept");
  const std::string copy = platform::JoinPath(folder, "file");
  if (from.empty() || folder.empty() || !platform::LinkOrCopyFile(from, copy)) return false;
  file->data = file->data->Clone();
  file->data->LocalPath = copy;
  if (file->copy) file->data->Size = file->data->TransferredSize = file->copy->size;
  return true;
}

void WrittenFiles::Hold() {
  for (File& file : files_) {
    if (TakeAside(&file)) file.copy.reset();  // else a page that is lost would lead back to the old one
  }
}

void WrittenFiles::ChangeAccount(entity::AccountKind kind) {
  for (File& file : files_) {
    const entity::MailAttachmentPtr converted = entity::CreateMailAttachmentForAccountType(kind);
    *converted = *file.data;
    file.data = converted;
    // Who has attached a file may have deleted it since.
    if (!platform::PathExists(file.data->LocalPath)) TakeAside(&file);
    // Not before TakeAside, which takes the file from this copy.
    file.copy.reset();
  }
}

}  // namespace ui
