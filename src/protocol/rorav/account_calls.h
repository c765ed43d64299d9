#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "entity/settings.h"
#include "protocol/rorav/mail_call.h"

namespace rorav {

// What the server keeps for an account, what became of sent mails, and the search there: bodies and answers.

struct UserInfo {
  std::vector<entity::SenderEntry> senders;
  std::vector<entity::WebSignature> signatures;
  std::string default_sender, name_option, mobile_address, true_name, nick_name;
  int32_t display_sender = 0, id = 0;
};
bool ReadUserInfo(const std::string& json, ValueResult<UserInfo>* result);

std::string SetSenderNameBody(const std::string& uid, const entity::SenderEntry& sender);
bool ReadSenderNameAnswer(const std::string& json, ValueResult<bool>* result);

// Whether sent mails may be taken back.
struct WithdrawParam : MailRequestParam {
  std::optional<bool> allow;  // none: it is asked
};
class WithdrawRequest final : public MailRequest {
 public:
  explicit WithdrawRequest(const WithdrawParam& param);

 private:
  std::string GetBody() const override { return body_; }

  const std::string body_;
};
bool ReadWithdrawAnswer(const std::string& json, ValueResult<bool>* result);

struct DeliveryRecord {  // of one recipient
  std::string tid, msgid, subject, to, to_name;
  int64_t modified = 0;
  int32_t result = 0, count = 0, recall_result = 0, message_type = 0;
  bool recallable = false;
};
using DeliveryRecords = std::map<std::string, DeliveryRecord>;  // by the recipient's address
std::string ListDeliveryHistoryBody(const std::string& mid);
bool ReadDeliveryHistory(const std::string& json, DeliveryRecords* records);

using RecallResults = std::map<std::string, int32_t>;                                    // likewise
std::string MailRecallBody(const std::string& mid, const std::vector<std::string>& to);  // to: empty for all
bool ReadRecallResults(const std::string& json, RecallResults* results);

struct SearchOptions {
  enum Field { kAnywhere, kSender, kRecipients, kSubject };
  std::string pattern;
  Field field = kAnywhere;
  std::vector<int32_t> folders;
  bool starred_only = false, group_by_folder = false;
};
struct SearchResult {
  std::vector<std::string> messages, folders;
};
std::string SearchMessagesBody(const SearchOptions& options);
bool ReadSearchResult(const std::string& json, SearchResult* result);

}  // namespace rorav
