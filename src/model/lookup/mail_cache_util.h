#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "entity/mail_meta.h"
#include "storage/mail/server_ids.h"

// Changes the cached mails. The store is the caller's work, before. UI thread.
namespace cache {

// The record that the lists and the current searches hold. Null: none does.
entity::MailMetaPtr FindCachedMail(const entity::MailKey& mail);
// Wherever it is held. The changed record; null: nowhere.
entity::MailMetaPtr ChangeCachedRecord(const entity::MailKey& mail,
                                       const std::function<void(entity::MailMeta* meta)>& change);
void RemoveCachedMails(const std::vector<entity::MailKey>& mails);

// ChangeCachedRecord, and the observers are told.
void ChangeCachedMail(const entity::MailKey& mail, const std::function<void(entity::MailMeta* meta)>& change);

// Some protocols tell only with its text which conversation a mail belongs to: `mail` is as it was stored with that.
void PublishMailTopic(const entity::MailMeta& mail);

// The store has given these mails their ids on the server: the queue of changes and the cached mails learn them.
void TakeRemoteIds(int64_t account, const std::vector<storage::ServerPlace>& given);
// The store is about to forget the ids of all mails of the mailbox: a change that is made from now on must not name its
// mail by the old one.
void ForgetRemoteIds(int64_t account, const std::string& mailbox);

}  // namespace cache
