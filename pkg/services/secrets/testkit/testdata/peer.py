"""Makes and opens stored secrets with nothing of the server's code. Bytes travel in hexadecimal digits.

    peer.py seal ALGORITHM SECRET PLAINTEXT     prints a payload that names its algorithm
    peer.py open SECRET PAYLOAD [ID WRAPPED]    prints the plaintext; a "#" payload needs its row of data_keys
"""

import base64
import os
import sys

from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes
from cryptography.hazmat.primitives.ciphers.aead import AESGCM
from cryptography.hazmat.primitives.hashes import SHA256
from cryptography.hazmat.primitives.kdf.pbkdf2 import PBKDF2HMAC


def derive(secret, salt):
    return PBKDF2HMAC(SHA256(), 32, salt, 10000).derive(secret)


def marker(delimiter, name):
    return delimiter + base64.b64encode(name).rstrip(b"=") + delimiter


def behind(prefix, payload):
    assert payload.startswith(prefix), payload
    return payload[len(prefix):]


def seal(algorithm, secret, plaintext):
    salt = b"\0\xffsalt\r\n"
    if algorithm == b"aes-gcm":
        vector = os.urandom(12)
        sealed = AESGCM(derive(secret, salt)).encrypt(vector, plaintext, None)
    else:
        vector = bytes(range(16))
        sealed = Cipher(algorithms.AES(derive(secret, salt)), modes.CFB(vector)).encryptor().update(plaintext)
    return marker(b"*", algorithm) + salt + vector + sealed


def unseal(secret, payload, key_id=None, wrapped=None):
    if key_id is not None:
        data_key = unseal(secret, wrapped)
        assert len(data_key) == 16
        return unseal(data_key, behind(marker(b"#", key_id), payload))
    payload = behind(marker(b"*", b"aes-cfb"), payload)
    assert payload[:8].isalnum()
    return Cipher(algorithms.AES(derive(secret, payload[:8])), modes.CFB(payload[8:24])).decryptor().update(payload[24:])


print({"seal": seal, "open": unseal}[sys.argv[1]](*map(bytes.fromhex, sys.argv[2:])).hex(), end="")
