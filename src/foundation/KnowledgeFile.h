#pragma once

#include "foundation/EncryptedFile.h"

#include <functional>
#include <iosfwd>
#include <vector>

namespace osmara {

// Takes the records of a knowledge file from its content. Where the content ends early, values are 0 or empty and
// no further record counts: an absent count is an empty table, and a record without its end is dropped.
class KnowledgeReader {
public:
    KnowledgeReader(std::istream& content, uint64_t& record) : content(content), record(record) {}

    uint32_t Number();
    uint8_t Byte();
    double Real();
    String Text();

    // A count, and as many calls of the function. Memory follows what arrives, whatever the count says.
    template <class Function>
    void Repeat(Function readOne)
    {
        for (uint32_t left = Number(); left > 0 && !ended; --left)
            readOne();
    }

    // A count and that many records, each made by the function as a pair of key and value. A key that a map holds
    // already keeps its first value; a multimap keeps all, in the file's order.
    template <class Table, class Function>
    void ReadTable(Table& table, Function readRecord)
    {
        Repeat([&] {
            ++record;
            auto entry = readRecord();
            if (!ended)
                table.insert(table.end(), std::move(entry));   // quick for keys in order, and behind equal ones
        });
    }

private:
    template <class Value>
    Value Take();
    size_t Refill();

    std::istream& content;
    std::vector<char>
        piece;             // of the content: asking the stream for every value would take longer than deciphering it
    size_t position = 0;   // in the piece
    uint64_t& record;      // the one that is being read, counted from 1 over all tables of the file
    bool ended = false;
};

// Opens the file and hands its content to the function, which reads into tables of its own. True when the file was
// sound to its end: only then may they be published. A missing, damaged or wrongly keyed file is told in the log.
bool ReadKnowledgeFile(const String& path, const String& heldText, const std::function<void(KnowledgeReader&)>& read);

}
