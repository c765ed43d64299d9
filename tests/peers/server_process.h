#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace test {

uint16_t FindFreePort();                        // of 127.0.0.1, for this process alone
std::string FindPeer(const std::string& name);  // a program of tests/peers/, whichever folder of tests we belong to

// A real server that stays in the foreground. It ends with this object, and also when the test breaks off.
class ServerProcess {
 public:
  explicit ServerProcess(const std::vector<std::string>& arguments);  // the program first
  ~ServerProcess();
  ServerProcess(const ServerProcess&) = delete;
  bool WaitForPort(uint16_t port, int ms = 10000);  // false: nobody listens there
  void Kill();                                      // with the processes that it has started

 private:
  int process_ = -1;
};

}  // namespace test
