/*
 * Runs the Python peers that play the client's services and gives the tests a line to order and
 * question them. The constructor has the peer write a settings file, then starts it with that file
 * and waits for its control port. Orders go over that port as one line of JSON each, with one line
 * as the answer. The web peer and the login page are optional and are made known through the same
 * settings file, so a client has to read the settings after they are started.
 */
#include "tests/peers/channel_services.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "tests/peers/server.h"

namespace test {
namespace {

constexpr int kStartMs = 60'000;  // beside many other tests

std::string MakeCommand(const std::string& program) {
  // With exec python takes the shell's place, so no shell is left between the test and the peer.
  // The space at the end lets arguments follow.
  return "exec env PYTHONDONTWRITEBYTECODE=1 python3 '" + FindPeer(program) + "' ";
}

}  // namespace

ChannelServices::ChannelServices(const std::string& options) : port_(FindFreePort()), control_port_(FindFreePort()) {
  const std::string program = MakeCommand("channel_peer.py");
  const std::string make = program + "--make-settings '" + file_ + "' --port " + std::to_string(port_) +
                           " --control-port " + std::to_string(control_port_);
  // This run has to finish first, because the next one reads the file it makes. The parentheses
  // let the redirection cover the whole command.
  EXPECT_EQ(std::system(("(" + make + ") >/dev/null").c_str()), 0);
  process_.emplace(std::vector<std::string>{
      "sh", "-c", program + "--quiet --settings '" + file_ + "' " + options + " >/dev/null 2>'" + file_ + ".log'"});
  EXPECT_TRUE(process_->WaitForPort(control_port_, kStartMs)) << ReadText(file_ + ".log");
}

ChannelServices::~ChannelServices() {
  // After Stop there is nobody left to ask, and a test that sends faults itself expects them.
  if (!process_ || expects_faults_) return;
  EXPECT_THAT(Ask(R"({"do":"faults"})"), testing::HasSubstr(R"("faults": [])"));
  // The log takes the peer's error output, so a Python error there fails the test even if all
  // orders were answered.
  EXPECT_EQ(ReadText(file_ + ".log"), "");
}

void ChannelServices::StartWeb(bool encrypted) {
  const uint16_t port = FindFreePort();
  std::string command = MakeCommand("web_peer.py") + "--settings '" + file_ + "' --port " + std::to_string(port);
  if (encrypted) {
    const Certificate certificate = CertificateAuthority::Get().Issue("DNS:localhost");
    command += " --certificate '" + certificate.file + "' --key '" + certificate.key_file + "'";
  }
  web_.emplace(std::vector<std::string>{"sh", "-c", command + " >/dev/null"});
  EXPECT_TRUE(web_->WaitForPort(port, kStartMs));
}

void ChannelServices::StartLoginPage() {
  const std::string port = std::to_string(FindFreePort());
  const Certificate certificate = CertificateAuthority::Get().Issue("DNS:localhost");
  Order(R"({"do":"encrypt_pages","port":)" + port + R"(,"certificate":")" + certificate.file + R"(","key":")" +
        certificate.key_file + "\"}");
  // Entered only after the order, when the pages are already served with encryption on that port.
  SetWebService("cloud_login", "https://localhost:" + port);
}

void ChannelServices::SetWebService(const std::string& name, const std::string& address) {
  std::string text = settings();
  // Looks for the entry with an empty value, such as "cloud_login": "", spaced just so. Each name
  // can therefore be set only once: a second call no longer finds it empty and fails.
  const std::string empty = "\"" + name + "\": \"\"";
  const size_t at = text.find(empty);
  ASSERT_NE(at, text.npos) << name;
  WriteText(file_, text.replace(at, empty.size(), "\"" + name + "\": \"" + address + "\""));
}

// Opens a connection of its own for each order and leaves the answer unchecked, which the
// destructor needs to read the faults itself.
std::string ChannelServices::Ask(const std::string& order) {
  const int socket = ConnectToLoopback(control_port_);
  Peer line(socket);
  line.Write(order + "\n");
  std::string answer = line.ReadLine();
  close(socket);  // the demo asks all day long
  return answer;
}

std::string ChannelServices::Order(const std::string& order) {
  std::string answer = Ask(order);
  EXPECT_THAT(answer, testing::StartsWith(R"({"ok": true)")) << order;
  return answer;
}

// The match is the inside of a JSON object, without its braces. Asking through Order makes a
// refused query fail the test instead of counting as 0.
int ChannelServices::Count(const std::string& match) {
  const std::string answer = Order(R"({"do":"log","match":{)" + match + "}}");
  int count = 0;
  // Each journal entry in the answer is counted by its "number" key. The step by one moves past
  // the last find, so three entries give 3 and none gives 0.
  for (size_t at = 0; (at = answer.find(R"("number": )", at)) != answer.npos; ++at) ++count;
  return count;
}

}  // namespace test
