#pragma once

#include <memory>

class DcmTransportLayer;

namespace osmara {

class ArrivingPeer;

// What connections are made of, plain or enciphered; each is noted when it arrives. Empty when there is no usable key
// and certificate.
std::unique_ptr<DcmTransportLayer> MakeTransportLayer(bool useTLS, ArrivingPeer& arriving);

}
