#include "ui/folders/move_to_menu.h"

#include <algorithm>

#include "engine/care/import_eml_files.h"
#include "engine/rules/filter_manager.h"
#include "engine/rules/mail_filter.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_types.h"
#include "platform/window/screen.h"
#include "shared/mail_domains.h"
#include "ui/base/clipboard_util.h"
#include "ui/base/main_window_base.h"
#include "ui/folders/folder_window.h"

namespace ui {
namespace {

constexpr char kGmailFolder[] = "[Gmail]";  // holds the folders of the system
constexpr char kNewFolder[] = "move_to_new_folder";

bool IsHiddenMailbox(const entity::Mailbox& mailbox) {
  return mailbox.SyncState == entity::kHidden || mailbox.Type <= entity::kLocalDrafts;
}

bool TakesMovedMails(const entity::Mailbox& mailbox) {
  return mailbox.Selectable && mailbox.Type != entity::kDrafts && mailbox.Type != entity::kOutbox &&
         mailbox.Type != entity::kStarred;
}

// As they lie in the folder tree; what that does not show is left out.
void SortLikeTree(int64_t account, entity::Mailboxes* mailboxes) {
  const MainWindowBase* const window = GetMainWindow();
  const MailTabPage* const page = window ? window->GetMailPage() : nullptr;
  std::map<std::string, size_t, std::less<>> positions;
  for (const entity::Mailbox& mailbox : page ? page->GetTreeMailboxes() : entity::Mailboxes()) {
    if (mailbox.account_id == account) positions.emplace(mailbox.Id, positions.size());
  }
  if (positions.empty()) return;
  std::erase_if(*mailboxes, [&](const entity::Mailbox& mailbox) { return !positions.contains(mailbox.Id); });
  std::ranges::stable_sort(*mailboxes, {}, [&](const entity::Mailbox& mailbox) { return positions.at(mailbox.Id); });
}

// Makes the items of one level and of all below. A folder is looked at once, whatever the parents say of each other.
class FolderMenu {
 public:
  FolderMenu(const entity::Mailboxes& mailboxes, const std::string& menu_id, bool plain_texts,
             const std::string& ticked = "")
      : menu_id_(menu_id), plain_texts_(plain_texts), ticked_(ticked) {
    const bool gmail = !mailboxes.empty() && IsGmailAccount(mailboxes.front().account_id);
    std::set<std::string_view> known;
    for (const entity::Mailbox& mailbox : mailboxes) {
      if (!gmail || mailbox.Id != kGmailFolder) known.insert(mailbox.Id);
    }
    for (const entity::Mailbox& mailbox : mailboxes) {
      if (!known.contains(mailbox.Id)) continue;
      const bool top = mailbox.IsTopLevel() || mailbox.Parent == mailbox.Id || !known.contains(mailbox.Parent);
      below_[top ? "" : std::string_view(mailbox.Parent)].push_back(&mailbox);
    }
  }

  MenuItems MakeLevel(std::string_view parent) {
    MenuItems items;
    const auto found = below_.find(parent);
    if (found == below_.end()) return items;
    for (const entity::Mailbox* mailbox : std::exchange(found->second, {})) {
      MenuItems below = MakeLevel(mailbox->Id);
      if (mailbox->Selectable || !below.empty()) items.push_back(MakeItem(*mailbox, std::move(below)));
    }
    return items;
  }

 private:
  MenuItemAttribute MakeItem(const entity::Mailbox& mailbox, MenuItems below) const {
    const std::string text_id(plain_texts_ ? "" : qx::GetMailboxTypeTextId(mailbox.Type));
    return {.menu_name = mailbox.Id,
            .menu_id = menu_id_.empty() ? mailbox.Id : menu_id_,
            .text_id = text_id,
            .text = text_id.empty() ? mailbox.DisplayName : "",
            .enable_unfold_item_click = mailbox.Selectable,
            .icon = mailbox.Id == ticked_ ? "item_selected.svg" : "",
            .sub_menu = std::move(below)};
  }

  const std::string menu_id_;
  const bool plain_texts_;
  const std::string ticked_;
  std::map<std::string_view, std::vector<const entity::Mailbox*>> below_;  // by parent
};

}  // namespace

// Where mails can go.

entity::Mailboxes GetMoveTargetMailboxes(int64_t account) {
  const entity::Mailboxes all = cache::GetMailboxes(account);
  entity::Mailboxes targets;
  for (entity::Mailbox mailbox : all) {
    if (IsHiddenMailbox(mailbox)) continue;
    if (!TakesMovedMails(mailbox)) {
      if (!HasChildMailbox(all, mailbox.Id)) continue;
      mailbox.Selectable = false;
    }
    targets.push_back(std::move(mailbox));
  }
  SortLikeTree(account, &targets);
  return targets;
}

bool HasChildMailbox(const entity::Mailboxes& mailboxes, const std::string& mailbox) {
  return std::ranges::any_of(mailboxes, [&](const entity::Mailbox& other) { return other.Parent == mailbox; });
}

MenuItems BuildMoveToMenu(const entity::Mailboxes& mailboxes, const std::string& menu_id, bool plain_texts) {
  return FolderMenu(mailboxes, menu_id, plain_texts).MakeLevel("");
}

void AddMoveToMenuItem(const entity::Mailboxes& targets, MenuItems* items, const std::string& present) {
  MenuItems folders = FolderMenu(targets, "move_to", false, present).MakeLevel("");
  if (!folders.empty()) {
    folders.push_back({.separator = true});
    folders.push_back({.menu_name = std::to_string(targets.front().account_id),
                       .menu_id = kNewFolder,
                       .text_id = "STRID_MBOX_MENU_CREATE"});
  }
  items->push_back({.menu_name = "move_to",
                    .menu_id = "move_to",
                    .text_id = "STRID_MENU_MOVE_TO",
                    .disabled = folders.empty(),
                    .sub_menu = folders});
}

MenuCallback MakeNewFolderFirst(MenuCallback callback) {
  return [owner = platform::GetActiveWindow(), callback = std::move(callback)](const std::string& command,
                                                                               const std::string& menu_id) {
    if (menu_id != kNewFolder) return callback(command, menu_id);
    FolderWindow::Show(FolderWindow::kCreate, owner, std::stoll(command), {}, {},
                       [callback](const qx::FolderOperationInfo& made, const shared::ErrorPtr& error) {
                         if (!error) callback(made.mailbox_id, "move_to");
                       });
  };
}

namespace {

bool CanImportMails(const entity::Mailbox& mailbox) {
  if (!mailbox.Selectable || IsHiddenMailbox(mailbox)) return false;
  if (mailbox.Type == entity::kOutbox || mailbox.Type == entity::kStarred) return false;
  return !entity::TraitsOf(mailbox.account_kind).takes_messages || qx::IsListableRemoteMailbox(mailbox);
}

}  // namespace

bool CanDropMailFiles(const entity::Mailbox& mailbox, const platform::DragEvent& event) {
  return CanImportMails(mailbox) && GetEmlFilesFromDataObject(*event.data, nullptr);
}

bool DropMailFiles(const entity::Mailbox& mailbox, const platform::DragEvent& event) {
  std::vector<std::string> paths;
  if (!CanImportMails(mailbox) || !GetEmlFilesFromDataObject(*event.data, &paths)) return false;
  qx::ImportEmlFiles(mailbox, paths);
  return true;
}

// Questions.

bool IsGmailAccount(int64_t account) {
  const cache::AccountInfoPtr info = cache::GetAccount(account);
  if (!info || !entity::TraitsOf(info->meta.type).folder_ids_are_paths) return false;
  const std::string& address = info->meta.email;
  return shared::IsGmailDomain(std::string_view(address).substr(address.rfind('@') + 1)) ||
         shared::IsGmailDomain(info->config.GetServerDomain());
}

bool HasSpamMailbox(int64_t account) {
  return !cache::GetMailboxByType(account, entity::kSpam).Id.empty();
}

SpamCommand GetSpamCommandState(const entity::Mailbox& mailbox) {
  if (!HasSpamMailbox(mailbox.account_id) || !qx::IsListableRemoteMailbox(mailbox)) return kNoSpamCommand;
  if (mailbox.Type == entity::kSpam) return kMarkAsNotSpam;
  return mailbox.Type == entity::kDrafts || mailbox.Type == entity::kSent ? kNoSpamCommand : kMarkAsSpam;
}

bool IsMailboxUsedByFilterRule(const entity::Mailbox& mailbox) {
  const std::map<std::string, std::string> paths = qx::GetDisplayPaths(cache::GetMailboxes(mailbox.account_id));
  const auto path = paths.find(mailbox.Id);
  if (path == paths.end()) return false;
  const qx::FilterManager::Rules rules = qx::FilterManager::GetInstance()->GetRules(mailbox.account_id);
  return std::ranges::any_of(rules, [&](const shared::filter::Rule& rule) {
    return std::ranges::any_of(rule.operations, [&](const shared::filter::Operation& operation) {
      return operation.type == qx::kRuleMove && operation.value == path->second;
    });
  });
}

std::map<int64_t, std::set<std::string>> SelectMailboxesByTypeOfAllAccounts(const std::set<int>& types) {
  std::map<int64_t, std::set<std::string>> ids;
  for (const int64_t account : cache::GetAccountIds()) {
    for (const entity::Mailbox& mailbox : cache::SelectMailboxes(account, types, true)) ids[account].insert(mailbox.Id);
  }
  return ids;
}

}  // namespace ui
