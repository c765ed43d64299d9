#include "engine/import/folder_list.h"

#include <algorithm>
#include <charconv>
#include <set>

#include "engine/import/cfg_table.h"
#include "engine/import/old_paths.h"
#include "entity/account_traits.h"
#include "entity/remind_state.h"
#include "platform/base/ascii.h"
#include "platform/files/files.h"
#include "protocol/imap/folder_name.h"
#include "shared/charset.h"
#include "shared/utf8.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mailbox_names.h"

namespace migration {
namespace {

constexpr std::string_view kSlash = "／", kBar = "｜";  // where "/" and "|" would mean something

template <class T>
T ReadNumber(std::string_view text) {  // 0: it is none
  T number = 0;
  const char* const end = text.data() + text.size();
  return std::from_chars(text.data(), end, number).ptr == end ? number : 0;
}

std::vector<std::string_view> Split(std::string_view text, std::string_view separator) {
  std::vector<std::string_view> pieces;
  for (size_t end = 0; end != text.npos;) {
    end = text.find(separator);
    pieces.push_back(text.substr(0, end));
    if (end != text.npos) text.remove_prefix(end + separator.size());
  }
  return pieces;
}

entity::MailboxType TypeOf(int32_t number) {
  switch (number) {
    case EarlierFolder::kInbox:
      return entity::kInbox;
    case EarlierFolder::kOutbox:
    case EarlierFolder::kDrafts:
      return entity::kDrafts;
    case EarlierFolder::kSent:
      return entity::kSent;
    case EarlierFolder::kSpam:
      return entity::kSpam;
    case EarlierFolder::kDeleted:
      return entity::kDeletedItems;
    default:
      return entity::kUserFolder;
  }
}

std::string MakeName(std::string_view name, int32_t number) {
  constexpr const char* kFixed[] = {"收件箱", "发件箱", "草稿箱", "已发送", "垃圾邮件", "已删除"};
  if (name.empty()) return number >= 1 && number <= 6 ? kFixed[number - 1] : "未命名";
  std::string result;
  for (const char c : name) c == '/' ? result += kSlash : result += c;
  return result;
}

EarlierFolder* Find(std::vector<EarlierFolder>* folders, int32_t number) {
  const auto found = std::ranges::find(*folders, number, &EarlierFolder::number);
  return found == folders->end() ? nullptr : &*found;
}

// A parent that is missing, or lies in the folder itself.
void CutLoose(std::vector<EarlierFolder>* folders) {
  std::vector<int32_t> numbers;
  for (const EarlierFolder& folder : *folders) numbers.push_back(folder.number);
  std::ranges::sort(numbers);
  for (const int32_t number : numbers) {
    EarlierFolder* const folder = Find(folders, number);
    std::set<int32_t> seen;
    const EarlierFolder* above = Find(folders, folder->parent);
    if (!above) folder->parent = -1;
    for (; above && seen.insert(above->number).second; above = Find(folders, above->parent)) {
      if (above == folder) folder->parent = -1;
    }
  }
}

class FolderMapper {
 public:
  // server_first: where two share a name, the one that the server has keeps it.
  FolderMapper(const entity::AccountKey& account, std::vector<EarlierFolder> folders, bool server_first)
      : account_(account),
        folders_(std::move(folders)),
        has_paths_(entity::TraitsOf(account.kind).folder_ids_are_paths) {
    MoveOutbox();
    std::vector<const EarlierFolder*> order;
    for (EarlierFolder& folder : folders_) {
      if (has_paths_ && folder.number == EarlierFolder::kInbox) folder.name = "INBOX";
      names_read_[folder.parent].insert(KeyOf(folder));
      order.push_back(&folder);
    }
    std::ranges::stable_sort(order, {}, [&](const EarlierFolder* folder) {
      const bool later = server_first && has_paths_ && folder->number != EarlierFolder::kInbox &&
                         !(folder->flags & EarlierFolder::kOnServer);
      return std::pair(later, folder->number);
    });
    for (const EarlierFolder* folder : order) names_[folder->number] = TakeName(*folder);
  }

  const std::vector<EarlierFolder>& folders() const { return folders_; }

  entity::Mailbox MakeMailbox(const EarlierFolder& folder) {
    entity::Mailbox mailbox{.account_id = account_.id,
                            .account_kind = account_.kind,
                            .DisplayName = names_[folder.number],
                            .Type = TypeOf(folder.number)};
    if (has_paths_) {
      mailbox.Parent = folder.parent == -1 ? "" : GetPath(folder.parent);
      mailbox.Id = GetPath(folder.number);
      mailbox.SyncState = folder.flags & EarlierFolder::kOnServer ? entity::kOnServer : entity::kNotOnServer;
      return mailbox;
    }
    if (!entity::TraitsOf(account_.kind).nests_folders) {
      mailbox.SyncState = entity::kAwaitsServerId;
      for (int32_t above = folder.parent; above != -1; above = ParentOf(above)) {
        mailbox.DisplayName = names_[above] + std::string(kBar) + mailbox.DisplayName;
      }
      if (folder.parent == -1) Recognise(&mailbox);
    } else if (folder.parent != -1) {
      mailbox.Parent = GetNumberedId(folder.parent);
    }
    mailbox.Id = mailbox.Type == entity::kUserFolder ? GetNumberedId(folder.number) : std::to_string(mailbox.Type);
    return mailbox;
  }

 private:
  // Its mails go where the drafts go, so there has to be such a folder.
  void MoveOutbox() {
    const bool has_outbox = std::erase_if(folders_, [](const EarlierFolder& folder) {
                              return folder.number == EarlierFolder::kOutbox;
                            }) > 0;
    for (EarlierFolder& folder : folders_) {
      if (folder.parent == EarlierFolder::kOutbox) folder.parent = -1;
    }
    if (!has_outbox || Find(&folders_, EarlierFolder::kDrafts)) return;
    folders_.push_back({.number = EarlierFolder::kDrafts, .name = MakeName("", EarlierFolder::kDrafts)});
  }

  // By which a name is known among its sisters.
  std::string KeyOf(const EarlierFolder& folder) const {
    const bool is_inbox = has_paths_ && folder.parent == -1 && platform::EqualsIgnoringCase(folder.name, "INBOX");
    return is_inbox ? "INBOX" : folder.name;
  }

  std::string TakeName(const EarlierFolder& folder) {
    std::set<std::string>& taken = names_taken_[folder.parent];
    if (taken.insert(KeyOf(folder)).second) return folder.name;
    const std::set<std::string>& read = names_read_[folder.parent];
    for (int number = 1;; ++number) {
      std::string name = folder.name + std::to_string(number);
      if (!read.contains(name) && taken.insert(name).second) return name;
    }
  }

  int32_t ParentOf(int32_t number) { return Find(&folders_, number)->parent; }

  std::string GetPath(int32_t number) {
    std::string path;
    for (; number != -1; number = ParentOf(number)) {
      std::string level;
      mail::EncodeIMAPFolderName(names_[number], &level);
      path = path.empty() ? level : level + "/" + path;
    }
    return path;
  }

  // Folders of the user are counted in the order of the list.
  std::string GetNumberedId(int32_t number) {
    if (TypeOf(number) != entity::kUserFolder) return std::to_string(TypeOf(number));
    int32_t counter = 1000;
    for (const EarlierFolder& folder : folders_) {
      if (folder.number == number) break;
      counter += TypeOf(folder.number) == entity::kUserFolder;
    }
    return std::to_string(entity::TraitsOf(account_.kind).keeps_folders ? -counter : counter);
  }

  // A fixed folder of the server that the earlier product kept among the user's.
  void Recognise(entity::Mailbox* mailbox) {
    constexpr std::pair<const char*, entity::MailboxType> kFolders[] = {
        {"收件箱", entity::kInbox}, {"订阅邮件", entity::kSubscriptions}, {"垃圾邮件", entity::kSpam},
        {"已发送", entity::kSent},  {"草稿箱", entity::kDrafts},          {"已删除邮件", entity::kDeletedItems}};
    if (mailbox->Type != entity::kUserFolder) return;
    const auto found = std::ranges::find(kFolders, mailbox->DisplayName, [](const auto& each) { return each.first; });
    if (found == std::end(kFolders) || !recognised_.insert(found->second).second ||
        std::ranges::any_of(folders_, [&](const auto& folder) { return TypeOf(folder.number) == found->second; })) {
      return;
    }
    mailbox->Type = found->second;
    if (found->second == entity::kDeletedItems) mailbox->DisplayName = "已删除";
  }

  const entity::AccountKey account_;
  std::vector<EarlierFolder> folders_;
  const bool has_paths_;                                               // for ids
  std::map<int32_t, std::string> names_;                               // by number
  std::map<int32_t, std::set<std::string>> names_read_, names_taken_;  // by the parent's number
  std::set<entity::MailboxType> recognised_;
};

void SetRemind(entity::Mailboxes* mailboxes) {
  for (entity::Mailbox& mailbox : *mailboxes) {
    const bool is_inbox = mailbox.Type == entity::kInbox;
    mailbox.Remind = is_inbox ? entity::kRemindOn : entity::kRemindOff;
    mailbox.UIFlags = is_inbox ? 2 : 3;
  }
}

}  // namespace

std::vector<EarlierFolder> ReadFolderList(std::string_view text) {
  const std::string converted = shared::IsUtf8(text) ? "" : shared::ConvertCharsetToUtf8(text, "gbk");
  std::vector<EarlierFolder> folders;
  for (const std::string_view line : Split(converted.empty() ? text : converted, "\r\n")) {
    const std::vector<std::string_view> fields = Split(line, "\t");
    if (fields.size() != 4) continue;
    EarlierFolder folder{.number = ReadNumber<int32_t>(fields[0]),
                         .parent = ReadNumber<int32_t>(fields[1]),
                         .flags = ReadNumber<uint32_t>(fields[2])};
    if (folder.parent == 0) folder.parent = -1;
    folder.name = MakeName(fields[3], folder.number);
    EarlierFolder* const known = Find(&folders, folder.number);
    known ? void(*known = std::move(folder)) : folders.push_back(std::move(folder));
  }
  CutLoose(&folders);
  return folders;
}

std::vector<EarlierFolder> ReadFolders(const std::string& account_folder) {
  std::vector<EarlierFolder> folders =
      ReadFolderList(ReadCfgTable(platform::FindIgnoringCase(account_folder, "Account.cfg"))["mboxs"]);
  if (!folders.empty()) return folders;
  constexpr int32_t kMostFolders = 1000;
  for (int32_t number = 1; number < kMostFolders; ++number) {
    const std::string name = MailboxTypeName(number);
    if (name.empty() || platform::FindIgnoringCase(account_folder, name + ".indx").empty()) continue;
    folders.push_back({.number = number, .name = MakeName("", number)});
  }
  return folders;
}

MappedFolders MapFolders(const entity::AccountKey& account, std::vector<EarlierFolder> folders) {
  const bool by_name = entity::TraitsOf(account.kind).folder_ids_are_paths;
  FolderMapper mapper(account, std::move(folders), true);
  MappedFolders mapped;
  for (const EarlierFolder& folder : mapper.folders()) {
    mapped.mailboxes.push_back(mapper.MakeMailbox(folder));
    entity::Mailbox& mailbox = mapped.mailboxes.back();
    // The others are known by their names.
    if (by_name && folder.number != EarlierFolder::kDrafts) mailbox.Type = entity::kUnclassified;
    mapped.numbers[mailbox.Id] = folder.number;
  }
  return mapped;
}

MappedFolders MakeMailboxes(const entity::AccountKey& account, std::vector<EarlierFolder> folders) {
  MappedFolders mapped = MapFolders(account, std::move(folders));
  const bool by_name = entity::TraitsOf(account.kind).folder_ids_are_paths;
  const entity::Mailboxes own = mapped.mailboxes;
  for (const entity::Mailbox& mailbox : storage::MakeDefaultMailboxes(account)) {
    const bool is_there = std::ranges::any_of(own, [&](const entity::Mailbox& each) {
      return each.Id == mailbox.Id || (!by_name && each.Type == mailbox.Type);
    });
    if (!is_there) mapped.mailboxes.push_back(mailbox);
  }
  if (by_name) storage::AssignSpecialMailboxTypes(&mapped.mailboxes);
  SetRemind(&mapped.mailboxes);
  return mapped;
}

MappedFolders MapFoldersToServer(const entity::AccountKey& account, std::vector<EarlierFolder> folders,
                                 const entity::Mailboxes& on_server) {
  FolderMapper mapper(account, std::move(folders), false);
  MappedFolders mapped;
  for (const EarlierFolder& folder : mapper.folders()) {
    entity::Mailbox mailbox = mapper.MakeMailbox(folder);
    mailbox.SyncState = entity::kNotOnServer;
    const auto same = std::ranges::find_if(on_server, [&](const entity::Mailbox& each) {
      return mailbox.Type == entity::kUserFolder ? each.Id == mailbox.Id : each.Type == mailbox.Type;
    });
    if (same != on_server.end() && mapped.numbers.emplace(same->Id, folder.number).second) continue;
    // Another folder has taken its place, or the server has none.
    for (int number = 1;
         mapped.numbers.contains(mailbox.Id) || std::ranges::count(on_server, mailbox.Id, &entity::Mailbox::Id) > 0;
         ++number) {
      mailbox.DisplayName += std::to_string(number);
      mailbox.Id += std::to_string(number);
    }
    if (mailbox.Type != entity::kDrafts) mailbox.Type = entity::kUserFolder;
    mapped.numbers[mailbox.Id] = folder.number;
    mapped.mailboxes.push_back(std::move(mailbox));
  }
  SetRemind(&mapped.mailboxes);
  return mapped;
}

}  // namespace migration
