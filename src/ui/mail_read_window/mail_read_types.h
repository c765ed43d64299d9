#pragma once

#include <cstdint>
#include <string>

#include "entity/mail_meta.h"

namespace ui {

// What the mails of one read view have in common. The numbers travel to the page.
enum ReadSessionType : int {
  kNoSession = 0,
  kConversationSession,  // also of a single mail
  kPromotionSession,     // all advertising of an inbox
  kRuleSession,          // what a rule of the user gathers
  kSelectionSession      // several selected rows: the page shows how many, and the last of them
};

struct MailReadViewData {
  int session_type = kNoSession;
  std::string key;  // of the rule, with kRuleSession
  entity::MailMetas mails;
  size_t selected = 0;     // so many there are, where `mails` are only some of them
  bool is_counted = true;  // false: all of a list are, however many that is
};

// What a read view is to show.
struct MailReadViewShowRequest {
  bool fixed_set = false;     // new mails of the conversation do not join it
  bool reload_page = false;   // with a new page
  bool show_at_once = false;  // not after the moment in which a further request would take its place
  bool is_chosen = true;      // false: others have taken mails away, and nobody may see what opens in their place
  int64_t account_id = 0;
  std::string mailbox_id;  // that the list shows; "": none in particular
  MailReadViewData data;
};

}  // namespace ui
