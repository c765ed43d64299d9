#pragma once

#include <map>
#include <string>
#include <vector>

#include "protocol/dav/webdav_request.h"

// What the synchronisation of an address book asks a CardDAV server, and what it answers.
namespace carddav {

std::string PropfindBody(const std::string& properties);
std::string AddressbookHomeSetBody();
std::string CurrentUserPrincipalBody();
std::string StateBody();
std::string EtagBody();
std::string EtagQueryBody();  // for REPORT: some servers answer it ten times faster
std::string ResourceTypeBody();
std::string MultigetBody(const std::vector<std::string>& hrefs);

struct CardData {
  int status = 200;  // 404: it is not there
  std::string href;  // below the address book, as the server sent it
  std::string etag;
  std::string data;  // the card; a listing has none
};
// By DecodeHref of the href: servers write the same one differently. A listing has the address book itself, too, as "",
// and without an etag what the server could not tell of.
using Cards = std::map<std::string, CardData>;

// These answer "" when the server does not say it.
struct AddressbookHomeSetResponseSerializer : webdav::XMLResponseSerializer<std::string> {
  std::string Read(const std::vector<webdav::MultistatusResponse>& responses) const override;
};
struct AddressbookResponseSerializer : webdav::XMLResponseSerializer<std::string> {  // the first address book
  std::string Read(const std::vector<webdav::MultistatusResponse>& responses) const override;
};

// What lies at the path of an address book.
struct BookState {
  std::string ctag;             // it changes with whatever changes in the address book; "": the server does not say it
  bool is_other_thing = false;  // no address book any more
};
struct StateResponseSerializer : webdav::XMLResponseSerializer<BookState> {
  BookState Read(const std::vector<webdav::MultistatusResponse>& responses) const override;
};

// path: of the address book, to its last "/". What lies elsewhere is left out.
class EtagListResponseSerializer : public webdav::XMLResponseSerializer<Cards> {
 public:
  explicit EtagListResponseSerializer(std::string path) : path_(std::move(path)) {}
  Cards Read(const std::vector<webdav::MultistatusResponse>& responses) const override;

 private:
  const std::string path_;
};
// A card that the server neither sent whole nor called missing is not in the answer.
class MultigetResponseSerializer : public webdav::XMLResponseSerializer<Cards> {
 public:
  explicit MultigetResponseSerializer(std::string path) : path_(std::move(path)) {}
  Cards Read(const std::vector<webdav::MultistatusResponse>& responses) const override;

 private:
  const std::string path_;
};

}  // namespace carddav
