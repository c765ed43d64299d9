#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/import/index_file.h"
#include "entity/mail.h"
#include "platform/files/file.h"

namespace migration {

// The messages of a folder: "in.mbox", "in.mbox_ext1" and so on. Large attachments lie in files of their own, which the
// messages name; they become parts of the mails again. Any thread, one at a time.
class MboxFile {
 public:
  // account_folder: where the files lie. receive_folder: gets the attachments.
  MboxFile(entity::AccountKey account, std::string account_folder, std::string receive_folder)
      : account_(account), account_folder_(std::move(account_folder)), receive_folder_(std::move(receive_folder)) {}

  bool Open(const std::string& name);
  struct Message {
    std::shared_ptr<entity::Mail> mail;   // null: it cannot be read
    bool cannot_write = false;            // because its attachments find no place
    std::vector<std::string> lost_files;  // as the message names them
  };
  Message ReadMail(const IndexEntry& entry) const;
  bool Holds(const IndexEntry& entry) const;  // its place is one
  // What lies there though the index does not know it: it was cut off or damaged, or is older than these files. Also
  // what is left of damaged messages.
  std::vector<IndexEntry> FindUnlisted(uint64_t begin, uint64_t end, const std::function<bool()>& stop) const;
  // For an entry that lies about the size: where a message begins there, it is that one, which ends before `next`.
  bool FindSize(IndexEntry* entry, uint64_t next) const;

 private:
  std::shared_ptr<const std::string> ReadMessage(const IndexEntry& entry) const;

  const entity::AccountKey account_;
  const std::string account_folder_, receive_folder_;
  std::vector<std::unique_ptr<platform::File>> files_;
};

// In bytes; 0: the folder never had mails. Name as for Open.
int64_t MeasureMessages(const std::string& account_folder, const std::string& name);

// The file of an attachment that a message's header names. Anybody can write such a header, so only the account's own
// folders of attachments are looked into. "": there is none.
std::string FindAttachmentFile(const std::string& account_folder, std::string_view header);

}  // namespace migration
