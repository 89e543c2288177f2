// Packs the studio as an installed one is, and signs it for its update feed:
//   PLUMORA_RELEASE_KEY=<private key, PKCS #8 in base64> node scripts/release.mjs https://example.com/releases release
// Each system packs its own: some packages hold programs for the system that they were installed on. What is packed and
// the channel's file in the folder go to the address; the other systems' files are taken over from the channel's file there.
import { execFileSync } from "node:child_process";
import { createHash, createPrivateKey, createPublicKey, sign, verify } from "node:crypto";
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { buildProgram, prepare, root } from "./setup.mjs";

/** Those that stay outside the built program: see vite.config.ts. */
const PACKAGES = ["@napi-rs/keyring", "open", "sharp", "trash"];

/** The same words as in the source's own README. */
const [PROXY] = readFileSync(join(root, "README.md"), "utf8").match(/^Behind a company's proxy.+$/m);

/** What stands beside an installed studio for whoever unpacks it. */
const readme = ({ key }) => `# Plumora Engine

    npm start      opens the studio

It needs [Node.js](https://nodejs.org) 20.19, 22.12 or newer, and Chrome, Edge, Chromium or Brave for its window. In PowerShell write \`npm.cmd\` for \`npm\`.${key ? " New versions come by themselves." : ""}

${PROXY}
`;

/** Lays out an installed studio: its build, its resources and the packages that it needs beside them. */
export function layOut(build, folder, { version, publisher } = {}) {
  const own = JSON.parse(readFileSync(join(root, "package.json"), "utf8"));
  const { name, description, type, engines } = own;
  mkdirSync(folder, { recursive: true });
  const shipped = {
    name,
    version: version ?? own.version,
    description,
    type,
    engines,
    isRelease: true,
    scripts: { start: "node start.mjs" },
    publisher: publisher ?? own.publisher,
  };
  writeFileSync(join(folder, "package.json"), `${JSON.stringify(shipped, null, 2)}\n`);
  writeFileSync(join(folder, "README.md"), readme(shipped.publisher));
  cpSync(join(root, "scripts", "node-version.mjs"), join(folder, "node-version.mjs"));
  cpSync(join(root, "scripts", "start-release.mjs"), join(folder, "start.mjs"));
  cpSync(join(root, "CHANGELOG.md"), join(folder, "CHANGELOG.md"));
  cpSync(join(root, "resources"), join(folder, "resources"), { recursive: true });
  for (const part of ["main", "page"]) {
    const filter = (file) => !file.endsWith(".map");
    cpSync(join(build, part), join(folder, "build", "studio", part), { recursive: true, filter });
  }
  for (const path of packagePaths()) cpSync(join(root, path), join(folder, path), { recursive: true });
}

/** The packages and all that they stand on, as the lock file places them. */
function packagePaths() {
  const { packages } = JSON.parse(readFileSync(join(root, "package-lock.json"), "utf8"));
  const found = new Set();
  const add = (name, from) => {
    // A package's own copy of another goes before the one that all share.
    const places = [`${from}/node_modules/${name}`, `node_modules/${name}`];
    const path = places.find((place) => packages[place] && existsSync(join(root, place)));
    if (!path || found.has(path)) return; // optional, and for another system
    found.add(path);
    const { dependencies, optionalDependencies } = packages[path];
    for (const other of Object.keys({ ...dependencies, ...optionalDependencies })) add(other, path);
  };
  for (const name of PACKAGES) add(name, "");
  return found;
}

/**
 * The sums of the game engine's programs as they can be had now. They are signed with the studio, which then takes no
 * others from the engine's release page.
 */
export async function engineSums(options) {
  const engine = await buildProgram(["install", "godot-install"].map((name) => `src/main/godot/engine/${name}.ts`));
  const load = (name) => import(pathToFileURL(join(engine, name)).href);
  const [{ installGodot }, lists] = await Promise.all([load("install.js"), load("godot-install.js")]);
  const templates = [...lists.WEB_TEMPLATES, ...lists.WINDOWS_TEMPLATES, ...lists.MACOS_TEMPLATES];
  const baseDir = mkdtempSync(join(tmpdir(), "engine-"));
  const { exe, templatesDir } = await installGodot({ baseDir, templates, programs: {}, ...options });
  const programs = readdirSync(dirname(exe)).filter((name) => name.startsWith("Godot"));
  const files = [
    ...programs.map((name) => join(dirname(exe), name)),
    ...templates.map((name) => join(templatesDir, name)),
  ];
  const sums = files.map((file) => [basename(file), createHash("sha256").update(readFileSync(file)).digest("hex")]);
  rmSync(baseDir, { recursive: true });
  return Object.fromEntries(sums);
}

/** Packs a laid-out studio, its folder with it, into a file, and gives what the feed says of it. */
export function pack(folder, file, address) {
  execFileSync("tar", ["-czf", file, "-C", dirname(folder), basename(folder)]);
  const bytes = readFileSync(file);
  return { url: address, size: bytes.length, sha256: createHash("sha256").update(bytes).digest("hex") };
}

/** A channel's file: the release as text, and the signature over exactly that text. */
export function signed(release, privateKey) {
  const text = JSON.stringify(release);
  return JSON.stringify({ release: text, signature: sign(null, Buffer.from(text), privateKey).toString("base64") });
}

/** What stands in a channel's file on the server, if the publisher has signed it: the server itself isn't trusted. */
async function published(address, channel, publicKey) {
  const answer = await fetch(`${address}/${channel}.json`);
  if ([403, 404, 410].includes(answer.status)) return null;
  if (!answer.ok) throw new Error(`${address}/${channel}.json: the server answered with HTTP ${answer.status}`);
  const text = await answer.text();
  try {
    const { release, signature } = JSON.parse(text);
    if (verify(null, Buffer.from(release), publicKey, Buffer.from(signature, "base64"))) {
      return { ...JSON.parse(release), text };
    }
  } catch {
    // No file of this studio's.
  }
  console.warn(`${address}/${channel}.json isn't signed with this key: nothing of it is taken over.`);
  return null;
}

/**
 * The channels' files with a new release in them. Its files for other systems are taken over from the server, and what it
 * doesn't replace stays as it is there: the whole folder is uploaded, and an older file may lie in it.
 */
export async function channelFiles(address, release, privateKey) {
  const updates = await buildProgram(["src/shared/updates.ts"]);
  const { isNewer } = await import(pathToFileURL(join(updates, "updates.js")).href);
  const publicKey = createPublicKey(privateKey);
  const [stable, beta] = [await published(address, "stable", publicKey), await published(address, "beta", publicKey)];
  const isStable = !release.version.includes("-");
  const before = isStable ? stable : beta;
  const files = { ...(before?.version === release.version && before.files), ...release.files };
  const text = signed({ ...release, files }, privateKey);
  /** Nobody is led back to an older version. Whoever gets beta versions gets the others, too, once they are newer. */
  const newest = (there) => (there && isNewer(there.version, release.version) ? there.text : text);
  return { stable: isStable ? newest(stable) : stable?.text, beta: newest(beta) };
}

async function publish(address, outFolder) {
  const { version, publisher } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"));
  const key = { key: Buffer.from(process.env.PLUMORA_RELEASE_KEY ?? "", "base64"), format: "der", type: "pkcs8" };
  const privateKey = createPrivateKey(key);
  const publicKey = createPublicKey(privateKey).export({ format: "der", type: "spki" }).toString("base64");
  if (publisher.key && publisher.key !== publicKey) {
    console.error("PLUMORA_RELEASE_KEY isn't the key of package.json's publisher: no studio would take this release.");
    process.exit(1);
  }
  const system = `${process.platform}-${process.arch}`;
  const name = `plumora-${version}-${system}.tgz`;
  const temporary = mkdtempSync(join(tmpdir(), "release-"));
  const staged = join(temporary, `plumora-${version}`); // as it is called once it is unpacked
  mkdirSync(outFolder, { recursive: true });
  layOut(await prepare(), staged);
  writeFileSync(join(staged, "resources", "engine-sums.json"), JSON.stringify(await engineSums(), null, 2));
  const file = pack(staged, join(outFolder, name), `${address}/${name}`);
  rmSync(temporary, { recursive: true });

  const notes = readFileSync(join(root, "CHANGELOG.md"), "utf8")
    .split(`\n## ${version}\n`)[1]
    ?.split("\n## ")[0]
    ?.trim();
  const channels = await channelFiles(address, { version, notes, files: { [system]: file } }, privateKey);
  for (const [channel, text] of Object.entries(channels)) {
    if (text) writeFileSync(join(outFolder, `${channel}.json`), text);
  }
  if (!Object.values(channels).some((text) => text?.includes(name))) {
    console.warn(`No channel leads to ${name}: each has a newer version. Pack that one for ${system}.`);
  }
  console.log(`${join(outFolder, name)} (${Math.round(file.size / 1e6)} MB)`);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await publish(process.argv[2], process.argv[3]);
