/*
 * Gives mailboxes their types by name or id, and builds display paths from their parent links.
 * Typing goes in passes over one list: types from the server stay, then the strongest name fills
 * each type still missing, and what is left is checked against the client's own mailboxes. The
 * paths come from an index by id that points into the caller's mailboxes and lives only during the
 * call.
 */
#include "storage/mail/mailbox_names.h"

#include <algorithm>
#include <set>

#include "platform/base/ascii.h"
#include "storage/mail/local_mailboxes.h"

namespace storage {
namespace {

// The first is the strongest. After those in Chinese and English: what mail programs and servers call them in other
// languages.
constexpr std::string_view kInboxNames = "inbox";
constexpr std::string_view kDraftsNames =
    "草稿箱|草稿|草稿邮件|draft|drafts|草稿夹|草稿匣|Entwürfe|Brouillons|Borradores|Bozze|Rascunhos|Concepten|"
    "Wersje robocze|Szkice|Черновики|下書き|임시보관함";
constexpr std::string_view kSentNames =
    "已发送|已发邮件|已发送邮件|sent|sent message|sent messages|sent items|sent mail|寄件備份|Gesendet|"
    "Gesendete Elemente|Gesendete Objekte|Envoyés|Éléments envoyés|Messages envoyés|Enviados|Elementos enviados|"
    "Posta inviata|Itens enviados|Verzonden items|Wysłane|Elementy wysłane|Отправленные|送信済みアイテム|送信済み|"
    "보낸편지함";
constexpr std::string_view kDeletedNames =
    "已删除|已删除邮件|deleted message|deleted messages|deleted|trash|trashes|deleted items|刪除的郵件|垃圾桶|"
    "Papierkorb|Gelöscht|Gelöschte Elemente|Gelöschte Objekte|Corbeille|Éléments supprimés|Papelera|"
    "Elementos eliminados|Cestino|Posta eliminata|Lixeira|Itens excluídos|Itens eliminados|Prullenbak|"
    "Verwijderde items|Kosz|Elementy usunięte|Корзина|Удаленные|Удалённые|ゴミ箱|削除済みアイテム|휴지통";
constexpr std::string_view kSpamNames = "垃圾箱|垃圾邮件|junk|junk e-mail|spam|junk email";
// The place gives the type: AssignSpecialMailboxTypes counts from 1, so the order here must follow
// the numbers of entity::MailboxType.
constexpr std::string_view kNamesByType[] = {kInboxNames, kDraftsNames, kSentNames, kDeletedNames, kSpamNames};

// The less, the stronger; `names` are at an end when it is none of them.
size_t FindMailboxKeyword(std::string_view names, std::string_view name) {
  // Compares whole names and returns the offset of the match, not its count. In "trash|deleted",
  // "trash" gives 0, "deleted" 6 and "inbox" 13, the length.
  for (size_t begin = 0; begin < names.size();) {
    const size_t end = std::min(names.find('|', begin), names.size());
    if (platform::EqualsIgnoringCase(names.substr(begin, end - begin), name)) return begin;
    begin = end + 1;
  }
  return names.size();
}

entity::Mailbox* FindBestNamed(entity::Mailboxes* mailboxes, std::string_view names) {
  entity::Mailbox* best = nullptr;
  size_t best_index = names.size();
  for (entity::Mailbox& mailbox : *mailboxes) {
    if (mailbox.Type != entity::kUserFolder || !mailbox.Selectable) continue;
    const size_t index = FindMailboxKeyword(names, mailbox.DisplayName);
    // best_index starts at the length, so a name not in the list fails this test as well. Of two
    // mailboxes with equally strong names the first stays.
    if (index >= best_index) continue;
    best = &mailbox;
    best_index = index;
  }
  return best;
}

entity::MailboxType TypeOfLocalMailbox(const entity::Mailbox& mailbox) {
  const entity::AccountKey account{mailbox.account_id, mailbox.account_kind};
  if (IsStarredMailbox(mailbox.Id)) return entity::kStarred;
  if (IsOutboxMailbox(account, mailbox.Id)) return entity::kOutbox;
  if (IsLocalDraftMailbox(account, mailbox.Id)) return entity::kLocalDrafts;
  if (IsLocalTempMailbox(account, mailbox.Id)) return entity::kLocalTemporary;
  if (IsLocalRecycleMailbox(account, mailbox.Id)) return entity::kLocalRecycleBin;
  return entity::kUserFolder;
}

// Mailboxes of these types get no entry, but their names still appear in the paths of those below
// them, as the index holds all mailboxes.
bool HasPath(const entity::Mailbox& mailbox) {
  constexpr int32_t kWithout[] = {0, 2, 3, 15, -5, -10, -20, -21, -22};
  return std::ranges::find(kWithout, mailbox.Type) == std::end(kWithout);
}

using MailboxesById = std::map<std::string, const entity::Mailbox*>;

// Climbs from the mailbox and puts each parent's name in front, until a mailbox has no parent, the
// parent is unknown or it was already passed. If A and B are each other's parent, A gets "B/A".
std::string BuildPath(const entity::Mailbox& mailbox, const MailboxesById& by_id) {
  std::string path = mailbox.DisplayName;
  std::set<const entity::Mailbox*> seen = {&mailbox};  // servers can make parents of each other
  for (const entity::Mailbox* current = &mailbox; !current->Parent.empty();) {
    const auto parent = by_id.find(current->Parent);
    if (parent == by_id.end() || !seen.insert(parent->second).second) break;
    current = parent->second;
    path = current->DisplayName + "/" + path;
  }
  return path;
}

}  // namespace

// The first pass must be complete before names are compared: FindBestNamed looks only at user
// folders, and `present` must know every type given. A mailbox chosen for one type is no user
// folder any more, so it cannot be chosen again.
void AssignSpecialMailboxTypes(entity::Mailboxes* mailboxes) {
  std::set<int32_t> present;
  for (entity::Mailbox& mailbox : *mailboxes) {
    if (mailbox.Type == entity::kUnclassified) {
      mailbox.Type = entity::kUserFolder;
    } else {
      present.insert(mailbox.Type);
    }
  }
  int32_t type = 0;
  for (const std::string_view names : kNamesByType) {
    // The count goes up even when the type is passed over, which keeps it in step with the list.
    if (present.contains(++type)) continue;
    if (entity::Mailbox* best = FindBestNamed(mailboxes, names)) best->Type = entity::MailboxType{type};
  }
  for (entity::Mailbox& mailbox : *mailboxes) {
    if (mailbox.Type == entity::kUserFolder) mailbox.Type = TypeOfLocalMailbox(mailbox);
  }
}

std::map<std::string, std::string> BuildMailboxTree(const entity::Mailboxes& mailboxes) {
  MailboxesById by_id;
  for (const entity::Mailbox& mailbox : mailboxes) by_id.emplace(mailbox.Id, &mailbox);
  std::map<std::string, std::string> ids;
  for (const entity::Mailbox& mailbox : mailboxes) {
    // Of two mailboxes with the same path the later one wins; BuildMailboxTreeFromMap keeps both,
    // its key being the id.
    if (HasPath(mailbox)) ids[BuildPath(mailbox, by_id)] = mailbox.Id;
  }
  return ids;
}

std::map<std::string, std::string> BuildMailboxTreeFromMap(const std::map<std::string, entity::Mailbox>& mailboxes) {
  MailboxesById by_id;
  for (const auto& [id, mailbox] : mailboxes) by_id.emplace(id, &mailbox);
  std::map<std::string, std::string> paths;
  for (const auto& [id, mailbox] : mailboxes) {
    if (HasPath(mailbox)) paths[id] = BuildPath(mailbox, by_id);
  }
  return paths;
}

}  // namespace storage
