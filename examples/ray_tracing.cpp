// Builds a structure of triangles and one of instances over it, then refits the triangles and compacts them.
#include <nyxel/acceleration_structure_encoder.h>
#include <nyxel/command_queue.h>
#include <nyxel/device.h>

#include <cstdio>

using namespace nyxel;

namespace {

// Prints and returns what the device needs for this descriptor. The descriptor must be complete by
// then, because the caller allocates the structure from the result.
NYQAccelerationStructureSizes sizesOf(NYQDevice& device, const char* what,
                                      const NYQAccelerationStructureDescriptor& descriptor) {
    const NYQAccelerationStructureSizes sizes = device.accelerationStructureSizesWithDescriptor(descriptor);
    std::printf("%s take %lu bytes, and %lu of scratch to build.\n", what, sizes.accelerationStructureSize,
                sizes.buildScratchBufferSize);
    return sizes;
}

}  // namespace

bool ray_tracing(NYQDevice& device) {
    NYQAccelerationStructureTriangleGeometryDescriptor mesh;
    // 100 triangles use 300 indices. At 2 bytes each that is 600 bytes, and 300 vertices of 12
    // bytes take 3600.
    mesh.triangleCount = 100;
    mesh.vertexBuffer = {device.newBufferWithLength(300 * 12)};
    mesh.indexBuffer = {device.newBufferWithLength(300 * 2)};
    mesh.indexType = NYQIndexType::UInt16;
    NYQPrimitiveAccelerationStructureDescriptor triangles;
    triangles.geometryDescriptors = {mesh};
    // Set before the sizes are asked for, because the same descriptor serves the sizing, the build
    // and the later refit.
    triangles.usage = NYQAccelerationStructureUsageRefit;
    const auto modelSizes = sizesOf(device, "100 refittable triangles", triangles);
    const auto model = device.newAccelerationStructureWithSize(modelSizes.accelerationStructureSize);

    NYQInstanceAccelerationStructureDescriptor instances;
    instances.instanceCount = 10;
    // Derived from the descriptor's own instance type, so the stride and the buffer of 10 entries
    // follow if that type changes.
    instances.instanceDescriptorStride =
        NYQAccelerationStructureInstanceDescriptorSize(instances.instanceDescriptorType);
    instances.instanceDescriptorBuffer = {device.newBufferWithLength(10 * instances.instanceDescriptorStride)};
    // The instances refer to the model through this list, so the model has to be allocated before
    // this point and built before the scene.
    instances.instancedAccelerationStructures = {model};
    const auto sceneSizes = sizesOf(device, "10 instances", instances);
    const auto scene = device.newAccelerationStructureWithSize(sceneSizes.accelerationStructureSize);

    const auto scratch = device.newBufferWithLength(modelSizes.buildScratchBufferSize, NYQResourceStorageModePrivate);
    // Room for one 32-bit size, written at offset 0.
    const auto compactedSize = device.newBufferWithLength(sizeof(uint32_t));
    const auto queue = device.newCommandQueue();
    // Encodes one command buffer through the given callable, commits it and blocks until it has
    // finished. Work in a second call therefore starts after the first has ended, and the result
    // tells whether it completed.
    const auto run = [&](const char* label, const auto& encode) {
        const auto commandBuffer = queue->commandBuffer();
        const auto encoder = commandBuffer->accelerationStructureCommandEncoder();
        encoder->setLabel(label);
        encode(*encoder);
        encoder->endEncoding();
        commandBuffer->commit();
        commandBuffer->waitUntilCompleted();
        return commandBuffer->status() == NYQCommandBufferStatus::Completed;
    };

    const bool built = run("build", [&](NYQAccelerationStructureCommandEncoder& encoder) {
        // The model goes first, because the scene is built over it.
        encoder.buildAccelerationStructure(*model, triangles, *scratch, 0);
        encoder.buildAccelerationStructure(*scene, instances, *scratch, 0);
    });
    // No GPU runs the kernel that writes the compacted size, so the copy is given the full one.
    const auto compacted = device.newAccelerationStructureWithSize(modelSizes.accelerationStructureSize);
    // If the build failed, && stops here and nothing is refitted or copied.
    return built && run("refit and compact", [&](NYQAccelerationStructureCommandEncoder& encoder) {
               // The refit precedes the other two commands, so the size and the copy are taken
               // from the refitted model.
               encoder.refitAccelerationStructure(*model, triangles, nullptr, nullptr, 0);
               encoder.writeCompactedAccelerationStructureSize(*model, *compactedSize, 0);
               encoder.copyAndCompactAccelerationStructure(*model, *compacted);
           });
}
