// Whose word counts for who a server is.
#pragma once

#include <string>

namespace Velmora {

// The certificates of the authorities, one behind the other in PEM form: those of the settings, else the
// device's.
const std::string& TrustedAuthorities();

}  // namespace Velmora
