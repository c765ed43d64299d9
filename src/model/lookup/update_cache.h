#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "entity/mail_meta.h"
#include "entity/mailbox.h"

// For whoever has changed mails in the store: the caches follow, and the observers are told. UI thread.
namespace qx {

// `known`: records of these mails, for those that no cache holds. The moved mails, as they are now.
entity::MailMetas UpdateCache(const std::vector<entity::SyncInfo>& changes, const entity::MailMetas& known = {});

enum CachedFlag : uint32_t {
  kSetUnread = 0x1,
  kSetRead = 0x2,
  kSetStarred = 0x4,
  kClearStarred = 0x8,
  kSetReplied = 0x10,
  kSetForwarded = 0x20,
  kSetHasAttachments = 0x40,  // wins over the contrary
  kSetHasCalendar = 0x80,
  kSetOnlyHere = 0x100,  // the server's copy was freed
  kClearHasAttachments = 0x200
};
void UpdateCachedFlags(const std::vector<entity::MailKey>& mails, uint32_t flags);  // CachedFlags

void UpdateSummaries(int64_t account, const std::map<int64_t, std::string>& summaries);  // by mail

void UpdateReadReceiptState(const entity::MailKey& mail, int state);  // MailMeta::DispositionNotifycationSent

// A mail was stored, or stored again, maybe in another mailbox.
void OnMailSaved(const entity::MailMetaPtr& mail);

// How far the sending of mails is: 0 sent, 1 being sent, 2 failed.
void NotifySendStatus(const std::map<entity::MailKey, int64_t>& states);

}  // namespace qx
