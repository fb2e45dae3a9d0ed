// How error reports name textures and pixel formats, so that the application's developer can recognise them.
#pragma once

#include <nyxel/texture.h>

#include <string>

namespace nyxel {

/// The name of the enumerator, or the number if there is no such format.
std::string reportNameOf(NYQPixelFormat format);
/// The texture's label. Without one, a view is described by its parent, and any other texture by its size and format.
std::string reportNameOf(const NYQTexture& texture);

}  // namespace nyxel
