// The steps in which the tool starts a PCI function without the firmware, by writing the chip's registers itself. Each
// step sets up one part of the chip. A step that returns bool returns false, after a message, if its part of the chip
// doesn't get ready.
#pragma once
#include "driver/direct/blocks.h"

// Set whether the port asks its link partner to pause when a receive queue is full. The first function pauses only the
// frames of the class of service COS, the second one pauses all frames.
void lm_set_rx_queue_pfc_map(lm_device& device, uint32_t port, uint32_t queue, uint32_t cos, bool enable);
void lm_set_rx_pause_queue(lm_device& device, uint32_t port, uint32_t queue, bool enable);

void lm_cfg_device_mode(lm_device& device);
// Removes the L2 contexts that lm_cfg_device_mode has added.
void lm_del_l2_ctxt_tcam_records(lm_device& device);

namespace direct {

// rings.cpp
bool set_up_transmit_rings(lm_device& device);
bool set_up_buffer_rings(lm_device& device);
bool set_up_completion_rings(lm_device& device);
void map_doorbells(lm_device& device);
// Makes the chip stop using the PCI function's rings. If the chip doesn't respond, this is tried again when the driver
// is loaded the next time.
void switch_off_rings(lm_device& device);

// queues.cpp
void close_unused_queues(lm_device& device);
void lm_init_tx_buffer_manager(lm_device& device);
void share_out_receive_buffers(lm_device& device);
void map_receive_queues(lm_device& device); // assigns each priority of the port to a receive queue
// Does what share_out_receive_buffers and map_receive_queues do, and then lets the chip place received frames in the
// buffers.
void set_up_receive_buffers(lm_device& device);
void assign_transmit_queues(lm_device& device);

// pipeline.cpp
void enable_receive_processor(lm_device& device);
void set_up_transmit_ports(lm_device& device);
void set_up_parsers(lm_device& device);
void set_up_placement(lm_device& device);
void set_up_vnic_modes(lm_device& device);
bool set_up_aggregation(lm_device& device);

}
