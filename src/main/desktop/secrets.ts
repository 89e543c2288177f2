import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import type { SecretStore } from "../settings/settings.ts";

const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** Where the key itself is kept. */
type KeyPlace = { read(): Uint8Array | null; write(key: Uint8Array): void };

/**
 * Encrypts with a random key that only this user's keychain holds. Without a keychain nothing is encrypted, and the
 * store says so. The keychain is asked at the first secret: a start without one never waits for it.
 */
export function secretStore(userData: string): SecretStore {
  let key: Uint8Array | null | undefined;
  const open = () => {
    if (key === undefined) key = findKey(userData);
    return key;
  };
  const need = () => {
    const found = open();
    if (!found) throw new Error("This system has no keychain.");
    return found;
  };
  return {
    available: () => open() !== null,
    encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv("aes-256-gcm", need(), nonce);
      const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), body]);
    },
    decrypt(bytes) {
      const nonce = bytes.subarray(0, NONCE_BYTES);
      const decipher = createDecipheriv("aes-256-gcm", need(), nonce, { authTagLength: TAG_BYTES });
      decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
      return decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES), undefined, "utf8") + decipher.final("utf8");
    },
  };
}

function findKey(userData: string): Uint8Array | null {
  try {
    const place = process.env.PLUMORA_MOCK_KEYCHAIN ? mockKeychain(userData) : systemKeychain();
    if (!place.read()) place.write(randomBytes(KEY_BYTES));
    const kept = place.read(); // not the key that was written: another studio may have been faster
    return kept?.length === KEY_BYTES ? kept : null;
  } catch (error) {
    console.warn(`the keychain can't be used: ${(error as Error).message}`);
    return null;
  }
}

function systemKeychain(): KeyPlace {
  const { Entry } = createRequire(import.meta.url)("@napi-rs/keyring") as typeof import("@napi-rs/keyring");
  // Left to itself, the package falls back to the kernel's keyring, which a restart of the machine empties.
  const entry = new Entry("Plumora Engine", "secrets", { linux: { store: "secret-service" } });
  return {
    read() {
      const secret = entry.getSecret();
      return secret && Uint8Array.from(secret);
    },
    write: (key) => entry.setSecret(key),
  };
}

/** For tests, which must neither need nor touch the keychain of the machine they run on. */
function mockKeychain(userData: string): KeyPlace {
  const file = join(userData, "mock-keychain");
  return {
    read() {
      try {
        return readFileSync(file);
      } catch {
        return null;
      }
    },
    write: (key) => writeFileSync(file, key, { mode: 0o600 }),
  };
}
