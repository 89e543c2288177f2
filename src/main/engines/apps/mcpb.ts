/** The bundle with which Claude Desktop installs the studio's tools: a ZIP archive of a manifest and a script. */
import { crc32, deflateRawSync } from "node:zlib";
import { servedTools, summaryOf } from "../../../shared/tools/served.ts";
import { EXTERNAL_NAME } from "./app-settings.ts";

type Bundle = {
  /** The script that connects Claude Desktop to the studio. */
  bridge: Uint8Array;
  /** Where the script finds out how; not its content, which changes. */
  connectionFile: string;
  version: string;
};

export function makeMcpb({ bridge, connectionFile, version }: Bundle): Buffer {
  const manifest = {
    manifest_version: "0.3",
    name: EXTERNAL_NAME,
    display_name: "Plumora Engine",
    version,
    description:
      "Design and build 2D games in Plumora Engine: concept, style, mechanics, objects, levels, and the game itself.",
    long_description:
      "Connects Claude to Plumora Engine on this computer. Claude becomes your design partner and programmer, using your Claude plan instead of paid AI tokens; pictures and animations are paid with your Plumora plan or credits. Plumora Engine starts by itself when Claude needs it.",
    author: { name: "Plumora Engine" },
    server: {
      type: "node",
      entry_point: "server/index.js",
      mcp_config: {
        command: "node",
        // biome-ignore lint/suspicious/noTemplateCurlyInString: Claude Desktop fills it in
        args: ["${__dirname}/server/index.js"],
        env: { PLUMORA_MCP_INFO: connectionFile },
      },
    },
    tools: servedTools({ chat: false }).map(({ name, description }) => ({ name, description: summaryOf(description) })),
    compatibility: { platforms: ["win32", "darwin", "linux"], runtimes: { node: ">=18.0.0" } },
  };
  return zip([
    { name: "manifest.json", data: `${JSON.stringify(manifest, null, 2)}\n` },
    { name: "server/index.js", data: bridge },
  ]);
}

const NAMES_IN_UTF8 = 0x0800;
const DEFLATED = 8;
/** 2026-01-01, as MS-DOS wrote days: the same content always gives the same archive. */
const DAY = 0x5c21;

export function zip(entries: { name: string; data: string | Uint8Array }[]): Buffer {
  const files: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const entry of entries) {
    const name = Buffer.from(entry.name.replaceAll("\\", "/"));
    const data = Buffer.from(entry.data as string);
    const packed = deflateRawSync(data, { level: 9 });
    // What stands the same before the file itself and in the directory at the end.
    const about = numbers(
      [2, 20], // the version of the format
      [2, NAMES_IN_UTF8],
      [2, DEFLATED],
      [2, 0], // the time of day
      [2, DAY],
      [4, crc32(data)],
      [4, packed.length],
      [4, data.length],
      [2, name.length],
      [2, 0], // nothing else
    );
    const file = Buffer.concat([numbers([4, 0x04034b50]), about, name, packed]);
    // After its own mark and version: no comment, the first disk, no attributes, and where the file begins.
    const place = numbers([2, 0], [2, 0], [2, 0], [4, 0], [4, offset]);
    directory.push(numbers([4, 0x02014b50], [2, 20]), about, place, name);
    files.push(file);
    offset += file.length;
  }
  const index = Buffer.concat(directory);
  const count = entries.length;
  const end = numbers([4, 0x06054b50], [2, 0], [2, 0], [2, count], [2, count], [4, index.length], [4, offset], [2, 0]);
  return Buffer.concat([...files, index, end]);
}

/** Each as many bytes long as told, the lowest first. */
function numbers(...fields: [bytes: number, value: number][]): Buffer {
  return Buffer.concat(
    fields.map(([bytes, value]) => {
      const field = Buffer.alloc(bytes);
      field.writeUIntLE(value, 0, bytes);
      return field;
    }),
  );
}
