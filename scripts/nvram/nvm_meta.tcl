# Describes the options of `nvm cfg`. Each family of chips has the list IDs, the array nvm_cfg(ID,FIELD), and an array
# for each enumeration. An option with an offset is in a configuration block; the offset is in bits, from the end of the
# block's header. An option without an offset is a variable of the firmware on all chips.
apply {{} {
    set options {}
    foreach {id name entity place} {
          1 {MAC address}       func {offset 0}
         37 {iSCSI MAC address} func {}
         38 {RDMA MAC address}  func {}
        601 {BMC MAC address}   oobm {}
        762 {MAC address 762}   func {}
        771 {MAC address 771}   func {}
    } {
        dict set options $id [list name $name entity_name $entity {*}$place size mac numOfElements 6 elementSize 8 \
            stringFormat ^[join [lrepeat 6 {([0-9a-fA-F]{1,2})}] :]\$]
    }

    foreach {id name offset texts} {
        13 {Single port} 17 en_dis
        14 {Port order}  21 port_order
    } {
        dict set options $id [list name $name group_name board entity_name glob offset $offset size 4 \
            numOfElements 1 elementSize 0 stringFormat {^(\d+)$} listType enum allowedList $texts]
    }

    # The meaning of these options isn't known, only the number of their elements and the bits of each element.
    foreach {id count bits} {
        11 2 4   104 3 4   163 5 5   302 4 4   303 4 4   304 4 1   305 4 1   306 4 8   307 4 8   403 3 4
        453 4 16   454 4 16
    } {
        dict set options $id [list name "Option $id" entity_name func size [expr {$count * $bits}] \
            numOfElements $count elementSize $bits stringFormat ^[join [lrepeat $count {(\d+)}] :]\$]
    }

    set records {}
    dict for {id record} $options {
        dict set record struct_name [dict get $record entity_name]_cfg
        dict for {field value} $record { lappend records $id,$field $value }
    }

    foreach family {default NJB_A KQ_A TQ_A QJ_A KQ2_A} {
        set space ::nvmcfgT_$family
        namespace eval $space { unset -nocomplain nvm_cfg en_dis port_order }
        array set ${space}::en_dis {0 Disabled 1 Enabled}
        array set ${space}::port_order {0 {0 1} 1 {1 0} 2 {0 1 2 3} 3 {1 0 3 2} 4 {2 3 0 1} 5 {3 2 1 0}}
        array set ${space}::nvm_cfg $records
        set ${space}::IDs [lsort -integer [dict keys $options]]
    }
}}
