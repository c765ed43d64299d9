#pragma once

#include <functional>
#include <string>
#include <vector>

#include "ui/fields/drop_down_field.h"

namespace ui {

// Chooses one of several entries, each a key for the form and a text for the user.
class ComboBox : public DropDownField {
 public:
  using SelectCallback = std::function<void(const std::string& key, const std::string& text)>;

  void AddItem(const std::string& key, const std::string& text);  // a key that is there gets the new text
  void RemoveAll() override { entries_.clear(); }                 // what is shown stays
  int GetItemCount() const { return static_cast<int>(entries_.size()); }

  // These two run the callback, as a choice of the user does. False: there is no such entry.
  bool SelectItemByKey(const std::string& key);
  bool SelectItem(int index);
  void SetShownItem(const std::string& key, const std::string& text);  // needs no entry, and tells nobody
  void GetSelectedItem(std::string* key, std::string* text) const;

  void SetSelectCallback(SelectCallback callback) { select_callback_ = std::move(callback); }
  void SetListMinWidth(int pixels) { list_min_width_ = pixels; }

 protected:
  void DoInit() override;
  DropDownWindow* ShowDropDown() override;

 private:
  struct Entry {
    std::string key, text;
  };
  void Choose(Entry entry);

  Label* selected_text_ = nullptr;
  int list_min_width_ = 0;
  SelectCallback select_callback_;
  std::vector<Entry> entries_;
  Entry shown_;
};

}  // namespace ui
