#pragma once

#include <vector>

#include "entity/mail_meta.h"
#include "shared/filter_rule.h"

namespace qx {

using enum shared::filter::RuleOperation;

// Letter case counts. All conditions must hold, except that of several wanted senders one is enough. An unknown one
// never holds.
bool MatchConditions(const entity::MailMeta& mail, const shared::filter::Rule& rule);

// What the rules that fit want together; they are sorted, the oldest first. One operation of each kind at most, in the
// order of their types. Where rules contradict each other the newest counts, and only the newest that fits may delete.
std::vector<shared::filter::Operation> CollectOperations(const entity::MailMeta& mail,
                                                         const std::vector<shared::filter::Rule>& rules);

}  // namespace qx
