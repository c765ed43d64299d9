/*
 * Searches webmail folders on the server and lists chosen mails that are lacking here. The search
 * fills a queue of mailbox ids, and Next takes them one at a time, each answer starting the next
 * request, until the queue is empty or an error comes. Hits are gathered by mailbox and handed
 * over at the end.
 */
#include "engine/webmail/search_flows_rorav.h"

#include <algorithm>
#include <charconv>

#include "engine/frame/flow_manager.h"
#include "engine/listing/list_mail_flow_scheduler.h"
#include "engine/webmail/list_mail_flow_rorav.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"
#include "protocol/rorav/core.h"
#include "storage/search/match_expression.h"

namespace qx {
namespace {

constexpr int kSomebodyWaits = 2;

rorav::SearchOptions::Field GetField(int scope) {
  switch (scope) {
    case storage::kInSenders:
      return rorav::SearchOptions::kSender;
    case storage::kInRecipients:
      return rorav::SearchOptions::kRecipients;
    case storage::kInSubject:
      return rorav::SearchOptions::kSubject;
    default:
      return rorav::SearchOptions::kAnywhere;
  }
}

}  // namespace

void SearchServerFlowRorav::DoSearchFromServer() {
  if (condition_.range == cache::kOneMailbox) {
    // A search in one mailbox takes it as it is; otherwise every listable one is queued except
    // deleted and starred mails.
    waiting_ = {condition_.mailbox_id};
  } else {
    for (const entity::Mailbox& mailbox :
         cache::SelectMailboxes(account_, {entity::kDeletedItems, entity::kStarred}, false)) {
      if (IsListableRemoteMailbox(mailbox)) waiting_.push_back(mailbox.Id);
    }
  }
  Next();
}

void SearchServerFlowRorav::Next() {
  if (waiting_.empty()) return Finish(nullptr, std::move(hits_));
  const std::string mailbox = std::move(waiting_.front());
  waiting_.pop_front();
  int32_t folder = 0;
  // An id that does not begin with a number, such as "abc", leaves folder at 0, and the mailbox is
  // skipped without a request.
  std::from_chars(mailbox.data(), mailbox.data() + mailbox.size(), folder);
  if (folder <= 0) return Next();
  rorav::Core::GetInstance()->SearchMessages(
      account_, {.pattern = condition_.keyword, .field = GetField(condition_.scope), .folders = {folder}},
      weak_.Bind([this, mailbox](const shared::ErrorPtr& error, const rorav::SearchResult& found) {
        // Hits from folders that were already searched are handed over along with the error.
        if (error) return Finish(error, std::move(hits_));
        if (!found.messages.empty()) hits_[mailbox] = found.messages;
        Next();
      }));
}

void ListServerMailsRorav::ListServer(const std::vector<std::string>& missing, uint32_t) {
  const entity::Mailbox mailbox = cache::GetMailboxById(account_, mailbox_);
  const auto flow = std::make_shared<ListMailFlowRorav>(mailbox, kSomebodyWaits);
  // The flow is given the missing ids before the scheduler gets it, so that it lists these mails.
  flow->SetIds(missing);
  FlowManager::GetInstance()->Get<ListMailFlowScheduler>()->ListChosen(
      mailbox, flow,
      weak_.Bind([this](const shared::ErrorPtr& error, const entity::MailMetas& mails, const ListMailResult&) {
        Finish(error, mails);
      }));
}

}  // namespace qx
