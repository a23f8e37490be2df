#pragma once

#include <memory>

class DcmTransportLayer;

namespace osmara {

// What connections are made of, plain or enciphered; each belongs to the Peer of the thread that accepts it. Empty when
// there is no usable key and certificate.
std::unique_ptr<DcmTransportLayer> MakeTransportLayer(bool useTLS);

}
