#pragma once

#include <functional>
#include <string>

#include "ui/editor/recipients/contact_list_model.h"
#include "ui/framework/virtual_list_box.h"

namespace ui {

class MailWriteContactNode;

// The people beside a mail that is being written: the user, whom he wrote to lately, mail groups, groups and the rest,
// each section to be folded; or what a search finds.
class MailWriteContactList final : public VListBox2 {
 public:
  // People to add as recipients. Of the user himself the kind is Myself, and the name is for the recipient field to
  // look up.
  using AddCallback = std::function<void(const std::vector<MWriteContact>& contacts)>;

  explicit MailWriteContactList(AddCallback add);

  void SetMyself(const std::string& address);  // of the sender
  void Load();
  void Search(const std::string& text);           // "": all sections again
  void RemoveRecent(const std::string& address);  // it was deleted elsewhere

  void HandleMessage(const EventArgs& args) override;

 private:
  Control* CreateElement() override;
  void FillElement(Control* element, int index) override;
  int GetDataCount() const override { return model_.GetRowCount(); }
  void OnArrowKeyDown(int key) override;

  void DidClick(const MWriteContact& contact);
  void AddGroup(const MWriteContact& heading);
  void DeleteRecent(const std::string& address);
  void ShowFound(MailWriteContactSection found);

  const AddCallback add_;
  MailWriteContactModel model_;
  MailWriteContactController controller_;
  std::string search_text_;
  int key_row_ = 0;  // to which the keys have led
};

// Forgets an address that was written to, for good.
void DeleteRecentContact(const std::string& address);

}  // namespace ui
