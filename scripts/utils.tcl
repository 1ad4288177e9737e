# 0 when the processor that runs the firmware answers, else 1.
proc ping_rodod {} {
    return [catch { _hwrm2util::send_hwrm_req 0x0000 0x00020a01 }]
}
