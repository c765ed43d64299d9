#pragma once

#include <string_view>

namespace installer {

// A download begins with a program that unpacks setup into a folder of its own, and keeps that locked until setup has
// ended. Then it deletes the folder, unless it is killed.
constexpr std::string_view kUnpackedSetup = "quorvane-setup-";  // how the folder's name begins

void DeleteLeftSetups();

}  // namespace installer
