#pragma once

#include <memory>
#include <vector>

namespace osmara {

class ImportDicomImage;

using DicomImages = std::vector<std::shared_ptr<ImportDicomImage>>;

// An instance may have arrived twice. The tree keeps both records; the later one may be corrected. It makes the volume,
// and tells the texts.
bool AreCopies(ImportDicomImage& image, ImportDicomImage& other);
DicomImages WithoutOlderCopies(const DicomImages& images);

// Those that a volume is made of; all where there is nothing but notes and pages.
DicomImages WithoutPages(const DicomImages& images);

// How many of all images lie where none of the kept ones does: no plain repetitions, but a loss to the volume.
size_t CountLostPlaces(const DicomImages& all, const DicomImages& kept);

// The copies of each instance change places among each other, so that they stand in their order of arrival. No file is
// read: an image without a record stays where it is.
DicomImages WithLaterCopiesLast(DicomImages images);

}
