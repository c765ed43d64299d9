#pragma once

namespace ui {

// Once, at the start. Text that is copied from a page names its pictures by addresses that no other program can load:
// they are put into it.
void EmbedCopiedPictures();

}  // namespace ui
