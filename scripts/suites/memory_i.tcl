namespace eval _memtest {
    proc mem_help {} { help memtest }

    # Skips the test if a driver is loaded. The driver's rings are in these memories, so the adapter would write the
    # next frame to an address that is really a test pattern.
    proc need_idle_adapter {} {
        if {$::current(DRV_STATE) eq "NONE"} return ;# in no-PCI mode
        set adapter $::current(CARD_IDX)
        ts_on_each_device {
            if {$::current(CARD_IDX) != $adapter} continue
            foreach function [list $::current(DEV) {*}[lsearch -all -inline [device vf_list] $::current(DEV).*]] {
                if {$function ne $::current(DEV)} { device $function -no_display }
                if {$::current(DRV_STATE) in {UNLOADED FOUND SETUP}} continue
                ts_skip "device $function has its driver loaded: unload it first"
            }
        }
    }

    # The entries of the memories: how many 32-bit words an entry has, and how many bits at least, or 0 if that isn't
    # known. The last words of an entry may be incomplete or missing. Each pattern matches CHIP:BLOCK/MEMORY. If several
    # patterns match a memory, the first one is used. If none matches, an entry has one word.
    variable entries {
        */L2_CAM_MASK {4 79}  */L3L4_CAM_MASK {8 203}
        [KT]Q*:RXP/PAUSE_CFG_? {2 40}  [QZ]*:RXP/PAUSE_CFG_? {2 16}  *:RXP/PAUSE_CFG_? {2 20}
        */LKUP_EM_SEED_MEM {2 33}  */LKUP*_EM_REC_POINTER_MEM {2 64}  */LKUP_EM_RECORD_MEM {4 128}
        */*ACTION_SRAM* {4 128}  */PROF_PROFILE_TCAM_REMAP_MEM {2 37}  */CONTEXT_LOOKUP_TABLE {16 330}
        [NK]*:*/PROF_CTXT_REMAP_MEM {2 60}  */PROF_SPIF_CTXT_MEM {2 60}  */LKUPP5_TCAM_RECORD_MEM {2 38}
        */VNIC_LOOKUP_TABLE {2 62}  */CRING_LOOKUP_TABLE_A0 {2 40}  */CRING_LOOKUP_TABLE_P35 {2 40}
        */LKUP*_TCAM_RECORD_MEM {1 0}  */ACT_VEB_RMP {1 0}  */ACT*_VSLT {1 0}  */*_ARP_MEM {1 0}  */*_KEY_CFG_MEM_A0 {1 0}
        */PROF_LOOKUP_MEM_A0 {1 0}  */PROF_IPV6SN_TCAM_REMAP {1 0}  */LKUP_PF_DFLT_SPRP_MEM {1 0}  */LKUP_EEM_CFG {1 0}
        */ACT_DCFT {1 0}  */RE_PLC_VNIC_CONF_* {1 0}  */RE_PLC_BD_RING_CNTL_? {1 0}  */VNIC_STATS_MEM {1 0}
        */RINGS_DATA_TABLE {1 0}  */RING_CONFIG_MEM {1 0}  */TUPLE_EXTRACT_MAP_TABLE {1 0}
        */CRING_GRP_LOOKUP_TABLE {1 0}  */TPH_* {1 0}  */ACT_HEIM {1 0}
        */*_RCB_?_?_* {2 0}
        *:?E_CFA/* {32 0}  *:RE_VNIC/* {32 0}  *:RE_TPA/* {32 0}  *:RE_PLC/* {32 0}  *:TWE/* {32 0}  *:TR?/* {32 0}
    }

    # Returns the number of words and of bits of a memory's entries. If the width of the entries isn't known, at least
    # two of them must fit into the memory, because the test compares them.
    proc entry_of {memory words} {
        variable entries
        foreach {pattern entry} $entries {
            if {![string match $pattern $::current(CHIP_CFG):$memory]} continue
            lassign $entry length bits
            while {!$bits && $length > 1 && 2 * $length > $words} { set length [expr {$length / 2}] }
            return [list $length $bits]
        }
        return {1 0}
    }

    # Returns how many words a memory has at least. Some memories have a word for each queue, port or physical function.
    # If the chip has fewer of them, these memories end early. The words behind the end aren't tested, because they can
    # read as 0, or repeat the first words. A Quillet has 16 queues, a Nimbra 20 (and one more in BMTBM), and the other
    # chips have 40. A Nimbra has two ports, and the loopback as a third one. Some chips have smaller tables in the
    # classifier. Without PCI the chip isn't known, and CHIP_CFG is ZV2. The result is then the smallest number that any
    # chip has.
    proc least_of {memory words} {
        switch -glob $::current(CHIP_CFG):$memory:$words {
            */*TPH_*:32 - */*_PF*:32 - */TIM_EN:32 - *:TIM/CFG:32      { return 16 }
            */ACT_HEIM:1024                                            { return 512 }
            */LKUP*EEM_PENDING_MEM:*                                   { return 64 }
            NJ_*/LKUP_TCAM_RECORD_MEM:* - [QZ]*/LKUP_TCAM_RECORD_MEM:* { return 512 }
            NJ_*/LKUP*_SP_TCAM_RECORD_MEM:* -
            [QZ]*/LKUP*_SP_TCAM_RECORD_MEM:* - [QZ]*/PROF_CTXT_REMAP_MEM:* { return 256 }
            [QZ]*/ACT_VEB_RMP:*                                        { return 128 }
            [QZ]*/PROF_IPV6SN_TCAM_REMAP:*                             { return 32 }
            [TZ]*/PROF_PROFILE_TCAM_REMAP_MEM:*                        { return 512 }
            KQ_*:41                                                    { return 40 }
            [QZ]*:4[01]                                                { return 16 }
            [QZ]*/TE_MBR_RING_INTER_HDR:*                              { return 0 }
            KQ* - TQ* - QJ* - */SARB_MAP_CNTL:* - */ROCE_TMB_COS_MAP:* { return $words }
            *:BMTBM/COS_*                                              { return 21 }
            *:40 - *:41                                                { return 20 }
            */*_QOS_VALUE:32                                           { return 16 }
            */PROF_SPIF_CTXT_MEM:8                                     { return 4 }
            *:5                                                        { return 3 }
            *:?E_DEC/*:4                                               { return 2 }
            */PAUSE_CFG_[34]:2                                         { return 0 }
            default                                                    { return $words }
        }
    }

    proc memory_test {block} {
        set tested {}
        set there 0
        foreach {name address words} [::_regtest::storage_of $block arrays] {
            set memory [string toupper $block]/$name
            set least [least_of $memory $words]
            if {$least == 0} continue
            lappend tested $name
            if {[catch { march $address $least {*}[entry_of $memory $least] } result]} {
                ts_log_failure "$name: $result"
                ts_need_adapter ;# if the adapter is gone, each further memory would take seconds over the debug UART
            } elseif {$result} { ts_log_pass } else continue
            incr there
        }
        if {$tested eq {} && [ts_arg_exists -b]} {
            set lacks [expr {$::sys(NO_PCI) ? "without PCI, this chip may lack" : "this chip lacks"}]
            ts_skip "$lacks the memories of this block"
        }
        ::_regtest::need_some $block $tested $there
    }
}
