#include "engine/import/uidl_file.h"

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "entity/account_traits.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "shared/text.h"

namespace migration {
namespace {

std::vector<std::string_view> SplitFields(std::string_view line) {
  std::vector<std::string_view> fields;
  for (size_t end = 0; end != line.npos;) {
    end = line.find("&&");
    fields.push_back(shared::TrimAscii(line.substr(0, end)));
    if (end != line.npos) line.remove_prefix(end + 2);
  }
  return fields;
}

}  // namespace

bool UidlFile::Open() {
  constexpr int64_t kLongest = 1 << 30;
  const std::string path = platform::FindIgnoringCase(account_folder_, "uidl");
  std::optional<std::string> text = path.empty() ? std::nullopt : platform::ReadFile(path, kLongest);
  if (!text) LOG(ERROR) << "UIDL file open failure. " << account_folder_;
  const bool opened = text.has_value();
  text_ = std::move(text).value_or("");
  return opened;
}

bool UidlFile::Accepts(std::string_view state) const {
  const entity::AccountTraits& traits = entity::TraitsOf(account_kind_);
  return !traits.keeps_ids || state == "D1" || state == "D2" || (traits.has_second_ids && state == "D4");
}

void UidlFile::ReadMap(std::map<std::string, std::string>* uidls) const {
  for (size_t begin = 0; begin < text_.size();) {
    const size_t end = std::min(text_.find('\n', begin), text_.size());
    const std::string_view line = std::string_view(text_).substr(begin, end - begin);
    begin = end + 1;
    const std::vector<std::string_view> fields = SplitFields(line);
    if (fields.size() != 3 && fields.size() != 4) {
      if (!shared::TrimAscii(line).empty()) LOG(WARNING) << "UIDL unknown format " << line;
    } else if (Accepts(fields[2])) {
      uidls->emplace(fields[0], fields.size() == 4 ? fields[3] : "");
    }
  }
}

}  // namespace migration
