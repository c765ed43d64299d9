/*
 * Builds the XML bodies for CardDAV requests and reads the multistatus answers into the state of
 * an address book and its cards. Listings and multigets both pass through ReadCards, which cuts
 * each href down to the part below the address book and keys the card by its decoded form. The two
 * serializers then differ only in what they drop: a listing loses missing cards, a multiget keeps
 * them and loses incomplete ones.
 */
#include "protocol/dav/carddav.h"

#include <algorithm>
#include <optional>

#include "platform/base/log.h"
#include "shared/text.h"

namespace carddav {
namespace {

using shared::xml::Element;
using Responses = std::vector<webdav::MultistatusResponse>;

constexpr char kCalendarServerNamespace[] = "http://calendarserver.org/ns/";

// What follows the address book's path; "" for the address book itself, nothing for what lies elsewhere.
std::optional<std::string> GetCardHref(std::string_view href, const std::string& book) {
  const std::string_view path = webdav::GetHrefPath(href);
  // Some answers name the address book without its last slash; the loop below would not find
  // enough slashes in that and would reject it.
  if (webdav::DecodeHref(path) + "/" == webdav::DecodeHref(book)) return "";
  size_t end = 0;  // as many steps down as the address book
  // Steps are counted, not characters, since escapes can make the same path longer or shorter. For
  // the book "/dav/book/" and the path "/dav/book/a.vcf" there are three steps, end goes 1, 5, 10,
  // and "a.vcf" is left.
  for (auto depth = std::ranges::count(book, '/'); depth > 0 && end != path.npos; --depth) {
    end = path.find('/', end);
    if (end != path.npos) ++end;
  }
  if (end == path.npos || webdav::DecodeHref(path.substr(0, end)) != webdav::DecodeHref(book)) {
    LOG(WARNING) << "An answer names something outside of the address book";
    return std::nullopt;
  }
  return std::string(path.substr(end));
}

Cards ReadCards(const Responses& responses, const std::string& book) {
  Cards cards;
  for (const webdav::MultistatusResponse& response : responses) {
    const std::optional<std::string> href = GetCardHref(response.href, book);
    // What still ends in a slash lies below the address book but is a collection, not a card.
    if (!href || href->ends_with('/')) continue;
    CardData card = {response.status, *href, std::string(shared::TrimAscii(response.GetText("getetag"))),
                     response.GetText("address-data")};
    // Taken before the move in the next line, which may empty card.href.
    const std::string key = webdav::DecodeHref(card.href);
    cards[key] = std::move(card);
  }
  return cards;
}

// The first that any resource has.
std::string FindProperty(const Responses& responses, std::string_view name, auto read) {
  // Stops at the first resource with the property, even if read gets nothing out of it.
  for (const webdav::MultistatusResponse& response : responses) {
    if (const Element* const property = response.Find(name)) return read(*property);
  }
  return "";
}

}  // namespace

std::string PropfindBody(const std::string& properties) {
  return "<?xml version=\"1.0\" encoding=\"utf-8\" ?><D:propfind xmlns:D=\"DAV:\"><D:prop>" + properties +
         "</D:prop></D:propfind>";
}

std::string AddressbookHomeSetBody() {
  return PropfindBody("<C:addressbook-home-set xmlns:C=\"urn:ietf:params:xml:ns:carddav\"/>");
}

std::string CurrentUserPrincipalBody() {
  return PropfindBody("<D:current-user-principal/>");
}

std::string StateBody() {
  return PropfindBody(std::string("<D:resourcetype/><C:getctag xmlns:C=\"") + kCalendarServerNamespace + "\"/>");
}

std::string EtagBody() {
  return PropfindBody("<D:getetag/>");
}

std::string EtagQueryBody() {
  return "<C:addressbook-query xmlns:D=\"DAV:\" "
         "xmlns:C=\"urn:ietf:params:xml:ns:carddav\"><D:prop><D:getetag/></D:prop>"
         "<C:filter/></C:addressbook-query>";
}

std::string ResourceTypeBody() {
  return PropfindBody("<D:resourcetype/>");
}

std::string MultigetBody(const std::vector<std::string>& hrefs) {
  std::string body =
      "<C:addressbook-multiget xmlns:D=\"DAV:\" xmlns:C=\"urn:ietf:params:xml:ns:carddav\"><D:prop><D:getetag/>"
      "<C:address-data/></D:prop>";
  for (const std::string& href : hrefs) {
    // An empty href is the address book itself, which a listing includes under that key.
    if (!href.empty()) body += "<A:href xmlns:A=\"DAV:\">" + webdav::EscapeXml(href) + "</A:href>";
  }
  return body + "</C:addressbook-multiget>";
}

std::string AddressbookHomeSetResponseSerializer::Read(const Responses& responses) const {
  return FindProperty(responses, "addressbook-home-set", webdav::FindHref);
}

std::string AddressbookResponseSerializer::Read(const Responses& responses) const {
  for (const webdav::MultistatusResponse& response : responses) {
    const Element* const type = response.Find("resourcetype");
    if (type && shared::xml::FindElement(*type, "addressbook")) return response.href;
  }
  return "";
}

// The first tag that is not empty counts. For is_other_thing a single response is enough, either a
// 404 or a resource type without addressbook; a response that has no resource type decides
// nothing.
BookState StateResponseSerializer::Read(const Responses& responses) const {
  BookState state;
  for (const webdav::MultistatusResponse& response : responses) {
    if (state.ctag.empty()) state.ctag = response.GetText("getctag");
    const Element* const type = response.Find("resourcetype");
    state.is_other_thing |= response.status == 404 || (type && !shared::xml::FindElement(*type, "addressbook"));
  }
  return state;
}

Cards EtagListResponseSerializer::Read(const Responses& responses) const {
  Cards cards = ReadCards(responses, path_);
  // Cards without an etag stay in, so that they are not mistaken for deleted ones.
  std::erase_if(cards, [](const auto& card) { return card.second.status == 404; });
  return cards;
}

Cards MultigetResponseSerializer::Read(const Responses& responses) const {
  Cards cards = ReadCards(responses, path_);
  std::erase_if(cards, [](const auto& entry) {
    const CardData& card = entry.second;
    // A 404 is kept because it is a definite answer: the card is gone. A 200 without etag or data
    // says nothing definite and is dropped.
    return card.status != 404 && (card.status != 200 || card.etag.empty() || card.data.empty());
  });
  return cards;
}

}  // namespace carddav
