#pragma once

namespace osmara {

// Teaches DCMTK, once per process, the compressed encodings that can be shown here and the private attributes that
// diffusion series are read from, and quietens it. Whatever begins to read files or to serve peers calls it.
void PrepareDicomToolkit();

}
