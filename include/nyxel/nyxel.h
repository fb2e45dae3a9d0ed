// The whole interface, for applications. The driver includes only the headers that it needs.
#pragma once

#if __cplusplus < 202002L
#error "Nyxel's driver has an interface in C++20: build with -std=c++20"
#else

#include <nyxel/acceleration_structure.h>
#include <nyxel/acceleration_structure_descriptor.h>
#include <nyxel/acceleration_structure_encoder.h>
#include <nyxel/architecture.h>
#include <nyxel/argument_encoder.h>
#include <nyxel/argument_table.h>
#include <nyxel/argument_types.h>
#include <nyxel/attribute_format.h>
#include <nyxel/binary_archive.h>
#include <nyxel/binary_function.h>
#include <nyxel/blit_encoder.h>
#include <nyxel/buffer.h>
#include <nyxel/buffer_range.h>
#include <nyxel/command_buffer.h>
#include <nyxel/command_buffer4.h>
#include <nyxel/command_encoder.h>
#include <nyxel/command_queue.h>
#include <nyxel/command_queue4.h>
#include <nyxel/compare_function.h>
#include <nyxel/compiler4.h>
#include <nyxel/compute_encoder.h>
#include <nyxel/compute_encoder4.h>
#include <nyxel/compute_pass.h>
#include <nyxel/compute_pipeline.h>
#include <nyxel/counters.h>
#include <nyxel/data.h>
#include <nyxel/debug_encoder.h>
#include <nyxel/depth_stencil.h>
#include <nyxel/device.h>
#include <nyxel/device_capabilities.h>
#include <nyxel/device_object.h>
#include <nyxel/error.h>
#include <nyxel/function_descriptor4.h>
#include <nyxel/function_handle.h>
#include <nyxel/function_table.h>
#include <nyxel/heap.h>
#include <nyxel/indirect_command.h>
#include <nyxel/indirect_command_buffer.h>
#include <nyxel/indirect_command_descriptor.h>
#include <nyxel/io_command_queue.h>
#include <nyxel/library.h>
#include <nyxel/machine_learning_encoder.h>
#include <nyxel/paneo.h>
#include <nyxel/performance_state.h>
#include <nyxel/pipeline_binaries.h>
#include <nyxel/pipeline_descriptor.h>
#include <nyxel/pipeline_descriptor4.h>
#include <nyxel/pipeline_reflection.h>
#include <nyxel/pixel_format.h>
#include <nyxel/program_address_table.h>
#include <nyxel/rasterization_rate_map.h>
#include <nyxel/ref.h>
#include <nyxel/relocation.h>
#include <nyxel/render_bindings.h>
#include <nyxel/render_commands.h>
#include <nyxel/render_encoder.h>
#include <nyxel/render_encoder4.h>
#include <nyxel/render_pass.h>
#include <nyxel/render_pipeline.h>
#include <nyxel/render_types.h>
#include <nyxel/residency_set.h>
#include <nyxel/resource.h>
#include <nyxel/resource_group.h>
#include <nyxel/sampler.h>
#include <nyxel/statistics.h>
#include <nyxel/sync.h>
#include <nyxel/tensor.h>
#include <nyxel/texture.h>
#include <nyxel/texture_layout.h>
#include <nyxel/texture_types.h>
#include <nyxel/texture_view_pool.h>
#include <nyxel/types.h>

#endif
