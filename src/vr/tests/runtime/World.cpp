#include "vr/tests/runtime/World.h"

#include <fcntl.h>
#include <fstream>
#include <functional>
#include <sstream>
#include <unistd.h>

namespace test_headset {

static glm::dquat Turn(double yaw, double pitch, double roll)
{
    return glm::angleAxis(yaw, glm::dvec3(0, 1, 0)) * glm::angleAxis(pitch, glm::dvec3(1, 0, 0)) *
           glm::angleAxis(roll, glm::dvec3(0, 0, 1));
}

void World::Note(const std::string& line)
{
    if (const char* const path = getenv("TEST_HEADSET_NOTES"))
        std::ofstream(path, std::ios::app) << line + "\n";
}

void World::ReadScript()
{
    const char* const path = getenv("TEST_HEADSET_SCRIPT");
    if (path && script != path) {
        if (file >= 0)
            close(file);
        *this = {};
        script = path;
        file = open(path, O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    }

    char part[4096];
    for (ssize_t length; file >= 0 && (length = read(file, part, sizeof part)) > 0;)
        unread.append(part, size_t(length));
    const auto waits = [&] { return framesToWait > 0 || std::chrono::steady_clock::now() < resumes; };
    for (size_t end; !waits() && (end = unread.find('\n')) != std::string::npos; unread.erase(0, end + 1))
        Obey(unread.substr(0, end));
}

void World::Obey(const std::string& line)
{
    std::istringstream words(line);
    const auto word = [&] {
        std::string next;
        words >> next;
        return next;
    };
    const auto number = [&] {
        double next = 0;
        words >> next;
        return next;
    };
    const auto three = [&] { return glm::dvec3{number(), number(), number()}; };

    const std::string command = word();
    const auto place = [&] {
        Device& device = devices[command];
        device.pose.position = three();
        const glm::dvec3 angles = glm::radians(three());
        device.pose.orientation = Turn(angles.x, angles.y, angles.z);
        device.isOn = true;
    };
    const auto aim = [&] {
        Device& device = devices[word()];
        device.pose.position = three();
        const glm::dvec3 way = glm::normalize(three() - device.pose.position);
        device.pose.orientation = Turn(std::atan2(-way.x, -way.z), std::asin(way.y), 0);
        device.isOn = true;
    };
    const auto buttons = [&] {
        Device& device = devices[word()];
        const std::set<std::string> held{word(), word(), word()};
        device.touched = held.contains("touch");
        device.pressed = held.contains("press");
        device.trigger = held.contains("trigger");
    };
    const auto recentre = [&] {
        const Pose fromHead = devices["head"].pose.Inverse();
        for (auto& [name, device] : devices)
            device.pose = fromHead * device.pose;
        wasRecentred = true;
    };
    const std::map<std::string, std::function<void()>> commands = {
        {"head", place},
        {"left", place},
        {"right", place},
        {"tracker", place},
        {"aim", aim},
        {"buttons", buttons},
        {"off", [&] { devices[word()].isOn = false; }},
        {"pad",
         [&] {
             Device& device = devices[word()];
             device.pad = glm::dvec2{number(), number()};
         }},
        {"unfocus", [&] { focused = false; }},
        {"focus", [&] { focused = true; }},
        {"hide", [&] { shown = false; }},
        {"show", [&] { shown = true; }},
        {"sleep", [&] { awake = false; }},
        {"wake", [&] { awake = true; }},
        {"unplug", [&] { unplugged = true; }},
        {"unplug-in-frame", [&] { unplugsInFrame = true; }},
        {"recentre", recentre},
        {"stumble", [&] { stumbles = true; }},
        {"careless", [&] { isCareless = true; }},
        {"hang", [&] { hangs = true; }},
        {"exit", [&] { wantsExit = true; }},
        {"pictures",
         [&] {
             picturePrefix = word();
             framesToWait = 2;   // because the first one may have been begun before
         }},
        {"wait", [&] { resumes = std::chrono::steady_clock::now() + std::chrono::milliseconds(int(number())); }},
        {"frames", [&] { framesToWait = int(number()); }},
        {"note", [&] { Note(line); }},
        {"absent", [&] { present = false; }},
        {"refuse", [&] { refused.insert(word()); }},
        {"without", [&] { refused.insert(word()); }},
        {"profile", [&] { profile = word(); }},
        {"eyes",
         [&] {
             eyeSize = glm::dvec2{number(), number()};
         }},
        {"rate", [&] { rate = number(); }},
        {"cant", [&] { cantDegrees = number(); }},
    };
    if (const auto found = commands.find(command); found != commands.end())
        found->second();
    else if (!command.empty() && command[0] != '#')
        Note("refused the line: " + line);
}

}
