#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

namespace shared {

class Json;

// A record that reads and writes itself. FromJson takes each key that is present with the right type and leaves the
// rest as it was; false: the value cannot be read into it.
class JsonSeriable {
 public:
  virtual Json ToJson() const = 0;
  virtual bool FromJson(const Json& value) = 0;

 protected:
  ~JsonSeriable() = default;
};

// A JSON value. Keys are sorted. Integers of up to 32 bits are written as numbers, those of 64 bits as decimal texts,
// because other readers of our data keep numbers in doubles.
class Json {
 public:
  enum Type { kNull, kFalse, kTrue, kObject, kArray, kString, kNumber };
  using Array = std::vector<Json>;
  using Object = std::map<std::string, Json, std::less<>>;

  // Made, copied and compared in json.cpp: in each file that includes this, it would double the time to compile.
  Json() noexcept;
  Json(const Json& other);
  Json(Json&& other) noexcept;
  Json& operator=(const Json& other);
  Json& operator=(Json&& other) noexcept;
  ~Json();
  Json(bool value);
  Json(double value);
  Json(const char* text);
  Json(std::string text);
  Json(std::string_view text);
  Json(Array items);
  Json(Object members);
  Json(const JsonSeriable& record) : Json(record.ToJson()) {}
  template <std::integral T>
  Json(T value) {
    if constexpr (sizeof(T) <= 4) {
      *this = Number(value);
    } else {
      *this = std::to_string(value);
    }
  }
  template <class T>
  requires std::convertible_to<const T&, Json> Json(const std::vector<T>& items)
      : value_(Array(items.begin(), items.end())) {}
  static Json MakeObject();
  static Json MakeArray();
  static Json Number(int64_t value);  // a number of 64 bits, for peers that want one

  Type type() const;
  bool IsNull() const { return type() == kNull; }
  bool IsObject() const { return type() == kObject; }
  bool IsArray() const { return type() == kArray; }
  bool IsString() const { return type() == kString; }

  // What the value is, if it is that; else an empty one.
  const Array& items() const;
  const Object& members() const;
  const std::string& text() const;

  // Members. A null pointer: not an object, or no such key. "a.b" is one literal key, or a path through two objects.
  const Json* Find(std::string_view key) const;
  const Json* FindPath(std::string_view path) const;
  Json* Find(std::string_view key);
  Json* FindPath(std::string_view path);
  void Set(std::string_view key, Json value);  // a value that is no object becomes one
  void SetPath(std::string_view path, Json value);
  bool Remove(std::string_view key);
  void Add(Json item);  // to an array; any other value becomes one

  // True: the value has this type and is in `out`. Else `out` stays as it was.
  bool Read(bool* out) const;
  bool Read(int32_t* out) const;
  bool Read(uint32_t* out) const;
  bool Read(int64_t* out) const;  // a whole number, or its decimal text
  bool Read(uint64_t* out) const;
  bool Read(double* out) const;
  bool Read(std::string* out) const;
  bool Read(JsonSeriable* out) const { return out->FromJson(*this); }
  template <class T>
  bool Read(std::vector<T>* out) const {  // elements of another type are left out
    if (!IsArray()) return false;
    out->clear();
    for (const Json& item : items()) {
      if (T value{}; item.Read(&value)) out->push_back(std::move(value));
    }
    return true;
  }
  // The same for a member.
  template <class T>
  bool Get(std::string_view key, T* out) const {
    const Json* member = Find(key);
    return member && member->Read(out);
  }
  template <class T>
  T Get(std::string_view key, T fallback) const {
    Get(key, &fallback);
    return fallback;
  }

  bool operator==(const Json& other) const;

 private:
  friend class JsonReader;
  friend class JsonWriter;
  std::variant<std::monostate, bool, int64_t, uint64_t, double, std::string, Array, Object> value_;
};

// Trailing commas are allowed; at most 100 levels. Null for an empty or broken text, which is logged.
Json JsonRead(std::string_view text);
// Compact. False, and an empty text, for a null value. Broken UTF-8 is written as U+FFFD.
bool JsonWrite(const Json& value, std::string* text);
std::string JsonWrite(const Json& value);

// For answers of servers: numbers count only as numbers. A member of another type is logged; a missing one or null is
// not.
bool JsonSafeGetValue(const Json& object, std::string_view name, bool* out);
bool JsonSafeGetValue(const Json& object, std::string_view name, int32_t* out);
bool JsonSafeGetValue(const Json& object, std::string_view name, uint32_t* out);
bool JsonSafeGetValue(const Json& object, std::string_view name, int64_t* out);
bool JsonSafeGetValue(const Json& object, std::string_view name, uint64_t* out);
bool JsonSafeGetValue(const Json& object, std::string_view name, std::string* out);

}  // namespace shared
