// Makes functions and compute pipelines through the device, and watches the compiler service.
#pragma once

#include "platform/compiler_service/probe.h"
#include "programs/pipelines/zqva_compute_pipeline.h"
#include "tests/support/compiled_function.h"
#include "tests/support/device_fixture.h"

namespace ZQV {

class PipelineTest : public DeviceTest {
protected:
    using Option = NYQPipelineOption;
    using Pipeline = Ref<NYQComputePipelineState>;

    ~PipelineTest() override { sys::waitUntilIdle(); }

    /// `fields` are those of a description, besides its name.
    Ref<NYQFunction> function(const std::string& name, const std::string& fields = {}) {
        return test::newFunction("{name: \"" + name + "\", " + fields + "}", device.get());
    }

    NYQComputePipelineDescriptor kernel(const std::string& fields = {}) {
        NYQComputePipelineDescriptor descriptor;
        descriptor.computeFunction = function("kernel", fields);
        return descriptor;
    }

    Pipeline create(const NYQComputePipelineDescriptor& descriptor, NYQPipelineOptions options = 0) {
        return device->newComputePipelineStateWithDescriptor(descriptor, options, &reflection, &error);
    }

    /// The code and the text of the last error, or "none".
    std::string outcome() const {
        return error ? std::to_string(error->code()) + " " + error->localizedDescription() : "none";
    }

    static const ComputePipeline& implOf(const Pipeline& pipeline) {
        return ZQVQ7TFamilyComputePipeline::implOf(*pipeline);
    }

    CompilerProbe probe;
    Ref<NYQError> error;
    Ref<NYQComputePipelineReflection> reflection;
};

}  // namespace ZQV
