#pragma once

#include <memory>
#include <string>
#include <vector>

namespace entity {

// A list that keeps its JSON text and parses it when it is first read. Copies share the parsed list, which never
// changes; safe on every thread. Made for MailAddress and std::string. An unreadable text is an empty list.
template <class T>
class LazyList {
 public:
  LazyList() = default;
  LazyList(std::vector<T> items);
  static LazyList FromStored(std::string text);  // a column's text; not parsed yet
  const std::string& stored() const;             // what the column gets, "" for no items
  const std::vector<T>& items() const;           // lives as long as this list or a copy of it
  bool empty() const { return !shared_; }        // answers without parsing
  auto begin() const { return items().begin(); }
  auto end() const { return items().end(); }

 private:
  struct Shared;
  std::shared_ptr<Shared> shared_;  // null: no items
};

}  // namespace entity
