#include "gui/layouts/Spacer.h"

namespace osmara {

// The spacer is made on first use, because the constructors of static objects may need it.
template <int size>
static const std::shared_ptr<Control>& SharedSpacer(const char* name)
{
    static const std::shared_ptr<Control> spacer = std::make_shared<Spacer<size, size>>(name);
    return spacer;
}

const std::shared_ptr<Control>& NullSpacer()
{
    return SharedSpacer<0>("NullSpacer");
}

const std::shared_ptr<Control>& SingleSpacer()
{
    return SharedSpacer<1>("SingleSpacer");
}

const std::shared_ptr<Control>& TinySpacer()
{
    return SharedSpacer<2>("TinySpacer");
}

const std::shared_ptr<Control>& DefaultSpacer()
{
    return SharedSpacer<4>("DefaultSpacer");
}

const std::shared_ptr<Control>& DoubleSpacer()
{
    return SharedSpacer<8>("DoubleSpacer");
}

const std::shared_ptr<Control>& QuadSpacer()
{
    return SharedSpacer<16>("QuadSpacer");
}

}
