#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "entity/mail_meta.h"

namespace storage {
class MatchExpression;
}

namespace cache {

enum SearchPurpose : int { kSearchBox = 0, kCorrespondence = 1 };  // the mails exchanged with somebody
enum SearchRange : int { kAllAccounts = 0, kOneAccount = 1, kOneMailbox = 2 };

// What the user searches for.
struct SearchMailCondition {
  int purpose = kSearchBox;
  std::string text;                                            // what stands at the caret of the search box
  std::string keyword;                                         // the whole search text
  std::vector<std::string> keywords;                           // its words, each once
  int scope = 0;                                               // storage::SearchScope
  std::shared_ptr<const storage::MatchExpression> expression;  // null: finds nothing
  int range = kAllAccounts;
  int64_t account_id = 0;
  std::string mailbox_id;
};

// A piece of text that a list shows; what was searched for is highlighted.
struct SearchTextPiece {
  std::string text;
  bool highlighted = false;
};

// One found mail or contact.
struct SearchResultEntity {
  int64_t account_id = 0, mail_id = 0;
  int64_t rank = 0;  // received date; the newest come first
  entity::MailMetaPtr meta;
  int64_t send_state = 0;        // as in MailListEntry
  bool content_ready = true;     // likewise
  int matched_field = 0;         // 0 From, 1 To, 2 Cc, 3 Bcc
  bool address_matched = false;  // false: the name did
  std::string name, address;     // who matched
  std::vector<SearchTextPiece> person, subject, content, attachment;
};
using SearchResultPtr = std::shared_ptr<SearchResultEntity>;
using SearchResults = std::vector<SearchResultPtr>;

// The current search and what it has found. All lists are by mail id.
class SearchMailCache {
 public:
  void SetCondition(const SearchMailCondition& condition) { condition_ = condition; }
  const SearchMailCondition& GetCondition() const { return condition_; }

  SearchResultPtr FindResult(const MailId& id) const;  // null: none
  void AddResults(const SearchResults& results);       // one that is there stays as it is
  void RemoveResults(const std::vector<MailId>& ids);
  void Clear() { results_.clear(); }  // the condition stays

 private:
  std::map<MailId, SearchResultPtr> results_;
  SearchMailCondition condition_;
};

}  // namespace cache
