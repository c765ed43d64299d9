#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "engine/import/mbox_file.h"
#include "engine/import/migration_context.h"
#include "entity/mail.h"
#include "entity/mailbox.h"

namespace migration {

// Up to where the mails of a folder were read. Between two runs the user may have worked with the earlier client, and
// mails are gone there: so it is not their number that counts, but the last one's second, and how many of it were read.
struct ReadMark {
  size_t position = 0;
  std::optional<std::pair<int32_t, int32_t>> last;
};

// Mails that are stored together.
struct MailBatch {
  std::vector<std::shared_ptr<entity::Mail>> mails;
  ReadMark mark;                                // behind them
  size_t count = 0;                             // of the mails that were looked at
  std::vector<Loss> losses;                     // of what could not be read
  std::vector<std::string> lost_uids;           // theirs: the server may still have the mails
  std::set<const entity::Mail*> bare;           // not all of them was here
  std::set<const entity::Mail*> without_files;  // some attachments were out of reach
  bool cannot_write = false;                    // there is no place for attachments: nothing of this counts
  int64_t bytes = 0;                            // of the messages

  void Append(MailBatch next);  // the one that was read behind this
};

// Of some mails the earlier product had only the header; their server has the rest.
bool IsHere(const AccountRecord& account, const IndexEntry& entry);

// Reads the mails of one folder of the earlier product, the oldest first, as they are to be stored. What interrupts an
// import remembers a position among them, so they come in the same order each time. The import's thread.
class MailLoader {
 public:
  // kBesideServer: what the server has is here already. kBeforeServer: it is still to come.
  enum Purpose { kLocal, kBesideServer, kBeforeServer };
  MailLoader(const AccountRecord& account, const entity::Mailbox& target, int32_t folder, Purpose purpose);

  // False: there are no such files. stop: where the index is damaged, it may take long to find what it does not name.
  bool Open(const ReadMark& mark, const std::function<bool()>& stop);
  // An empty one at the end. `stop` is asked before each mail.
  static constexpr size_t kMostMails = 100;
  MailBatch ReadBatch(const std::function<bool()>& stop, size_t most = kMostMails);
  void StepBack(size_t count) { position_ -= count; }  // these are to be read again
  // Known once it is open. Ids of the server; and whether a mail is lost that does not tell its own.
  std::set<std::string> GetUids() const;
  bool has_nameless_loss() const { return has_nameless_loss_; }

 private:
  struct Listing;
  void ReadIndex(IndexFile* index, const std::function<bool()>& stop);
  Listing ReadEntries(IndexFile* index);
  void FollowBroken(Listing* listing, const std::function<bool()>& stop);
  void FindUnlisted(const Listing& listing, const std::function<bool()>& stop);
  void AddUnlisted(std::vector<IndexEntry> unlisted, int32_t id, size_t named);
  size_t FindPlace(const ReadMark& mark) const;
  ReadMark MakeMark() const;
  void Complete(const IndexEntry& entry, const std::shared_ptr<entity::Mail>& mail) const;
  Loss MakeLoss(Loss::Kind kind, std::string name, const IndexEntry& entry) const;

  const AccountRecord account_;
  const entity::Mailbox target_;
  const std::string name_;  // of its files
  const Purpose purpose_;
  const bool was_on_server_;  // which has yet to say where its mails lie today
  const std::string folder_;  // of the account
  MboxFile messages_;
  std::vector<IndexEntry> entries_;
  std::vector<Loss> damaged_;
  size_t position_ = 0;
  bool has_nameless_loss_ = false;
};

}  // namespace migration
