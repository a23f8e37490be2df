#pragma once

#include <memory>
#include <vector>

namespace osmara {

class ImportDicomImage;

using DicomImages = std::vector<std::shared_ptr<ImportDicomImage>>;

// An instance may have arrived twice. The tree keeps both records; a volume takes the later one.
DicomImages WithoutOlderCopies(const DicomImages& images);

}
