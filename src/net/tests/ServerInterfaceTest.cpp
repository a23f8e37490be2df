#include "foundation/FileReplacement.h"
#include "foundation/Paths.h"
#include "net/ServerInterface.h"

#include <gtest/gtest.h>

#include <filesystem>

using namespace osmara;

static String Fetch(ServerInterface& servers, int id)
{
    String text = "nothing";
    const bool delivered = servers.GetText(true, id, [&text, id](int received, const String& answer) {
        if (received == id)
            text = answer;
    });
    EXPECT_EQ(delivered, text != "");
    return text;
}

TEST(ServerInterface, TextsComeFromTheFolderNamedInServersCfg)
{
    ServerInterface none;
    EXPECT_EQ(none.ServerCount(), 0);
    EXPECT_FALSE(none.Connect(true));
    EXPECT_EQ(Fetch(none, 7), "");

    MakeDirectories("Server\\Texts\\7.txt");
    ReplaceFile("Server\\Texts\\7.txt", "seven");
    ReplaceFile("servers.cfg", CurrentDirectory() + "/Server\r\nanother line\r\n");
    ServerInterface servers;
    EXPECT_EQ(servers.ServerCount(), 1);
    EXPECT_FALSE(servers.IsConnected());
    EXPECT_TRUE(servers.Connect(true));
    EXPECT_EQ(Fetch(servers, 7), "seven");
    EXPECT_EQ(Fetch(servers, 8), "");

    ReplaceFile("secret.txt", "secret");
    std::filesystem::create_symlink("../../secret.txt", "Server/Texts/9.txt");
    EXPECT_EQ(Fetch(servers, 9), "") << "the link leads out of the server's folder";

    DeleteDirectoryTree("Server");
    EXPECT_FALSE(servers.KeepAlive(true));
}
