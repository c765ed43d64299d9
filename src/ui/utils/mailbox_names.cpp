/*
 * Chooses the names shown for mail folders and checks names proposed for them. Both rest on
 * GetMailboxTypeText: on display its text goes before the server's name, and a new name must not
 * equal the text of a listed type.
 */
#include "ui/utils/mailbox_names.h"

#include <algorithm>

#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_types.h"
#include "platform/base/ascii.h"
#include "ui/framework/global_resources.h"

namespace ui {

std::string GetMailboxTypeText(int type) {
  const std::string_view id = qx::GetMailboxTypeTextId(type);
  return id.empty() ? "" : GetStringById(id);
}

std::string GetMailboxDisplayName(const entity::Mailbox& mailbox) {
  const std::string text = GetMailboxTypeText(mailbox.Type);
  return text.empty() ? mailbox.DisplayName : text;
}

// "a/b/c?" gives "/?" and true, so true means that the name cannot be used.
bool CheckFolderNameChars(std::string_view name, std::string* invalid) {
  constexpr std::string_view kInvalid = "~!#$%^&*()=+[]{}':;,.<>/?|\\\"";
  invalid->clear();
  for (const char c : name) {
    if (kInvalid.find(c) != kInvalid.npos && invalid->find(c) == invalid->npos) *invalid += c;
  }
  return !invalid->empty();
}

bool CheckFolderNameExists(int64_t account, const std::string& parent, std::string_view name, bool* by_sibling,
                           bool ignore_case) {
  const auto is_name = [&](std::string_view other) {
    return ignore_case ? platform::EqualsIgnoringCase(name, other) : name == other;
  };
  *by_sibling = false;
  // These names are taken under every parent, so they are checked first and leave `by_sibling`
  // false.
  for (const int type : {1, -10, -5, 2, 3, 4, 5, 6, 7, 18, 15}) {
    if (is_name(GetMailboxTypeText(type))) return true;
  }
  *by_sibling = std::ranges::any_of(cache::GetMailboxes(account), [&](const entity::Mailbox& mailbox) {
    // The same name under another parent is free.
    return mailbox.Parent == parent && is_name(mailbox.DisplayName);
  });
  return *by_sibling;
}

}  // namespace ui
