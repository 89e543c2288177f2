/** Certificates that only the system trusts: a company's filter and virus scanners bring their own. */
import tls from "node:tls";
import { Worker } from "node:worker_threads";

type Certificates = { default: string[]; system: string[] };

/** Node has these since 22.19 and 24.5. */
const { setDefaultCACertificates } = tls as { setDefaultCACertificates?: (certificates: string[]) => void };

const UNTRUSTED = new Set([
  "CERT_UNTRUSTED",
  "DEPTH_ZERO_SELF_SIGNED_CERT",
  "SELF_SIGNED_CERT_IN_CHAIN",
  "UNABLE_TO_GET_ISSUER_CERT",
  "UNABLE_TO_GET_ISSUER_CERT_LOCALLY",
  "UNABLE_TO_VERIFY_LEAF_SIGNATURE",
]);

/** More often than the server's certificate, this computer's clock is out of date. */
const OUT_OF_DATE = new Set(["CERT_HAS_EXPIRED", "CERT_NOT_YET_VALID"]);

/** Why a request failed whose server has a certificate that doesn't hold here; else null. */
export function whyUntrusted(error: unknown): string | null {
  const { code = "" } = ((error as Error | null)?.cause ?? {}) as { code?: string };
  if (OUT_OF_DATE.has(code)) return "the server's certificate isn't valid today: check this computer's date";
  if (!UNTRUSTED.has(code)) return null;
  return setDefaultCACertificates
    ? "the server's certificate isn't trusted on this computer"
    : "the server's certificate isn't trusted: start the studio with Node.js 24, which also takes those that this system trusts";
}

/**
 * From now on a request that fails for its certificate is sent again with those that the system trusts. They aren't read
 * before: on a Mac with a company's filter that can take most of a minute.
 */
export function trustAsTheSystemDoes(): void {
  const ask = globalThis.fetch;
  globalThis.fetch = async (address, request) => {
    try {
      return await ask(address, request);
    } catch (error) {
      if (whyUntrusted(error) === null || !(await systemIsTrusted())) throw error;
      return ask(address, request); // nothing of it was sent: the line comes first
    }
  };
}

let trusting: Promise<boolean> | undefined;

function systemIsTrusted(): Promise<boolean> {
  trusting ??= readCertificates().then(
    ({ default: known, system }) => {
      setDefaultCACertificates?.([...known, ...system]);
      return system.length > 0;
    },
    () => false, // the request's own failure says why
  );
  return trusting;
}

/** In a thread of its own, since it stops the one that asks. */
function readCertificates(): Promise<Certificates> {
  if (!setDefaultCACertificates) return Promise.resolve({ default: [], system: [] });
  const read = (kind: keyof Certificates) => `${kind}: getCACertificates("${kind}")`;
  const program = `const { getCACertificates } = require("node:tls");
    require("node:worker_threads").parentPort.postMessage({ ${read("default")}, ${read("system")} });`;
  return new Promise((resolve, reject) => {
    new Worker(program, { eval: true }).once("message", resolve).once("error", reject);
  });
}
