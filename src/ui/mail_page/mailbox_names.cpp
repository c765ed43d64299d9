/*
 * Names a folder by the text for its type, or by its own DisplayName where the type has none.
 */
#include "ui/mail_page/mailbox_names.h"

#include "model/lookup/mailbox_types.h"
#include "ui/framework/global_resources.h"

namespace ui {

std::string GetMailboxDisplayName(const entity::Mailbox& mailbox) {
  const std::string_view id = qx::GetMailboxTypeTextId(mailbox.Type);
  return id.empty() ? mailbox.DisplayName : GetStringById(id);
}

}  // namespace ui
