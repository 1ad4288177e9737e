#include "traffic/protocol.h"
#include "chip/rings.h"
#include "traffic/proto.h"
#include "traffic/service.h"

namespace traffic {

void choose_ring(lm_device&, std::string_view type, uint32_t ring) { lm_hwrm_set_tx_ring_type(type, ring); }

int send(lm_device& device, const packet& record) { return um_proto_send(device, record); }

const l2_packet_t* receive(lm_device& device) { return um_proto_receive(device).get(); } // its descriptor holds it

void give_back(lm_device& device, const l2_packet_t& record) { um_proto_return_packet(device, record); }

void set_interrupts(lm_device& device, bool on) { um_intr_enable(device, on); }

void service(lm_device& device) { um_poll(device); }

}
