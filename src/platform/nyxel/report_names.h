// What reports call the things that an application has made, so that its author finds them.
#pragma once

#include <nyxel/texture.h>

#include <string>

namespace nyxel {

/// As the interface spells it; by its number if there is no such format.
std::string reportNameOf(NYQPixelFormat format);
/// With the texture's label. A view without one goes by the texture that it shows, and any other by its size and
/// format.
std::string reportNameOf(const NYQTexture& texture);

}  // namespace nyxel
