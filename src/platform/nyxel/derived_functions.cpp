// Specialised and stitched functions. Instead of code, they hold a digest of what they were made from.

#include "platform/compiler_service/description.h"
#include "platform/nyxel/binary_archive.h"
#include "platform/nyxel/library.h"
#include "platform/system/digest.h"

#include <nyxel/device.h>

namespace nyxel {
namespace {

void addSized(sys::Sha256& digest, const auto& bytes) {
    const uint64_t size = bytes.size();
    digest.update(&size, sizeof size);
    digest.update(bytes.data(), size);
}

/// Returns false, with an error, if no archive has the function and `failOnMiss` is set.
bool consultArchives(const NYQData& made, const std::vector<Ref<NYQBinaryArchive>>& archives, bool failOnMiss,
                     NYQBinaryArchive* destination, Ref<NYQError>* error) {
    const NYQHash hash = sys::Sha256::of(made->data(), made->size());
    const ProgramStore::Key key{.identifier = {hash.begin(), hash.end()}};
    const auto holdsIt = [&](const auto& archive) {
        return archive && _NYQBinaryArchive::of(*archive).store().find(key);
    };
    if (failOnMiss && !archives.empty() && std::ranges::none_of(archives, holdsIt)) {
        setError(error, NYQLibraryError::CompileFailure, kArchiveMissMessage);
        return false;
    }
    if (destination) {
        _NYQBinaryArchive::of(*destination).store().add(key, {made});
    }
    return true;
}

flatbuffers::Offset<description::Function> derivedFunction(flatbuffers::FlatBufferBuilder& builder,
                                                           const std::string& name, NYQFunctionType type,
                                                           const NYQHash& origin) {
    const auto nameText = builder.CreateString(name);
    const auto originBytes = builder.CreateVector(origin.data(), origin.size());
    description::FunctionBuilder function(builder);
    function.add_name(nameText);
    function.add_type(static_cast<description::FunctionType>(type));
    function.add_derived_from(originBytes);
    return function.Finish();
}

}  // namespace

Ref<NYQFunction> _NYQLibrary::newFunctionWithDescriptor(const NYQFunctionDescriptor& descriptor,
                                                        NYQBinaryArchive* destinationArchive, Ref<NYQError>* error) {
    const Ref<NYQFunction> original = find(descriptor.name);
    if (!original) {
        setError(error, NYQLibraryError::FunctionNotFound, lacksFunction(descriptor.name));
        return nullptr;
    }
    sys::Sha256 origin;
    addSized(origin, original->bitCodeHash());
    for (const auto& [name, value] : descriptor.constantValues) {
        addSized(origin, name);
        addSized(origin, value);
    }
    flatbuffers::FlatBufferBuilder builder;
    const std::string& name = descriptor.specializedName.empty() ? descriptor.name : descriptor.specializedName;
    builder.Finish(derivedFunction(builder, name, original->functionType(), origin.finish()));
    NYQData specialized =
        makeData(description::merge(&description::functionIn(*_NYQFunction::of(*original).description()),
                                    &description::functionIn(builder.GetBufferSpan())));

    const bool failOnMiss = descriptor.options & NYQFunctionDescriptor::kFailOnBinaryArchiveMiss;
    if (!consultArchives(specialized, descriptor.binaryArchives, failOnMiss, destinationArchive, error)) {
        return nullptr;
    }
    Ref<NYQFunction> function = holdingDevice(makeRef<_NYQFunction>(device(), std::move(specialized)));
    if (device() && descriptor.options & NYQFunctionDescriptor::kCompileToBinary) {
        NYQFunctionDescriptor binary = descriptor;
        if (destinationArchive) {
            if (!device()->compileVisibleFunction(*function, descriptor, *destinationArchive, error)) {
                return nullptr;
            }
            binary.binaryArchives.push_back(destinationArchive);  // So that it isn't compiled again.
        }
        if (!device()->compileVisibleFunction(*function, binary, error)) {
            return nullptr;
        }
    }
    return function;
}

Ref<NYQLibrary> _NYQLibrary::initWithStitchedDescriptor(NYQDevice* device,
                                                        const NYQStitchedLibraryDescriptor& descriptor,
                                                        NYQBinaryArchive* destinationArchive, Ref<NYQError>* error) {
    flatbuffers::FlatBufferBuilder builder;
    std::vector<flatbuffers::Offset<description::Function>> functions;
    std::unordered_map<std::string_view, const NYQFunction*> functionsByName;
    for (const Ref<NYQFunction>& function : descriptor.functions) {
        if (function) {
            functionsByName.try_emplace(function->name(), function.get());
        }
    }
    for (const NYQFunctionStitchingGraph& graph : descriptor.functionGraphs) {
        sys::Sha256 origin;
        for (const std::string& node : graph.nodes) {
            const auto function = functionsByName.find(node);
            if (function == functionsByName.end()) {
                setError(error, NYQLibraryError::FunctionNotFound, "There is no function " + node + " to stitch");
                return nullptr;
            }
            addSized(origin, function->second->bitCodeHash());
        }
        functions.push_back(derivedFunction(builder, graph.functionName, NYQFunctionType::Visible, origin.finish()));
    }
    description::FinishLibraryBuffer(builder, description::CreateLibraryDirect(builder, nullptr, &functions));
    NYQData data = makeData(builder.GetBufferPointer(), builder.GetSize());

    const bool failOnMiss = descriptor.options & NYQStitchedLibraryDescriptor::kFailOnBinaryArchiveMiss;
    if (!consultArchives(data, descriptor.binaryArchives, failOnMiss, destinationArchive, error)) {
        return nullptr;
    }
    return initWithData(device, std::move(data), error);
}

}  // namespace nyxel
