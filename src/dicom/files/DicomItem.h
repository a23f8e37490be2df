#pragma once

#include "foundation/Color.h"
#include "foundation/String.h"

#include <glm/vec3.hpp>

#include <cstdint>
#include <vector>

class DcmObject;
class DcmTagKey;

namespace osmara {

// A place inside a dataset: an item, a sequence, or nothing. It owns nothing; the dataset must outlive it. Readers of
// an empty handle, of an absent attribute or of an unreadable value all answer with their default. Only attributes
// directly inside the item are seen. Texts come out of the file's character set, as dicom/files/CharacterSet.h tells.
class DicomItemHandle {
public:
    DicomItemHandle() = default;
    DicomItemHandle(DcmObject* object) : object(object) {}

    explicit operator bool() const { return object; }
    DcmObject* Get() const { return object; }

private:
    DcmObject* object = nullptr;
};

DicomItemHandle GetItemSequence(DicomItemHandle item, const DcmTagKey& tag);
std::vector<DicomItemHandle> GetItems(DicomItemHandle item, const DcmTagKey& tag);   // all of that sequence
uint64_t GetItemCount(DicomItemHandle sequence);
DicomItemHandle GetItemElement(DicomItemHandle sequence, uint64_t index);

int32_t ReadItemSint32(DicomItemHandle item, const DcmTagKey& tag);       // the first value, or 0
double ReadItemFloat64(DicomItemHandle item, const DcmTagKey& tag);       // the first value, or 0
String ReadItemString(DicomItemHandle item, const DcmTagKey& tag);        // the first value
String ReadItemStringArray(DicomItemHandle item, const DcmTagKey& tag);   // all values, joined by backslashes
String ReadItemBytes(DicomItemHandle item, const DcmTagKey& tag);         // the same as the file has them
glm::dvec3 ReadItemVector3(DicomItemHandle item, const DcmTagKey& tag);   // 0 for each missing value
Color ReadItemColor(DicomItemHandle item, const DcmTagKey& tag);          // opaque; white when absent

}
