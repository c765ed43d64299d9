#pragma once

// Everything that a page loads has an address of the scheme "quorvane" (shared/scheme_url.h), which is answered here.
// HTML of strangers goes through foreign_html.h and is shown in a frame without scripts; a view with a bridge shows
// pages of ours alone, and a link that it refuses ends in OpenPageLink. All pages share one renderer, which a mail can
// kill: whoever owns a view hears of it through the handler hub, and loads the page again. He hears the same when a
// page reports itself a second time, since somebody has loaded it anew; pages in which the user writes hand over their
// text before (onLeave).

namespace qx::internal {

// Answers everything that pages ask of the client's own scheme: pages, pictures, mail bodies, attachments, meetings.
class SchemeHandlerFactory {
 public:
  static void Install();  // once, when the engine has started
};

}  // namespace qx::internal
