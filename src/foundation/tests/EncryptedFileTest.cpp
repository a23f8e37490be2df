#include "foundation/EncryptedFile.h"

#include "foundation/Hash.h"
#include "foundation/Paths.h"

#include <Poco/Exception.h>
#include <algorithm>
#include <fstream>
#include <gtest/gtest.h>

using namespace osmara;

static const String heldText = "Femur, tibia, fibula, patella and all the small bones";

static bool WriteSample()
{
    EncryptedFileWriter file("Bones.tss", MakeDataFileKey(heldText));
    file.WriteUInt32(0x01020304);
    file.WriteUInt64(1ull << 40);
    file.WriteByte(7);
    file.WriteColor(Color(1, 2, 3, 4));
    file.WriteString("Femur");
    file.WriteString(String(6, "Tibia"));   // as it was read from another file, with its NUL
    file.WriteString("");
    for (uint32_t i = 0; i < 5000; ++i)
        file.WriteUInt32(i * i);
    return file.Close();
}

// The values as one text, up to where the file ends.
static String ReadSample(const DataFileKey& key)
{
    EncryptedFileReader file("Bones.tss", key);
    uint32_t number = 0;
    uint64_t large = 0;
    uint8_t byte = 0;
    Color color;
    String name, sameKind, empty;
    ReadUInt32(file.Reader(), number);
    ReadUInt64(file.Reader(), large);
    ReadByte(file.Reader(), byte);
    ReadColor(file.Reader(), color);
    ReadString(file.Reader(), name);
    ReadStdString(file.Reader(), sameKind);
    ReadString(file.Reader(), empty);
    String values = String(number) + " " + large + " " + int(byte) + " " + int(color.r) + int(color.g) + int(color.b) +
                    int(color.a) + " " + name.size() + WithoutEnd(name) + WithoutEnd(sameKind) + empty.size();
    for (int i = 0; i < 5000; ++i) {
        number = 0;
        ReadUInt32(file.Reader(), number);
        values.append(" ").append(String(number));
    }
    file.Verify();
    return values;
}

TEST(EncryptedFile, KeyComesFromTheHeldText)
{
    const DataFileKey key = MakeDataFileKey(heldText);
    EXPECT_EQ(key.passPhrase, "Femur, tibia, fibula, patella an");
    EXPECT_EQ(key.salt.substr(0, 8), "471D4AC2");
    EXPECT_EQ(key.salt.substr(58), "86E89F");
}

TEST(EncryptedFile, GivesBackWhatWasWritten)
{
    ASSERT_TRUE(WriteSample());
    const String values = ReadSample(MakeDataFileKey(heldText));
    EXPECT_EQ(values.substr(0, 54), "16909060 1099511627776 7 1234 6FemurTibia1 0 1 4 9 16 ");
}
