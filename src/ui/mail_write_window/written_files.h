#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "entity/account.h"
#include "entity/mail_attachment.h"

namespace ui {

// The files of a mail that is being written: one record for each, which says where it is. The page knows a file by the
// id with which it entered the mail, below 0 for a local one. The stored draft has a copy of it with an id of its own,
// which is remembered, so that the next saving writes no file again. UI thread.
class WrittenFiles {
 public:
  using Key = std::pair<int64_t, int64_t>;  // account and id as the page names them; account 0 for a local file
  using Attachments = std::vector<entity::MailAttachmentPtr>;
  static Key KeyOf(const entity::MailAttachment& file);

  Attachments GetAll() const;     // of the mail, in its order
  Attachments GetComing() const;  // listed ones that the page may not have got
  bool IsMissing(const entity::MailAttachment& file, entity::AccountKind kind) const;

  void Add(const entity::MailAttachmentPtr& file);  // it is on its way to the page
  void TakeSource(const Attachments& files);        // in place of what came from another mail
  void RemoveListed(const std::set<int64_t>& ids);

  // What the page shows: listed files by id, pictures with their ids in the mail. One that has left the text may come
  // back, so it is kept.
  bool Knows(const Key& picture) const;
  void TakeShown(const std::set<int64_t>& listed, const std::map<Key, std::string>& pictures, const Attachments& added);

  // Copies for the store: as the draft has them already, or as new ones.
  void PrepareForStoring(int64_t account, const Attachments& copies) const;
  std::vector<Key> GetKeys() const;
  void DidStore(const std::vector<Key>& keys, const Attachments& stored);  // `keys`: of then
  void BecomeStored(int64_t account);  // for a page that is made anew: the draft's files are there for longer

  void Hold();  // all that is stored may go: each file gets a place of its own
  void ChangeAccount(entity::AccountKind kind);

 private:
  struct Copy {
    int64_t id = 0;
    std::string path;
    uint64_t size = 0;
  };
  struct File {
    enum State { kComing, kInMail, kCut };  // to the page; out of the text
    entity::MailAttachmentPtr data;
    State state = kInMail;
    std::optional<Copy> copy;  // in the stored draft
  };
  File* Find(const Key& key);
  static bool TakeAside(File* file);  // false: it stays where it is
  static void Become(const Copy& copy, int64_t account, entity::MailAttachment* file);

  std::vector<File> files_;
};

}  // namespace ui
