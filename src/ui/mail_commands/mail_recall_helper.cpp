/*
 * Runs the recall of a sent mail from the user's consent to the list of outcomes that the pages
 * show. A recall passes the checks on account, recipients, network and proxy, is sent to the
 * server, and is then followed by polling the delivery history until no recipient is left in
 * progress or the questions run out. The static methods keep no state between them: the mail, the
 * expand flag and the number of questions left travel in the callbacks. Results leave as a JSON
 * event for the observers of the mail, and the owner window serves just for questions, tips and
 * toasts.
 */
#include "ui/mail_commands/mail_recall_helper.h"

#include <algorithm>

#include "engine/usage/statistics.h"
#include "engine/webmail/mail_recall_switch.h"
#include "entity/account_traits.h"
#include "model/notify/notification_center.h"
#include "model/notify/read_view_event.h"
#include "platform/base/ascii.h"
#include "protocol/channel/pu_io_dispatcher.h"
#include "protocol/rorav/core.h"
#include "protocol/rorav/mail_response.h"
#include "shared/address_text.h"
#include "shared/json.h"
#include "shared/mail_domains.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/mail_commands/mail_display_text.h"
#include "ui/msgbox/msg_box.h"
#include "ui/network/network_status_manager.h"
#include "ui/network/proxy_check.h"
#include "ui/toast/toast_window.h"

namespace ui {
namespace {

constexpr int kMostQuestions = 30;  // about one recall: a minute

// How the server counts what became of one recipient's copy; the last one is ours.
enum RecallState : int {
  kNotAsked = 0,
  kRecalling = 1,
  kRecalled = 2,
  kRecalledEarlier = 3,
  kNotThere = 4,
  kRead = 5,
  kFetched = 6,
  kElsewhere = 7,
  kExpired = 8,
  kFailed = 9
};

struct Outcome {
  int status;  // for the page
  const char* text;
};

// A recipient whose copy can't be recalled gets that outcome whatever his state is. The default
// takes kNotAsked and kFailed, and also a number from the server that the enum doesn't list.
Outcome GetOutcome(bool supported, int state) {
  if (!supported) return {1, "STRID_MAILRECALL_UNSUPORT"};
  switch (state) {
    case kRecalling:
      return {2, "STRID_MAILRECALL_RECALLING"};
    case kRecalled:
    case kRecalledEarlier:
      return {0, "STRID_MAILRECALL_SUCCESS"};
    case kNotThere:
      return {3, "STRID_MAILRECALL_MAILNOTEXIST"};
    case kRead:
      return {4, "STRID_MAILRECALL_MAILREADED"};
    case kFetched:
    case kElsewhere:
      return {5, "STRID_MAILRECALL_MAILRECEIVED"};
    case kExpired:
      return {6, "STRID_MAILRECALL_MAILEXPIRED"};
    default:
      return {7, "STRID_MAILRECALL_OTHER"};
  }
}

bool IsOfProvider(const entity::MailAddress& address) {
  const std::string domain = platform::ToLowerAscii(shared::GetMailDomain(address.mail));
  // The configured domains are compared exactly with a lower-cased one, so they have to be set in
  // lower case.
  return shared::IsBrellinMailDomain(domain) || std::ranges::count(shared::GetServiceTexts("mail_domains"), domain) > 0;
}

bool HasRecallableRecipient(const entity::MailMeta& mail) {
  // One matching recipient in To, Cc or Bcc is enough; the rest are sorted out later by their own
  // outcomes.
  return entity::TraitsOf(mail.account_kind).recalls_mails &&
         (std::ranges::any_of(mail.Tos, IsOfProvider) || std::ranges::any_of(mail.Ccs, IsOfProvider) ||
          std::ranges::any_of(mail.Bccs, IsOfProvider));
}

// The window may have gone while the server was asked.
void Ask(platform::WindowId owner, const char* text, const char* yes, std::function<void()> done) {
  // Without the window the question is dropped and done never runs, so nothing that must happen
  // may depend on it.
  if (!platform::IsWindow(owner)) return;
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById(text);
  // An empty done makes this a plain tip: there is nothing to cancel, so the cancel button gets no
  // text.
  box->SetButtonTexts(yes, "", done ? "STRID_CANCEL" : "");
  box->SetIconType(MsgBox::kIconNone);
  box->ShowModal(owner, [done = std::move(done)](int result) {
    if (result == MsgBox::kYes && done) done();
  });
}

void ShowRecallTip(platform::WindowId owner, const char* text) {
  Ask(owner, text, "STRID_OK", {});
}

}  // namespace

void MailRecallHelper::RecallMail(platform::WindowId owner, const entity::MailMetaPtr& mail) {
  // HasRecallableRecipient tests the account too, but its false would bring up the tip about
  // recipients; testing the account first gives the right reason.
  if (!entity::TraitsOf(mail->account_kind).recalls_mails) {
    return ShowRecallTip(owner, "STRID_MAILRECALL_NO_BRELLIN_ACCOUNT");
  }
  if (!HasRecallableRecipient(*mail)) return ShowRecallTip(owner, "STRID_MAILRECALL_OLNY_BRELLIN");
  Ask(owner, "STRID_MAILRECALL_SURE_RECALL", "STRID_OK", [owner, mail] {
    // The count goes up after each consent, even if StartRecall stops at once because the network
    // is down.
    StartRecall(owner, mail);
    qx::Statistics::IncreaseCount("op_mail_recall_count");
  });
}

void MailRecallHelper::StartRecall(platform::WindowId owner, const entity::MailMetaPtr& mail) {
  if (NetworkStatusManager::GetInstance()->GetConnectionState() == NetworkStatusManager::kOffline) {
    return ShowRecallTip(owner, "TOOLTIP_MAIN_NET_BROKEN");
  }
  // The check answers through a callback, so the request waits for it. Just kBroken stops the
  // recall; other results let it go on.
  CheckProxyValidity([owner, mail](ProxyValidity validity) {
    if (validity == ProxyValidity::kBroken) return ShowRecallTip(owner, "TOOLTIP_MAIN_PROXY_DISCONNECTED");
    // Published before the request goes out, so that the pages show the recall as running while
    // the server is still working. Each later path of DidRecallMail has to replace this state.
    PublishRecallStatus(mail->key(), MakeRecipientStatuses(*mail, kRecalling), true);
    SendRecallRequest(owner, mail);
  });
}

void MailRecallHelper::SendRecallRequest(platform::WindowId owner, const entity::MailMetaPtr& mail) {
  rorav::Core::GetInstance()->MailRecall(
      mail->account_id, mail->RemoteId, {},
      [owner, mail](const shared::ErrorPtr& error, const rorav::RecallResults& results) {
        DidRecallMail(owner, mail, error, results);
      });
}

void MailRecallHelper::DidRecallMail(platform::WindowId owner, const entity::MailMetaPtr& mail,
                                     const shared::ErrorPtr& error, const rorav::RecallResults& results) {
  // The results merely tell whether the server is still busy; what the pages get comes from the
  // delivery history. If a recipient is still at kRecalling the first question waits for the
  // pause, otherwise it is asked at once. No error but empty results counts as a failure further
  // down.
  if (!error && !results.empty()) {
    const bool is_running = std::ranges::count(results, kRecalling, &rorav::RecallResults::value_type::second) > 0;
    return is_running ? AskAgain(mail, true, kMostQuestions) : AskServer(mail, true, kMostQuestions);
  }
  if (error && error->domain == xqp::kChannelErrorDomain) {  // only the answer may be lost
    return AskServer(mail, true, kMostQuestions);
  }
  // Numbers from other error domains could coincide with these codes, so they are replaced by 0,
  // which ends as kFailed below.
  const uint32_t code = error && error->domain == rorav::kMailErrorDomain ? error->code : 0;
  const bool is_gone = code == rorav::kRecalledMailNotFound || code == rorav::kMailNotFound;
  // Neither message returns early: the state below is published in any case, so that the pages
  // leave kRecalling even if the owner window has gone.
  if (code == rorav::kRecallUnsupported) {
    Ask(owner, "STRID_MAILRECALL_SWITCH_NOT_OPEN", "STRID_MAILRECALL_OPEN",
        [owner, account = mail->account_id] { OpenRecallSwitch(owner, account); });
  } else if (code == rorav::kTransferFailed) {
    ShowRecallTip(owner, "STRID_MAILRECALL_REMIND_LATER");
  }
  const int state = code == rorav::kMailTooOld ? kExpired : is_gone ? kNotThere : kFailed;
  PublishRecallStatus(mail->key(), MakeRecipientStatuses(*mail, state), true);
}

void MailRecallHelper::OpenRecallSwitch(platform::WindowId owner, int64_t account) {
  qx::OpenMailRecallSwitch(account, [owner, account](const shared::ErrorPtr& error, bool enabled) {
    // An answer without an error but with the switch still off is a failure too. Retry comes back
    // here for as long as the user agrees; the recall itself is not started again.
    if (!error && enabled) {
      if (platform::IsWindow(owner)) ShowToast(owner, ToastWindow::kIconOk, "STRID_MAILRECALL_IS_OPENED");
      return;
    }
    Ask(owner, "STRID_MAILRECALL_OPEN_FAILED", "STRID_RETRY", [owner, account] { OpenRecallSwitch(owner, account); });
  });
}

void MailRecallHelper::QueryRecallStatus(const entity::MailMetaPtr& mail, bool expand) {
  if (HasRecallableRecipient(*mail)) AskServer(mail, expand, kMostQuestions);
}

void MailRecallHelper::AskServer(const entity::MailMetaPtr& mail, bool expand, int questions) {
  // questions includes this one, and an error uses it up like an answer does. From 30 there are at
  // most 30 questions with 29 pauses of 2000 ms between them, so 58 seconds plus the time of the
  // answers.
  rorav::Core::GetInstance()->ListDeliveryHistory(
      mail->account_id, mail->RemoteId,
      [mail, expand, questions](const shared::ErrorPtr& error, const rorav::DeliveryRecords& records) {
        if (!error) return DidAskServer(mail, records, expand, questions);
        if (!expand) return;  // nobody waits for it
        questions > 1 ? AskAgain(mail, expand, questions - 1)
                      : PublishRecallStatus(mail->key(), MakeRecipientStatuses(*mail, kFailed), expand);
      });
}

void MailRecallHelper::AskAgain(const entity::MailMetaPtr& mail, bool expand, int questions) {
  constexpr int64_t kPauseMs = 2000;
  shared::PostDelayedTask(
      shared::QX_MAIN, [mail, expand, questions] { AskServer(mail, expand, questions); }, kPauseMs);
}

void MailRecallHelper::DidAskServer(const entity::MailMetaPtr& mail, const rorav::DeliveryRecords& records, bool expand,
                                    int questions) {
  // All start as kNotAsked and the records overwrite what the server knows. A recipient without a
  // record keeps kNotAsked, which GetOutcome shows as status 7 once another one has a state.
  RecipientStatuses statuses = MakeRecipientStatuses(*mail, kNotAsked);
  for (const auto& [address, record] : records) {
    const auto same = [&](const RecipientStatus& one) { return platform::EqualsIgnoringCase(one.address, address); };
    auto status = std::ranges::find_if(statuses, same);
    // A record whose address is in none of the lists gets an entry of its own at the end, named by
    // the server.
    if (status == statuses.end()) status = statuses.insert(status, {address, record.to_name});
    status->supported = record.recallable;
    status->state = record.recall_result;
    // With the last question a recall still in progress becomes a failure. That also ends the
    // polling, since the count below then finds no kRecalling: the number passed on never gets
    // below 1.
    if (status->state == kRecalling && questions <= 1) status->state = kFailed;
  }
  // PublishRecallStatus keeps silent when all are kNotAsked, which would leave an opened list at
  // kRecalling. A quiet query (expand false) stays silent on purpose.
  if (expand && std::ranges::count(statuses, kNotAsked, &RecipientStatus::state) == std::ssize(statuses)) {
    statuses = MakeRecipientStatuses(*mail, kFailed);  // the server has not heard of it
  }
  PublishRecallStatus(mail->key(), statuses, expand);
  if (std::ranges::count(statuses, kRecalling, &RecipientStatus::state) > 0) AskAgain(mail, expand, questions - 1);
}

// Who stands in two of the lists is one.
MailRecallHelper::RecipientStatuses MailRecallHelper::MakeRecipientStatuses(const entity::MailMeta& mail, int state) {
  RecipientStatuses statuses;
  // The first mention wins, in the order To, Cc, Bcc: for Ann@x in To and ann@x in Cc there is one
  // entry, with the name and spelling from To.
  for (const auto* list : {&mail.Tos, &mail.Ccs, &mail.Bccs}) {
    for (const entity::MailAddress& address : *list) {
      const auto same = [&](const RecipientStatus& one) {
        return platform::EqualsIgnoringCase(one.address, address.mail);
      };
      if (std::ranges::none_of(statuses, same)) {
        statuses.push_back({.address = address.mail, .name = address.name, .state = state});
      }
    }
  }
  return statuses;
}

void MailRecallHelper::PublishRecallStatus(const entity::MailKey& mail, const RecipientStatuses& statuses,
                                           bool expand) {
  // True for an empty list as well, so a mail without recipients sends no event.
  if (std::ranges::all_of(statuses, [](const RecipientStatus& one) { return one.state == kNotAsked; })) return;
  shared::Json list = shared::Json::MakeArray();
  for (const RecipientStatus& one : statuses) {
    const Outcome outcome = GetOutcome(one.supported, one.state);
    shared::Json item = shared::Json::MakeObject();
    item.Set("name", FormatAddressDisplayName("", true, {one.name, one.address}));
    item.Set("email", one.address);
    item.Set("status", outcome.status);
    item.Set("detail", GetStringById(outcome.text));
    list.Add(std::move(item));
  }
  shared::Json event = shared::Json::MakeObject();
  // Ids go as text because a JSON reader that keeps numbers as doubles would round those beyond
  // 2^53.
  event.Set("accountId", std::to_string(mail.account_id));
  event.Set("mailId", std::to_string(mail.mail_id));
  event.Set("statusList", std::move(list));
  event.Set("expand", expand);
  notify::MailReadViewNotification::GetList()->Notify(&notify::MailReadViewNotification::Observer::OnReadViewEvent,
                                                      mail.account_id, mail.mail_id, notify::kRecallEvent,
                                                      shared::JsonWrite(event));
}

}  // namespace ui
