#pragma once

#include "foundation/String.h"

struct T_ASC_Association;

namespace osmara {

class StorageServer;

// Negotiates with one peer, does what it asks for until it leaves or the service stops, and destroys the association.
void ServeAssociation(StorageServer& server, T_ASC_Association* association, const String& title);

}
