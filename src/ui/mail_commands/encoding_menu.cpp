/*
 * Builds the menu of charsets in which a mail can be read and carries out a click on it. A tick
 * follows the mail's PreferredCharset, with the automatic entry standing in when that maps to no
 * menu name. A click is stored on the database thread first; only if that succeeds do the cached
 * mail and the caller's copy change, so screen and storage agree.
 */
#include "ui/mail_commands/encoding_menu.h"

#include <algorithm>

#include "model/lookup/mail_cache_util.h"
#include "shared/encoding_menu.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"

namespace ui {
namespace {

constexpr char kAutomatic[] = "menu_encoding_auto";
constexpr std::string_view kUsual[] = {"UTF-8", "GBK", "gb18030", "Big5"};  // of Chinese mails

}  // namespace

MenuItems BuildEncodingMenu(const entity::MailMeta& mail) {
  const std::string_view chosen = shared::GetEncodingMenuOfCharset(mail.PreferredCharset).value_or(kAutomatic);
  MenuItems items, others;
  const auto add = [&](MenuItems* list, std::string_view name, MenuItemAttribute item) {
    item.menu_name = name;
    item.menu_id = "select_encoding";
    if (name == chosen) item.icon = "item_selected.svg";
    list->push_back(std::move(item));
  };
  add(&items, kAutomatic, {.text = "自动"});
  items.push_back({.separator = true});
  for (const shared::EncodingMenuItem& row : shared::GetEncodingMenu()) {
    // The ticked row stays in the first list even if it is an unusual one; otherwise the tick
    // would be hidden under "more_encodings".
    const bool is_first = std::ranges::count(kUsual, row.charset) > 0 || row.name == chosen;
    add(is_first ? &items : &others, row.name, {.text_id = std::string(row.text_id)});
  }
  items.push_back({.separator = true});
  items.push_back({.menu_name = "more_encodings", .text = "更多", .sub_menu = std::move(others)});
  return items;
}

bool ProcessEncodingMenuClick(std::string_view item, const entity::MailMetaPtr& mail,
                              std::function<void(const entity::MailMetaPtr& mail)> done) {
  // The automatic entry gives an empty charset, which still counts as found; only a name that the
  // table lacks ends in false.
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
        // Others may share `mail`, so a copy gets the new charset and goes to `done`.
        const auto changed = std::make_shared<entity::MailMeta>(*mail);
        changed->PreferredCharset = charset;
        cache::ChangeCachedMail(mail->key(), [&](entity::MailMeta* meta) { meta->PreferredCharset = charset; });
        if (done) done(changed);
      });
  return true;
}

}  // namespace ui
