#include "shared/json.h"

// Without RAPIDJSON_SSE2: Debian's version then leaves U+001A to U+001F as they are, and no page can read the text.
#include <rapidjson/error/en.h>
#include <rapidjson/reader.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include <charconv>
#include <limits>

#include "platform/base/log.h"
#include "shared/utf8.h"

namespace shared {
namespace {

constexpr size_t kMostLevels = 100;

template <class T>
bool ParseNumber(std::string_view text, T* out) {
  T value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size()) return false;
  *out = value;
  return true;
}

// Of "\uXXXX" at this place; 0: there is none.
uint32_t ReadEscapedUnit(std::string_view text, size_t at) {
  const std::string_view escaped = text.substr(std::min(at, text.size()), 6);
  uint32_t unit = 0;
  const char* const end = escaped.data() + escaped.size();
  const bool is_unit = escaped.size() == 6 && escaped.starts_with("\\u") &&
                       std::from_chars(escaped.data() + 2, end, unit, 16).ptr == end;
  return is_unit ? unit : 0;
}

// Who cuts a text between two units of UTF-16 leaves half a character, such as "\ud83d": it becomes U+FFFD. `mended`
// holds the text then.
std::string_view MendHalfCharacters(std::string_view text, std::string* mended) {
  for (size_t at = text.find('\\'); at != text.npos; at = text.find('\\', at)) {
    const uint32_t unit = ReadEscapedUnit(text, at), next = ReadEscapedUnit(text, at + 6);
    const bool is_pair = unit >= 0xD800 && unit < 0xDC00 && next >= 0xDC00 && next < 0xE000;
    if (!is_pair && unit >= 0xD800 && unit < 0xE000) {
      if (mended->empty()) *mended = text;
      mended->replace(at + 2, 4, "fffd");
    }
    at += is_pair ? 12 : unit != 0 ? 6 : 2;
  }
  return mended->empty() ? text : *mended;
}

}  // namespace

// Builds the value while RapidJSON reads. `open_` is the path of containers to where it stands.
class JsonReader : public rapidjson::BaseReaderHandler<rapidjson::UTF8<>, JsonReader> {
 public:
  explicit JsonReader(Json* root) : root_(root) {}
  bool Null() { return Put({}); }
  bool Bool(bool value) { return Put(value); }
  bool Int(int value) { return Put(value); }
  bool Uint(unsigned value) { return Put(value); }
  bool Int64(int64_t value) { return Put(Json::Number(value)); }
  bool Uint64(uint64_t value) {
    if (value <= std::numeric_limits<int64_t>::max()) return Int64(value);
    Json number;
    number.value_ = value;
    return Put(std::move(number));
  }
  bool Double(double value) { return Put(value); }
  bool String(const char* text, rapidjson::SizeType length, bool) { return Put(std::string(text, length)); }
  bool Key(const char* text, rapidjson::SizeType length, bool) {
    key_.assign(text, length);
    return true;
  }
  bool StartObject() { return Open(Json::MakeObject()); }
  bool StartArray() { return Open(Json::MakeArray()); }
  bool EndObject(rapidjson::SizeType) { return Close(); }
  bool EndArray(rapidjson::SizeType) { return Close(); }

 private:
  bool Put(Json value) {
    last_ = root_;
    if (open_.empty()) {
      *root_ = std::move(value);
    } else if (auto* items = std::get_if<Json::Array>(&open_.back()->value_)) {
      last_ = &items->emplace_back(std::move(value));
    } else {
      Json& member = std::get<Json::Object>(open_.back()->value_)[key_];
      member = std::move(value);
      last_ = &member;
    }
    return true;
  }
  bool Open(Json container) {
    if (open_.size() >= kMostLevels) return false;
    Put(std::move(container));
    open_.push_back(last_);
    return true;
  }
  bool Close() {
    open_.pop_back();
    return true;
  }

  Json* const root_;
  Json* last_ = nullptr;
  std::vector<Json*> open_;  // a container does not move while it is open: only the innermost grows
  std::string key_;
};

class JsonWriter {
 public:
  void Write(const Json& value) {
    std::visit([this](const auto& held) { Put(held); }, value.value_);
  }
  std::string Take() { return {buffer_.GetString(), buffer_.GetSize()}; }

 private:
  void Put(std::monostate) { writer_.Null(); }
  void Put(bool value) { writer_.Bool(value); }
  void Put(int64_t value) { writer_.Int64(value); }
  void Put(uint64_t value) { writer_.Uint64(value); }
  void Put(double value) {
    if (!writer_.Double(value)) writer_.Null();  // neither infinity nor NaN has a form
  }
  void Put(const std::string& text) {
    if (IsUtf8(text)) {
      writer_.String(text.data(), text.size());
    } else {
      const std::string valid = ToValidUtf8(text);
      writer_.String(valid.data(), valid.size());
    }
  }
  void Put(const Json::Array& items) {
    writer_.StartArray();
    for (const Json& item : items) Write(item);
    writer_.EndArray();
  }
  void Put(const Json::Object& members) {
    writer_.StartObject();
    for (const auto& [key, member] : members) {
      Put(key);
      Write(member);
    }
    writer_.EndObject();
  }

  rapidjson::StringBuffer buffer_;
  rapidjson::Writer<rapidjson::StringBuffer> writer_{buffer_};
};

Json::Json() noexcept = default;
Json::Json(const Json& other) = default;
Json::Json(Json&& other) noexcept = default;
Json& Json::operator=(const Json& other) = default;
Json& Json::operator=(Json&& other) noexcept = default;
Json::~Json() = default;
Json::Json(bool value) : value_(value) {}
Json::Json(double value) : value_(value) {}
Json::Json(const char* text) : value_(std::string(text)) {}
Json::Json(std::string text) : value_(std::move(text)) {}
Json::Json(std::string_view text) : value_(std::string(text)) {}
Json::Json(Array items) : value_(std::move(items)) {}
Json::Json(Object members) : value_(std::move(members)) {}
bool Json::operator==(const Json& other) const {
  return value_ == other.value_;
}

Json Json::MakeObject() {
  return Object();
}
Json Json::MakeArray() {
  return Array();
}

Json Json::Number(int64_t value) {
  Json result;
  result.value_ = value;
  return result;
}

Json::Type Json::type() const {
  if (const bool* value = std::get_if<bool>(&value_)) return *value ? kTrue : kFalse;
  static constexpr Type kTypes[] = {kNull, kFalse, kNumber, kNumber, kNumber, kString, kArray, kObject};
  return kTypes[value_.index()];
}

const Json::Array& Json::items() const {
  static const Array* const none = new Array;
  const auto* held = std::get_if<Array>(&value_);
  return held ? *held : *none;
}

const Json::Object& Json::members() const {
  static const Object* const none = new Object;
  const auto* held = std::get_if<Object>(&value_);
  return held ? *held : *none;
}

const std::string& Json::text() const {
  static const std::string* const none = new std::string;
  const auto* held = std::get_if<std::string>(&value_);
  return held ? *held : *none;
}

const Json* Json::Find(std::string_view key) const {
  const Object& all = members();
  const auto found = all.find(key);
  return found == all.end() ? nullptr : &found->second;
}

const Json* Json::FindPath(std::string_view path) const {
  const Json* value = this;
  while (value) {
    const size_t dot = path.find('.');
    value = value->Find(path.substr(0, dot));
    if (dot == std::string_view::npos) return value;
    path.remove_prefix(dot + 1);
  }
  return nullptr;
}

Json* Json::Find(std::string_view key) {
  return const_cast<Json*>(std::as_const(*this).Find(key));
}

Json* Json::FindPath(std::string_view path) {
  return const_cast<Json*>(std::as_const(*this).FindPath(path));
}

void Json::Set(std::string_view key, Json value) {
  if (!IsObject()) value_ = Object();
  std::get<Object>(value_).insert_or_assign(std::string(key), std::move(value));
}

void Json::SetPath(std::string_view path, Json value) {
  const size_t dot = path.find('.');
  if (dot == std::string_view::npos) return Set(path, std::move(value));
  if (!IsObject()) value_ = Object();
  std::get<Object>(value_)[std::string(path.substr(0, dot))].SetPath(path.substr(dot + 1), std::move(value));
}

bool Json::Remove(std::string_view key) {
  auto* all = std::get_if<Object>(&value_);
  if (!all) return false;
  const auto found = all->find(key);
  if (found == all->end()) return false;
  all->erase(found);
  return true;
}

void Json::Add(Json item) {
  if (!IsArray()) value_ = Array();
  std::get<Array>(value_).push_back(std::move(item));
}

bool Json::Read(bool* out) const {
  const bool* held = std::get_if<bool>(&value_);
  if (held) *out = *held;
  return held;
}

bool Json::Read(int32_t* out) const {
  const int64_t* held = std::get_if<int64_t>(&value_);
  if (!held || *held < std::numeric_limits<int32_t>::min() || *held > std::numeric_limits<int32_t>::max()) return false;
  *out = static_cast<int32_t>(*held);
  return true;
}

bool Json::Read(uint32_t* out) const {
  const int64_t* held = std::get_if<int64_t>(&value_);
  if (!held || *held < 0 || *held > std::numeric_limits<uint32_t>::max()) return false;
  *out = static_cast<uint32_t>(*held);
  return true;
}

bool Json::Read(int64_t* out) const {
  if (const int64_t* held = std::get_if<int64_t>(&value_)) {
    *out = *held;
    return true;
  }
  return IsString() && ParseNumber(text(), out);
}

bool Json::Read(uint64_t* out) const {
  if (const uint64_t* held = std::get_if<uint64_t>(&value_)) {
    *out = *held;
    return true;
  }
  if (const int64_t* held = std::get_if<int64_t>(&value_)) {
    if (*held < 0) return false;
    *out = static_cast<uint64_t>(*held);
    return true;
  }
  return IsString() && ParseNumber(text(), out);
}

bool Json::Read(double* out) const {
  if (const double* held = std::get_if<double>(&value_)) {
    *out = *held;
  } else if (const int64_t* whole = std::get_if<int64_t>(&value_)) {
    *out = static_cast<double>(*whole);
  } else {
    return false;
  }
  return true;
}

bool Json::Read(std::string* out) const {
  if (!IsString()) return false;
  *out = text();
  return true;
}

Json JsonRead(std::string_view text) {
  if (text.empty()) {
    VLOG(2) << "JsonRead empty json.";
    return {};
  }
  std::string mended, valid;
  text = MendHalfCharacters(text, &mended);
  if (!IsUtf8(text)) text = valid = ToValidUtf8(text);
  Json result;
  JsonReader handler(&result);
  std::string buffer(text);  // the texts are read where they stand
  rapidjson::InsituStringStream stream(buffer.data());
  rapidjson::Reader reader;
  constexpr unsigned kFlags =
      rapidjson::kParseInsituFlag | rapidjson::kParseTrailingCommasFlag | rapidjson::kParseIterativeFlag;
  const rapidjson::ParseResult parsed = reader.Parse<kFlags>(stream, handler);
  if (parsed) return result;
  LOG(ERROR) << "JsonRead failed(" << parsed.Code() << "), reason: " << rapidjson::GetParseError_En(parsed.Code());
  return {};
}

bool JsonWrite(const Json& value, std::string* text) {
  text->clear();
  if (value.IsNull()) return false;
  JsonWriter writer;
  writer.Write(value);
  *text = writer.Take();
  return true;
}

std::string JsonWrite(const Json& value) {
  std::string text;
  JsonWrite(value, &text);
  return text;
}

namespace {

template <class T>
bool SafeGet(const Json& object, std::string_view name, T* out) {
  const Json* member = object.Find(name);
  if (!member || member->IsNull()) return false;
  // 64-bit numbers may be texts in our own records, but not in a server's answer.
  if (std::is_same_v<T, std::string> == member->IsString() && member->Read(out)) return true;
  LOG(WARNING) << "JsonSafeGetValue: " << name << " is unexpected type " << member->type();
  return false;
}

}  // namespace

bool JsonSafeGetValue(const Json& object, std::string_view name, bool* out) {
  return SafeGet(object, name, out);
}
bool JsonSafeGetValue(const Json& object, std::string_view name, int32_t* out) {
  return SafeGet(object, name, out);
}
bool JsonSafeGetValue(const Json& object, std::string_view name, uint32_t* out) {
  return SafeGet(object, name, out);
}
bool JsonSafeGetValue(const Json& object, std::string_view name, int64_t* out) {
  return SafeGet(object, name, out);
}
bool JsonSafeGetValue(const Json& object, std::string_view name, uint64_t* out) {
  return SafeGet(object, name, out);
}
bool JsonSafeGetValue(const Json& object, std::string_view name, std::string* out) {
  return SafeGet(object, name, out);
}

}  // namespace shared
