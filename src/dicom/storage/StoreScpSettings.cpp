#include "dicom/storage/StoreSCP.h"

#include "foundation/FileReplacement.h"
#include "foundation/Log.h"
#include "foundation/Paths.h"

#include <tinyxml2.h>

#include <optional>

namespace osmara {

namespace {

// The names in the settings file, for reading and writing.
struct XmlName {
    static constexpr char Settings[] = "Settings", Entry[] = "Setting";
    static constexpr char Alias[] = "Alias", Title[] = "Title", Port[] = "Port", UseTls[] = "UseTLS";
};

// Returns nothing if the text is no port number.
std::optional<int> ReadPort(const String& text)
{
    constexpr long long maxPort = 65535;
    const long long port = text.IsInteger() ? text.ToInt64() : 0;
    if (port < 1 || port > maxPort)
        return {};
    return int(port);
}

// Accepts "true", "false" and numbers, of which 0 means false. Returns nothing for other texts.
std::optional<bool> ReadFlag(const String& text)
{
    if (text == "true" || text == "false")
        return text == "true";
    if (text.IsInteger())
        return text.ToBool();
    return {};
}

// Returns nothing if the element is not a valid entry. A missing attribute counts as "".
std::optional<StoreScpSettingsEntry> ReadEntry(const tinyxml2::XMLElement& element)
{
    const String alias = element.Attribute(XmlName::Alias);
    const String title = element.Attribute(XmlName::Title);
    const std::optional<int> port = ReadPort(element.Attribute(XmlName::Port));
    const std::optional<bool> useTls = ReadFlag(element.Attribute(XmlName::UseTls));
    if (alias.empty() || !title.IsAlphanumeric() || !port || !useTls)
        return {};
    return StoreScpSettingsEntry(alias.Trim(), title.Trim(), *port, *useTls);
}

// Returns the valid entries. The others are logged, because the service will then use the port of another entry. After
// the first entry, this reads elements of any name.
std::vector<StoreScpSettingsEntry> ReadEntries(const tinyxml2::XMLElement& settings, const String& path)
{
    std::vector<StoreScpSettingsEntry> entries;
    for (auto* element = settings.FirstChildElement(XmlName::Entry); element; element = element->NextSiblingElement()) {
        if (const auto entry = ReadEntry(*element))
            entries.push_back(*entry);
        else
            Log(path + ": the entry '" + String(element->Attribute(XmlName::Alias)) +
                "' has a value that cannot be used, and is passed over");
    }
    return entries;
}

// Returns the valid entries of the file: none if it is damaged or missing. Returns nothing if it is an XML file of
// another program.
std::optional<std::vector<StoreScpSettingsEntry>> ReadSettingsFile(const String& path)
{
    tinyxml2::XMLDocument document;
    const bool isXml = document.LoadFile(NativePath(path).c_str()) == tinyxml2::XML_SUCCESS;
    if (!isXml)
        return std::vector<StoreScpSettingsEntry>();
    const tinyxml2::XMLElement* const settings = document.FirstChildElement(XmlName::Settings);
    if (!settings)
        return {};
    return ReadEntries(*settings, path);
}

}

std::vector<StoreScpSettingsEntry> StoreSCP::SettingsList;

// Used if the settings file has no valid entry. The service accepts any title, but answers with this one.
const StoreScpSettingsEntry& StoreSCP::DefaultSettings()
{
    constexpr int port = 104;   // the usual one of DICOM
    constexpr bool useTLS = false;
    static const StoreScpSettingsEntry entry("Osmara", "RUVUDIZUR", port, useTLS);
    return entry;
}

void StoreSCP::ResetSettings()
{
    SettingsList = {DefaultSettings()};
}

// Fills SettingsList from the file. If it has no valid entry, uses the default one, and writes a new file with that.
// The old file is kept under another name.
void StoreSCP::LoadSettings(const String& path)
{
    const std::optional<std::vector<StoreScpSettingsEntry>> entries = ReadSettingsFile(path);
    const bool hasValidEntry = entries && !entries->empty();
    if (hasValidEntry) {
        SettingsList = *entries;
        return;
    }
    ResetSettings();
    const bool belongsToAnotherProgram = !entries;   // such a file stays as it is
    if (MoveUnusableSettingsAside(path, belongsToAnotherProgram))
        SaveSettings(path);
}

// Writes SettingsList to the file. An empty list first gets the default entry, because the service needs one.
void StoreSCP::SaveSettings(const String& path)
{
    if (SettingsList.empty())
        ResetSettings();

    tinyxml2::XMLPrinter printer;
    printer.OpenElement(XmlName::Settings);
    for (const StoreScpSettingsEntry& entry : SettingsList) {
        printer.OpenElement(XmlName::Entry);
        printer.PushAttribute(XmlName::Alias, entry.alias.c_str());
        printer.PushAttribute(XmlName::Title, entry.title.c_str());
        printer.PushAttribute(XmlName::Port, entry.port);
        printer.PushAttribute(XmlName::UseTls, entry.useTLS);
        printer.CloseElement();
    }
    printer.CloseElement();
    ReplaceFile(path, printer.CStr());
}

}
