/*
 * Shows the results of a mail search in the same list that shows a mailbox. ShowFoundMails stores
 * the condition, switches the list to search mode and starts found_mails_, which drives the list
 * through the callbacks from MakeFoundList: a reset at the start, then pages of results, then
 * tips. AddFoundPage handles selection and scrolling around each page, while AddSearchMails
 * filters the page and puts it into the model.
 */
#include <algorithm>

#include "ui/mail_commands/mail_display_text.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_list.h"

namespace ui {

// The callbacks hold a plain this, so they must not be called once the controller is gone.
FoundMails::List MailController::MakeFoundList() {
  return {.begin = [this] { ResetFoundList(); },
          .get_page_size = [this] { return GetPageSize(true); },
          .add = [this](const cache::SearchResults& mails) { AddFoundPage(mails); },
          .update_tips =
              [this] {
                if (!CanLoadMore()) RemoveLoadingMoreTips();
                UpdateListTips();
              },
          .command =
              [this](const std::string& command, const std::string& value) {
                if (command_) command_(command, value);
              }};
}

void MailController::ShowFoundMails(const cache::SearchMailCondition& condition, FoundMails::AcceptCallback accepts) {
  // The condition goes in before the mode changes, since code that runs in search mode, such as
  // CanPreload, reads it from the model.
  model_->found()->SetCondition(condition);
  ShowList({.mode = MailListKey::kSearch});
  found_mails_.Search(std::move(accepts));
}

void MailController::ResetFoundList() {
  FinishCollecting();
  more_load_.Cancel();
  ForgetRowStates();
  model_->Clear();
  ClearView();
  ShowLoadingNewTips();
}

void MailController::AddFoundPage(const cache::SearchResults& mails) {
  // Both are read before the page is added, because adding it changes the count.
  const bool first = model_->GetCount() == 0, selects = SelectsRest();
  RemoveLoadingMoreTips();
  AddSearchMails(mails);
  if (selects) {
    entity::MailMetas metas;
    for (const cache::SearchResultPtr& mail : mails) metas.push_back(mail->meta);
    SelectPage(metas);
  }
  const bool has_more = found_mails_.HasUnlisted();
  if (!has_more) EndSelectingRest();
  if (first) view_->HomeUp();
  // The next page is requested at once while the rest is being selected, or when the view is
  // already at its end. Otherwise it waits until more is asked for.
  if (has_more && (selects || view_->IsSentToEnd())) LoadingMore(false);
}

void MailController::AddSearchMails(const cache::SearchResults& results) {
  entity::MailMetas accepted;
  for (const cache::SearchResultPtr& result : results) accepted.push_back(result->meta);
  // Suppose results are A, B and C, Drop takes out A and the pending filter takes out B. Then
  // shown is {C}, B is remembered in hidden_mails_, A is not, and only C goes on into the model.
  departures_.Drop(GetListKey().mailbox, &accepted);
  const entity::MailMetas metas = MailOperationScheduler::GetInstance()->FilterPendingMails(accepted);
  std::set<cache::MailId> shown;
  for (const entity::MailMetaPtr& mail : metas) shown.insert(mail->key());
  for (const entity::MailMetaPtr& mail : accepted) {
    if (!shown.contains(mail->key())) hidden_mails_.Add(mail->key());
  }
  cache::SearchResults taken;
  std::ranges::copy_if(results, std::back_inserter(taken), [&](const cache::SearchResultPtr& result) {
    return shown.contains({result->account_id, result->mail_id});
  });
  if (IsCorrespondence()) {  // who wrote each is what one looks for there
    for (const cache::SearchResultPtr& result : taken) {
      result->person = {{.text = GetCorrespondenceSenderText(*result->meta)}};
    }
  }
  model_->found()->AddResults(taken);
  // The anchor and both positions must be taken before the model grows, as they describe the old
  // layout. Afterwards a view at the end follows the new end, one in the middle returns to its
  // anchor, and one at the top is left there.
  const MailList::Anchor anchor = view_->GetScrollAnchor();
  const bool at_top = view_->GetScrollPos().height == 0, at_end = view_->IsSentToEnd();
  if (model_->AddSearchResults(taken, true)) {
    view_->Refresh();  // found mails only join: the selected rows are the same
    if (at_end) {
      view_->GoToEnd();
    } else if (!at_top) {
      view_->RestoreScrollAnchor(anchor);
    }
    UpdateListTips();
    QueryFailMails(metas);
    CheckInline(metas);
    MarkToPreload(metas);
    SelectAwaited();
  }
  // Sent for a list that holds mails even if this page added none.
  if (model_->GetCount() > 0 && command_) command_("ShowSelect", "");
  found_mails_.NotifyUnreadCount();
}

}  // namespace ui
