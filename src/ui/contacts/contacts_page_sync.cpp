/*
 * Starts syncing the address books and shows what went wrong with them. The callbacks ignore their
 * errors: ShowSyncProblem reads the problems from SyncContactService and keeps the account in
 * problem_account_, where SolveSyncProblem picks it up. The refresh sign is kept turning by a
 * shared token that each running sync holds.
 */
#include "engine/cloud/cloud_login.h"
#include "engine/cloud/qun_flows.h"
#include "engine/contacts/address_books.h"
#include "engine/contacts/sync_contact_flow.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "ui/contacts/contact_list.h"
#include "ui/contacts/contacts_page.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/login_window/reverify_util.h"
#include "ui/utils/loading_state.h"

namespace ui {
namespace {

using Problem = qx::ContactSyncProblem;

// what is the line on the page, help the text of its button and why the tooltip.
struct ProblemTexts {
  std::string what, help, why;
};

ProblemTexts Describe(const Problem& problem) {
  switch (problem.kind) {
    case Problem::kLogin:
      return {"需要重新登录", "登录", "联系人服务器不接受现在的登录。"};
    case Problem::kRefusedCard: {
      // The contact may have left the cache since; the text then speaks of some contact without a
      // name.
      const qx::ContactInfoPtr contact = cache::GetContactsCache()->FindContactById(problem.contact);
      const std::string name = contact ? "“" + contact->contact.Name + "”" : "一位联系人";
      return {name + "没有上传", "查看", "服务器不接受" + name + "现在的内容，改动只保存在这台电脑上。"};
    }
    case Problem::kLostCards:
      return {FormatString("服务器上少了%d位", static_cast<int>(problem.cards)), "重新上传",
              FormatString("服务器上已经没有这%d位联系人，它们还保存在这台电脑上。不需要的话，请在这里删除。",
                           static_cast<int>(problem.cards))};
    case Problem::kNoAnswer:
      return {"连不上服务器", "重试", "联系人服务器没有回应，改动保存在这台电脑上。"};
    // Other kinds offer a retry, in line with SolveSyncProblem, which syncs again for them.
    default:
      return {"没有同步成功", "重试", "联系人没有与服务器同步成功，改动保存在这台电脑上。"};
  }
}

}  // namespace

std::shared_ptr<void> ContactsPage::TurnRefresh() {
  refresh_->StartRefreshing();
  // A shared_ptr calls its deleter even when it holds null, so the last copy to go stops the sign.
  // With two accounts and the local book, three callbacks hold copies, and the slowest one
  // decides.
  return {nullptr, ToWeakCallback([this](void*) { refresh_->StopRefreshing(); })};
}

void ContactsPage::SyncContacts() {
  // While the sign turns, further clicks are ignored, so no second token can stop it too early.
  if (refresh_->IsRefreshing()) return;
  // This copy lasts until the method returns; if no sync was started, the sign stops then.
  const std::shared_ptr<void> end = TurnRefresh();
  if (IsShowingQuns()) qx::RefreshMailQuns(true);
  for (const int64_t account : cache::GetAccountIds()) {
    qx::SyncContactService::SyncAccount(account, [end](const shared::ErrorPtr&) {});
  }
  if (qx::HasCloudLogin()) qx::SyncContactService::SyncAccount(qx::kLocalBook, [end](const shared::ErrorPtr&) {});
}

// Of several accounts the first one's; the next follows when that is solved.
void ContactsPage::ShowSyncProblem() {
  const auto& problems = qx::SyncContactService::GetProblems();
  // The id 0 stands for no problem and hides both the box and the mark.
  problem_account_ = problems.empty() ? 0 : problems.begin()->first;
  Find("box_sync_problem")->SetVisible(problem_account_ != 0);
  Find("sync_mark")->SetVisible(problem_account_ != 0);
  if (problem_account_ == 0) return refresh_->SetTooltip("同步联系人");
  const ProblemTexts texts = Describe(problems.begin()->second);
  const cache::AccountMetaPtr account = cache::GetAccountMeta(problem_account_);
  const std::string why = (account ? account->email + "<n>" : "") + texts.why;
  Find<Label>("sync_problem")->SetText(texts.what);
  Find("sync_problem")->SetToolTipText(why);
  Find<Button>("btn_sync_problem")->SetText(texts.help);
  refresh_->SetTooltip(why);
}

void ContactsPage::SolveSyncProblem() {
  const auto& problems = qx::SyncContactService::GetProblems();
  const auto found = problems.find(problem_account_);
  if (found == problems.end()) return;
  // Copied, so that what follows does not depend on an entry that may change during the calls.
  const Problem problem = found->second;
  if (problem.kind == Problem::kLogin) return ReverifyAccount(problem_account_);
  if (problem.kind == Problem::kRefusedCard) {
    // The search is ended and all contacts are chosen, so that the card can be in the list. If it
    // is not listed yet, wanted_ has it selected later.
    search_->SetText("");
    groups_->Select({.kind = ContactGroupInfo::kAll});
    if (!list_->SelectContact(problem.contact)) wanted_ = problem.contact;
    return;
  }
  // Asked only here, because logging in and showing a card start no sync and may go on during one.
  if (refresh_->IsRefreshing()) return;
  const auto done = [end = TurnRefresh()](const shared::ErrorPtr&) {};
  problem.kind == Problem::kLostCards ? qx::SyncContactService::RestoreAndSync(problem_account_, done)
                                      : qx::SyncContactService::SyncAccount(problem_account_, done);
}

}  // namespace ui
