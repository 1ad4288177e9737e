package provide _debug 1.0

# 1 when the processor runs a firmware that the host has given it, and not the one of its NVRAM.
proc is_fastboot_mode {} { expr {[reg read 0x3040004] >> 5 & 1} }
