#pragma once

#include <functional>
#include <set>
#include <string>
#include <vector>

#include "ui/editor/recipients/match_input_window.h"

namespace ui {

// Looks up what is typed into a recipient field, and shows below it who could be meant: people and groups, or else the
// text as an address of the large mail services.
class RecipientProposals final : public SupportWeakCallback {
 public:
  // `go_on`: the key leads out of the field, or had to wait for the answer and is for the text after all.
  RecipientProposals(MatchList::ChooseCallback chosen, std::function<void(const std::string& address)> deleted,
                     std::function<void(int key)> go_on);
  ~RecipientProposals() override;

  // `line`: of the text, on the screen. `present`: addresses that are not proposed again.
  void Update(WindowId owner, const std::string& typed, const Rect& line, std::set<std::string> present);
  void Hide();
  bool IsShown() const { return window_ && window_->IsShown(); }
  bool OnKey(const platform::KeyEvent& event);  // true: taken
  // A blank that is typed now may belong to a name. Where no answer can tell yet, the next one decides: `go_on` hears
  // of the blank when nobody's name goes on with it, and nobody is proposed.
  bool TakesBlank();

 private:
  bool Choose(const platform::KeyEvent& event);  // true: the key was for the list
  bool ExpectsBlank() const;
  void DidMatch(WindowId owner, const std::string& typed, RecipientMatches matches, const Rect& line);

  const MatchList::ChooseCallback chosen_;
  const std::function<void(const std::string&)> deleted_;
  const std::function<void(int)> go_on_;
  MatchHelper helper_;
  std::string typed_;
  std::set<std::string> present_;
  std::vector<std::string> names_;  // of the last answer, in lower case
  bool waiting_ = false;            // what is shown is about an older text
  int held_key_ = 0;                // Return, Tab or the blank, pressed meanwhile
  WeakReference<MatchInputWindow> window_;
};

}  // namespace ui
