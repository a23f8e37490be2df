#include "developer/TextureViewerForm.h"

#include "gl/textures/TextureFormats.h"
#include "gui/ControlGroup.h"
#include "gui/layouts/Layouts.h"
#include "gui/layouts/ScrollingControl.h"
#include "gui/layouts/Spacer.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/widgets/CheckBox.h"
#include "gui/widgets/Label.h"
#include "gui/widgets/TextBox.h"
#include "views/TextureViewerControl.h"

#include <algorithm>
#include <optional>

namespace osmara {

static std::shared_ptr<ToggleButton> MakeToggle(const char* name, const char* text)
{
    return MakeControl<ToggleButton>(name, 0, 0, text);
}

static std::shared_ptr<TextureViewerControl> MakeEnlargedPicture()
{
    constexpr int size = 400;   // GUI pixels; then as large as the form allows
    constexpr bool keepsSize = true;
    return MakeControl<TextureViewerControl>("PictureTexture", 0, 0, size, size, keepsSize);
}

// Makes the box for the OpenGL name of a texture, which is a number.
static std::shared_ptr<TextBox> MakeTextureNameBox()
{
    constexpr int width = 100;
    constexpr bool multiLine = false, wordWrap = false;
    return MakeControl<TextBox>("TextTextureID", 0, 0, width, multiLine, wordWrap, TextEdit::KeepCase);
}

// Makes the controls. Connect then places them. ApplyToggles relies on the order of the toggles for the channels.
TextureViewerForm::TextureViewerForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, WithCloseBox), picture(MakeEnlargedPicture()),
      list(MakeControl<VerticalControlGroup>("TextureList", 0, 0, 0, 0, ControlGroup::Direct)),
      scroller(MakeControl<ScrollingControl>("TextureScroller", 0, 0, 0, height)), nameBox(MakeTextureNameBox()),
      blendToggle(MakeToggle("ToggleBlending", "Blend")), flipToggle(MakeToggle("ToggleFlipVertical", "Flip Y")),
      texelToggle(MakeToggle("ToggleRectangle", "Rectangle")), channelToggles{MakeToggle("ToggleAll", "All"),
                                                                              MakeToggle("ToggleRed", "Red"),
                                                                              MakeToggle("ToggleGreen", "Green"),
                                                                              MakeToggle("ToggleBlue", "Blue"),
                                                                              MakeToggle("ToggleAlpha", "Alpha")}
{
    scroller->fitWidth = true;
}

void TextureViewerForm::Connect()
{
    Form::Connect();
    SetText("Textures");
    scroller->SetContent(list);
    constexpr bool notify = false;
    blendToggle->Check(notify);
    ConnectChannelToggles();
    Listen(nameBox->changed, [this](auto, auto) {
        const auto self = SharedFromThisAs<TextureViewerForm>();
        // Only the main thread may ask OpenGL about the texture.
        PostToGuiThread("TextureViewerForm::OnIDChanged", [self] { self->OnNameTyped(); });
    });
    Listen(picture->chosen, [this](unsigned texture) { nameBox->SetText(String(texture)); });
    SetContent(MakeLayout());
}

// Exactly one of these toggles is on, at first "All".
void TextureViewerForm::ConnectChannelToggles()
{
    constexpr bool notify = false;
    const auto& allChannels = channelToggles[0];
    allChannels->Check(notify);
    for (const auto& toggle : channelToggles)
        Listen(toggle->changed, [this](const std::shared_ptr<CheckBox>& clicked, bool) {
            for (const auto& other : channelToggles)
                other->SetState(other == clicked);
        });
}

// A row of toggles, and below it the list of textures beside the enlarged one.
std::shared_ptr<Control> TextureViewerForm::MakeLayout()
{
    const auto tools = MakeControl<HorizontalLayout>();
    tools->AddContent(MakeControl<FixedWidthLayout>(nameBox));
    tools->AddContent(QuadSpacer());
    tools->AddContent(blendToggle);
    tools->AddContent(QuadSpacer());
    for (const auto& toggle : channelToggles)
        tools->AddContent(toggle);
    tools->AddContent(QuadSpacer());
    tools->AddContent(flipToggle);
    tools->AddContent(texelToggle);

    const auto pictures = MakeControl<HorizontalLayout>();
    pictures->AddContent(MakeControl<FixedWidthLayout>(scroller));
    pictures->AddContent(MakeControl<StretchFullLayout>(picture));
    const auto layout = MakeControl<VerticalLayout>();
    layout->AddContent(tools);
    layout->AddContent(pictures);
    return layout;
}

// --- Each frame

void TextureViewerForm::OnUpdate()
{
    bool hasListChanged = AddNewTextures();
    for (const auto& thumbnail : thumbnails)
        hasListChanged |=
            thumbnail->CheckAndClearResized();   // must be called for all of them, because it resets their flags
    if (hasListChanged)
        Relayout();
    UpdateTitle();
    ApplyToggles();
}

// Returns the first texture whose OpenGL name is not below this one, or nothing if there is none. OpenGL can't list its
// textures, but assigns their names, which are numbers, one after the other with small gaps. This runs in each frame,
// so it only tries a few names: textures after a larger gap are not found until others fill it.
static std::optional<unsigned> FindTexture(unsigned firstName)
{
    constexpr unsigned largestGap = 5, largestName = 32766;
    const unsigned lastName = std::min(firstName + largestGap, largestName);
    for (unsigned name = firstName; name <= lastName; ++name)
        if (GetTextureState(name) == TextureState::Usable)
            return name;
    return {};
}

// Adds the textures that were created since the last call. Returns whether there are any.
bool TextureViewerForm::AddNewTextures()
{
    const unsigned firstName = nextName;
    const ControlGroup::LayoutPause pause(list);   // until the end of this function
    while (const auto texture = FindTexture(nextName)) {
        AddTexture(*texture);
        nextName = *texture + 1;
    }
    return nextName != firstName;
}

static String SizeText(const TextureInfo& info)
{
    return String(info.width) + "x" + info.height + "x" + info.depth;
}

static String HexText(unsigned value)
{
    return String::Format("0x%08x", value);
}

// Adds a texture to the list, with a caption above it. Also shows it enlarged, until another one is found or chosen.
// `texture` is its OpenGL name.
void TextureViewerForm::AddTexture(unsigned texture)
{
    const auto thumbnail = MakeThumbnail(texture);
    thumbnails.push_back(thumbnail);
    const TextureInfo info = InspectTexture(texture);
    // Such as "7 = 512x256x1@4, 0x00008058": the name, the size, the number of channels and the internal format.
    const String caption = String(texture) + " = " + SizeText(info) + "@" +
                           InternalFormatChannelCount(info.internalFormat) + ", " + HexText(info.internalFormat);
    list->AddAsChild(MakeControl<Label>("Label_" + String(texture), 0, 0, 0, caption, Label::Left));
    list->AddAsChild(thumbnail);
    list->AddAsChild(MakeControl<Spacer<8, 8>>("Spacing"));
    picture->texture = texture;
}

// Makes a small picture of the texture. A click on it shows the texture enlarged.
std::shared_ptr<TextureViewerControl> TextureViewerForm::MakeThumbnail(unsigned texture)
{
    constexpr int size = 256;           // GUI pixels
    constexpr bool keepsSize = false;   // it takes the proportions of the texture
    const auto thumbnail = MakeControl<TextureViewerControl>("Texture_" + String(texture), 0, 0, size, size, keepsSize);
    thumbnail->texture = texture;
    thumbnail->ReadTextureInfo();
    Listen(thumbnail->chosen, [this](unsigned chosen) {
        nameBox->SetText(String(chosen));
        picture->texture = chosen;
    });
    return thumbnail;
}

// The user has typed the OpenGL name of a texture. The last one stays visible until the name is valid.
void TextureViewerForm::OnNameTyped()
{
    const unsigned texture = nameBox->GetText().ToUInt();
    if (GetTextureState(texture) == TextureState::Usable)
        picture->texture = texture;
}

// Returns a title for the form, which describes the texture with this OpenGL name.
static String DescribeTexture(unsigned texture, const String& typedName)
{
    switch (GetTextureState(texture)) {
    case TextureState::Missing:
        return "Not a Texture";
    case TextureState::NotResident:
        return "Texture Not Resident";
    case TextureState::Usable:
        break;
    }
    const TextureInfo info = InspectTexture(texture);
    return typedName + " = " + SizeText(info) + " w/ " + InternalFormatChannelCount(info.internalFormat) +
           " channels, format: " + HexText(info.internalFormat);
}

// Runs in each frame. As long as no name of a texture is typed, the title stays as it is.
void TextureViewerForm::UpdateTitle()
{
    const String typed = nameBox->GetText();
    const unsigned texture = typed.ToUInt();
    const bool isName = texture != 0;
    if (isName)
        SetText(DescribeTexture(texture, typed));
}

// Returns the channel whose toggle is on: 0 to 3 for red, green, blue and alpha, or AllChannels if "All" is on.
int TextureViewerForm::SelectedChannel() const
{
    for (int channel = 0; channel < 4; ++channel) {
        const auto& toggle = channelToggles[channel + 1];   // the first toggle is "All"
        if (toggle->GetState())
            return channel;
    }
    return ShownChannel::AllChannels;
}

// Runs in each frame, so that the enlarged texture is drawn as the toggles say.
void TextureViewerForm::ApplyToggles()
{
    picture->options = {.channel = SelectedChannel(),
                        .blended = blendToggle->GetState(),
                        .upsideDown = flipToggle->GetState(),
                        .inTexels = texelToggle->GetState()};
}

}
