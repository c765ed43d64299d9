#pragma once

#include <string>

// The files from which the desktop learns about the client; ShellUtil keeps them true.
namespace installer {

bool IsDesktopEntryWritten();  // and what it starts is there
bool IsDesktopDefault(const std::string& program);
bool MakeDesktopDefault();  // of whom the entry starts

}  // namespace installer
