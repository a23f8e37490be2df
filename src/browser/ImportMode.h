#pragma once

#include <functional>
#include <memory>

namespace osmara {

// The user's answer whether an import joins the images of the scene or takes their place.
//
// One that takes their place may be long on its way: it waits for a sender, and asks questions. What is to be appended
// meanwhile is meant for the images that it brings, and not for the former patient's. So that waits until the scene is
// emptied, and is given up, which the user is told, once nobody holds the answer any more. Main thread; the last one to
// hold it may be on any.
class ImportMode {
public:
    enum Kind { Append, Replace };
    ImportMode(Kind kind) : kind(kind) {}
    operator Kind() const { return kind; }

    // From now on the others wait for this one. It takes the place of an earlier one that has not begun, and of what
    // waits for that.
    void GoFirst();

    // The same import, but the scene's images stay after all.
    ImportMode AsAppended() const;

    // Where an import has to wait for another one, keeps it until then. Once it has not had to, it belongs to the
    // images that are there, and waits for nothing that is asked for later.
    bool IsKeptWaiting(const std::function<void()>& import);

    void Begin() const;   // the scene is ready for what waits

private:
    struct Turn;
    Kind kind;
    bool mayWait = true;
    std::shared_ptr<Turn> turn;   // only of one that others may wait for
};

}
