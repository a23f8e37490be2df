#pragma once

#include <memory>

class DcmTransportLayer;

namespace osmara {

// Creates the layer through which the storage service accepts connections, either plain or encrypted. Returns null if
// there is no usable key and certificate for encrypted ones. Accept connections only on threads that PeerThreads has
// started: there, each connection finds the Peer that describes its state.
std::unique_ptr<DcmTransportLayer> MakeTransportLayer(bool useTLS);

}
