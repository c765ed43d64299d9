#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "entity/mail_meta.h"
#include "entity/mailbox.h"

namespace qx {

inline constexpr int kForwardJob = 1;  // entity::Automator::Type

// entity::Automator::Param of such a job.
struct ForwardParameters {
  static std::optional<ForwardParameters> Parse(std::string_view text);  // none: it names no receiver
  std::string receiver;
  bool deleted = false;  // the mail goes to the deleted ones afterwards
};
entity::Automator MakeForwardJob(const entity::MailMeta& mail, const ForwardParameters& parameters);

// What a rule forwards is marked, and no rule forwards it again: it would go round for ever between two accounts that
// forward to each other, or between one and the server that returns it as undeliverable.
void MarkAutoForwarded(std::string* message);
// It has the mark or quotes it, or it is an automatic answer: a receiver may give one to every mail that he gets.
bool MayGoRound(std::string_view message);

}  // namespace qx
