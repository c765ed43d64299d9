/*
 * Answers HTTP/1.1 requests on connections that stay open. Talk starts TLS if there is a
 * certificate, reads each first line, leaves the rest to ReadHttpRequest and writes what the
 * callback returns. An empty first line, a malformed request, a failed write or an answer with its
 * own talk ends the connection.
 */
#include "tests/peers/http_server.h"

namespace test {

std::optional<HttpRequest> ReadHttpRequest(Peer& peer, const std::string& first_line) {
  // "GET /a HTTP/1.1" has its outer spaces at 3 and 6, which leaves "/a"; with a single space both
  // are equal and the request is refused.
  const size_t space = first_line.find(' '), end = first_line.rfind(' ');
  if (space == std::string::npos || end <= space) return std::nullopt;
  HttpRequest request{first_line.substr(0, space), first_line.substr(space + 1, end - space - 1)};
  for (std::string line; !(line = peer.ReadLine()).empty();) {
    const size_t colon = line.find(':');
    if (colon == std::string::npos) return std::nullopt;
    std::string name = line.substr(0, colon);
    std::transform(name.begin(), name.end(), name.begin(), [](char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; });
    // After "Host:" nothing is found, and npos would make substr throw; the minimum turns it into
    // an empty value.
    request.headers.emplace(name, line.substr(std::min(line.size(), line.find_first_not_of(" ", colon + 1))));
  }
  const std::string length = request.Header("content-length");
  if (!length.empty()) request.body = peer.ReadExactly(std::stoul(length));
  return request;
}

HttpServer::HttpServer(std::function<HttpAnswer(const HttpRequest&)> answer, std::optional<Certificate> certificate)
    : answer_(std::move(answer)), certificate_(std::move(certificate)), server_([this](Peer& peer) { Talk(peer); }) {}

std::string HttpServer::Url(const std::string& target) const {
  return (certificate_ ? "https://" : "http://") + server_.address() + target;
}

void HttpServer::Talk(Peer& peer) {
  const int connection = ++count_;
  if (certificate_ && !peer.StartTls(*certificate_)) return;
  for (std::string line; !(line = peer.ReadLine()).empty();) {
    auto request = ReadHttpRequest(peer, line);
    if (!request) return;
    request->connection = connection;
    const HttpAnswer answer = answer_(*request);
    if (answer.talk) return answer.talk(peer);
    std::string text = "HTTP/1.1 " + std::to_string(answer.code) + " Answer\r\n";
    for (const std::string& header : answer.headers) text += header + "\r\n";
    text += "Content-Length: " + std::to_string(answer.body.size()) + "\r\n\r\n";
    if (request->method != "HEAD") text += answer.body;
    if (!peer.Write(text)) return;
  }
}

}  // namespace test
