// The steps of the direct bring-up, by the blocks that they program. False: a block didn't get ready, and it is said.
#pragma once
#include "driver/direct/blocks.h"

// Whether a receive queue that fills up pauses its port: by class, or altogether.
void lm_set_rx_queue_pfc_map(lm_device& device, uint32_t port, uint32_t queue, uint32_t cos, bool enable);
void lm_set_rx_pause_queue(lm_device& device, uint32_t port, uint32_t queue, bool enable);

void lm_cfg_device_mode(lm_device& device);
void lm_del_l2_ctxt_tcam_records(lm_device& device); // those that it added

namespace direct {

// rings.cpp
bool set_up_transmit_rings(lm_device& device);
bool set_up_buffer_rings(lm_device& device);
bool set_up_completion_rings(lm_device& device);
void map_doorbells(lm_device& device);
void switch_off_rings(lm_device& device); // at once, or at the next load if the chip doesn't answer

// queues.cpp
void close_unused_queues(lm_device& device);
void lm_init_tx_buffer_manager(lm_device& device);
void share_out_receive_buffers(lm_device& device);
void map_receive_queues(lm_device& device);     // leads the port's priorities to its receive queues
void set_up_receive_buffers(lm_device& device); // does both, and starts the placement
void assign_transmit_queues(lm_device& device);

// pipeline.cpp
void enable_receive_processor(lm_device& device);
void set_up_transmit_ports(lm_device& device);
void set_up_parsers(lm_device& device);
void set_up_placement(lm_device& device);
void set_up_vnic_modes(lm_device& device);
bool set_up_aggregation(lm_device& device);
void write_ring_header(lm_device& device, const ring& transmit); // what its packets tell of their origin

}
