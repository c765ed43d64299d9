#pragma once

#include <cstdint>
#include <string>

namespace platform {

struct OsVersion {
  int major = 0, minor = 0, build = 0;
};

OsVersion GetOsVersion();  // the distribution's, not the kernel's: "12" is 12, 0, 0
std::string GetOsName();   // "Debian GNU/Linux 12 (bookworm)"
std::string GetHostName();
std::string GetUserName();
// "S-1-5-<digest of the machine's id>-<user number>"; "" when there is no such id. The key of stored secrets is made
// from it: it must never change for a user of a machine, nor be stored or sent.
std::string GetUserIdentity();
std::string GetUserMark();    // the same from another digest, for everybody to read
int64_t GetPhysicalMemory();  // bytes
void TrimMemory();            // gives freed memory back

}  // namespace platform
