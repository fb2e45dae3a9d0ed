/*
 * Forwards pixel access to the implementation object and creates views as new textures. The
 * overloads for views with a pixel format fill in what the caller left out and end in
 * newTextureViewWithDescriptor; compressed views are initialized separately. Each path to a new
 * view goes through create(), so a failed initialization gives null.
 */
#include "texture/zqva_family_texture.h"

#include "device/zqvs_device.h"
#include "texture/zqvs_texture_reports.h"

namespace ZQV {

// A sparse texture takes its heap from sparseHeap, whose reference has to be locked first. The
// result is null if that heap no longer exists.
Ref<NYQHeap> ZQVQ7TFamilyTexture::heap() const {
    return _impl->sparseHeap ? _impl->sparseHeap->heap.lock() : ZQVTexture::heap();
}

void ZQVQ7TFamilyTexture::replaceRegion(const NYQRegion& region, uint64_t level, uint64_t slice, const void* bytes,
                                        uint64_t bytesPerRow, uint64_t bytesPerImage) {
    // The slice comes before the level here, the reverse of this method's own parameters.
    _impl->writeRegion(TextureRegion::from(region, slice, level), bytes, bytesPerRow, bytesPerImage);
}

void ZQVQ7TFamilyTexture::getBytes(void* bytes, uint64_t bytesPerRow, uint64_t bytesPerImage, const NYQRegion& region,
                                   uint64_t level, uint64_t slice) const {
    _impl->readRegion(TextureRegion::from(region, slice, level), bytes, bytesPerRow, bytesPerImage);
}

void ZQVQ7TFamilyTexture::generateMipmapLevel(uint64_t level, uint64_t slice) {
    // The empty region is only a means to convert level and slice; its extent is not used.
    const TextureRegion image = TextureRegion::from({}, slice, level);
    _impl->generateMipmapLevel(image.level, image.slice);
}

// Keeps the type and covers all levels and slices. It goes through the next overload, so the view
// is recorded too.
Ref<NYQTexture> ZQVQ7TFamilyTexture::newTextureViewWithPixelFormat(NYQPixelFormat format, uint32_t resourceIndex) {
    return newTextureViewWithPixelFormat(format, textureType(), {0, mipmapLevelCount()}, {0, descriptor().sliceCount()},
                                         resourceIndex);
}

Ref<NYQTexture> ZQVQ7TFamilyTexture::newTextureViewWithPixelFormat(NYQPixelFormat format, NYQTextureType type,
                                                                   NYQRange levels, NYQRange slices,
                                                                   uint32_t resourceIndex) {
    Ref<NYQTexture> view = newTextureViewWithPixelFormat(format, type, levels, slices, swizzle(), resourceIndex);
    // Views are recorded only here and only if they exist. Calling the overload with a swizzle, or
    // the one with a descriptor, bypasses this.
    if (view) {
        recordTextureView(_impl->device().telemetry, implOf(*view), *_impl);
    }
    return view;
}

Ref<NYQTexture> ZQVQ7TFamilyTexture::newTextureViewWithPixelFormat(NYQPixelFormat format, NYQTextureType type,
                                                                   NYQRange levels, NYQRange slices,
                                                                   NYQTextureSwizzleChannels swizzle,
                                                                   uint32_t resourceIndex) {
    // The view takes over this texture's write access pattern, which the caller cannot choose in
    // this overload.
    return newTextureViewWithDescriptor({format, type, levels, slices, swizzle, writeAccessPattern(), resourceIndex});
}

Ref<NYQTexture> ZQVQ7TFamilyTexture::newTextureViewWithDescriptor(const NYQTextureViewDescriptor& descriptor) {
    return create(&ZQVTexture::initWithTexture, *this, descriptor);
}

Ref<NYQTexture> ZQVQ7TFamilyTexture::newCompressedTextureViewWithPixelFormat(NYQPixelFormat format, NYQTextureType type,
                                                                             uint64_t level, uint64_t slice) {
    return create(&ZQVTexture::initWithCompressedTexture, *this, format, type, level, slice);
}

}  // namespace ZQV
