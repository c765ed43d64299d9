/*
 * Builds mail lists in which conversations are whole, either as a page straight from the store or
 * from mails just listed by the server, completed with their stored members. The store is read on
 * QX_DB and the result goes to a callback. Listed mails pass through ReadMembers, which finds what
 * is missing, and Join, which merges and sorts. AnswerQueue keeps the later answers of a downlink
 * run behind a listing that is still being completed.
 */
#include "engine/conversations/list_session_service.h"

#include <set>

#include "engine/downlink/sync_downlink_flow.h"
#include "engine/frame/flow_manager.h"
#include "engine/listing/mail_list_service.h"
#include "model/lookup/mail_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "shared/thread_manager.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {
namespace {

// Where the members of a conversation lie: the shown mailbox and the sent mails.
std::set<std::string> GetSessionMailboxes(const entity::Mailbox& mailbox) {
  // A set, so the sent mailbox, when it is the shown one, is in it once.
  std::set<std::string> mailboxes = {mailbox.Id};
  if (const entity::Mailbox sent = cache::GetMailboxByType(mailbox.account_id, entity::kSent); !sent.Id.empty()) {
    mailboxes.insert(sent.Id);
  }
  return mailboxes;
}

// Appends the members of the conversations that are not among the ids.
bool AddMembers(storage::MailMetaProvider* provider, const std::set<std::string>& keys,
                const std::set<std::string>& mailboxes, std::vector<int64_t>* ids) {
  // New ids go behind those already there, and ReadMembers cuts the list at that point. When the
  // query fails, ids stays as it was.
  std::vector<int64_t> members;
  if (!provider->GetConversationMailIds(keys, mailboxes, &members)) return false;
  const std::set<int64_t> known(ids->begin(), ids->end());
  std::ranges::copy_if(members, std::back_inserter(*ids), [&](int64_t id) { return !known.contains(id); });
  return true;
}

// read stays false until the last query has succeeded, so an early return from ReadPage is a
// failure even if oldest is already set.
struct Page {
  bool read = false;
  entity::MailMetas mails;
  int64_t oldest = 0;  // of the mailbox's own mails: behind an older member others may wait
};

// Long conversations are whole, too, but then fewer make up a page: nobody waits for ten thousand mails.
Page ReadPage(storage::MailMetaProvider* provider, const std::string& mailbox, int64_t before, int count, int filter,
              const std::set<std::string>& mailboxes) {
  constexpr size_t kMany = 2000;
  Page page;
  std::vector<storage::ConversationRow> rows;
  if (!provider || !provider->GetConversationRows(mailbox, before, count, filter, &rows)) return page;
  std::set<std::string> keys;
  std::set<int64_t> ids;
  for (const storage::ConversationRow& row : rows) {
    // Counts mails, before a row is taken: of conversations with 900 mails each, the third still
    // goes in at 1800, the fourth is refused at 2700. A row with the same date as the last one
    // goes in regardless, as the next page asks only for what is older than oldest and would miss
    // it.
    if (ids.size() >= kMany && row.received_date != page.oldest) break;
    std::vector<int64_t> members;
    // Several rows can share a conversation. Its members are queried once, but each row taken
    // still moves oldest along.
    if (keys.insert(row.key).second && !provider->GetConversationMailIds({row.key}, mailboxes, &members)) return page;
    ids.insert(members.begin(), members.end());
    ids.insert(row.mail_id);
    page.oldest = row.received_date;
  }
  page.read = provider->GetMailMetasByIds({ids.begin(), ids.end()}, &page.mails);
  MailUtil::SortMailsByDate(&page.mails, true);
  return page;
}

// Does not look for duplicates, so members must not repeat a mail; ReadMembers sees to that by id.
entity::MailMetas Join(entity::MailMetas mails, const entity::MailMetas& members) {
  std::ranges::copy(members, std::back_inserter(mails));
  MailUtil::SortMailsByDate(&mails, true);
  return mails;
}

// Answers that keep their order while one of them is still being completed.
class AnswerQueue {
 public:
  void Hold() { held_ = true; }
  void Run(std::function<void()> answer) {
    if (held_) return waiting_.push_back(std::move(answer));
    answer();
  }
  void Release() {
    held_ = false;
    // The list is moved out first, so an answer that calls Run or Hold does not change the vector
    // being walked.
    for (const auto& answer : std::exchange(waiting_, {})) answer();
  }

 private:
  bool held_ = false;
  std::vector<std::function<void()>> waiting_;
};

DoneCallback InOrder(const std::shared_ptr<AnswerQueue>& queue, DoneCallback done) {
  // An empty callback stays empty, so that the flow can still test for it. For the others the
  // error is copied, as the answer may run after this call has returned.
  if (!done) return {};
  return [queue, done = std::move(done)](const shared::ErrorPtr& error) { queue->Run([=] { done(error); }); };
}

}  // namespace

void ListSessionService::ListSessions(const entity::Mailbox& mailbox, int64_t before, int count, int filter,
                                      ListMailCallback callback) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [=, mailboxes = GetSessionMailboxes(mailbox)] {
        return ReadPage(storage::GetMailMetaProvider(mailbox.account_id), mailbox.Id, before, count, filter, mailboxes);
      },
      [callback = std::move(callback)](const Page& page) {
        if (!callback) return;
        ListMailResult result;  // has_more: the server may have older ones
        // Serves as before for the next page. Without rows it is 0, which would start again at the
        // newest.
        result.oldest_received = page.oldest;
        callback(page.read ? nullptr : shared::MakeDatabaseError(0, "qx::ListSessionService", "Mails cannot be read."),
                 page.mails, result);
      });
}

void ListSessionService::ListOldSessions(const entity::Mailbox& mailbox, const ListMailOptions& options, int filter,
                                         int priority, ListMailCallback callback, ProgressCallback progress) {
  if (!callback) return ListOldMails(mailbox, options, filter, priority, {}, std::move(progress));
  const auto did_list = [=](const shared::ErrorPtr& error, const entity::MailMetas& mails,
                            const ListMailResult& result) {
    if (error || mails.empty()) return callback(error, mails, result);
    GroupNewMails(mailbox, mails, [=](const entity::MailMetas& whole) { callback(nullptr, whole, result); });
  };
  ListOldMails(mailbox, options, filter, priority, did_list, std::move(progress));
}

void ListSessionService::DownlinkNewSessions(const entity::Mailbox& mailbox, int priority,
                                             SyncDownlinkCallbacks callbacks) {
  // If synced and done arrive while the store is being read for the listing, both wait; then
  // listed, synced and done are told in this order. progress does not go through the queue.
  const auto queue = std::make_shared<AnswerQueue>();
  callbacks.synced = InOrder(queue, std::move(callbacks.synced));
  callbacks.done = InOrder(queue, std::move(callbacks.done));
  if (callbacks.listed) {
    callbacks.listed = [=, listed = std::move(callbacks.listed)](const shared::ErrorPtr& error,
                                                                 const entity::MailMetas& mails,
                                                                 const ListMailResult& result) {
      if (error || mails.empty()) return listed(error, mails, result);
      // Must precede the read, whose result comes later. A listing with an error or without mails
      // holds nothing.
      queue->Hold();
      GroupNewMails(mailbox, mails, [=](const entity::MailMetas& whole) {
        listed(nullptr, whole, result);
        queue->Release();
      });
    };
  }
  FlowManager::GetInstance()->Get<SyncDownlinkFlowScheduler>()->Start(mailbox, priority, std::move(callbacks));
}

void ListSessionService::GroupNewMails(const entity::Mailbox& mailbox, const entity::MailMetas& mails,
                                       std::function<void(const entity::MailMetas& mails)> callback) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [=, mailboxes = GetSessionMailboxes(mailbox)] { return ReadMembers(mailbox.account_id, mails, mailboxes); },
      [=, callback = std::move(callback)](const entity::MailMetas& members) {
        // If the store cannot be read, members is empty and the mails go on alone, so the callback
        // that releases the queue still runs.
        if (callback) callback(Join(mails, members));
      });
}

entity::MailMetas ListSessionService::GroupNewMails(const entity::Mailbox& mailbox, const entity::MailMetas& mails,
                                                    const entity::MailMetas& members) {
  const std::set<std::string> mailboxes = GetSessionMailboxes(mailbox);
  std::set<std::string> conversations;
  for (const entity::MailMetaPtr& mail : mails) conversations.insert(MailUtil::GetConversationId(*mail));
  entity::MailMetas own;
  std::ranges::copy_if(members, std::back_inserter(own), [&](const entity::MailMetaPtr& member) {
    return mailboxes.contains(member->Mailbox) && conversations.contains(MailUtil::GetConversationId(*member));
  });
  return Join(mails, own);
}

entity::MailMetas ListSessionService::ReadMembers(int64_t account, const entity::MailMetas& mails,
                                                  const std::set<std::string>& mailboxes) {
  std::set<std::string> keys;
  std::vector<int64_t> ids;
  for (const entity::MailMetaPtr& mail : mails) {
    keys.insert(MailUtil::GetConversationId(*mail));
    ids.push_back(mail->LocalId);
  }
  entity::MailMetas members;
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
  if (!provider || !AddMembers(provider, keys, mailboxes, &ids)) return members;
  // The first mails.size() ids are the given mails themselves. For mails 7 and 9 in a conversation
  // of 7, 8, 9 and 12, ids is 7, 9, 8, 12 here, and 8 and 12 remain.
  ids.erase(ids.begin(), ids.begin() + mails.size());
  provider->GetMailMetasByIds(ids, &members);
  return members;
}

}  // namespace qx
