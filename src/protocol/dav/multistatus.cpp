/*
 * Turns the XML of a multistatus answer into a flat list of responses, and helps to compare the
 * addresses in it and to write XML in turn. ReadMultistatus first has the raw body checked for
 * excess, then lets Reader go through it node by node; a response is handed to ToResponse as soon
 * as its end tag comes, so that no tree of the whole answer is built. The result is all or
 * nothing: a parse error, a foreign root or a shortened list yields none.
 */
#include "protocol/dav/multistatus.h"

#include <libxml/xmlreader.h>

#include <algorithm>
#include <charconv>
#include <memory>

#include "platform/base/log.h"
#include "shared/html_entities.h"
#include "shared/text.h"
#include "shared/url_text.h"

namespace webdav {
namespace {

using shared::xml::Element;

constexpr size_t kDeepest = 64;  // an answer nests ten deep

std::string_view ToText(const xmlChar* text) {
  return text ? reinterpret_cast<const char*>(text) : "";
}

// "HTTP/1.1 200 OK"
int ParseStatus(std::string_view line) {
  // The code is the second word: "HTTP/1.1 404 Not Found" gives 404. A line of one word, or a
  // second word that is no number, gives 0.
  const std::vector<std::string_view> words = shared::SplitAndTrim(line, ' ');
  int code = 0;
  if (words.size() > 1) std::from_chars(words[1].data(), words[1].data() + words[1].size(), code);
  return code;
}

// Takes the element by value, since the properties are moved out of it.
MultistatusResponse ToResponse(Element element) {
  MultistatusResponse response;
  for (Element& child : element.children) {
    if (child.name == "href") {
      response.href = shared::TrimAscii(child.text);
    } else if (child.name == "status") {
      response.status = ParseStatus(child.text);
    } else if (child.name == "propstat") {
      const Element* const status = shared::xml::FindElement(child, "status");
      const auto properties = std::ranges::find(child.children, "prop", &Element::name);
      // A propstat without a status counts as 200; one with 404 lists what the server lacks, and
      // leaving it out is what makes Find return null for these.
      if ((status && ParseStatus(status->text) != 200) || properties == child.children.end()) continue;
      std::ranges::move(properties->children, std::back_inserter(response.properties));
    }
  }
  return response;
}

// Walks through the body once and keeps only the response that is open.
class Reader {
 public:
  explicit Reader(std::string_view body)
      // Without the limits of libxml2, which has one for the length of a text: a card may hold a large picture.
      : reader_(xmlReaderForMemory(body.data(), static_cast<int>(std::min<size_t>(body.size(), INT32_MAX)), nullptr,
                                   nullptr, XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING | XML_PARSE_HUGE),
                xmlFreeTextReader) {}

  std::optional<std::vector<MultistatusResponse>> Read() {
    int more = 0;
    // The parser returns 1 for a node, 0 at the proper end and a negative number for broken XML,
    // so a body cut in the middle fails below.
    while (reader_ && (more = xmlTextReaderRead(reader_.get())) == 1) {
      if (!Take()) return std::nullopt;
    }
    if (more != 0 || !is_multistatus_) return std::nullopt;
    // Moves the list out, so a Reader can be read once.
    return std::move(responses_);
  }

 private:
  bool Take() {
    switch (xmlTextReaderNodeType(reader_.get())) {
      case XML_READER_TYPE_ELEMENT:
        if (!Begin(std::string(ToText(xmlTextReaderConstLocalName(reader_.get()))))) return false;
        // Without this End, an element like "<prop/>" would stay open and swallow its next
        // siblings as children.
        if (xmlTextReaderIsEmptyElement(reader_.get())) End();  // the parser reports no end of it
        return true;
      case XML_READER_TYPE_END_ELEMENT:
        End();
        return true;
      case XML_READER_TYPE_TEXT:
      case XML_READER_TYPE_CDATA:
      case XML_READER_TYPE_SIGNIFICANT_WHITESPACE:
        // Appends, because one text may come in several nodes, such as text around a CDATA
        // section. Text directly in the root is dropped.
        if (open_.size() > 1) open_.back().text += ToText(xmlTextReaderConstValue(reader_.get()));
        return true;
      case XML_READER_TYPE_DOCUMENT_TYPE:  // no server of this protocol sends one; entities are a way to attack
        return false;
      default:
        return true;
    }
  }

  bool Begin(std::string name) {
    // Only the root decides this, as open_ is empty just for it.
    if (open_.empty()) is_multistatus_ = name == "multistatus";
    if (!is_multistatus_ || open_.size() == kDeepest) return false;
    Element& element = open_.emplace_back(Element{.name = std::move(name)});
    while (xmlTextReaderMoveToNextAttribute(reader_.get()) == 1) {
      element.attributes.emplace_back(ToText(xmlTextReaderConstLocalName(reader_.get())),
                                      ToText(xmlTextReaderConstValue(reader_.get())));
    }
    // The reader stands on the last attribute now; Take asks next whether the element is empty,
    // which the parser answers only on the element itself.
    xmlTextReaderMoveToElement(reader_.get());
    return true;
  }

  void End() {
    Element element = std::move(open_.back());
    open_.pop_back();
    // The size is that without the closed element. An href goes to its response at size 2; the
    // response itself finds size 1, the root alone, and is converted; the root finds 0. Other
    // children of the root are dropped here.
    if (open_.size() > 1) {
      open_.back().children.push_back(std::move(element));
    } else if (open_.size() == 1 && element.name == "response") {
      responses_.push_back(ToResponse(std::move(element)));
    }
  }

  const std::unique_ptr<xmlTextReader, decltype(&xmlFreeTextReader)> reader_;
  bool is_multistatus_ = false;
  std::vector<Element> open_;  // the root first
  std::vector<MultistatusResponse> responses_;
};

}  // namespace

// Gives the first of that name. The pointer leads into properties and lasts only as long as they
// stay unchanged.
const Element* MultistatusResponse::Find(std::string_view name) const {
  const auto found = std::ranges::find(properties, name, &Element::name);
  return found == properties.end() ? nullptr : &*found;
}

std::string MultistatusResponse::GetText(std::string_view name) const {
  return shared::xml::GetElementText(Find(name));
}

std::optional<std::vector<MultistatusResponse>> ReadMultistatus(std::string_view body) {
  constexpr int kInsufficientStorage = 507;  // the server has left out what would have made the answer too long
  auto responses = shared::xml::FindExcess(body) == body.npos ? Reader(body).Read() : std::nullopt;
  if (!responses) {
    LOG(ERROR) << "parse multistatus failed, " << body.size() << " bytes";
  } else if (std::ranges::count(*responses, kInsufficientStorage, &MultistatusResponse::status) > 0) {
    // One entry with 507 discards the others too, as a caller could take the missing ones for
    // deleted.
    LOG(ERROR) << "The server has shortened a multistatus to " << responses->size() << " entries";
    responses.reset();
  }
  return responses;
}

std::string FindHref(const Element& element) {
  if (element.name == "href") return std::string(shared::TrimAscii(element.text));
  for (const Element& child : element.children) {
    // Depth first, in the order of the document; an empty href is passed over for the next one.
    if (std::string href = FindHref(child); !href.empty()) return href;
  }
  return "";
}

std::string_view GetHrefPath(std::string_view href) {
  const size_t scheme = href.find("://");
  // A slash before "://" means that the mark is part of a path or query, not the end of a scheme.
  if (scheme == href.npos || href.find('/') < scheme) return href;
  // With "https" the mark is at 5, so the search starts at 8, where the host begins. A host with
  // nothing after it stands for "/".
  const size_t path = href.find('/', scheme + 3);
  return path == href.npos ? "/" : href.substr(path);
}

std::string DecodeHref(std::string_view href) {
  return shared::PercentDecode(GetHrefPath(href));
}

std::string EscapeXml(std::string_view text) {
  std::string allowed(text);
  // XML 1.0 forbids these control characters even when escaped. The cast keeps the bytes of UTF-8
  // from 0x80 on, which are negative where char is signed.
  std::erase_if(allowed,
                [](char c) { return static_cast<unsigned char>(c) < ' ' && c != '\t' && c != '\n' && c != '\r'; });
  return shared::EscapeForHtml(allowed);
}

}  // namespace webdav
