/*
 * Keeps a list as JSON text and as items, and makes the one from the other only when needed. A
 * list built from items writes its text at once; one from a stored text waits until items() parses
 * it. Copies point to the same Shared, so one parse serves them all.
 */
#include "entity/lazy_list.h"

#include <atomic>
#include <mutex>

#include "entity/mail_address.h"

namespace entity {
namespace {

// Each element is a text: a string as it is, an address as its own JSON inside that text.
std::string ToElement(const std::string& text) {
  return text;
}
std::string ToElement(const MailAddress& address) {
  return shared::JsonWrite(address);
}
bool ReadElement(const std::string& element, std::string* text) {
  *text = element;
  return true;
}
bool ReadElement(const std::string& element, MailAddress* address) {
  return address->FromJson(shared::JsonRead(element));
}

// Whether a text looks like an array of texts that holds something; an unreadable one is no list.
bool HoldsItems(std::string_view text) {
  // Looks at three characters only, so that empty() can answer without a parse: "[]" and blanks
  // hold nothing. The check for npos matters, as npos + 1 would start again at 0.
  constexpr std::string_view kBlanks = " \t\r\n";
  const size_t open = text.find_first_not_of(kBlanks);
  const size_t first = open == text.npos ? text.npos : text.find_first_not_of(kBlanks, open + 1);
  return first != text.npos && text[open] == '[' && text[first] == '"' && text[text.find_last_not_of(kBlanks)] == ']';
}

}  // namespace

template <class T>
struct LazyList<T>::Shared {
  std::string text;
  std::vector<T> items;
  std::atomic<bool> has_items = false;  // then nobody needs the flag, whose end is a call of the system each time
  std::once_flag parsed;
};

template <class T>
LazyList<T>::LazyList(std::vector<T> items) {
  if (items.empty()) return;
  shared_ = std::make_shared<Shared>();
  shared::Json list = shared::Json::MakeArray();
  for (const T& item : items) list.Add(ToElement(item));
  // The text must be made before the items are moved away.
  shared_->text = shared::JsonWrite(list);
  shared_->items = std::move(items);
  shared_->has_items = true;
}

template <class T>
LazyList<T> LazyList<T>::FromStored(std::string text) {
  LazyList list;
  if (!HoldsItems(text)) return list;
  list.shared_ = std::make_shared<Shared>();
  list.shared_->text = std::move(text);
  return list;
}

template <class T>
const std::string& LazyList<T>::stored() const {
  // Never deleted, so the reference holds even while the program ends.
  static const std::string* const none = new std::string;
  return shared_ ? shared_->text : *none;
}

template <class T>
const std::vector<T>& LazyList<T>::items() const {
  static const std::vector<T>* const none = new std::vector<T>;
  if (!shared_) return *none;
  if (shared_->has_items) return shared_->items;
  std::call_once(shared_->parsed, [this] {
    const shared::Json list = shared::JsonRead(shared_->text);
    shared_->items.reserve(list.items().size());
    for (const shared::Json& element : list.items()) {
      if (T item; element.IsString() && ReadElement(element.text(), &item)) shared_->items.push_back(std::move(item));
    }
    // Set last: a thread that sees the flag skips call_once and must find the items complete.
    // Elements that cannot be read are left out.
    shared_->has_items = true;
  });
  return shared_->items;
}

// The bodies are in this file, so another item type needs a line here and its own ToElement and
// ReadElement.
template class LazyList<MailAddress>;
template class LazyList<std::string>;

}  // namespace entity
