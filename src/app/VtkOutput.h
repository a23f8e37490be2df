#pragma once

namespace osmara {

// From here on everything that VTK has to say stands in the log.
void SendVtkMessagesToLog();

}
