#pragma once

namespace osmara {

// Teaches DCMTK, once per process, the compressed encodings that can be shown here and the private attributes that
// diffusion series are read from. Every DicomDirectory calls it.
void PrepareDicomToolkit();

}
