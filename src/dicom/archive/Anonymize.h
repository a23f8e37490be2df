#pragma once

#include "foundation/String.h"

class DcmDataset;

namespace osmara {

// Replaces the patient's ID and name, where the dataset has them, and removes a fixed list of elements. Only the top
// level is touched, and much that can identify a patient stays: the guide tells what. False when a text was not taken.
bool Anonymize(DcmDataset& dataset, const String& patientId, const String& patientName);

}
