/*
 * Writes the JSON bodies of calls about accounts, withdrawal, delivery, recall and search, and
 * reads their answers into typed results. Readers that fill a ValueResult return true even when
 * the service refuses, and show the refusal in result->success. The other readers have no such
 * code to check; they return whether the outermost JSON has the expected shape, and skip single
 * entries they cannot use.
 */
#include "protocol/rorav/account_calls.h"

#include "platform/base/log.h"
#include "shared/json.h"

namespace rorav {
namespace {

using shared::Json;

enum SenderType : int32_t { kOtherSender, kPrimary, kDelegated, kPop, kMobile };
// Indexed by SenderType, so the order must match the enum and a new type needs an entry in both.
constexpr const char* kSenderTypes[] = {"", "primary", "delegated", "pop", "mobile"};

// An unknown or missing text becomes kOtherSender, so a new kind of sender does not spoil the
// list.
int32_t SenderTypeFromText(const std::string& text) {
  for (const int32_t type : {kPrimary, kDelegated, kPop, kMobile}) {
    if (text == kSenderTypes[type]) return type;
  }
  return kOtherSender;
}

// The answer of the account service, which has a code of its own. True: it has done it.
bool TakeServiceCode(const Json& answer, xqp::JsonResult* result) {
  const int32_t code = answer.Get("code", int32_t{0});
  if (code == 200) return true;
  result->success = false;
  result->error_domain = kMailErrorDomain;
  // A missing code reads as 0 and counts as an unknown failure. Another one, such as 403, becomes
  // kAccountServiceRefused with "403" as the message, so the service's own number is not lost.
  result->error_code = code == 0 ? kUnknownFailure : kAccountServiceRefused;
  if (code != 0) result->error_message = std::to_string(code);
  return false;
}

entity::SenderEntry ReadSender(const Json& json) {
  entity::SenderEntry sender;
  sender.type = SenderTypeFromText(json.Get("type", std::string()));
  json.Get("address", &sender.address.mail);
  json.Get("name", &sender.address.name);
  // The id belongs to pop senders alone, and SetSenderNameBody sends it back for them.
  if (sender.type == kPop) json.Get("id", &sender.id);
  return sender;
}

void ReadUserData(const Json& data, UserInfo* info) {
  if (const Json* const senders = data.FindPath("senders.audited")) {
    for (const Json& item : senders->items()) {
      if (!item.IsObject()) continue;
      info->senders.push_back(ReadSender(item));
      // If there are several mobile senders, the last one stays.
      if (info->senders.back().type == kMobile) info->mobile_address = info->senders.back().address.mail;
    }
  }
  data.Get("signatures", &info->signatures);
  data.Get("defaultSender", &info->default_sender);
  data.Get("nameOption", &info->name_option);
  data.Get("true_name", &info->true_name);
  data.Get("nick_name", &info->nick_name);
  data.Get("displaysender", &info->display_sender);
  data.Get("id", &info->id);
}

// An unset allow asks for the setting, a set one changes it. The constructor of WithdrawRequest
// picks the function by the same test, so the two must change together. The field called uid
// carries the aid.
std::string MakeWithdrawBody(const WithdrawParam& param) {
  Json body = Json::Object{{"uid", param.aid}, {"sid", param.sid}};
  if (param.allow) body.Set("withdrawconfig", *param.allow ? "on" : "off");
  return shared::JsonWrite(body);
}

bool ReadDelivery(const Json& json, DeliveryRecord* record) {
  double modified = 0;
  // The chain stops at the first field that is missing, and those after it are not read. Such a
  // record is not whole, and ReadDeliveryHistory drops it.
  const bool whole = json.Get("recallable", &record->recallable) && json.Get("tid", &record->tid) &&
                     json.Get("msgid", &record->msgid) && json.Get("subj", &record->subject) &&
                     json.Get("to", &record->to) && json.Get("to_name", &record->to_name) &&
                     json.Get("result", &record->result) && json.Get("cnt", &record->count) &&
                     json.Get("rclResult", &record->recall_result) && json.Get("msgType", &record->message_type) &&
                     json.Get("modtime", &modified);
  // Casting a double that does not fit int64_t is undefined, so values from 1e17 up, negative ones
  // and NaN become 0. The record still counts as whole.
  record->modified = modified > 0 && modified < 1e17 ? static_cast<int64_t>(modified) : 0;
  return whole;
}

}  // namespace

bool ReadUserInfo(const std::string& json, ValueResult<UserInfo>* result) {
  const Json answer = shared::JsonRead(json);
  if (!TakeServiceCode(answer, result)) return true;
  const Json* const data = answer.Find("data");
  if (data && data->IsObject()) {
    ReadUserData(*data, &result->value);
  } else {
    result->success = false;
    result->error_domain = kMailErrorDomain;
    result->error_code = kUnknownFailure;
  }
  return true;
}

std::string SetSenderNameBody(const std::string& uid, const entity::SenderEntry& sender) {
  // The type is used as an index below, so one outside the table, such as 7, is first turned into
  // kOtherSender.
  const int32_t type = sender.type >= kOtherSender && sender.type <= kMobile ? sender.type : kOtherSender;
  const bool is_own = type == kPrimary || type == kMobile;  // these have the name of the user himself
  Json body = Json::Object{{"uid", uid},
                           {"type", is_own ? "true_name" : kSenderTypes[type]},
                           {"name", sender.address.name},
                           {"address", sender.address.mail}};
  if (type == kPop) body.Set("id", sender.id);
  return shared::JsonWrite(body);
}

bool ReadSenderNameAnswer(const std::string& json, ValueResult<bool>* result) {
  // An empty answer is no refusal: the result stays as it was given.
  if (!json.empty()) TakeServiceCode(shared::JsonRead(json), result);
  return true;
}

WithdrawRequest::WithdrawRequest(const WithdrawParam& param)
    : MailRequest(param.allow ? "xqp:withdrawSet" : "xqp:withdrawQuery", param), body_(MakeWithdrawBody(param)) {}

// False means the answer had no usable shape: no object, or code 200 without a data object. A
// refusal was readable, so it returns true with success off.
bool ReadWithdrawAnswer(const std::string& json, ValueResult<bool>* result) {
  const Json answer = shared::JsonRead(json);
  if (!answer.IsObject()) return false;
  if (answer.Get("code", int32_t{0}) != 200) {
    LOG(ERROR) << "RORAV settings withdraw error: " << answer.Get("error", std::string());
    result->success = false;
    result->error_domain = kMailErrorDomain;
    return true;
  }
  const Json* const data = answer.Find("data");
  if (!data || !data->IsObject()) return false;
  data->Get("enable", &result->value);
  return true;
}

std::string ListDeliveryHistoryBody(const std::string& mid) {
  return shared::JsonWrite(Json::Object{{"mid", mid}});
}

bool ReadDeliveryHistory(const std::string& json, DeliveryRecords* records) {
  const Json list = shared::JsonRead(json);
  for (const Json& item : list.items()) {
    // The map is keyed by recipient and try_emplace does not overwrite, so of two records for one
    // address the first stays.
    if (DeliveryRecord record; ReadDelivery(item, &record)) records->try_emplace(record.to, record);
  }
  // An empty array is a good answer with no records.
  return list.IsArray();
}

std::string MailRecallBody(const std::string& mid, const std::vector<std::string>& to) {
  Json body = Json::Object{{"mid", mid}};
  // An empty list is not sent; the body then names the mail alone.
  if (!to.empty()) body.Set("rcpts", to);
  return shared::JsonWrite(body);
}

bool ReadRecallResults(const std::string& json, RecallResults* results) {
  const Json answer = shared::JsonRead(json);
  for (const auto& [address, value] : answer.members()) {
    // A value that is no number is skipped, and its address is missing from the results.
    if (int32_t result = 0; value.Read(&result)) results->emplace(address, result);
  }
  return answer.IsObject();
}

// Builds one of three searches. Starred mails are found by a condition on label0, without order or
// text fields. A search anywhere names its text fields and has no condition. A search in one field
// has a condition instead: with field 1, "from" must contain the pattern, in any case of letters.
std::string SearchMessagesBody(const SearchOptions& options) {
  Json body = Json::Object{{"pattern", options.pattern}, {"fid", options.folders}};
  if (options.group_by_folder) body.SetPath("groupings.fid", "");
  // Indexed by options.field, which must stay within these four; the empty first entry keeps the
  // others in place.
  constexpr const char* kFields[] = {"", "from", "to", "subject"};
  Json condition;
  if (options.starred_only) {
    condition = Json::Object{{"field", "label0"}, {"operator", "="}, {"operand", true}};
  } else {
    body.Set("order", "receivedDate");
    body.Set("desc", true);
    if (options.field == SearchOptions::kAnywhere) {
      body.SetPath("fts.fields", "aname, from, to, subj, cont");
    } else {
      condition = Json::Object{{"field", kFields[options.field]},
                               {"operator", "contains"},
                               {"operand", options.pattern},
                               {"ignoreCase", true}};
    }
  }
  // Still null for a search anywhere, and then the key is left out.
  if (!condition.IsNull()) body.Set("condictions", Json::Array{std::move(condition)});  // so the server calls them
  return shared::JsonWrite(body);
}

bool ReadSearchResult(const std::string& json, SearchResult* result) {
  const Json answer = shared::JsonRead(json);
  if (const Json* const folders = answer.FindPath("groupings.fid")) {
    for (const Json& item : folders->items()) {
      // A missing or unreadable val reads as 0 and is dropped with the other ids that are not
      // positive; 5 becomes "5".
      if (const int32_t id = item.Get("val", int32_t{0}); id > 0) result->folders.push_back(std::to_string(id));
    }
  }
  answer.Get("mids", &result->messages);
  return answer.IsObject();
}

}  // namespace rorav
