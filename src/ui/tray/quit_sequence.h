#pragma once

namespace ui {

// Ends the client, after asking about whatever that would interrupt or lose: an import, mails that wait for their
// time, a template, mails that are being written. A locked client asks for its code before any of these. UI thread.
void RunQuitSequence();

}  // namespace ui
