#include "ui/mail_commands/encoding_menu.h"

#include "model/lookup/mail_cache_util.h"
#include "shared/encoding_menu.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"

namespace ui {
namespace {

constexpr char kAutomatic[] = "menu_encoding_auto";

}  // namespace

MenuItems BuildEncodingMenu(const entity::MailMeta& mail) {
  const std::string_view chosen = shared::GetEncodingMenuOfCharset(mail.PreferredCharset).value_or(kAutomatic);
  MenuItems items;
  const auto add = [&](std::string_view name, MenuItemAttribute item) {
    item.menu_name = name;
    item.menu_id = "select_encoding";
    if (name == chosen) item.icon = "item_selected.svg";
    items.push_back(std::move(item));
  };
  add(kAutomatic, {.text = "自动"});
  items.push_back({.separator = true});
  for (const shared::EncodingMenuItem& row : shared::GetEncodingMenu()) {
    add(row.name, {.text_id = std::string(row.text_id)});
  }
  return items;
}

bool ProcessEncodingMenuClick(std::string_view item, const entity::MailMetaPtr& mail,
                              std::function<void(const entity::MailMetaPtr& mail)> done) {
  const auto found = item == kAutomatic ? std::string_view() : shared::GetCharsetOfEncodingMenu(item);
  if (!found) return false;
  const std::string charset(*found);
  shared::PostTaskForResult(
      shared::QX_DB,
      [key = mail->key(), charset] {
        storage::AccountStorage* const storage = storage::GetAccountStorage(key.account_id);
        return storage && storage->mailmeta_provider()->SetPreferredCharset(key.mail_id, charset);
      },
      [mail, charset, done = std::move(done)](bool stored) {
        if (!stored) return;
        const auto changed = std::make_shared<entity::MailMeta>(*mail);
        changed->PreferredCharset = charset;
        cache::ChangeCachedMail(mail->key(), [&](entity::MailMeta* meta) { meta->PreferredCharset = charset; });
        if (done) done(changed);
      });
  return true;
}

}  // namespace ui
