#pragma once

#include <optional>

#include "protocol/imap/search_expression.h"
#include "quorvane/cache/search_mail_cache.h"

namespace qx {

// What an IMAP server is asked for the condition's keywords. None: there is no word, there are more than a server need
// take, or the scope is the body or the names of attachments, which only the index searches.
std::optional<mail::IMAPSearchExpression> MakeIMAPSearchKey(const cache::SearchMailCondition& condition);

}  // namespace qx
