// What only the PMD of a Qscf core has.
#pragma once
#include "port/serdes/lanes.h"

constexpr serdes::bits qscf_pmd_rx_released = serdes::pmd(0xD0B4, 1), qscf_pmd_tx_released = serdes::pmd(0xD0B4, 9);

void qscf_pmd_osr_div_set(const serdes::lanes& on, uint32_t index); // sets the PLL's divider by its place in a list
