#pragma once

#include <optional>

#include "model/cache/search_mail_cache.h"
#include "protocol/imap/search_expression.h"
#include "shared/error.h"

namespace qx {

// What an IMAP server is asked for the condition's keywords. None: there is no word, or the scope is the body or the
// names of attachments, which only the index searches. None with an error: there are more than a server need take.
std::optional<mail::IMAPSearchExpression> MakeIMAPSearchKey(const cache::SearchMailCondition& condition,
                                                            shared::ErrorPtr* error);

}  // namespace qx
