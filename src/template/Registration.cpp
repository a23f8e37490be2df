#include "template/Registration.h"

#include "foundation/Paths.h"
#include "structures/ScanMark.h"
#include "template/Alignment.h"
#include "template/AlignmentFiles.h"
#include "template/DataSynk.h"
#include "volume/BasicVolumeTexture.h"

#include <tinyxml2.h>

#include <utility>

namespace osmara {
namespace {

// The same two in the same order, whichever is asked for.
struct Pair {
    Pair(const BasicVolumeTexture& one, const BasicVolumeTexture& other) : first(&one), second(&other)
    {
        if (second->mark->hash < first->mark->hash)
            std::swap(first, second);
    }
    bool AreTwo() const { return first->mark->hash != second->mark->hash; }
    String Path() const
    {
        return BaseDirectory + "\\Registrations\\" + first->mark->hash.Substring(0, 16) + "." +
               second->mark->hash.Substring(0, 16) + ".xml";
    }

    const BasicVolumeTexture *first, *second;
};

// Nothing tells where the template's own picture belongs: it goes where the first scan on it is.
glm::dmat4 PlaceByImages(const DataSynk& scene, const BasicVolumeTexture& volume)
{
    return scene.IsOwnPicture(volume) ? glm::dmat4(1) : volume.GetScannerMatrix();
}

}

void SaveRegistration(AlignmentFiles& files, const DataSynk& scene, const BasicVolumeTexture& one,
                      const BasicVolumeTexture& other)
{
    const Pair pair(one, other);
    if (!pair.AreTwo())
        return;
    tinyxml2::XMLPrinter printer;
    printer.OpenElement("Registration");
    printer.PushAttribute("Version", 1);
    printer.PushAttribute("First", MatrixToText(PlaceByImages(scene, *pair.first)).c_str());
    printer.PushAttribute("Second", MatrixToText(PlaceByImages(scene, *pair.second)).c_str());
    printer.PushAttribute("Way",
                          MatrixToText(pair.first->GetModelMatrix() * pair.second->GetInverseModelMatrix()).c_str());
    printer.CloseElement();
    files.Save(pair.Path(), printer.CStr());
}

std::optional<glm::dmat4> FindRegistration(const AlignmentFiles& files, const DataSynk& scene,
                                           const BasicVolumeTexture& one, const BasicVolumeTexture& other)
{
    const Pair pair(one, other);
    const String text = pair.AreTwo() ? files.Read(pair.Path()) : String();
    tinyxml2::XMLDocument document;
    document.Parse(text.c_str(), text.size());
    const tinyxml2::XMLElement* const read = document.FirstChildElement("Registration");
    const auto matrix = [&](const char* name) { return TextToMatrix(read->Attribute(name)); };
    if (!read || !IsAsWritten(matrix("First"), PlaceByImages(scene, *pair.first)) ||
        !IsAsWritten(matrix("Second"), PlaceByImages(scene, *pair.second)))
        return {};
    return pair.first == &one ? matrix("Way") : glm::inverse(matrix("Way"));
}

}
