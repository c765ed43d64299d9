#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "entity/mail.h"
#include "entity/mail_address.h"
#include "entity/mail_meta.h"
#include "entity/search_hit.h"

namespace storage {

class Connection2;
class MatchExpression;

// The account's side of the index. QX_DB; callbacks run there, too, exactly once.
class SearchProvider {
 public:
  SearchProvider(entity::AccountKey account, Connection2* connection);
  bool Initialize();

  // Queue mails for indexing or removal, inside the running transaction. `indexed` runs when
  // the index is written.
  bool IndexMails(const std::vector<entity::MailPtr>& mails, std::function<void()> indexed = {});
  bool IndexMailMetas(const entity::MailMetas& metas, std::function<void()> indexed = {});
  bool AddMail(const entity::MailPtr& mail);
  bool DeleteMail(int64_t mail_id);
  bool DeleteMails(const std::vector<int64_t>& mail_ids);
  bool DeleteByTable(const std::string& table, const std::string& column);  // ids in that column

  using IdsCallback = std::function<void(std::vector<std::pair<int64_t, int64_t>> ids_and_ranks)>;
  using HitsCallback = std::function<void(std::vector<qx::SearchMailHit> hits)>;
  // All mails that match, newest first, without limit.
  void SearchMailIds(const MatchExpression& expression, IdsCallback callback);
  // A page with what matched in it.
  void Search(const MatchExpression& expression, int limit, int offset, HitsCallback callback);
  void SearchInScope(const MatchExpression& expression, std::set<int64_t> mail_ids, HitsCallback callback);
};
SearchProvider* GetSearchProvider(int64_t account_id);

// scope: 0 everything, 1 people, 2 senders, 3 recipients, 4 subject, 5 body, 6 subject and body,
// 7 attachment names. The words are prefixes and joined with AND. words must not be empty.
MatchExpression MatchInScope(int scope, const std::vector<std::string>& words);
MatchExpression MatchAnySender(const std::vector<std::string>& addresses);
MatchExpression MatchSentToAny(const std::vector<std::string>& recipients, const std::set<std::string>& senders);

}  // namespace storage
