// The board's identities. Each has a private key, which never leaves the board, and a certificate. The board accepts a
// certificate only if it belongs to that key.
#include "formats/requests/provisioning.h"
#include "adapter/chip.h"
#include <algorithm>
#include <openssl/rand.h>
#include <openssl/x509.h>

namespace adapter {

namespace {

template <class T> using Owned = std::unique_ptr<T, void (*)(T*)>;

// Returns the identity that the request names, or null if the board has no such slot.
Nvram::Identity* identity_of(Call& call) {
    const uint32_t slot = call.in<provisioning::request>().slot;
    return slot < provisioning::slots ? &call.chip.nvram.identities()[slot] : nullptr;
}

// Returns the identity's private key. The first call creates the key.
Owned<EVP_PKEY> key_of(Nvram::Identity& identity) {
    if (!identity.has_key) identity.has_key = RAND_priv_bytes(identity.key, sizeof identity.key) == 1;
    if (!identity.has_key) return {nullptr, EVP_PKEY_free};
    return {EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, identity.key, sizeof identity.key), EVP_PKEY_free};
}

// Returns a certificate signing request, or nothing if it can't be created.
std::vector<uint8_t> signing_request(EVP_PKEY* key, const std::string& name) {
    const Owned<X509_REQ> request(X509_REQ_new(), X509_REQ_free);
    const auto text = reinterpret_cast<const uint8_t*>(name.c_str());
    if (!key || !request || !X509_REQ_set_pubkey(request.get(), key) ||
        !X509_NAME_add_entry_by_txt(X509_REQ_get_subject_name(request.get()), "CN", MBSTRING_ASC, text, -1, -1, 0) ||
        X509_REQ_sign(request.get(), key, nullptr) <= 0)
        return {};

    std::vector<uint8_t> der(static_cast<size_t>(std::max(i2d_X509_REQ(request.get(), nullptr), 0)));
    uint8_t* end = der.data();
    i2d_X509_REQ(request.get(), &end);
    return der;
}

hwrm_error export_csr(Call& call) {
    const auto in = call.in<provisioning::request>();
    Nvram::Identity* const identity = identity_of(call);
    if (!identity) return HWRM_ERR_INVALID_PARAMS;

    const auto der = signing_request(key_of(*identity).get(), "Simulated adapter " + std::string(call.chip.model.name));
    call.chip.nvram.save(formats::bytes_of(*identity)); // because the key may be new
    if (der.empty() || der.size() > in.length) return HWRM_ERR_FAIL;
    call.out(provisioning::response{.value = static_cast<uint32_t>(der.size())});
    return call.send(in.address, der, der.size());
}

hwrm_error import_cert(Call& call) {
    const auto in = call.in<provisioning::request>();
    Nvram::Identity* const identity = identity_of(call);
    const auto der = call.host(in.address, in.length);
    if (!identity || der.empty() || der.size() > sizeof identity->certificate) return HWRM_ERR_INVALID_PARAMS;

    const uint8_t* start = der.data();
    const Owned<X509> certificate(d2i_X509(nullptr, &start, std::ssize(der)), X509_free);
    const Owned<EVP_PKEY> key = key_of(*identity);
    if (!certificate || !key || X509_check_private_key(certificate.get(), key.get()) != 1) return HWRM_ERR_FAIL;

    std::ranges::copy(der, identity->certificate);
    identity->certificate_size = in.length;
    call.chip.nvram.save(formats::bytes_of(*identity));
    return HWRM_ERR_SUCCESS;
}

hwrm_error get_state(Call& call) {
    const Nvram::Identity* const identity = identity_of(call);
    if (!identity) return HWRM_ERR_INVALID_PARAMS;

    call.out(provisioning::response{.value = identity->certificate_size > 0});
    return HWRM_ERR_SUCCESS;
}

}

void add_provisioning(Chip& chip) {
    chip.firmware.on(provisioning::export_csr, export_csr);
    chip.firmware.on(provisioning::import_cert, import_cert);
    chip.firmware.on(provisioning::get_state, get_state);
}

}
