#pragma once

#include <string>
#include <vector>

#include "entity/mailbox.h"
#include "ui/mail_commands/list_model.h"

namespace ui {

// What a node of the folder tree stands for. Of an account the mailbox has its key and, as its name, that of the
// account.
struct MailFolderObject {
  enum Kind { kFolder = 0, kAccount = 1 } kind = kFolder;
  entity::Mailbox mailbox;
  std::string text_id;             // of a folder that has our name, not the server's
  std::vector<std::string> icons;  // by ControlState
};

// The nodes keep their own items, so there is nothing in it.
class MailFolderModel final : public Model<MailFolderObject> {
 public:
  int GetCount() const override { return 0; }
  MailFolderObject GetKey(int) const override { return {}; }
};

}  // namespace ui
