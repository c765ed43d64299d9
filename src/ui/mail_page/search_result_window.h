#pragma once

#include <functional>
#include <string>
#include <vector>

#include "model/cache/search_mail_cache.h"
#include "ui/base/window_ex.h"
#include "ui/framework/label.h"

namespace ui {

struct ProposedPerson {
  std::string name, address;
};

// What drops down from the search box while somebody types: people of that name, and the fields that may hold the text.
// It never has the focus: the box hands it the keys. It lives as long as its owner.
class SearchResultWindow final : public WindowEx {
 public:
  enum Kind : int { kContact = 1, kFromHas, kToHas, kSubjectHas = 5, kAttachmentHas = 7 };
  using ChooseCallback = std::function<void(int kind, const ProposedPerson& person)>;
  static SearchResultWindow* Make(WindowId owner, ChooseCallback chosen);  // null: it could not be made

  // `field`: the box, on the screen. `outgoing`: recipients matter more than senders.
  void ShowResults(const std::string& word, const cache::SearchResults& correspondents,
                   const cache::SearchResults& contacts, bool with_fields, bool outgoing, const Rect& field);
  bool Hide();                                       // false: it was not shown
  bool OnOwnerKey(const platform::KeyEvent& event);  // true: taken

  std::string GetWindowClassName() const override { return "SearchResultWindow"; }
  std::string GetSkinFolder() const override { return "search_result_window"; }
  std::string GetSkinFile() const override { return "search_result_window.xml"; }
  void InitWindow() override { content_ = FindControl<Box>("content"); }

 private:
  struct Entry {
    Kind kind;
    ProposedPerson person;
    ButtonBox* row;
  };
  void AddEntry(Kind kind, const std::string& text, const std::string& word, const ProposedPerson& person);
  void SetHotEntry(int index);
  void Choose(int index);

  ChooseCallback chosen_;
  Box* content_ = nullptr;
  std::vector<Entry> entries_;
  int hot_ = -1;
};

// Of everybody one, and of several names for an address a real one: the correspondents first, filled up with contacts.
std::vector<ProposedPerson> SelectProposedPeople(const cache::SearchResults& correspondents,
                                                 const cache::SearchResults& contacts, bool outgoing);

}  // namespace ui
