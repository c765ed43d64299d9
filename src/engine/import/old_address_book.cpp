/*
 * Reads an address book from its index and its text file and fills contacts, groups and the names
 * of what is damaged. The index is walked block by block; ReadItem gives an item's name and
 * addresses and says where its text lies, and ReadFields fetches that text, from which a contact
 * or a group is made. The walk also notes where the last indexed text ends, and ReadForgotten
 * searches the text file from there on. Groups name their members by position, so FindMembers
 * turns these into UIDs when the walk is done.
 */
#include "engine/import/old_address_book.h"

#include <charconv>
#include <cstring>
#include <map>
#include <optional>

#include "engine/import/old_data.h"
#include "engine/import/old_paths.h"
#include "platform/base/log.h"
#include "platform/files/file.h"
#include "platform/files/path.h"
#include "shared/charset.h"
#include "shared/text.h"

namespace migration {
namespace {

// Block n lies at kBlock * (n + 1), behind one leading block that is never read as an item: block
// 0 starts at byte 512.
constexpr int64_t kBlock = 512;

// Offset and size come from unsigned 32-bit numbers, so neither is negative and their sum fits
// into 64 bits.
struct Item {
  bool deleted = false, wanted = false;
  int64_t text_offset = 0, text_size = 0;
  std::string name, addresses;
};

// Copies the bytes because numbers lie at odd offsets such as 5 and 0x0D. There is no check: the
// caller must see to it that the number lies within `data`.
template <class T>
T ReadNumber(std::string_view data, size_t offset) {
  T value;
  std::memcpy(&value, data.data() + offset, sizeof value);
  return value;
}

// The zero-terminated UTF-16 text at `*offset`, which moves behind it. None: it does not end.
std::optional<std::string> ReadText(std::string_view data, size_t* offset) {
  // Goes by whole UTF-16 units, so a zero byte inside a character does not end the text. Without a
  // terminator `*offset` stays where it was.
  for (size_t end = *offset; end + 2 <= data.size(); end += 2) {
    if (ReadNumber<char16_t>(data, end) != 0) continue;
    std::string text;
    shared::ConvertFromCharset(data.substr(*offset, end - *offset), "utf-16le", false, &text);
    *offset = end + 2;
    return text;
  }
  return std::nullopt;
}

// The low 24 bits of `chain` are the number of the first further block, the high 8 bits how many
// there may be: 0x02000005 means up to two, the first being block 5 at byte 3072. False: a block
// cannot be read in full or gives an impossible size.
bool AppendContinuation(platform::File* index, uint32_t chain, std::string* data) {
  constexpr int64_t kHead = 24;
  int32_t next = static_cast<int32_t>(chain & 0xFFFFFF);
  // The count also ends a chain whose blocks point back at each other.
  for (uint32_t left = chain >> 24; left > 0 && next != -1; --left) {
    std::string block(kBlock, '\0');
    if (next < 0 || index->ReadAt(kBlock * (next + int64_t{1}), block.data(), kBlock) != kBlock) return false;
    const int32_t size = ReadNumber<int32_t>(block, 4);
    // A block that is not marked as a continuation, or is empty, just ends the chain. Whether the
    // texts are complete is then for ReadItem to find out.
    if (ReadNumber<int32_t>(block, 0) != -1 || size == 0) return true;
    // The text follows a head of 24 bytes, so a block holds at most 488 bytes of it.
    if (size < 0 || size > kBlock - kHead) return false;
    data->append(block, kHead, size);
    next = ReadNumber<int32_t>(block, 8);
  }
  return true;
}

// Entries whose name says no more than their address were collected by the program, not by the user.
bool IsWanted(std::string_view name, std::string_view addresses) {
  if (name.empty() || addresses.empty()) return false;
  // Several addresses make an entry wanted, even under a bare name.
  if (addresses.contains(',')) return true;
  const size_t at = addresses.find('@');
  return addresses != name && (at == std::string_view::npos || addresses.substr(0, at) != name);
}

// False: damaged. What was read of the name is there all the same.
bool ReadItem(platform::File* index, std::string data, Item* item) {
  constexpr size_t kTexts = 0x12;
  constexpr uint8_t kChosen = 0b101;
  item->deleted = data[4] != 0;
  item->text_offset = ReadNumber<uint32_t>(data, 5);
  item->text_size = ReadNumber<uint32_t>(data, 9);
  const int32_t chain = ReadNumber<int32_t>(data, 0x0D);
  // The continuation is appended straight behind the first block, so a text may run across the
  // border between them.
  const bool whole = chain <= 0 || AppendContinuation(index, static_cast<uint32_t>(chain), &data);
  size_t offset = kTexts;
  const auto name = ReadText(data, &offset);
  const auto addresses = name ? ReadText(data, &offset) : std::nullopt;
  // Set before the checks, so that the caller can report a damaged item by its name.
  if (name) item->name = *name;
  // A third text must end as well, though what it says is not used.
  if (!whole || !addresses || !ReadText(data, &offset)) return false;
  item->addresses = *addresses;
  // Either of the two bits is enough; without them the name decides.
  item->wanted = (data[0x11] & kChosen) || IsWanted(item->name, item->addresses);
  return true;
}

using Fields = std::map<std::string, std::string, std::less<>>;

// Stands at the start of an entry's text. ReadFields insists on it, and ReadForgotten finds
// entries by it.
constexpr std::string_view kMagic = "\x10\x10\x10\x10\x10\x10\x10\x11\x11\x11\x11\x11\x11\x53\r\n";
// Keeps a damaged size in the index from asking for gigabytes of memory.
constexpr int64_t kLongest = 4 << 20;

// Lines of a name, a colon and a value. None: there is no entry at that place.
std::optional<Fields> ReadFields(platform::File* texts, const Item& item, std::string* raw) {
  // Takes the least of what the file still has, what the index says and 4 MiB. With 1000 bytes in
  // the file, offset 900 and size 300 this is 100; an offset behind the end gives 0.
  raw->resize(std::clamp<int64_t>(texts->size() - item.text_offset, 0, std::min(item.text_size, kLongest)));
  const int64_t size = texts->ReadAt(item.text_offset, raw->data(), std::ssize(*raw));
  raw->resize(std::max<int64_t>(size, 0));
  if (!raw->starts_with(kMagic)) return std::nullopt;
  Fields fields;
  for (std::string_view rest = std::string_view(*raw).substr(kMagic.size()); !rest.empty();) {
    std::string line(rest.substr(0, rest.find('\n')));
    // Must come before '\r' is erased, while the line still has its length in the file. The last
    // line may lack its '\n', hence the minimum.
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    std::erase(line, '\r');
    const size_t colon = line.find(':');
    if (colon == std::string::npos) continue;
    std::string value = DecodeOldText(std::string_view(line).substr(colon + 1));
    const std::string name = line.substr(0, colon);
    std::string& field = fields[name];
    // Notes of several lines come as repeated BackInfo fields and are joined again; of other
    // repeated fields the last one counts.
    field = name == "BackInfo" && !field.empty() ? field + "\n" + value : std::move(value);
  }
  return fields;
}

// A missing field and an empty one look the same to the caller.
std::string Get(const Fields& fields, std::string_view name) {
  const auto found = fields.find(name);
  return found == fields.end() ? "" : found->second;
}

// Joins the parts without a separator and puts the post code behind a comma, all of it as the
// street: "A", "B" and "100" give "AB,100".
void AddAddress(const Fields& fields, std::initializer_list<std::string_view> parts, std::string_view post_code,
                entity::ContactDetail* contact) {
  std::string text;
  for (const std::string_view part : parts) text += Get(fields, part);
  const std::string code = Get(fields, post_code);
  if (!text.empty() && !code.empty()) text += ",";
  text += code;
  if (!text.empty()) contact->AddAddress({.street = text});
}

// The order of the table is that of the note. BackInfo "hi" and QQ "123" give "hi;QQ：123".
std::string MakeNote(const Fields& fields) {
  static constexpr std::pair<const char*, const char*> kParts[] = {
      {"Birthday", "生日："},
      {"Tikko", "Tikko："},
      {"MSN", "MSN："},
      {"QQ", "QQ："},
      {"Other1", ""},
      {"Other2", ""},
      {"HomePage", "个人网站："},
      {"OfHomePage", "公司网站："},
      {"WebPage", "公司网站："},
  };
  std::string note = Get(fields, "BackInfo");
  for (const auto& [name, label] : kParts) {
    const std::string value = Get(fields, name);
    // The inner parentheses are needed: two plain character pointers cannot be added.
    if (!value.empty()) note += (note.empty() ? "" : ";") + (label + value);
  }
  return note;
}

entity::ContactDetail MakeContact(const Fields& fields, const Item& item, const std::string& uid) {
  entity::ContactDetail contact(entity::kPersonalContact);
  contact.SetUid(uid);
  // A Name in the text goes before that in the index, even if it is empty.
  std::string name = fields.contains("Name") ? Get(fields, "Name") : item.name;
  // "Ann" with the nickname "A" becomes "Ann(A)".
  if (const std::string nick = Get(fields, "NickName"); !nick.empty()) name += "(" + nick + ")";
  contact.SetFormattedName(name);
  contact.SetName(name);
  for (const char* telephone :
       {"Mobile", "comtel", "HomeTel", "HomeTel2", "PagerNum", "Fax", "comFax", "officeTel", "officeTel2"}) {
    if (const std::string number = Get(fields, telephone); !number.empty()) contact.AddTel(number);
  }
  contact.SetOrganization(Get(fields, "Company"), Get(fields, "OfDepartment"));
  contact.SetTitle(Get(fields, "OfPosition"));
  AddAddress(fields, {"Country", "Province", "City", "HomeAddress"}, "PostCode", &contact);
  AddAddress(fields, {"comCountry", "comProvince", "comCity", "comAddress"}, "comPostCode", &contact);
  const std::string emails = Get(fields, "Emails");
  for (const std::string_view email : shared::SplitAndTrim(emails, ',')) {
    if (!email.empty()) contact.AddEmail(std::string(email));
  }
  if (const std::string note = MakeNote(fields); !note.empty()) contact.SetNote(note);
  return contact;
}

// The entries from there on: an index that was cut short knows nothing of them. Whether the user had chosen one whose
// name says no more than its address, and who was in a group, nobody can say.
void ReadForgotten(platform::File* texts, int64_t offset, const std::string& identity, OldAddressBook* book) {
  // At most 4 MiB of the tail are searched.
  std::string rest(std::clamp<int64_t>(texts->size() - offset, 0, kLongest), '\0');
  rest.resize(std::max<int64_t>(texts->ReadAt(offset, rest.data(), std::ssize(rest)), 0));
  for (size_t at = rest.find(kMagic), next = 0; at != std::string::npos; at = next) {
    next = rest.find(kMagic, at + 1);
    std::string text;
    // An entry reaches to the next marker, the last one to the end of what was read.
    const int64_t size = static_cast<int64_t>(std::min(next, rest.size()) - at);
    // `at` counts from `offset`, but ReadFields wants a place in the file.
    const auto fields = ReadFields(texts, {.text_offset = offset + static_cast<int64_t>(at), .text_size = size}, &text);
    const std::string name = fields ? Get(*fields, "Name") : "";
    if (name.empty()) continue;
    if (fields->contains("Members") || !IsWanted(name, Get(*fields, "Emails"))) {
      book->damaged.push_back(name);
    } else {
      // No block number is known here, so the UID rests on the book and the raw text alone.
      book->contacts.push_back(MakeContact(*fields, {}, MakeLastingUid(identity + '\n' + text)));
    }
  }
}

// What lies behind the end of a file is no text that ends, so an item that needs it counts as damaged.
int64_t ReadBlock(platform::File* index, int64_t number, std::string* block) {
  // 0 at the end of the file, negative after a fault; the caller tells the two apart.
  const int64_t size = index->ReadAt(kBlock * (number + 1), block->data(), kBlock);
  // The buffer still holds the block before, whose remains would otherwise be read as part of this
  // one.
  if (size > 0) std::fill(block->begin() + size, block->end(), '\xFF');
  return size;
}

// A group counts the entries, of which these are the UIDs; "" for one that is damaged.
std::vector<std::string> FindMembers(std::string_view numbers, const std::vector<std::string>& entries) {
  std::vector<std::string> members;
  for (const std::string_view piece : shared::SplitAndTrim(numbers, ' ')) {
    // Stays -1 for an empty piece, which is thereby skipped.
    int64_t entry = -1;
    const char* const end = piece.data() + piece.size();
    // Positions count from 0. With the entries "a", "", "c" the numbers "0 1 2 9" give "a" and
    // "c".
    if (std::from_chars(piece.data(), end, entry).ptr != end || entry < 0 || entry >= std::ssize(entries)) continue;
    if (!entries[entry].empty()) members.push_back(entries[entry]);
  }
  return members;
}

}  // namespace

void ReadOldAddressBook(const std::string& index, const std::string& texts, const std::string& identity,
                        const std::function<bool()>& stop, OldAddressBook* book) {
  platform::File index_file, text_file;
  const bool has_index = !index.empty() && index_file.Open(index, platform::File::kRead);
  const bool has_texts = !texts.empty() && text_file.Open(texts, platform::File::kRead);
  if (!has_texts) LOG(ERROR) << "Open file \"" << texts << "\" failed.";
  std::vector<std::string> entries, members_by_group;  // see FindMembers
  std::string block(kBlock, '\0');
  int64_t number = 0, size = 0, text_end = 0;
  // `stop` is asked before the read, so `size` keeps its last good value when stopped, and the
  // index is not reported as damaged.
  for (; has_index && !stop() && (size = ReadBlock(&index_file, number, &block)) > 0; ++number) {
    const int32_t id = ReadNumber<int32_t>(block, 0);
    if (id == -1) continue;  // belongs to another item
    Item item;
    const bool whole = ReadItem(&index_file, block, &item);
    const int64_t end = item.text_offset + item.text_size;
    // Deleted and damaged items count too, else the text of a deleted one at the end would come
    // back through ReadForgotten. A range beyond the file is no guide and is left out.
    if (id == number && end <= text_file.size()) text_end = std::max(text_end, end);
    const std::string name = item.name.empty() ? "#" + std::to_string(number) : item.name;
    if (!whole || id != number) {
      LOG(WARNING) << "ScanNextContact: Error item, physical_id: " << number << ": item_id: " << id;
      // An item with the wrong number is reported only if it was readable and wanted.
      if (!item.deleted && (id == number || item.wanted)) book->damaged.push_back(name);
      // The empty place keeps the positions of later entries right for FindMembers.
      if (!item.deleted && id == number) entries.emplace_back();
      continue;
    }
    // These take no place in `entries`, so the positions in a group pass over them.
    if (item.deleted || !item.wanted) continue;
    std::string text;
    const std::optional<Fields> fields = ReadFields(&text_file, item, &text);
    if (!fields) {
      book->damaged.push_back(name);
      entries.emplace_back();
      continue;
    }
    // The reference holds only until `entries` grows again, which is in a later round at the
    // earliest.
    const std::string& uid = entries.emplace_back(MakeLastingUid(identity + '\n' + std::to_string(number) + text));
    if (const auto members = fields->find("Members"); members != fields->end()) {
      book->groups.push_back({.uid = uid, .name = item.name});
      // Kept until the end, because a member may stand behind its group. Runs parallel to
      // `book->groups`, which must therefore be empty at the call.
      members_by_group.push_back(members->second);
    } else {
      book->contacts.push_back(MakeContact(*fields, item, uid));
    }
  }
  // Nobody can say who was in it.
  if (size < 0 || (!index.empty() && !has_index)) book->damaged.push_back(platform::NameOf(index));
  if (has_texts && !stop()) ReadForgotten(&text_file, text_end, identity, book);
  const bool is_empty = book->contacts.empty() && book->damaged.empty();
  // There is text but no block was read and nothing was found in it, so the file itself is named.
  if (number == 0 && text_file.size() > 0 && is_empty) book->damaged.push_back(platform::NameOf(texts));
  for (size_t i = 0; i < members_by_group.size(); ++i) {
    book->groups[i].members = FindMembers(members_by_group[i], entries);
  }
}

}  // namespace migration
