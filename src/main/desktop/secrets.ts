import { execFile } from "node:child_process";
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { readFile, writeFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { join } from "node:path";
import { promisify } from "node:util";
import { hasMockKeychain } from "../app/environment.ts";
import type { Cipher, SecretStore } from "../settings/settings.ts";

const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/**
 * Encrypts with a random key that only this user's keychain holds. The keychain is asked at the first secret: a start
 * without one never waits for it. Only a key is remembered: a keychain that was slow or locked once is asked again.
 */
export function secretStore(userData: string): SecretStore {
  const readKey = hasMockKeychain() ? () => mockKey(userData) : systemKey;
  let cipher: Cipher | null = null;
  let asking: Promise<Cipher | null> | undefined;

  async function ask(): Promise<Cipher | null> {
    const key = await readKey();
    if (key && key.length !== KEY_BYTES) throw new Error("The keychain holds something else under the studio's name.");
    cipher = key && cipherWith(key);
    return cipher;
  }

  return {
    async open() {
      if (cipher) return cipher;
      asking ??= ask().finally(() => {
        asking = undefined;
      });
      return asking;
    },
  };
}

function cipherWith(key: Uint8Array): Cipher {
  return {
    encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv("aes-256-gcm", key, nonce);
      const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), body]);
    },
    decrypt(bytes) {
      const nonce = bytes.subarray(0, NONCE_BYTES);
      const decipher = createDecipheriv("aes-256-gcm", key, nonce, { authTagLength: TAG_BYTES });
      decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
      return decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES), undefined, "utf8") + decipher.final("utf8");
    },
  };
}

/**
 * A process of its own asks the keychain: the package holds up whoever calls it, for as long as the keychain takes, and
 * that can be until the user has typed a password. What counts is the key that can be read afterwards, since another
 * studio may have made one at the same moment. Left to itself, the package would fall back to the kernel's keyring, which
 * a restart of the machine empties.
 */
const KEYCHAIN_SCRIPT = `
  const { Entry } = require(process.argv[1]);
  const entry = new Entry("Plumora Engine", "secrets", { linux: { store: "secret-service" } });
  if (!entry.getSecret()) entry.setSecret(require("node:crypto").randomBytes(${KEY_BYTES}));
  process.stdout.write(Buffer.from(entry.getSecret()).toString("hex"));
`;

/** What a Linux system without a keychain answers. Any other failure is that of one which is there. */
const NO_KEYCHAIN = /not provided by any|autolaunch|No such file or directory|Connection refused/i;

async function systemKey(): Promise<Uint8Array | null> {
  const keyring = createRequire(import.meta.url).resolve("@napi-rs/keyring");
  try {
    const args = ["-e", KEYCHAIN_SCRIPT, keyring];
    const { stdout } = await promisify(execFile)(process.execPath, args, { windowsHide: true }); // no console flashes up
    return Buffer.from(stdout, "hex");
  } catch (error) {
    const reason = /Error: (.*)/.exec((error as { stderr?: string }).stderr ?? "")?.[1] ?? (error as Error).message;
    if (process.platform === "linux" && NO_KEYCHAIN.test(reason)) return null;
    throw new Error(`The system's keychain doesn't answer: ${reason}`);
  }
}

/** For tests, which must neither need nor touch the keychain of the machine they run on. */
async function mockKey(userData: string): Promise<Uint8Array> {
  const file = join(userData, "mock-keychain");
  await writeFile(file, randomBytes(KEY_BYTES), { mode: 0o600, flag: "wx" }).catch(() => {}); // it is there already
  return readFile(file);
}
