namespace eval _memtest {
    proc mem_help {} { help memtest }

    # Skips the test if a driver is loaded. The driver's rings are in these memories, so the adapter would write the
    # next frame to an address that is really a test pattern.
    proc need_idle_adapter {} {
        if {$::current(DRV_STATE) eq "NONE"} return ;# in no-PCI mode
        set adapter $::current(CARD_IDX)
        ts_on_each_device {
            if {$::current(CARD_IDX) != $adapter} continue
            foreach function [list $::current(DEV) {*}[device vf_list]] {
                if {$function ne $::current(DEV)} { device $function -no_display }
                if {$::current(DRV_STATE) in {UNLOADED FOUND SETUP}} continue
                ts_skip "device $function has its driver loaded: unload it first"
            }
        }
    }

    # Memories whose entries have several 32-bit words: how many words, and how many bits an entry has at least, or 0 if
    # that isn't known. The last words of an entry may be incomplete or missing. If several patterns match a memory, the
    # first one is used.
    variable entries {
        */L2_CAM_MASK {4 79}  */L3L4_CAM_MASK {8 203}  RXP/PAUSE_CFG_? {2 20}
        */LKUP_EM_SEED_MEM {2 33}  */LKUP_EM_REC_POINTER_MEM {2 64}  */LKUP_EM_RECORD_MEM {4 128}
        */*ACTION_SRAM* {4 128}  */PROF_PROFILE_TCAM_REMAP_MEM {2 37}
        */LKUP*_TCAM_RECORD_MEM {1 0}  */ACT_VEB_RMP {1 0}  */ACT*_VSLT {1 0}  */*_ARP_MEM {1 0}  */*_KEY_CFG_MEM_A0 {1 0}
        RE_VNIC/VNIC_LOOKUP_TABLE {2 62}  RE_VNIC/CRING_LOOKUP_TABLE_A0 {2 40}  RE_VNIC/CRING_LOOKUP_TABLE_P35 {2 40}
        RE_VNIC/CONTEXT_LOOKUP_TABLE {16 330}
        */*_RCB_?_?_* {2 0}
        ?E_CFA/* {32 0}  RE_VNIC/* {32 0}  RE_TPA/* {32 0}  RE_PLC/* {32 0}  TWE/* {32 0}  TR?/* {32 0}
    }

    # Returns the number of words and of bits of a memory's entries. If the width of the entries isn't known, at least
    # two of them must fit into the memory, because the test compares them.
    proc entry_of {memory words} {
        variable entries
        foreach {pattern entry} $entries {
            if {![string match $pattern $memory]} continue
            lassign $entry length bits
            while {!$bits && $length > 1 && 2 * $length > $words} { set length [expr {$length / 2}] }
            return [list $length $bits]
        }
        return {1 0}
    }

    # Some memories have a word for each port, or for each of the ten queues of a port. On a chip with fewer ports they
    # end earlier. For such a memory, returns the number of words after which it may end, for example 10 if it can have
    # 10, 20 or 30 words. For other memories, returns WORDS.
    proc step_of {words} {
        switch -glob $::current(CHIP_CFG):$words {
            KQ_*:41               { return 40 }
            KQ*:* - TQ*:* - QJ*:* { return $words }
            *:5                   { return 3 }
            *:40 - *:41           { return 10 }
            default               { return $words }
        }
    }

    proc memory_test {block} {
        set storage [::_regtest::storage_of $block arrays]
        set there 0
        foreach {name address words} $storage {
            set entry [entry_of [string toupper $block]/$name $words]
            if {[catch { march $address $words [step_of $words] {*}$entry } result]} {
                ts_log_failure "$name: $result"
            } elseif {$result} { ts_log_pass } else continue
            incr there
        }
        ::_regtest::need_some $block $storage $there
    }
}
