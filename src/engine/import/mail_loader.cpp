/*
 * Brings an old folder's index and its message file together into one list of mails, and hands
 * these out in batches. Open fills entries_ from the index, or from the messages alone if there is
 * no index, and sets position_ from the mark of an earlier run. ReadBatch then goes on from
 * position_, reads each message, lets Complete fill in what the index knows, and returns a new
 * mark. What cannot be had is gathered in damaged_ while opening, and leaves with the next batch.
 */
#include "engine/import/mail_loader.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <set>
#include <utility>

#include "engine/import/account_key.h"
#include "engine/import/folder_list.h"
#include "engine/import/known_mails.h"
#include "engine/import/old_paths.h"
#include "engine/listing/mail_content_util.h"
#include "entity/mail_summary.h"
#include "model/lookup/listable_mailbox.h"
#include "platform/base/log.h"
#include "platform/base/worker_pool.h"
#include "platform/files/files.h"
#include "platform/files/flush.h"
#include "shared/charset.h"
#include "shared/text.h"
#include "storage/account/account_path_provider.h"

namespace migration {
namespace {

// A title that is empty, or only blanks, gives way to the number of the entry, such as "#12".
std::string MakeTitle(const IndexEntry& entry) {
  std::string title;
  shared::ConvertFromCharset(entry.title, "utf-16le", false, &title);
  shared::NormalizeWhitespace(&title);
  return title.empty() ? "#" + std::to_string(entry.id) : title;
}

// Also true for a mail that has no contents at all.
bool IsHeaderAlone(const entity::Mail& mail) {
  return mail.attachments.empty() && std::ranges::all_of(mail.contents, [](const entity::MailContentPtr& content) {
           return !content->OrigBody || shared::TrimAscii(*content->OrigBody).empty();
         });
}

}  // namespace

bool IsHere(const AccountRecord& account, const IndexEntry& entry) {
  if (!TraitsOf(account).ids_count_per_folder || !(entry.flags & IndexEntry::kNotHere)) return true;
  // Only where it asked an IMAP server the mark says what it seems to: others have it on mails that are whole.
  return account.originalType != kOldImap && entry.mboxSize > 0;
}

MailLoader::MailLoader(const AccountRecord& account, const entity::Mailbox& target, int32_t folder, Purpose purpose)
    : account_(account),
      target_(target),
      name_(MailboxTypeName(folder)),
      purpose_(purpose),
      was_on_server_(purpose != kLocal && FindFoldersOfServer(account).contains(target.Id)),
      folder_(account.accountPath),
      messages_(KeyOf(account), folder_, storage::AccountPathProvider::GetInstance()->GetReceiveDir(account.qxId)) {}

bool MailLoader::Open(const ReadMark& mark, const std::function<bool()>& stop) {
  LOG(INFO) << "Load indx " << name_ << " of " << LogAccountKey(KeyOf(account_));
  const std::string index_path = name_.empty() ? "" : platform::FindIgnoringCase(folder_, name_ + ".indx");
  IndexFile index;
  if (index_path.empty() || !index.Init(index_path)) {
    LOG(ERROR) << "Load indx file failure.";
    // Without messages nothing is lost with the index, so this is no loss to report, only a folder
    // that cannot be opened.
    if (name_.empty() || MeasureMessages(folder_, name_ + ".mbox") == 0) return false;
    if (messages_.Open(name_ + ".mbox")) AddUnlisted(messages_.FindUnlisted(0, IndexEntry::kNowhere, stop), 0, 0);
    if (entries_.empty()) {
      has_nameless_loss_ = true;
      damaged_.push_back({.kind = Loss::kFolder, .email = account_.email, .name = target_.DisplayName});
    }
    // Only now, since a place means something only in the finished, sorted list.
    position_ = FindPlace(mark);
    return true;
  }
  if (!messages_.Open(name_ + ".mbox")) LOG(ERROR) << "Load mbox file failure.";  // each mail is missed by name
  ReadIndex(&index, stop);
  position_ = FindPlace(mark);
  LOG(INFO) << "Load mail count " << entries_.size();
  LOG(INFO) << "Load mail from index " << position_;
  return true;
}

// What an index tells of the messages.
struct MailLoader::Listing {
  struct Broken {
    IndexEntry entry;
    bool is_named;  // else it belongs to the damage before
  };
  std::map<uint64_t, uint64_t> known;  // where messages begin and end
  std::vector<Broken> broken;          // what they say may still lead to their messages
  // Entries are numbered by their blocks, and free blocks count here, too. So last_id + 1 is a
  // number that no entry of the index has.
  int32_t last_id = 0;
};

// The order matters: sound entries fix the places of their messages first, these then limit how
// far a broken entry may reach, and only what both leave over is searched for unlisted messages.
// The last step also sorts entries_.
void MailLoader::ReadIndex(IndexFile* index, const std::function<bool()>& stop) {
  Listing listing = ReadEntries(index);
  FollowBroken(&listing, stop);
  FindUnlisted(listing, stop);
}

MailLoader::Listing MailLoader::ReadEntries(IndexFile* index) {
  Listing listing;
  std::set<std::pair<uint64_t, bool>> places;
  bool was_damaged = false;
  IndexEntry entry;
  index->ScanBegin();
  while (index->Next(&entry)) {
    listing.last_id = entry.id;
    // Damaged blocks in a row are one damage unless they have titles: of three without any, only
    // the first is named, but a title in the third names that one as well.
    const bool is_named = !was_damaged || !entry.title.empty();
    was_damaged = entry.damaged;
    if (!entry.damaged && messages_.Holds(entry)) {
      // A deleted entry claims its place here, too. Otherwise its message would look unlisted, and
      // the mail would come back.
      listing.known.emplace(entry.mboxOffset, entry.mboxOffset + entry.mboxSize);
    } else if (entry.damaged || (!entry.deleted && IsHere(account_, entry))) {
      listing.broken.push_back({std::move(entry), is_named});
      continue;
    }
    // A broken index may name a message twice. That a mail without its message names one, too, means nothing.
    if (!entry.deleted && places.emplace(entry.mboxOffset, IsHere(account_, entry)).second) {
      entries_.push_back(std::move(entry));
    }
  }
  index->ScanEnd();
  return listing;
}

void MailLoader::FollowBroken(Listing* listing, const std::function<bool()>& stop) {
  std::map<uint64_t, uint64_t>& known = listing->known;
  for (auto& [each, is_named] : listing->broken) {
    if (stop()) return;
    // The message may reach no further than the next known one: with messages known at 0 and 9000,
    // a broken entry at 4000 is searched up to 9000.
    const auto next = known.upper_bound(each.mboxOffset);
    const bool is_found = !known.contains(each.mboxOffset) &&
                          messages_.FindSize(&each, next == known.end() ? IndexEntry::kNowhere : next->first);
    if (is_found) {
      // Known from now on, so that another broken entry with the same offset does not bring the
      // mail twice.
      known.emplace(each.mboxOffset, each.mboxOffset + each.mboxSize);
      entries_.push_back(std::move(each));
      entries_.back().deleted = entries_.back().damaged = false;
    } else if (!each.damaged) {
      entries_.push_back(std::move(each));  // named in its turn
    } else if (is_named) {
      damaged_.push_back(MakeLoss(Loss::kMail, MakeTitle(each), each));
      has_nameless_loss_ = has_nameless_loss_ || each.uid.empty();
    }
  }
}

// What was lost from the index only is no loss. Some may have been deleted long ago: nobody can say which.
void MailLoader::FindUnlisted(const Listing& listing, const std::function<bool()>& stop) {
  std::vector<IndexEntry> found;
  uint64_t end = 0;
  for (const auto& [message, behind] : listing.known) {
    // Gaps between listed messages are searched only while some damage is unexplained; otherwise
    // what lies there is left alone. The space behind the last message is searched in any case.
    if (!damaged_.empty() && end < message) {
      std::ranges::move(messages_.FindUnlisted(end, message, stop), std::back_inserter(found));
    }
    // Messages may overlap: after 0 to 4000, one from 1000 to 2000 must not move the end back.
    end = std::max(end, behind);
  }
  std::erase_if(found, [](const IndexEntry& entry) { return entry.damaged; });  // named by the index
  std::ranges::move(messages_.FindUnlisted(end, IndexEntry::kNowhere, stop), std::back_inserter(found));
  const auto whole = static_cast<size_t>(std::ranges::count(found, false, &IndexEntry::damaged));
  // Each whole message found is taken for one of the damaged entries. With 3 damaged and 2 found,
  // 1 loss stays, and AddUnlisted is told of it, so that the first broken message behind the end
  // is not missed a second time.
  damaged_.resize(damaged_.size() - std::min(whole, damaged_.size()));
  has_nameless_loss_ = has_nameless_loss_ && !damaged_.empty();
  AddUnlisted(std::move(found), listing.last_id + 1, damaged_.size());
}

// The first one gets that id. named: so many of the damaged ones are missed already.
void MailLoader::AddUnlisted(std::vector<IndexEntry> unlisted, int32_t id, size_t named) {
  for (IndexEntry& entry : unlisted) {
    entry.id = id++;
    if (!entry.damaged) {
      if (entry.cut) damaged_.push_back(MakeLoss(Loss::kPartOfMail, MakeTitle(entry), entry));
      entries_.push_back(std::move(entry));
    } else if (named > 0) {
      --named;
    } else {
      damaged_.push_back(MakeLoss(Loss::kMail, MakeTitle(entry), entry));
      has_nameless_loss_ = true;
    }
  }
  // FindPlace and MakeMark search by sentTime and need this order. The id decides within one
  // second, so that the order does not depend on how the list was gathered.
  std::ranges::sort(entries_, {}, [](const IndexEntry& each) { return std::pair(each.sentTime, each.id); });
}

std::set<std::string> MailLoader::GetUids() const {
  std::set<std::string> uids;
  for (const IndexEntry& entry : entries_) uids.insert(entry.uid);
  uids.erase("");
  return uids;
}

size_t MailLoader::FindPlace(const ReadMark& mark) const {
  if (!mark.last) return mark.position;
  // A mark counts within its second, so it holds when older mails are added. With times 100, 200,
  // 200, 200, 300 and position 3 it is (200, 2). If a mail of 150 comes in, the second 200 begins
  // at 2, and reading goes on at 4, still with the third mail of that second.
  const auto same = std::ranges::equal_range(entries_, mark.last->first, {}, &IndexEntry::sentTime);
  return same.begin() - entries_.begin() + std::min<size_t>(mark.last->second, same.size());
}

ReadMark MailLoader::MakeMark() const {
  ReadMark mark{.position = position_};
  if (position_ == 0 || position_ > entries_.size()) return mark;
  const int32_t second = entries_[position_ - 1].sentTime;
  const auto first = std::ranges::lower_bound(entries_, second, {}, &IndexEntry::sentTime);
  mark.last.emplace(second, static_cast<int32_t>(position_ - (first - entries_.begin())));
  return mark;
}

MailBatch MailLoader::ReadBatch(const std::function<bool()>& stop, size_t most) {
  constexpr int64_t kMostBytes = 256 << 20;
  MailBatch batch;
  batch.losses = std::exchange(damaged_, {});
  const size_t begin = position_;
  // The bytes are checked before a mail is taken, so a batch may exceed the limit by its last
  // mail, but a mail larger than the limit still gets through.
  while (position_ < entries_.size() && batch.mails.size() < most && batch.bytes <= kMostBytes && !stop()) {
    const IndexEntry& entry = entries_[position_++];
    const bool is_marked = entry.flags & IndexEntry::kNotHere;
    // Left out without a loss, though position_ has moved past it.
    if (!IsHere(account_, entry) && (purpose_ != kBesideServer || entry.mboxSize <= 0)) continue;
    MboxFile::Message message = messages_.ReadMail(entry);
    if (message.cannot_write) {
      batch.cannot_write = true;
      break;
    }
    for (std::string& file : message.lost_files) {
      const std::string path = NormalizePath(DecodeOldText(file));
      // Without a backslash rfind gives npos, and npos + 1 is 0: the whole text is the name.
      batch.losses.push_back(MakeLoss(Loss::kAttachment, path.substr(path.rfind('\\') + 1), entry));
    }
    if (message.mail) {
      batch.bytes += entry.mboxSize;
      Complete(entry, message.mail);
      const bool is_bare = purpose_ == kBesideServer && is_marked && IsHeaderAlone(*message.mail);
      // These sets hold plain pointers into batch.mails, which owns the mails: whoever drops a
      // mail there leaves a dangling pointer here.
      if (is_bare || entry.cut) batch.bare.insert(message.mail.get());
      if (!message.lost_files.empty()) batch.without_files.insert(message.mail.get());
      batch.mails.push_back(std::move(message.mail));
    } else {
      LOG(ERROR) << "Load mail failure, entry " << entry.id;
      batch.losses.push_back(MakeLoss(Loss::kMail, MakeTitle(entry), entry));
      if (!entry.uid.empty() && KeepsServerIds(account_)) batch.lost_uids.push_back(entry.uid);
    }
  }
  // Here, so that the database need not wait for it.
  platform::WorkerPool::ForEach(batch.mails.size(), [&](size_t i) {
    shared::ExamineMailBodies(batch.mails[i].get());
    for (const entity::MailContentPtr& content : batch.mails[i]->contents) content->CompressBody(nullptr);
  });
  std::vector<std::string> files;
  for (const auto& mail : batch.mails) {
    for (const auto& attachment : mail->attachments) files.push_back(attachment->download_path);
  }
  if (!files.empty()) platform::BeginFlush(files);
  // Stands behind the last entry taken, including those left out: of 10 entries with 3 left out,
  // count is 10, though there are 7 mails.
  batch.mark = MakeMark();
  batch.count = position_ - begin;
  return batch;
}

// next has to be the later batch, since its mark replaces this one. Moving the mails keeps their
// addresses, so the pointers in bare and without_files still fit.
void MailBatch::Append(MailBatch next) {
  std::ranges::move(next.mails, std::back_inserter(mails));
  std::ranges::move(next.losses, std::back_inserter(losses));
  std::ranges::move(next.lost_uids, std::back_inserter(lost_uids));
  bare.merge(next.bare);
  without_files.merge(next.without_files);
  mark = next.mark;
  count += next.count;
  bytes += next.bytes;
}

void MailLoader::Complete(const IndexEntry& entry, const std::shared_ptr<entity::Mail>& mail) const {
  constexpr int64_t kSecond = 1000;
  entity::MailMeta& meta = *mail->meta;
  meta.Mailbox = target_.Id;
  meta.Unread = !(entry.flags & IndexEntry::kRead);
  meta.Replied = entry.flags & IndexEntry::kReplied;
  meta.Forwarded = entry.flags & IndexEntry::kForwarded;
  meta.Starred = entry.starred;
  // The date in the mail itself comes first; the index has seconds, the mail milliseconds.
  if (meta.OrigDate == 0) meta.OrigDate = entry.sentTime * kSecond;
  meta.UpdateAtMe(account_.email);
  const entity::AccountTraits& traits = TraitsOf(account_);
  // By the time of its arrival alone its server knows it again.
  if (traits.ids_count_per_folder && meta.MessageId.empty() && entry.receivedTime != 0) {
    meta.ReceivedDate = entry.receivedTime * kSecond;
  }
  // Where ids may change the server may have given others since. Its next listing finds the mails that it has.
  meta.RemoteId = KeepsServerIds(account_) ? entry.uid : entity::kIdLost;
  const bool was_received = name_ != MailboxTypeName(EarlierFolder::kSent);
  const bool is_to_be_asked =
      account_.originalType == kOldImap ? was_on_server_ : !qx::IsListableRemoteMailbox(target_);
  const bool may_be_elsewhere = purpose_ != kLocal && was_received && is_to_be_asked;
  // Both conditions together decide: ids and folders that the server keeps are enough, and so is a
  // received mail whose folder leaves open what the server has. With kLocal the second never
  // holds.
  meta.Imported = (traits.keeps_ids && traits.keeps_folders) || may_be_elsewhere ? entity::kNotReconciled
                                                                                 : entity::kNothingToUpload;
  // Also where ids are kept an entry may have none; it must not pass on an empty one.
  if (meta.RemoteId.empty()) meta.RemoteId = entity::kIdLost;
  if (mail->contents.empty()) qx::MakeEmptyContent(mail);
}

// Without a time of arrival the negative id takes its place, so entry 42 gives -42, which cannot
// be mistaken for a time and still tells losses of one name apart.
Loss MailLoader::MakeLoss(Loss::Kind kind, std::string name, const IndexEntry& entry) const {
  return {.kind = kind,
          .email = account_.email,
          .folder = target_.DisplayName,
          .name = std::move(name),
          .time = entry.receivedTime > 0 ? entry.receivedTime : -int64_t{entry.id}};
}

}  // namespace migration
