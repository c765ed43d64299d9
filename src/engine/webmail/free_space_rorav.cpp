#include "engine/webmail/free_space_rorav.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <unordered_set>

#include "engine/frame/mail_server.h"
#include "platform/base/log.h"
#include "protocol/rorav/core.h"
#include "shared/thread_manager.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {

bool RORAVMailboxSpaceGetter::Check(const shared::ErrorPtr& error) {
  if (!error) return true;
  LOG(ERROR) << "Get remote uids error " << entity::ToText(entry_->mailbox) << ": " << error;
  Finish(MailSpaceResult::kServerError);
  return false;
}

void RORAVMailboxSpaceGetter::DoRun() {
  entry_->items.clear();
  int32_t folder = 0;
  const std::string& id = entry_->mailbox.Id;
  std::from_chars(id.data(), id.data() + id.size(), folder);
  if (folder <= 0) return FindMailsHere();  // only here
  constexpr int64_t kDay = 86400;           // the server's clock may show another hour
  rorav::ListMessagesParam wanted{.folders = {folder}, .descending = true, .limit = -1};
  if (context_->after > 0) wanted.sent_from = std::max<int64_t>(context_->after / 1000 - kDay, 1);
  if (context_->before > 0) wanted.sent_to = context_->before / 1000 + kDay;
  rorav::Core::GetInstance()->ListMessages(
      context_->account.id, wanted,
      weak_.Bind([this](const shared::ErrorPtr& error, const std::vector<std::string>& ids) {
        if (!Check(error)) return;
        for (const std::string& mail : ids) entry_->items.push_back({.remote_id = mail});
        GetSizes();
      }));
}

void RORAVMailboxSpaceGetter::GetSizes() {
  constexpr size_t kMost = 1000;
  std::vector<std::string> ids;
  for (MailSpaceItem& item : entry_->items) {
    if (item.state != MailSpaceItem::kListed || ids.size() == kMost) continue;
    item.state = MailSpaceItem::kMeasuring;
    ids.push_back(item.remote_id);
  }
  if (ids.empty()) return FindMailsHere();
  rorav::Core::GetInstance()->GetMessageInfos(
      context_->account.id, ids, rorav::InfoPreset::kIdDateSize,
      weak_.Bind([this](const shared::ErrorPtr& error, const std::vector<rorav::MessageInfoPtr>& infos) {
        if (Check(error)) DidGetSizes(infos);
      }));
}

// A message of which the server told nothing may be of any date: it is left alone.
void RORAVMailboxSpaceGetter::DidGetSizes(const std::vector<rorav::MessageInfoPtr>& infos) {
  std::map<std::string, rorav::MessageInfoPtr> by_id;
  for (const rorav::MessageInfoPtr& info : infos) by_id[info->mid] = info;
  for (MailSpaceItem& item : entry_->items) {
    if (item.state != MailSpaceItem::kMeasuring) continue;
    item.state = MailSpaceItem::kSkipped;
    const auto info = by_id.find(item.remote_id);
    if (info == by_id.end() || info->second->received_date <= 0) continue;
    item.received = info->second->received_date;
    item.size = static_cast<uint64_t>(std::max(info->second->size, 0));
    if (item.received >= context_->after && item.received <= context_->before) item.state = MailSpaceItem::kSelected;
  }
  GetSizes();
}

void RORAVMailboxSpaceGetter::FindMailsHere() {
  struct Here {
    bool read = false;
    std::unordered_set<std::string> ids;
  };
  const auto read = [mailbox = entry_->mailbox] {
    Here here;
    storage::MailMetaProvider* const mails = storage::GetMailMetaProvider(mailbox.account_id);
    here.read = mails && mails->GetRemoteIdsOfMailbox(mailbox.Id, &here.ids);
    return here;
  };
  const auto reply = weak_.Bind([this](const Here& here) {
    if (!here.read) return Finish(MailSpaceResult::kFailed);
    for (MailSpaceItem& item : entry_->items) {
      if (here.ids.contains(item.remote_id)) item.location = MailSpaceItem::kOnBoth;
    }
    entry_->state = MailboxSpaceEntry::kMeasured;
    AddLocalMails();
  });
  if (!shared::PostTaskForResult(shared::QX_DB, read, reply)) Finish(MailSpaceResult::kFailed);
}

void RORAVMailFreePrepare::List(const std::vector<std::string>& remote_ids, Listed listed) {
  list_ = MailServer::Of(context_->account.kind)->MakeListFoundFlow(context_->account.id, kPriority).flow;
  list_->List(entry_->mailbox.Id, remote_ids, std::move(listed));
}

void MailFreeFlowRorav::Delete(const Places& places, DoneCallback done) {
  rorav::Core::GetInstance()->DeleteMails(account_.id, {places[0].remote_id}, std::move(done));
}

void MailFreeFlowRorav::LookFor(const Places& places, Outcomes found) {
  rorav::Core::GetInstance()->GetMessageInfos(
      account_.id, {places[0].remote_id}, rorav::InfoPreset::kState,
      [found = std::move(found)](const shared::ErrorPtr& error, const std::vector<rorav::MessageInfoPtr>& infos) {
        if (error) return found({Outcome::kUnknown}, error);
        const bool is_there = std::ranges::any_of(infos, [](const auto& info) { return !info->deleted; });
        found({is_there ? Outcome::kStays : Outcome::kGone}, nullptr);
      });
}

void RORAVMailFreeDelete::DeleteOnServer(const MailboxSpaceEntry&, const std::vector<std::string>& remote_ids,
                                         DoneCallback done) {
  rorav::Core::GetInstance()->DeleteMails(context_->account.id, remote_ids, std::move(done));
}

}  // namespace qx
