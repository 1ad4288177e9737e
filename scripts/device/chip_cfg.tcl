# The properties of each chip configuration. Each can be read in two ways: $MAX_PORTS(KQ_A) is the same as
# $KQ_A(MAX_PORTS). A "-" means that the value isn't known.
apply {{parameters chips} {
    foreach {chip values} $chips {
        foreach parameter $parameters value $values {
            if {$value eq "-"} continue
            set ::${parameter}($chip) [set ::${chip}($parameter) $value]
        }
    }
}} {
                   CHIP_NAME      RODOD_SPAD_SIZE  MAX_PORTS  MAX_PFS  MAX_VFS  MAX_RX_RINGS  MAX_RX_AGG_RINGS  MAX_CMPL_RINGS
} {
    NJ_A          {"Nimbra A"     393216           2          16       128      340           484               470}
    NJB_A         {"Nimbra B"     524288           2          16       128      340           484               604}
    NJB_E         {"Nimbra B"     524288           2          4        16       48            68                48}
    KQ_A          {Skarrow        655360           4          16       128      340           484               4096}
    KQ_E          {Skarrow        655360           4          4        16       48            68                128}
    KQ2_A         {Skarrow2       0                4          16       256      1280          2560              3120}
    KQ2_A_ZEBU    {Skarrow2       0                4          16       256      1280          2560              3120}
    KQ2_E         {Skarrow2       0                4          4        16       1040          2080              3120}
    KQ2_E_ZEBU    {Skarrow2       0                4          4        16       1040          2080              3120}
    KQ2_E_FPGA_V7 {Skarrow2       0                4          4        16       1040          2080              3120}
    KQ2_E_FPGA_US {Skarrow2       0                4          4        16       1040          2080              3120}
    KQ2_E_PLD     {Skarrow2       0                4          4        16       1040          2080              3120}
    TQ_A          {Tavik          0                4          16       256      1040          2080              3120}
    TQ_E          {Tavik          0                4          4        16       1040          2080              3120}
    TQB_A         {"Tavik B0"     0                4          16       256      1280          2560              3120}
    TQB_E         {"Tavik B0"     0                4          4        16       1040          2080              3120}
    QJ_A          {Quillet        0                2          2        512      -             -                 -}
    QJ_E          {Quillet        0                2          2        16       256           512               256}
    RV418K        {"Moss Hollow"  0                4          4        16       0             2080              0}
}
