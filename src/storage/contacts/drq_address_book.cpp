/*
 * Stores an address book as lines of tab-separated fields, the first field naming the kind of
 * line. The writer escapes field text and puts the header first, which the reader insists on. The
 * reader collects the whole file before it calls the visitor, so a file with a bad line causes no
 * calls at all.
 */
#include "storage/contacts/drq_address_book.h"

#include <charconv>
#include <optional>

#include "platform/base/log.h"
#include "platform/files/files.h"

namespace storage {
namespace {

constexpr int64_t kMostBytes = 64 << 20;
constexpr size_t kMostLines = 500'000;
// Written to the header and required on reading, so raising it makes existing files unreadable.
constexpr int kVersion = 1;

// Tabs, newlines and backslashes inside a field are escaped, so a raw tab always parts fields and
// a raw newline always ends a line.
void AddLine(std::initializer_list<std::string_view> fields, std::string* text) {
  bool first = true;
  for (const std::string_view field : fields) {
    if (!std::exchange(first, false)) *text += '\t';
    for (const char c : field) {
      const char* const escaped = c == '\t' ? "\\t" : c == '\n' ? "\\n" : c == '\\' ? "\\\\" : nullptr;
      escaped ? text->append(escaped) : text->append(1, c);
    }
  }
  *text += '\n';
}

// Undoes AddLine's escapes. There is at least one field, even for an empty line, so ReadLine may
// use front(). A trailing tab gives an empty last field, and a lone backslash at the end stays as
// it is.
std::vector<std::string> SplitLine(std::string_view line) {
  std::vector<std::string> fields(1);
  for (size_t i = 0; i < line.size(); ++i) {
    if (line[i] == '\t') {
      fields.emplace_back();
    } else if (line[i] == '\\' && i + 1 < line.size()) {
      const char next = line[++i];
      fields.back() += next == 't' ? '\t' : next == 'n' ? '\n' : next;
    } else {
      fields.back() += line[i];
    }
  }
  return fields;
}

struct AddressBook {
  std::vector<int64_t> header;
  std::vector<DRQCard> cards, lite_cards;
  DRQOrganisation organisation;
};

std::optional<int64_t> ParseNumber(const std::string& text) {
  int64_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  // The whole text must be a number that fits: "12" passes, while "12x" and an empty field do not.
  return error == std::errc() && end == text.data() + text.size() ? std::optional(number) : std::nullopt;
}

bool ReadHeader(const std::vector<std::string>& fields, AddressBook* book) {
  for (size_t i = 1; i < fields.size(); ++i) {
    const std::optional<int64_t> number = ParseNumber(fields[i]);
    if (!number) return false;
    book->header.push_back(*number);
  }
  // The four numbers are version, organisation id, count of cards and time.
  return book->header.size() == 4 && book->header[0] == kVersion;
}

bool ReadLine(const std::vector<std::string>& fields, AddressBook* book) {
  const std::string& kind = fields.front();
  // An empty header marks the first line. A second header line matches no kind below and fails the
  // file.
  if (book->header.empty()) return kind == "header" && ReadHeader(fields, book);
  if (kind == "card" && fields.size() == 3) {
    book->cards.push_back({fields[1], fields[2]});
  } else if (kind == "lite" && fields.size() == 3) {
    book->lite_cards.push_back({fields[1], fields[2]});
  } else if (kind == "department" && fields.size() == 4) {
    book->organisation.departments.push_back({fields[1], fields[2], fields[3]});
  } else if (const std::optional<int64_t> id = fields.size() == 5 ? ParseNumber(fields[1]) : std::nullopt;
             kind == "organisation" && id) {
    // Fields are set one by one, so departments read before this line are kept.
    book->organisation.id = static_cast<int32_t>(*id);
    book->organisation.name = fields[2];
    book->organisation.domain = fields[3];
    book->organisation.etag = fields[4];
  } else {
    return false;
  }
  return true;
}

}  // namespace

bool ReadDRQAddressBook(const std::string& path, DRQAddressBookVistor* visitor) {
  // A file that cannot be read becomes empty text and ends at the check for no lines.
  const std::string text = platform::ReadFile(path, kMostBytes).value_or("");
  AddressBook book;
  size_t lines = 0;
  for (std::string_view rest = text; !rest.empty(); ++lines) {
    const size_t end = rest.find('\n');
    // AddLine ends each line with a newline, so a last line without one means that the file was
    // cut short.
    if (end == rest.npos || lines == kMostLines || !ReadLine(SplitLine(rest.substr(0, end)), &book)) {
      LOG(WARNING) << "ReadDRQAddressBook: line " << lines + 1 << " cannot be read";
      return false;
    }
    rest.remove_prefix(end + 1);
  }
  if (lines == 0) return false;
  // At least one line was read, and the first had to be a full header, so all four numbers are
  // there.
  visitor->OnHeader(kVersion, static_cast<int>(book.header[1]), static_cast<int>(book.header[2]), book.header[3]);
  for (const DRQCard& card : book.cards) visitor->OnCard(card);
  for (const DRQCard& card : book.lite_cards) visitor->OnLiteCard(card);
  visitor->OnOrganisation(book.organisation);
  return true;
}

bool WriteDRQAddressBook(const std::string& path, int64_t time, const std::vector<DRQCard>& cards,
                         const std::vector<DRQCard>& lite_cards, const DRQOrganisation& organisation) {
  std::string text;
  const std::string id = std::to_string(organisation.id);
  // The count covers `cards` alone, not the lite ones.
  AddLine({"header", std::to_string(kVersion), id, std::to_string(cards.size()), std::to_string(time)}, &text);
  for (const DRQCard& card : cards) AddLine({"card", card.email, card.department_id}, &text);
  for (const DRQCard& card : lite_cards) AddLine({"lite", card.email, card.department_id}, &text);
  AddLine({"organisation", id, organisation.name, organisation.domain, organisation.etag}, &text);
  for (const DRQDepartment& department : organisation.departments) {
    AddLine({"department", department.id, department.parent_id, department.name}, &text);
  }
  return platform::WriteFile(path, text);
}

}  // namespace storage
