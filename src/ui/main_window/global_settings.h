#pragma once

// The settings of the windows that are kept in memory while the client runs, and stored when it ends: the room that
// mails may take, the calendar's, those of writing, and the folder tree. UI thread.
namespace ui {

void LoadGlobalSettings();  // before the first window
// The values of now, all in one transaction. A group that keeps something for each account leaves out those that are
// gone.
void SaveGlobalSettings();

}  // namespace ui
