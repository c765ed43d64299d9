#pragma once

#include <memory>
#include <string_view>

#include "entity/mail.h"

namespace qx {

// A mail without any body gets an empty one, so that it is not fetched again and again. Null: nothing happens.
void MakeEmptyContent(const std::shared_ptr<entity::Mail>& mail);
void FillIfEmpty(const std::shared_ptr<entity::Mail>& mail);  // one that was listed, with all its files in sight

// Takes sender, reply addresses, read receipts, conversation and mentions over from a raw header.
void AnalyzeMimeHeaders(entity::MailMeta* meta, std::string_view header);

}  // namespace qx
