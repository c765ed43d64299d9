#include "protocol/base/session_services.h"

namespace mail {

SessionServices& GetSessionServices() {
  static SessionServices* const services = new SessionServices;  // threads of sessions may outlive static objects
  return *services;
}

}  // namespace mail
