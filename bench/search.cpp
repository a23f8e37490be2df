// Compares searching for structures with plain substring searches, and measures frames while long lists are open.
#include "bench/Bench.h"
#include "developer/TextureViewerForm.h"
#include "gl/tests/host/OffscreenGL.h"
#include "gui/HeadControl.h"
#include "gui/Projection.h"
#include "gui/input/MouseInput.h"
#include "gui/tests/OffscreenGui.h"
#include "search/SearchBox.h"
#include "structures/ElementLibrary.h"

#include <GL/glew.h>

#include <random>

using namespace osmara;

// Publishes a library of structures with random names, such as "Left Inferior gyrus 7".
static std::shared_ptr<const StructureIndex> PublishNames(int count)
{
    static const char* const words[] = {"Left", "Right", "Inferior", "Superior", "gyrus", "nerve", "artery", "muscle"};
    std::mt19937 random(1);
    ElementManager::ElementMap elements;
    ElementManager::NameMap names;
    for (int i = 0; i < count; ++i) {
        const auto element = std::make_shared<Element>(5000000 + i);
        for (int word = 0; word < 3; ++word)
            element->name += words[random() % 8] + String(" ");
        element->name += String(i);
        elements.emplace(element->id, element);
        names.emplace(element->name, element);
    }
    ElementManager::PublishLibrary(elements, names);
    return StructureIndex::Current();
}

// The yardstick for a search: looks for the text in every name.
static double SecondsForPass(const StructureIndex& index, const String& text)
{
    volatile size_t found = 0;   // so that the compiler can't leave out the search
    return Seconds(
        [&] {
            for (const auto& name : index.Names())
                found = found + (name.lower.find(text) != String::npos);
        },
        50);
}

static double SecondsForRows(const StructureIndex& index, const String& text)
{
    return Seconds([&] { FindSuggestions(index, text, 50); }, 50);
}

static double SecondsForPage(const StructureIndex& index, const String& text)
{
    return Seconds([&] { MakeSearchPage(text, FindStructures(index, text)); }, 50);
}

static double SecondsForFrame(HeadControl& root)
{
    return Seconds(
        [&] {
            DrawGuiFrame(root);
            glFinish();
        },
        10);
}

static void MeasureOpenList(const std::shared_ptr<BareRoot>& root)
{
    const auto box = MakeControl<SearchBox>("box", 0, 0, 400);
    root->AddChild(box);
    const double closed = SecondsForFrame(*root);
    box->SetText("le");
    Report("a frame with the open list, against one without", SecondsForFrame(*root) / closed, 2);
    root->RemoveChild(box);
}

// Returns the time of a frame with the developer's texture viewer, which lists all textures that exist.
static double SecondsForViewer(const std::shared_ptr<BareRoot>& root, int textures)
{
    std::vector<GLuint> names(textures);
    glCreateTextures(GL_TEXTURE_2D, textures, names.data());
    for (const GLuint name : names)
        glTextureStorage2D(name, 1, GL_RGBA8, 64, 64);
    const auto form = MakeControl<TextureViewerForm>("viewer", 40, 40, 1200, 700);
    root->AddChild(form);
    form->Show(true);
    const double seconds = SecondsForFrame(*root);
    root->RemoveChild(form);
    glDeleteTextures(textures, names.data());
    return seconds;
}

static void MeasureSearches()
{
    const auto few = PublishNames(5000), many = PublishNames(20000);
    const String endOfName = "erior 123";   // no name starts with it, so all names are searched
    Report("rows for a text that nothing starts with, against one pass",
           SecondsForRows(*many, endOfName) / SecondsForPass(*many, endOfName), 2);
    Report("the same with 20,000 names, against 5,000",
           SecondsForRows(*many, endOfName) / SecondsForRows(*few, endOfName), 6);
    const double twoPasses = SecondsForPass(*many, "artery") + SecondsForPass(*many, "123");
    Report("a page of results for two words, against two passes", SecondsForPage(*many, "artery 123") / twoPasses, 5);
}

// Call this after MeasureSearches: the list of suggestions contains the names that it has published.
static void MeasureLists()
{
    StartOffscreenGui(1600, 900);
    const OffscreenScreen screen(1600, 900);
    screen.Bind();
    InitGLState();
    const auto root = MakeControl<BareRoot>();
    RootControl.Set(root);
    MeasureOpenList(root);
    Report("the texture viewer with 300 textures, against 30", SecondsForViewer(root, 300) / SecondsForViewer(root, 30),
           1.5);
    StopMouseInput(1000);   // the root control has started its thread
    RootControl.Set(nullptr);
}

int main()
{
    MeasureSearches();
    MeasureLists();
}
