/*
 * Turns the earlier product's list of folders into mailboxes with the names, ids and roles they
 * are to have here. The settings' text or, failing that, the files found become EarlierFolders
 * whose parents form a tree. FolderMapper names these and gives them ids, paths or numbers by the
 * traits of the account's kind. For an account that has folders already, FolderPlacer matches each
 * made mailbox to a known one or finds a free id for it. Walks towards the top rely on CutLoose
 * having run, and ids can serve as keys because sisters get different names.
 */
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

// Text that is not a number to its last character gives 0: "12x" stops early, a number too big for
// T leaves `number` untouched, and "-1" is refused where T is unsigned.
template <class T>
T ReadNumber(std::string_view text) {  // 0: it is none
  T number = 0;
  const char* const end = text.data() + text.size();
  return std::from_chars(text.data(), end, number).ptr == end ? number : 0;
}

// Gives at least one piece and keeps empty ones: "7\t\t1" split at tabs is "7", "", "1". The
// pieces are views, so the text has to outlive them.
std::vector<std::string_view> Split(std::string_view text, std::string_view separator) {
  std::vector<std::string_view> pieces;
  for (size_t end = 0; end != text.npos;) {
    end = text.find(separator);
    pieces.push_back(text.substr(0, end));
    if (end != text.npos) text.remove_prefix(end + separator.size());
  }
  return pieces;
}

// Outbox and drafts share a type. Where the id is made from the type they would share that too, so
// FolderMapper takes the outbox out first.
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

// GetPath joins names with "/", so none may contain one: "a/b" becomes "a／b". Going byte by byte
// is enough in UTF-8, where no byte of a longer character looks like "/". An empty name with
// number 4 becomes kFixed[3].
std::string MakeName(std::string_view name, int32_t number) {
  constexpr const char* kFixed[] = {"收件箱", "发件箱", "草稿箱", "已发送", "垃圾邮件", "已删除"};
  if (name.empty()) return number >= 1 && number <= 6 ? kFixed[number - 1] : "未命名";
  std::string result;
  for (const char c : name) c == '/' ? result += kSlash : result += c;
  return result;
}

// The pointer holds until the vector grows or loses an element.
EarlierFolder* Find(std::vector<EarlierFolder>* folders, int32_t number) {
  const auto found = std::ranges::find(*folders, number, &EarlierFolder::number);
  return found == folders->end() ? nullptr : &*found;
}

// A parent that is missing, or lies in the folder itself.
void CutLoose(std::vector<EarlierFolder>* folders) {
  std::vector<int32_t> numbers;
  for (const EarlierFolder& folder : *folders) numbers.push_back(folder.number);
  std::ranges::sort(numbers);
  // Lowest number first, so that the order of the lines does not decide where a ring is cut. With
  // 7 under 8 and 8 under 7, folder 7 meets itself on the way up and goes to the top; 8 then stays
  // under it.
  for (const int32_t number : numbers) {
    EarlierFolder* const folder = Find(folders, number);
    std::set<int32_t> seen;
    const EarlierFolder* above = Find(folders, folder->parent);
    if (!above) folder->parent = -1;
    // `seen` ends the walk in a ring that lies above the folder without containing it. Were 5
    // under 7 in that example, 5 would keep its parent, and the ring would be opened when 7 has
    // its turn.
    for (; above && seen.insert(above->number).second; above = Find(folders, above->parent)) {
      if (above == folder) folder->parent = -1;
    }
  }
}

class FolderMapper {
 public:
  // Where two share a name, the one that the server has keeps it.
  FolderMapper(const entity::AccountKey& account, std::vector<EarlierFolder> folders)
      : account_(account),
        folders_(std::move(folders)),
        has_paths_(entity::TraitsOf(account.kind).folder_ids_are_paths) {
    // Has to come first: it may add a folder, and the pointers gathered in `order` would not
    // survive that.
    MoveOutbox();
    std::vector<const EarlierFolder*> order;
    for (EarlierFolder& folder : folders_) {
      if (has_paths_ && folder.number == EarlierFolder::kInbox) folder.name = "INBOX";
      // All names are gathered before the first is given out, so that a made-up name does not take
      // one that a sister brings along.
      names_read_[folder.parent].insert(KeyOf(folder));
      order.push_back(&folder);
    }
    // False sorts before true: in an account with paths, folders that the server does not have
    // choose last, whatever their numbers.
    std::ranges::stable_sort(order, {}, [&](const EarlierFolder* folder) {
      const bool later =
          has_paths_ && folder->number != EarlierFolder::kInbox && !(folder->flags & EarlierFolder::kOnServer);
      return std::pair(later, folder->number);
    });
    for (const EarlierFolder* folder : order) names_[folder->number] = TakeName(*folder);
  }

  const std::vector<EarlierFolder>& folders() const { return folders_; }

  // There are three ways, by the account's traits. Ids may be paths; they may be numbers, with
  // Parent naming the folder above; or they are numbers without nesting, and then the names above
  // are put in front, as in "A｜B｜C", and Parent is left alone.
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
      // May change the type, so it has to run before the id is made from it.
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
    // ParentOf looks a parent up without a check for null, so no folder may go on pointing to the
    // outbox.
    for (EarlierFolder& folder : folders_) {
      if (folder.parent == EarlierFolder::kOutbox) folder.parent = -1;
    }
    if (!has_outbox || Find(&folders_, EarlierFolder::kDrafts)) return;
    folders_.push_back({.number = EarlierFolder::kDrafts, .name = MakeName("", EarlierFolder::kDrafts)});
  }

  // By which a name is known among its sisters.
  std::string KeyOf(const EarlierFolder& folder) const {
    // IMAP takes INBOX in any case at the top level, so a user's "Inbox" there clashes with the
    // real one. Deeper down it is a name like others.
    const bool is_inbox = has_paths_ && folder.parent == -1 && platform::EqualsIgnoringCase(folder.name, "INBOX");
    return is_inbox ? "INBOX" : folder.name;
  }

  // Of two sisters named "Work" the second becomes "Work1", or "Work2" if some sister was read as
  // "Work1". Sisters alone are compared; the same name may occur under another parent.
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

  // Each level is encoded by itself and put in front of what is below it, so the "/" between
  // levels stays a separator.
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
    // The same id as MakeMailbox gives to a fixed folder, so that a child's Parent matches it.
    if (TypeOf(number) != entity::kUserFolder) return std::to_string(TypeOf(number));
    int32_t counter = 1000;
    // Fixed folders are passed over: in the list 1, 7, 9 folder 7 gets 1000 and folder 9 gets
    // 1001, or -1000 and -1001 where the account keeps its folders.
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
    // The id of such a folder is its type, so a role that a listed folder has by its number, or
    // that was given out before, must not be given again: two mailboxes would share an id.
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

MappedFolders MakeFolders(const entity::AccountKey& account, std::vector<EarlierFolder> folders) {
  FolderMapper mapper(account, std::move(folders));
  MappedFolders mapped;
  // Goes over the mapper's list and not the one passed in, since the outbox is gone from it and
  // drafts may have been added.
  for (const EarlierFolder& folder : mapper.folders()) {
    mapped.mailboxes.push_back(mapper.MakeMailbox(folder));
    mapped.numbers[mapped.mailboxes.back().Id] = folder.number;
  }
  return mapped;
}

// Goes by Type, so the types have to be settled before.
void SetRemind(entity::Mailboxes* mailboxes) {
  for (entity::Mailbox& mailbox : *mailboxes) {
    const bool is_inbox = mailbox.Type == entity::kInbox;
    mailbox.Remind = is_inbox ? entity::kRemindOn : entity::kRemindOff;
    mailbox.UIFlags = is_inbox ? 2 : 3;
  }
}

// Puts folders that were made as for a new account among those that an account has.
class FolderPlacer {
 public:
  FolderPlacer(MappedFolders made, const entity::Mailboxes& known) : made_(std::move(made)) {
    // Hidden folders are not matched below, but their ids stay taken.
    for (const entity::Mailbox& mailbox : known) ids_.insert(mailbox.Id);
    std::ranges::copy_if(known, std::back_inserter(known_), [](const entity::Mailbox& mailbox) {
      return mailbox.Type > 0 && mailbox.SyncState != entity::kHidden;
    });
  }

  MappedFolders PlaceAll() {
    // Folders with a role choose first; otherwise a user's folder with a matching name could take
    // the place that belongs to one of them. The second pass meets them again, and Place just
    // returns what it found.
    for (const entity::Mailbox& mailbox : made_.mailboxes) {
      if (mailbox.Type != entity::kUserFolder) Place(mailbox);
    }
    for (const entity::Mailbox& mailbox : made_.mailboxes) Place(mailbox);
    SetRemind(&placed_.mailboxes);
    return std::move(placed_);
  }

 private:
  // Its id here.
  std::string Place(entity::Mailbox mailbox) {
    const std::string made_id = mailbox.Id;
    // A parent may have been placed already on behalf of its child.
    if (const auto known = places_.find(made_id); known != places_.end()) return known->second;
    // The parent is placed first, by recursion up to the top: FindSame compares parents by their
    // ids here, and MakeOwn needs the final path.
    if (!mailbox.Parent.empty()) Follow(&mailbox);
    if (const entity::Mailbox* const same = FindSame(mailbox)) {
      mailbox.Id = same->Id;
    } else {
      MakeOwn(&mailbox);
      placed_.mailboxes.push_back(mailbox);
    }
    // Also marks the id as used, so that FindSame does not give the same known folder to a second
    // one.
    placed_.numbers[mailbox.Id] = made_.numbers.at(made_id);
    return places_[made_id] = mailbox.Id;
  }

  // Where the folder above it has gone.
  void Follow(entity::Mailbox* mailbox) {
    const std::string made_parent = mailbox->Parent;
    const auto above = std::ranges::find(made_.mailboxes, made_parent, &entity::Mailbox::Id);
    if (above == made_.mailboxes.end()) return;
    mailbox->Parent = Place(*above);
    // The path begins with the parent's: if "A" has become "A1", "A/B" becomes "A1/B".
    if (entity::TraitsOf(mailbox->account_kind).folder_ids_are_paths) {
      mailbox->Id.replace(0, made_parent.size(), mailbox->Parent);
    }
  }

  const entity::Mailbox* FindSame(const entity::Mailbox& mailbox) const {
    const bool has_role = mailbox.Type != entity::kUserFolder;
    const bool has_path = entity::TraitsOf(mailbox.account_kind).folder_ids_are_paths;
    const auto find = [&](const auto& is_same) -> const entity::Mailbox* {
      const auto found = std::ranges::find_if(known_, [&](const entity::Mailbox& each) {
        return !placed_.numbers.contains(each.Id) && is_same(each);  // else another folder has taken its place
      });
      return found == known_.end() ? nullptr : &*found;
    };
    // The role counts before the name, so an inbox is found even if it is called something else.
    // Without a free folder of that role, path or name decide.
    const entity::Mailbox* const same =
        has_role ? find([&](const entity::Mailbox& each) { return each.Type == mailbox.Type; }) : nullptr;
    return same ? same : find([&](const entity::Mailbox& each) {
      return (has_path && each.Id == mailbox.Id) ||
             (each.Parent == mailbox.Parent && each.DisplayName == mailbox.DisplayName);
    });
  }

  void MakeOwn(entity::Mailbox* mailbox) {
    const entity::AccountTraits& traits = entity::TraitsOf(mailbox->account_kind);
    // Of the roles, drafts alone is kept by a folder that is added; the others become ordinary
    // folders.
    if (mailbox->Type != entity::kDrafts) mailbox->Type = entity::kUserFolder;
    if (traits.folder_ids_are_paths) {
      mailbox->SyncState = entity::kNotOnServer;
      // Numbers are added to the last attempt: "Work", then "Work1", then "Work12". Name and path
      // get the same digits and so stay in step.
      for (int number = 1; !ids_.insert(mailbox->Id).second; ++number) {
        mailbox->DisplayName += std::to_string(number);
        mailbox->Id += std::to_string(number);
      }
      return;
    }
    // A role's small id is lifted to 1000, the start of the numbered ones. With -1000 and -1001
    // taken, a made "-1000" tries both and ends as -1002.
    int64_t number = std::max<int64_t>(std::abs(ReadNumber<int64_t>(mailbox->Id)), 1000);
    do {
      mailbox->Id = std::to_string(traits.keeps_folders ? -number : number);
      ++number;
    } while (!ids_.insert(mailbox->Id).second);
  }

  const MappedFolders made_;
  MappedFolders placed_;
  entity::Mailboxes known_;
  std::set<std::string> ids_;                  // that are taken
  std::map<std::string, std::string> places_;  // ids here, by those that were made
};

}  // namespace

std::vector<EarlierFolder> ReadFolderList(std::string_view text) {
  const std::string converted = shared::IsUtf8(text) ? "" : shared::ConvertCharsetToUtf8(text, "gbk");
  std::vector<EarlierFolder> folders;
  // The pieces point into `converted` or `text`; MakeName copies what is kept. A conversion that
  // yields nothing falls back to the text as it came.
  for (const std::string_view line : Split(converted.empty() ? text : converted, "\r\n")) {
    const std::vector<std::string_view> fields = Split(line, "\t");
    if (fields.size() != 4) continue;
    EarlierFolder folder{.number = ReadNumber<int32_t>(fields[0]),
                         .parent = ReadNumber<int32_t>(fields[1]),
                         .flags = ReadNumber<uint32_t>(fields[2])};
    // An unreadable parent is 0 as well, and so puts the folder at the top.
    if (folder.parent == 0) folder.parent = -1;
    folder.name = MakeName(fields[3], folder.number);
    EarlierFolder* const known = Find(&folders, folder.number);
    // A repeated number replaces the earlier line's folder but keeps its place in the list, on
    // which the numbered ids depend.
    known ? void(*known = std::move(folder)) : folders.push_back(std::move(folder));
  }
  // Waits for the last line, as a parent may be listed below its child.
  CutLoose(&folders);
  return folders;
}

std::vector<EarlierFolder> ReadFolders(const std::string& account_folder) {
  std::vector<EarlierFolder> folders =
      ReadFolderList(ReadCfgTable(platform::FindIgnoringCase(account_folder, "Account.cfg"))["mboxs"]);
  if (!folders.empty()) return folders;
  constexpr int32_t kMostFolders = 1000;
  // Folders found this way have no parent and no flags, so in an account with paths they count as
  // not on the server.
  for (int32_t number = 1; number < kMostFolders; ++number) {
    const std::string name = MailboxTypeName(number);
    if (name.empty() || platform::FindIgnoringCase(account_folder, name + ".indx").empty()) continue;
    folders.push_back({.number = number, .name = MakeName("", number)});
  }
  return folders;
}

MappedFolders MapFolders(const entity::AccountKey& account, std::vector<EarlierFolder> folders) {
  MappedFolders mapped = MakeFolders(account, std::move(folders));
  if (!entity::TraitsOf(account.kind).folder_ids_are_paths) return mapped;
  for (entity::Mailbox& mailbox : mapped.mailboxes) {
    // The others are known by their names.
    if (mailbox.Type != entity::kDrafts) mailbox.Type = entity::kUnclassified;
  }
  return mapped;
}

MappedFolders MakeMailboxes(const entity::AccountKey& account, std::vector<EarlierFolder> folders) {
  MappedFolders mapped = MapFolders(account, std::move(folders));
  const bool by_name = entity::TraitsOf(account.kind).folder_ids_are_paths;
  // A copy, as the loop adds to the list; defaults are compared with the imported folders and not
  // with each other.
  const entity::Mailboxes own = mapped.mailboxes;
  for (const entity::Mailbox& mailbox : storage::MakeDefaultMailboxes(account)) {
    const bool is_there = std::ranges::any_of(own, [&](const entity::Mailbox& each) {
      return each.Id == mailbox.Id || (!by_name && each.Type == mailbox.Type);
    });
    // Gets no entry in `numbers`: no old folder's mails go there.
    if (!is_there) mapped.mailboxes.push_back(mailbox);
  }
  // After the defaults have joined, so that roles are given with all folders in view, and before
  // SetRemind, which needs them.
  if (by_name) storage::AssignSpecialMailboxTypes(&mapped.mailboxes);
  SetRemind(&mapped.mailboxes);
  return mapped;
}

MappedFolders MapFoldersInto(const entity::AccountKey& account, std::vector<EarlierFolder> folders,
                             const entity::Mailboxes& known) {
  // Not MapFolders, which would wipe out the types by which FolderPlacer finds a folder of the
  // same role.
  MappedFolders made = MakeFolders(account, std::move(folders));
  if (entity::TraitsOf(account.kind).folder_ids_are_paths) storage::AssignSpecialMailboxTypes(&made.mailboxes);
  return FolderPlacer(std::move(made), known).PlaceAll();
}

}  // namespace migration
