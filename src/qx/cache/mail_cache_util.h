#pragma once

#include <functional>

#include "entity/mail_meta.h"

// Changes the cached mails. The store is the caller's work, before. UI thread.
namespace cache {

// The mail that lists show, and the observers are told. Nothing happens when it is not cached.
void ChangeCachedMail(const entity::MailKey& mail, const std::function<void(entity::MailMeta* meta)>& change);

}  // namespace cache
