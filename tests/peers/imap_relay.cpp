/*
 * Copies IMAP traffic line by line between each client and a server connection of its own. An
 * armed fault is taken by a connection whose command contains its text, waits there for the answer
 * with that command's tag, and is then carried out by Strike. The lock guards the armed fault; the
 * flags and the freeze count are atomic because the relay loops read them without it.
 */
#include "tests/peers/imap_relay.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <regex>

namespace test {
namespace {

// Adds what has come to the buffer, and takes the whole lines out of it. False: the connection has ended.
bool ReadLines(Peer& peer, std::string* buffer, std::vector<std::string>* lines) {
  const std::string data = peer.Read();
  *buffer += data;
  // A read can end within a line; that part stays in the buffer for the next call.
  for (size_t end; (end = buffer->find('\n')) != buffer->npos; buffer->erase(0, end + 1)) {
    lines->push_back(buffer->substr(0, end + 1));
  }
  return !data.empty();
}

}  // namespace

IMAPRelay::IMAPRelay(uint16_t server_port, std::vector<std::string> hidden)
    : server_port_(server_port), hidden_(std::move(hidden)), server_([this](Peer& client) { Talk(client); }) {}

void IMAPRelay::Arm(Fault fault) {
  std::lock_guard guard(lock_);
  fault_ = std::move(fault);
  has_struck_ = false;
}

void IMAPRelay::Repair() {
  std::lock_guard guard(lock_);
  fault_.reset();
  has_struck_ = down_ = false;
  // Wakes a late Strike. The destructor comes through here too, so no such thread is left waiting
  // when the server is destroyed.
  repaired_.notify_all();
}

void IMAPRelay::Talk(Peer& client) {
  const int socket = down_ ? -1 : ConnectToLoopback(server_port_);
  if (socket < 0) return;
  Peer server(socket);
  Relay(client, server);
  close(socket);
}

void IMAPRelay::Relay(Peer& client, Peer& server) {
  std::string from_client, from_server, tag;
  std::optional<Fault> fault;
  // Freeze makes this copy differ for good, while connections made later start with the new count.
  const int freezes = freezes_;
  for (pollfd ends[] = {{client.socket(), POLLIN}, {server.socket(), POLLIN}}; poll(ends, 2, -1) > 0 && !down_;) {
    std::vector<std::string> commands, answers;
    if (freezes != freezes_) {
      if (ends[0].revents && client.Read().empty()) return;
      // poll skips a negative descriptor. Otherwise the ended server would wake it again and
      // again, and the client must not notice the end.
      if (ends[1].revents && server.Read().empty()) ends[1].fd = -1;
      continue;
    }
    if (ends[0].revents && !ReadLines(client, &from_client, &commands)) return;
    for (std::string& command : commands) {
      // The tag keeps its space, so "A1 " does not match the answer to "A12".
      if (!fault && (fault = TakeFault(&command))) tag = command.substr(0, command.find(' ') + 1);
      server.Write(command);
    }
    if (ends[1].revents && !ReadLines(server, &from_server, &answers)) return;
    std::string text;
    for (std::string& line : answers) {
      if (fault && line.starts_with(tag) && !Strike(*std::exchange(fault, std::nullopt), tag, &line)) return;
      Hide(&line);
      text += line;
    }
    client.Write(text);
  }
}

std::optional<IMAPRelay::Fault> IMAPRelay::TakeFault(std::string* command) {
  std::lock_guard guard(lock_);
  const size_t at = fault_ ? command->find(fault_->command) : command->npos;
  if (at == command->npos) return std::nullopt;
  if (!fault_->runs_as.empty()) command->replace(at, fault_->command.size(), fault_->runs_as);
  return std::exchange(fault_, std::nullopt);
}

bool IMAPRelay::Strike(const Fault& fault, const std::string& tag, std::string* line) {
  std::unique_lock lock(lock_);
  // Only a plain break takes the whole relay down; Talk then turns new clients away until Repair.
  down_ = !fault.late && fault.answer.empty() && !fault.passes;
  has_struck_ = true;
  // The wait releases the lock, which Repair needs to clear the flag.
  if (fault.late) repaired_.wait(lock, [this] { return !has_struck_; });
  if (!fault.answer.empty()) *line = tag + fault.answer + "\r\n";
  return !down_ && !fault.passes;
}

void IMAPRelay::Hide(std::string* line) const {
  static const std::regex kNewUids(R"(\[(COPYUID|APPENDUID) [^\]]*\] )");
  for (const std::string& capability : hidden_) {
    // The space before the name goes with it: without IDLE, "IMAP4rev1 IDLE UIDPLUS" becomes
    // "IMAP4rev1 UIDPLUS".
    const size_t at = line->contains("CAPABILITY") ? line->find(" " + capability) : line->npos;
    if (at != line->npos) line->erase(at, capability.size() + 1);
    if (capability == "UIDPLUS") *line = std::regex_replace(*line, kNewUids, "");
  }
}

}  // namespace test
