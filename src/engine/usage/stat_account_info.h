#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "shared/filter_rule.h"
#include "shared/json.h"

namespace qx {

// How many of an account's mail rules have each trait.
struct StatRuleCounts {
  int32_t filter_rule_sender_include_count = 0, filter_rule_sender_exclude_count = 0;
  int32_t filter_rule_subject_include_count = 0, filter_rule_subject_exclude_count = 0;
  int32_t filter_rule_receiver_include_count = 0, filter_rule_receiver_exclude_count = 0;
  int32_t filter_rule_move_count = 0, filter_rule_read_count = 0;
  int32_t filter_rule_star_count = 0, filter_rule_forward_count = 0;
  int32_t filter_rule_forward_delete_count = 0, filter_rule_delete_count = 0;
  int32_t filter_rule_history_count = 0, filter_rule_no_history_count = 0;
  int32_t filter_rule_one_condition_count = 0, filter_rule_two_condition_count = 0;
  int32_t filter_rule_three_condition_count = 0, filter_rule_four_condition_count = 0;
  int32_t filter_rule_five_condition_count = 0, filter_rule_five_more_condition_count = 0;
  int32_t filter_rule_one_operation_count = 0, filter_rule_two_operation_count = 0;
  int32_t filter_rule_three_operation_count = 0, filter_rule_four_operation_count = 0;
};

// One account in the day's usage record. Whoever counts adds to a member. The members' names are its JSON keys.
struct StatAccountInfo : StatRuleCounts {
  enum SignatureState { kDefault, kCustom, kDefaultDisabled, kCustomDisabled };

  void UpdateRuleStats(const std::vector<shared::filter::Rule>& rules);  // their number as well
  void ResetDailyCounts();
  shared::Json ToJson(bool for_report) const;
  void FromJson(const shared::Json& stored);

  int64_t id = 0;
  std::string name;      // its address
  uint8_t protocol = 0;  // entity::AccountMeta::type

  // Of the day.
  int32_t recv_mails_count = 0, stat_recv_receipt_count = 0;
  int32_t send_mails_count = 0, stat_send_receipt_count = 0;
  int32_t new_mails_notification_count = 0;

  int32_t classification_rules_count = 0;
  bool sender_name_modified = false;
  int32_t signature_state = kDefault;
  int32_t op_promotion_click_entrance = 0;
  int32_t stat_aggregation_contact_count = 0, stat_aggregation_subject_count = 0;
};

}  // namespace qx
