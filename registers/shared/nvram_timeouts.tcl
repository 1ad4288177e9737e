# Time limits for a processor's accesses to the NVRAM.

bits 0x0 NVRAM_APB_TO0 17 {
    15:0  apb_timeout_counter      {Time-out of apb transactions to the NVRAM slave, 0 == off}
    16:16 apb_timeout_indicidation {Set on a time-out; a CPU interrupt status bit}
}
bits 0x4 NVRAM_AHB_TO0 17 {
    15:0  ahb_timeout_counter      {Time-out of ahb transactions to the NVRAM slave, 0 == off}
    16:16 ahb_timeout_indicidation {Set on a time-out; a CPU interrupt status bit}
}
