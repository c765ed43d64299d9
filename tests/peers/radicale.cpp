/*
 * Runs Radicale on a folder of its own and talks to it as a second client would. The constructor
 * writes the configuration and starts the process; StartTls adds another process on the same data.
 * Requests go through Ask with the login of the first user, so AddUser comes before them. Fill
 * goes past the server and writes its files directly.
 */
#include "tests/peers/radicale.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>

#include <filesystem>
#include <sstream>

#include "tests/peers/certificates.h"

namespace test {
namespace {

std::string ToBase64(const std::string& text) {
  // Room for the characters and the zero byte that EVP_EncodeBlock adds: 4 bytes of text give 16 /
  // 3 + 4 = 9, exactly 8 characters and the zero.
  std::string encoded(text.size() * 4 / 3 + 4, '\0');
  encoded.resize(EVP_EncodeBlock(reinterpret_cast<unsigned char*>(encoded.data()),
                                 reinterpret_cast<const unsigned char*>(text.data()), static_cast<int>(text.size())));
  return encoded;
}

// Both arguments go into the XML as they are, so a calendar's name has to be escaped already.
std::string MakeCollectionBody(const std::string& type, const std::string& properties) {
  return R"(<?xml version="1.0"?><mkcol xmlns="DAV:" xmlns:CR="urn:ietf:params:xml:ns:carddav")"
         R"( xmlns:C="urn:ietf:params:xml:ns:caldav"><set><prop><resourcetype><collection/>)" +
         type + "</resourcetype>" + properties + "</prop></set></mkcol>";
}

}  // namespace

Radicale::Radicale(std::string cloud_memory) : cloud_memory_(std::move(cloud_memory)), port_(FindFreePort()) {
  // The configuration names this file, so it is there, still empty, before the server starts.
  WriteText(folder_ / "users", "");
  Start(process_, port_, false);
}

uint16_t Radicale::StartTls() {
  // 0 means not started yet; later calls return the same port.
  if (!tls_port_) {
    tls_port_ = FindFreePort();
    Start(tls_process_, tls_port_, true);
  }
  return tls_port_;
}

std::string Radicale::WriteConfiguration(uint16_t port, bool tls) const {
  std::string text = "[server]\nhosts = 127.0.0.1:" + std::to_string(port) + "\n";
  if (tls) {
    const Certificate certificate = CertificateAuthority::Get().Issue("IP:127.0.0.1,DNS:localhost");
    text += "ssl = True\ncertificate = " + certificate.file + "\nkey = " + certificate.key_file + "\n";
  }
  // Neither text ends its line, so the next piece starts with a line break, and its first keys
  // still belong to [auth].
  text +=
      cloud_memory_.empty() ? "[auth]\ntype = htpasswd" : "[auth]\ntype = cloud_login\ncloud_memory = " + cloud_memory_;
  text += "\nhtpasswd_encryption = plain\ndelay = 0\nhtpasswd_filename = " + folder_ / "users" +
          "\n[rights]\ntype = owner_only\n[storage]\nfilesystem_folder = " + folder_ / "data" +
          "\n[logging]\nlevel = info\n";
  // The port in the name keeps the files of the two processes apart.
  const std::string file = folder_ / ("config" + std::to_string(port));
  WriteText(file, text);
  return file;
}

void Radicale::Start(std::optional<ServerProcess>& process, uint16_t port, bool tls) {
  // It writes its log to the error output only, and waits for the disk after each of its many small files.
  const std::string program =
      "import radicale.config as c; from radicale.__main__ import run\n"
      "c.DEFAULT_CONFIG_SCHEMA['storage']['_filesystem_fsync']['value'] = 'False'\nrun()";
  // The folder of the peers, from which Python can import cloud_login, a login type that is not
  // built in.
  const std::string plugins = cloud_memory_.empty() ? "" : FindPeer("");
  // The words after the script become $0 to $3: program, configuration, log, plugins. Passed like
  // this they need no quoting. exec puts Python in the shell's place, and >> lets both processes
  // share one log.
  process.emplace(std::vector<std::string>{
      "sh", "-c",
      "PYTHONPATH=\"$3\" PYTHONDONTWRITEBYTECODE=1 exec /usr/bin/python3 -c \"$0\" --config \"$1\" 2>>\"$2\"", program,
      WriteConfiguration(port, tls), folder_ / "log", plugins});
  ASSERT_TRUE(process->WaitForPort(port, 30000)) << ReadLog();
}

void Radicale::AddUser(const std::string& name, const std::string& password) {
  const std::string login = name + ":" + password;
  // The first user's login stays, but follows a change of password. After "one:1" and "two:2" it
  // is still "one:1"; a later "one:3" replaces it.
  if (login_.empty() || login_.starts_with(name + ":")) login_ = login;
  std::istringstream known(ReadText(folder_ / "users"));
  std::string users = login + "\n";  // who stands there twice is refused by newer versions
  for (std::string line; std::getline(known, line);) {
    // The colon belongs to the comparison, or "ann" would also remove "anna".
    if (!line.starts_with(name + ":")) users += line + "\n";
  }
  WriteText(folder_ / "users", users);
}

HttpAnswer Radicale::Ask(const std::string& method, const std::string& path, const std::string& body,
                         std::vector<std::string> headers) const {
  Peer server(ConnectToLoopback(port_));
  // HTTP/1.0 lets the server close after its answer, so the body below simply lasts until nothing
  // more comes.
  std::string text = method + " " + path + " HTTP/1.0\r\nHost: " + address() + "\r\nAuthorization: Basic " +
                     ToBase64(login_) + "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n";
  for (const std::string& header : headers) text += header + "\r\n";
  HttpAnswer answer{.code = 0};
  // Code 0 stands for no answer, also when nobody listens; Expect then fails, as 0 / 100 is not 2.
  if (!server.Write(text + "\r\n" + body)) return answer;
  const std::string status = server.ReadLine();  // "HTTP/1.0 200 OK"
  if (status.size() > 12) answer.code = std::stoi(status.substr(9, 3));
  for (std::string line; !(line = server.ReadLine()).empty();) answer.headers.push_back(line);
  for (std::string piece; !(piece = server.Read()).empty();) answer.body += piece;
  return answer;
}

void Radicale::Expect(const HttpAnswer& answer, const std::string& what) const {
  EXPECT_EQ(answer.code / 100, 2) << what << ": " << answer.code << " " << answer.body << "\n" << ReadLog();
}

void Radicale::AddAddressBook(const std::string& path) {
  Expect(Ask("MKCOL", path, MakeCollectionBody("<CR:addressbook/>", "")), path);
}

void Radicale::AddCalendar(const std::string& path, const std::string& name) {
  Expect(Ask("MKCOL", path, MakeCollectionBody("<C:calendar/>", "<displayname>" + name + "</displayname>")), path);
}

void Radicale::Put(const std::string& path, const std::string& text) {
  Expect(Ask("PUT", path, text), path);
}

std::string Radicale::Get(const std::string& path) const {
  const HttpAnswer answer = Ask("GET", path);
  return answer.code == 200 ? answer.body : "";
}

void Radicale::Delete(const std::string& path) {
  Expect(Ask("DELETE", path), path);
}

std::vector<std::string> Radicale::List(const std::string& path) const {
  // Depth 1 asks for the collection and what lies directly in it. The collection itself is dropped
  // below, for which path must be spelled as the server does, with its slash at the end.
  const std::string body = Ask("PROPFIND", path, "", {"Depth: 1"}).body;
  std::vector<std::string> paths;
  for (size_t at = 0; (at = body.find("<response><href>", at)) != body.npos;) {
    // The length of "<response><href>".
    at += 16;
    std::string item = body.substr(at, body.find("</href>", at) - at);
    if (item != path) paths.push_back(std::move(item));
  }
  return paths;
}

void Radicale::Fill(const std::string& path, const std::vector<std::pair<std::string, std::string>>& items) {
  std::string folder = folder_ / ("data/collection-root" + path);
  // Paths of requests write the @ of a user as %40, folders on the disk have it plain.
  for (size_t at; (at = folder.find("%40")) != folder.npos;) folder.replace(at, 3, "@");
  // name is appended directly, so path has to end with a slash.
  for (const auto& [name, text] : items) WriteText(folder + name, text);
}

}  // namespace test
