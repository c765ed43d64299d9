#pragma once

#include <string>

namespace ui {

// Text that is copied from a page names its pictures by addresses that no other program can load: they are put into it.
void EmbedCopiedPictures();  // into that which lies on the clipboard
void WatchCopies();          // does so with each copy; once, at the start

// A page of ours has put the picture with this address onto the clipboard. Other programs may name any file of the
// user's mails there.
bool WasCopiedHere(const std::string& url);

}  // namespace ui
