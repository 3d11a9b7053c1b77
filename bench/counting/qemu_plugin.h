// The few functions of QEMU's plugin interface (version 1) that plugin.cpp calls, declared here because Debian ships no
// header for them. qemu-i386 offers them to the plugins that it loads.
#pragma once

#include <cstddef>
#include <cstdint>

struct Block;
struct Instruction;

extern "C" {
using PluginId = uint64_t;
using OnTranslation = void (*)(PluginId, Block*);
using OnExecution = void (*)(unsigned thread, void* data);
using OnAccess = void (*)(unsigned thread, uint32_t access, uint64_t address, void* data);
using OnSystemCall = void (*)(PluginId, unsigned thread, int64_t number, uint64_t, uint64_t, uint64_t, uint64_t,
                              uint64_t, uint64_t, uint64_t, uint64_t);

void qemu_plugin_register_vcpu_tb_trans_cb(PluginId, OnTranslation);
void qemu_plugin_register_vcpu_tb_exec_cb(Block*, OnExecution, int registers, void* data);
void qemu_plugin_register_vcpu_mem_cb(Instruction*, OnAccess, int registers, int readOrWrite, void* data);
void qemu_plugin_register_vcpu_syscall_cb(PluginId, OnSystemCall);

size_t qemu_plugin_tb_n_insns(const Block*);
Instruction* qemu_plugin_tb_get_insn(const Block*, size_t index);
const void* qemu_plugin_insn_data(const Instruction*);
size_t qemu_plugin_insn_size(const Instruction*);
uint64_t qemu_plugin_insn_vaddr(const Instruction*);
void* qemu_plugin_insn_haddr(const Instruction*);
unsigned qemu_plugin_mem_size_shift(uint32_t access);
bool qemu_plugin_mem_is_store(uint32_t access);
}

inline constexpr int kNoRegisters = 0;
inline constexpr int kWrites = 2;
