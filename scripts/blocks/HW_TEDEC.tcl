# The arbiter of the transmit engine, which decides which class of service sends next.
namespace eval _tedec {
    variable last_queue 39
    variable tables {
        mode carb_queue_mode            weight carb_wfq_credit_weight       upper_bound carb_wfq_credit_upper_bound
        cost carb_wfq_credit_cost       default_cost carb_wfq_default_cost
        min_rate carb_stage1_rl_min_weight  max_rate carb_stage1_rl_max_weight
    }

    proc address {queue name} {
        ts_element $::TE_DEC([ts_choice setting $name $::_tedec::tables]) [ts_number queue $queue $::_tedec::last_queue]
    }
}

ts_command get_carb {queue} "Return the arbiter's settings for a transmit queue" {
    dict map {name -} $_tedec::tables { reg read [_tedec::address $queue $name] }
}

ts_command set_carb {queue setting value} "Change one of the settings that get_carb returns" {
    ts_change [_tedec::address $queue $setting] [ts_number value $value]
}

ts_command get_carb_indir {queue} "Return the present credit of a transmit queue" {
    reg write $::TE_DEC(carb_wfq_current_credit_select) [ts_number queue $queue $_tedec::last_queue]
    reg read $::TE_DEC(carb_wfq_current_credit)
}

ts_command map_ring2cos {ring queue} "Connect a transmit ring to the queue of a class of service" {
    set_ring_info $ring queue [ts_number queue $queue $_tedec::last_queue]
}
