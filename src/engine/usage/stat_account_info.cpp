#include "engine/usage/stat_account_info.h"

#include <algorithm>

namespace qx {
namespace {

using enum shared::filter::ConditionType;
using enum shared::filter::RuleOperation;
using Info = StatAccountInfo;
using Count = int32_t Info::*;

constexpr std::pair<const char*, Count> kCounts[] = {
    {"recv_mails_count", &Info::recv_mails_count},
    {"stat_recv_receipt_count", &Info::stat_recv_receipt_count},
    {"send_mails_count", &Info::send_mails_count},
    {"stat_send_receipt_count", &Info::stat_send_receipt_count},
    {"classification_rules_count", &Info::classification_rules_count},
    {"new_mails_notification_count", &Info::new_mails_notification_count},
    {"op_promotion_click_entrance", &Info::op_promotion_click_entrance},
    {"stat_aggregation_contact_count", &Info::stat_aggregation_contact_count},
    {"stat_aggregation_subject_count", &Info::stat_aggregation_subject_count},
    {"filter_rule_sender_include_count", &Info::filter_rule_sender_include_count},
    {"filter_rule_sender_exclude_count", &Info::filter_rule_sender_exclude_count},
    {"filter_rule_subject_include_count", &Info::filter_rule_subject_include_count},
    {"filter_rule_subject_exclude_count", &Info::filter_rule_subject_exclude_count},
    {"filter_rule_receiver_include_count", &Info::filter_rule_receiver_include_count},
    {"filter_rule_receiver_exclude_count", &Info::filter_rule_receiver_exclude_count},
    {"filter_rule_move_count", &Info::filter_rule_move_count},
    {"filter_rule_read_count", &Info::filter_rule_read_count},
    {"filter_rule_star_count", &Info::filter_rule_star_count},
    {"filter_rule_forward_count", &Info::filter_rule_forward_count},
    {"filter_rule_forward_delete_count", &Info::filter_rule_forward_delete_count},
    {"filter_rule_delete_count", &Info::filter_rule_delete_count},
    {"filter_rule_history_count", &Info::filter_rule_history_count},
    {"filter_rule_no_history_count", &Info::filter_rule_no_history_count},
    {"filter_rule_one_condition_count", &Info::filter_rule_one_condition_count},
    {"filter_rule_two_condition_count", &Info::filter_rule_two_condition_count},
    {"filter_rule_three_condition_count", &Info::filter_rule_three_condition_count},
    {"filter_rule_four_condition_count", &Info::filter_rule_four_condition_count},
    {"filter_rule_five_condition_count", &Info::filter_rule_five_condition_count},
    {"filter_rule_five_more_condition_count", &Info::filter_rule_five_more_condition_count},
    {"filter_rule_one_operation_count", &Info::filter_rule_one_operation_count},
    {"filter_rule_two_operation_count", &Info::filter_rule_two_operation_count},
    {"filter_rule_three_operation_count", &Info::filter_rule_three_operation_count},
    {"filter_rule_four_operation_count", &Info::filter_rule_four_operation_count},
};

void CountSizes(const shared::filter::Rule& rule, Info* info) {
  constexpr Count kByConditions[] = {
      &Info::filter_rule_one_condition_count,   &Info::filter_rule_two_condition_count,
      &Info::filter_rule_three_condition_count, &Info::filter_rule_four_condition_count,
      &Info::filter_rule_five_condition_count,  &Info::filter_rule_five_more_condition_count};
  constexpr Count kByOperations[] = {&Info::filter_rule_one_operation_count, &Info::filter_rule_two_operation_count,
                                     &Info::filter_rule_three_operation_count, &Info::filter_rule_four_operation_count};
  const size_t conditions = std::min(rule.conditions.size(), std::size(kByConditions));
  const size_t operations = rule.operations.size();
  if (conditions > 0) ++(info->*kByConditions[conditions - 1]);
  if (operations > 0 && operations <= std::size(kByOperations)) ++(info->*kByOperations[operations - 1]);
}

void CountConditions(const shared::filter::Rule& rule, Info* info) {
  const auto has = [&](int type, bool negated) {
    return std::ranges::any_of(rule.conditions, [&](const shared::filter::Condition& condition) {
      return condition.type == type && (condition.match_kind == shared::filter::kNotInclude) == negated;
    });
  };
  info->filter_rule_sender_include_count += has(kRuleSender, false);
  info->filter_rule_sender_exclude_count += has(kRuleSender, true);
  info->filter_rule_receiver_include_count += has(kRuleReceiver, false);
  info->filter_rule_receiver_exclude_count += has(kRuleReceiver, true);
  info->filter_rule_subject_include_count += has(kRuleSubject, false);
  info->filter_rule_subject_exclude_count += has(kRuleSubject, true);
}

void CountOperations(const shared::filter::Rule& rule, Info* info) {
  const auto has = [&](int type) {
    return std::ranges::count(rule.operations, type, &shared::filter::Operation::type) > 0;
  };
  info->filter_rule_read_count += has(kRuleRead);
  info->filter_rule_star_count += has(kRuleStar);
  info->filter_rule_move_count += has(kRuleMove);
  info->filter_rule_forward_count += has(kRuleForward) || has(kRuleForwardAndDelete);
  info->filter_rule_forward_delete_count += has(kRuleForwardAndDelete);
  info->filter_rule_delete_count += has(kRuleDelete) || has(kRuleForwardAndDelete);
}

const char* ProtocolWord(uint8_t protocol) {
  constexpr const char* kWords[] = {"Unknown", "RORAV", "IMAP", "POP3", "Exchange"};
  return kWords[protocol < std::size(kWords) ? protocol : 0];
}

}  // namespace

void StatAccountInfo::UpdateRuleStats(const std::vector<shared::filter::Rule>& rules) {
  static_cast<StatRuleCounts&>(*this) = {};
  classification_rules_count = rules.size();
  for (const shared::filter::Rule& rule : rules) {
    CountSizes(rule, this);
    CountConditions(rule, this);
    CountOperations(rule, this);
    ++(rule.apply == 1 ? filter_rule_history_count : filter_rule_no_history_count);
  }
}

void StatAccountInfo::ResetDailyCounts() {
  recv_mails_count = stat_recv_receipt_count = 0;
  send_mails_count = stat_send_receipt_count = 0;
  new_mails_notification_count = 0;
}

shared::Json StatAccountInfo::ToJson(bool for_report) const {
  shared::Json json;
  if (for_report) {
    json.Set("protocol", ProtocolWord(protocol));
    json.Set("signature_state", signature_state == kDefault  ? "default"
                                : signature_state == kCustom ? "custom"
                                                             : "disabled");
  } else {
    json.Set("id", shared::Json::Number(id));
    json.Set("protocol", protocol);
    json.Set("sender_name_modified", sender_name_modified);
    json.Set("signature_state", signature_state);
  }
  json.Set("name", name);
  for (const auto& [key, count] : kCounts) json.Set(key, this->*count);
  return json;
}

void StatAccountInfo::FromJson(const shared::Json& stored) {
  stored.Get("name", &name);
  protocol = stored.Get("protocol", int32_t{protocol});
  stored.Get("sender_name_modified", &sender_name_modified);
  stored.Get("signature_state", &signature_state);
  for (const auto& [key, count] : kCounts) stored.Get(key, &(this->*count));
}

}  // namespace qx
