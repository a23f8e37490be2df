#pragma once

#include "dicom/ImageGeometry.h"
#include "dicom/InstanceCopies.h"

namespace osmara {

std::vector<ImageGeometry> GeometriesOf(const DicomImages& images);

// The images of a series, by the volumes that they make.
struct Stacks {
    std::vector<DicomImages> stacks;   // the largest, and then the others from head to feet
    DicomImages laterTimes;            // of the first stack, where the scanner has turned its slices with the head
    DicomImages leftOver;              // single images, and scouts across the first stack
};

// The slices of a spine lie disc by disc, in directions of their own. Others share theirs: those of stations, between
// which the table was moved on, and those of both jaw joints.
Stacks SortIntoStacks(DicomImages images);

}
