#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "entity/mail_meta.h"

namespace storage {
class MailMetaProvider;
}

namespace ui {

// The rows that a long list has in the store and that are not listed yet, the newest first. Of each only its face is
// known, so that the scroll bar can span them all, and every row has its place before anybody sees it.
class UnlistedRows final {
 public:
  struct Row {
    int64_t time = 0, mail = 0;  // of its face
  };
  struct Span {  // of a page that was listed: newer than `oldest`, or as old, and older than `before` (0: the newest)
    int64_t before = 0, oldest = 0;
    bool Contains(int64_t time) const { return time >= oldest && (before == 0 || time < before); }
  };

  UnlistedRows() = default;
  explicit UnlistedRows(std::vector<Row> rows) : rows_(std::move(rows)) {}
  bool empty() const { return rows_.empty(); }
  int size() const { return static_cast<int>(rows_.size()); }
  const Row& operator[](int index) const { return rows_[index]; }
  int CountBefore(int64_t time) const;  // newer ones, and those of the same time

  void Drop(const entity::MailMetas& listed);
  // True: there were some.
  bool Drop(const Span& listed);
  bool Drop(const std::unordered_set<int64_t>& mails);  // that have gone

 private:
  std::vector<Row> rows_;
};

// Reads them in parts, so that others need not wait. QX_DB.
class RowReader final {
 public:
  // gather: what MailModel::MakeGather gives, as a name for each row that gathers a mail; "": none does.
  using Gather = std::function<std::string(const entity::MailMeta& mail)>;
  RowReader(std::string mailbox, int filter, bool conversations, Gather gather)
      : mailbox_(std::move(mailbox)), filter_(filter), conversations_(conversations), gather_(std::move(gather)) {}
  bool ReadPart(storage::MailMetaProvider* provider);  // false: that was the last one
  std::vector<UnlistedRows::Row> TakeRows() { return std::move(rows_); }
  const std::vector<int64_t>& gathered() const { return gathered_; }  // mails that share a row by a rule

 private:
  const std::string mailbox_;
  const int filter_;
  const bool conversations_;
  const Gather gather_;
  int64_t before_ = 0;
  std::unordered_set<size_t> known_;  // hashes of names: conversations, and what gathers
  std::vector<UnlistedRows::Row> rows_;
  std::vector<int64_t> gathered_;
};

}  // namespace ui
