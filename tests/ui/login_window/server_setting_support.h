#pragma once

#include "tests/peers/smtp_server.h"
#include "tests/ui/support/window_test.h"
#include "ui/fields/combo_box.h"
#include "ui/framework/rich_edit.h"

namespace test {

// Types the servers of a user into the open ServerSettingWindow.
inline void TypeServers(ui::Window* window, const Dovecot& receiving, const SmtpServer& sending,
                        const std::string& user, const std::string& password) {
  const std::pair<const char*, std::string> fields[] = {
      {"rch_receive_server", "127.0.0.1"},   {"rch_receive_server_port", std::to_string(receiving.imaps_port())},
      {"rch_receive_server_username", user}, {"rch_receive_server_password", password},
      {"rch_sent_server", "127.0.0.1"},      {"rch_sent_server_port", std::to_string(sending.smtps_port())}};
  for (const char* name : {"receive_server_use_ssl", "sent_server_use_ssl"}) {
    window->FindControl<ui::ComboBox>(name)->SelectItemByKey("ssl");
  }
  for (const auto& [name, text] : fields) window->FindControl<ui::RichEdit>(name)->SetText(text);
}

}  // namespace test
