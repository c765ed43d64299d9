#pragma once

#include <memory>

#include "engine/calendar/typed_servers.h"
#include "ui/framework/label.h"

namespace ui {

class RichEdit;

// The fields of the servers for calendars and contacts in the window for the servers of an account. An empty one means
// that the client looks for it. UI thread.
class DavFields {
 public:
  struct Controls {
    Control *box, *calendars_box, *contacts_box;  // the first around all
    RichEdit *calendars, *contacts;
    Label* error;
  };
  DavFields(const Controls& controls, const entity::AccountConfig& config);
  DavFields(const DavFields&) = delete;

  std::unique_ptr<qx::TypedServers> Read() const;  // null: the user has changed nothing
  void ShowError(const qx::TypedServers::Result& result);
  void HideError();

 private:
  const Controls controls_;
  const std::string calendars_, contacts_;  // as they were shown first
};

}  // namespace ui
