#pragma once

#include "foundation/String.h"

namespace osmara {

// Where a name can be looked up on the web.
struct WebService {
    const char* menuText;
    const char* host;
    const char* query;   // path and key; the name follows
};

inline constexpr WebService WebServices[] = {
    {"Yottalook...", "www.yottalook.com", "/results_images.php?q="},   // radiology images
    {"PubMed...", "www.ncbi.nlm.nih.gov", "/pubmed/?term="},           // biomedical literature
    {"Google...", "www.google.com", "/search?q="},
};

String GetSearchAddress(const WebService& service, const String& name);

// Opens the service's page of results in the browser. For a structure or an item of the hierarchy, pass the name that
// its GetSearchName returns.
void SearchWeb(const WebService& service, const String& name);

}
