#pragma once

#include "document/Fonts.h"
#include "document/GLDocument.h"
#include "foundation/FileReplacement.h"
#include "foundation/Settings.h"
#include "gl/tests/host/GLTest.h"
#include "gui/WindowGeometry.h"
#include "gui/input/MouseInput.h"
#include "gui/tests/FindControl.h"

#include <unistd.h>

namespace osmara {

// Makes the storage service use a port that no other test uses. The usual port also needs special rights.
inline void UseOwnPort()
{
    ReplaceFile("SCPSettings.xml",
                String::Format(
                    "<Settings><Setting Alias=\"Test\" Title=\"TEST\" Port=\"%d\" UseTLS=\"false\"/></Settings>",
                    30000 + getpid() % 10000));
}

// The document in a window of 1024 x 768, without its forms.
class DocumentTest : public GLTest {
protected:
    void SetUp() override
    {
        GLTest::SetUp();
        UseOwnPort();
        Settings::GuiScalePercent = 100;
        UpdateWindowGeometry(1024, 768);
        ASSERT_TRUE(LoadFonts(false));
        document = MakeControl<GLDocument>();
        Document.Set(document);
        RootControl.Set(document);
    }
    void TearDown() override
    {
        EXPECT_TRUE(StopMouseInput(5000));
        EXPECT_TRUE(document->StopServices(5000));
        ClearInstances();
        GLTest::TearDown();
    }

    std::shared_ptr<GLDocument> document;
};
}
