#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

namespace platform {

// A TCP connection on a kIo thread. No callback comes during a call, nor after Close or destruction.
class TcpStream {
 public:
  using Done = std::function<void(const std::string& error)>;  // "" for success

  TcpStream();
  ~TcpStream();
  TcpStream(const TcpStream&) = delete;

  void Connect(const std::string& address, uint16_t port, Done done);  // address: of an IP, not a name
  // "" at the end of the stream or with an error. The text lives during the call.
  void StartReading(std::function<void(std::string_view data, const std::string& error)> received);
  void Write(std::string data, Done done);  // without a connection nothing is called
  void Close();                             // then it may connect anew

 private:
  struct Connection;
  std::shared_ptr<Connection> connection_;  // null: not connected
};

}  // namespace platform
