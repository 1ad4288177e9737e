# Descriptor <n> of the engine by which the processor KONG copied host memory. Later chips don't have this engine.

removed 0x00 HOSTDMA_DESC_SAHI_<n> 32 {31:0 source_address_hi_<n>_A0}
removed 0x04 HOSTDMA_DESC_SALO_<n> 32 {31:0 source_address_lo_<n>_A0}
removed 0x08 HOSTDMA_DESC_DAHI_<n> 32 {31:0 dest_address_hi_<n>_A0}
removed 0x0c HOSTDMA_DESC_DALO_<n> 32 {31:0 dest_address_lo_<n>_A0}
removed 0x10 HOSTDMA_DESC_FID_<n>  25 {4:0 pfid_<n>_A0  19:8 vfid_<n>_A0  24:24 vfid_valid_<n>_A0}
removed 0x14 HOSTDMA_DESC_CMD_<n>  32 {11:0 command_length_<n>_A0  31:30 command_type_<n>_A0}
removed 0x18 HOSTDMA_DESC_MISC_<n> 18 {
    8:0   tph_st_tag_<n>_A0
    12:9  tph_rsvd_<n>_A0
    14:13 tph_st_hint_<n>_A0
    15:15 tph_valid_<n>_A0
    16:16 ro_<n>_A0
    17:17 ns_<n>_A0
}
