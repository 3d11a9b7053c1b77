// What executes the commands. Each function gets a command whose length and unused bits are right, and throws a
// Refusal when something else in it is wrong.
#pragma once

#include "host/gpu/commands/commands.h"

namespace host {

// Commands that only real hardware notices: caches, stalls, preemption.
inline void Ignore(GpuContext&, CommandDwords) {}

// Memory, registers and predicates.
void StoreData(GpuContext&, CommandDwords);
void CopyMemory(GpuContext&, CommandDwords);
void LoadRegisterImmediate(GpuContext&, CommandDwords);
void LoadRegister(GpuContext&, CommandDwords);
void StoreRegister(GpuContext&, CommandDwords);
void SetPredicate(GpuContext&, CommandDwords);
void EvaluatePredicate(GpuContext&, CommandDwords);
void ControlPipe(GpuContext&, CommandDwords);

// Pipeline state.
void Remember(GpuContext&, CommandDwords);
void PointToState(GpuContext&, CommandDwords);
void SelectPipeline(GpuContext&, CommandDwords);
void SetBaseAddresses(GpuContext&, CommandDwords);
void ControlTableEdits(GpuContext&, CommandDwords);
void SetBindingTablePool(GpuContext&, CommandDwords);
void PointToBindingTable(GpuContext&, CommandDwords);
void EditBindingTable(GpuContext&, CommandDwords);
void SetVertexBuffers(GpuContext&, CommandDwords);
void SetVertexElements(GpuContext&, CommandDwords);
void SetInstancing(GpuContext&, CommandDwords);
void SetIndexBuffer(GpuContext&, CommandDwords);
void SetInputStatistics(GpuContext&, CommandDwords);
void SetOutputBuffer(GpuContext&, CommandDwords);
void SetOutputDeclarations(GpuContext&, CommandDwords);
void SetGatherPool(GpuContext&, CommandDwords);
void SetConstantGathering(GpuContext&, CommandDwords);

// Work.
void OperateOnDepth(GpuContext&, CommandDwords);
void DrawPrimitive(GpuContext&, CommandDwords);
void Dispatch(GpuContext&, CommandDwords);

}  // namespace host
