// The certificate authorities that this process trusts when it checks a server's certificate.
#pragma once

#include <string>

namespace Velmora {

// Returns the certificates of the trusted authorities, concatenated in PEM format. They come from
// Settings::Authorities or, if that is empty, from the device. Empty if the device has none, either.
// Throws an IoException if the disk cannot read them. A later call then tries again.
const std::string& TrustedAuthorities();

}  // namespace Velmora
