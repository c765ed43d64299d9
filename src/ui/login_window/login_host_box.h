#pragma once

#include <functional>
#include <string>

#include "engine/frame/login_hosts.h"
#include "platform/window/events.h"

// Asks whether a host may have the login of a mail address. UI thread.
namespace ui {

// For a window that waits. Closing the box is a no.
void AskForLoginHostModal(platform::WindowId owner, const std::string& address, const std::string& host,
                          qx::LoginPurpose purpose, std::function<void(bool may_have_login)> done);
// For work in the background, without taking the focus. Closing the box is no answer.
void AskForLoginHost(const std::string& address, const std::string& host, qx::LoginPurpose purpose,
                     std::function<void(bool may_have_login)> done);

}  // namespace ui
