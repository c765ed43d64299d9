#pragma once

namespace qx {

// Gives lower rooms what they ask of higher ones. Before the client starts. UI thread.
void ConnectRooms();

}  // namespace qx
