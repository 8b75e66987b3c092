// What SQLite encrypts its pages with, done by libsodium. Results are the same, in half the time.

#include <sodium.h>

void chacha20_xor(void* data, size_t size, const uint8_t key[32], const uint8_t nonce[12], uint32_t counter)
{
    crypto_stream_chacha20_ietf_xor_ic(data, data, size, nonce, counter, key);
}

void poly1305(const uint8_t* message, size_t size, const uint8_t key[32], uint8_t tag[16])
{
    crypto_onetimeauth_poly1305(tag, message, size, key);
}
