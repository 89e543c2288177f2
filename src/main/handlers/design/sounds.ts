/** The list of the game's sounds. Their audio is made by `generate_sounds`, or uploaded by the user. */

import type { Design } from "../../../shared/design/design.ts";
import { byKey } from "../../../shared/design/lookup.ts";
import { nameFromKey, type Sound } from "../../../shared/design/records/sound.ts";
import { type ToolProblem, toolError } from "../../../shared/tools/tool.ts";
import { counted } from "../../../shared/words.ts";
import { rewrite } from "../call/texts-read.ts";
import type { ToolHandlers } from "../handler.ts";

const MAX_SOUND_PROBLEMS = 10;

export const AUDIO_HANDLERS: Pick<ToolHandlers, "write_sounds"> = {
  async write_sounds({ sounds }, call) {
    const { game } = call;
    const ids: string[] = [];
    const warnings: string[] = [];
    const failures: string[] = [];
    const written: string[] = [];
    const toMake: string[] = [];
    const needAudio: string[] = [];
    const silent: Sound[] = [];
    const notes: string[] = [];
    for (const row of sounds) {
      const { key, prompt } = row;
      const before = byKey(game.design.sounds).get(key);
      const find = ({ sounds: live }: Design) => byKey(live).get(key);
      const output = await rewrite(call, {
        find,
        edit: (design, join) => ({
          type: "sound.upsert",
          sound: { ...(find(design) ?? { id: "", name: nameFromKey(key) }), ...join(row, row) },
        }),
        answer: () => "",
        reader: "read_content",
        isAlwaysMade: true,
      });
      if (!output.ok) {
        failures.push(`${key}: ${output.error}`);
        continue;
      }
      const now = find(game.design);
      ids.push(now?.id ?? key);
      warnings.push(...(output.warnings ?? []));
      if (output.text) notes.push(`${key}:${output.text}`);
      if (!now) continue; // taken away again by somebody else
      const made = hasAudio(now);
      const isNew = prompt !== undefined && now.prompt !== before?.prompt;
      if (now.prompt && (isNew || !made)) toMake.push(key);
      else if (!made) needAudio.push(key);
      if (!made) silent.push(now);
      written.push(made ? key : `${key} (no audio yet)`);
    }

    const list = written.length > 0 ? `: ${written.join(", ")}` : "";
    const text = [
      `Wrote ${counted(written.length, "sound")}${list}.`,
      ...(toMake.length > 0 ? [`To make from their descriptions: generate_sounds with ${toMake.join(", ")}.`] : []),
      ...(needAudio.length > 0 ? [needText(needAudio)] : []),
      ...notes,
    ].join(" ");
    if (failures.length > 0) return toolError(`${text} These failed:\n${failures.join("\n")}`);
    if (silent.length > 0) {
      warnings.push(`Silent in the game until they have audio: ${silent.map(({ key }) => key).join(", ")}.`);
    }
    const problems = silent.slice(0, MAX_SOUND_PROBLEMS).map(silentProblem);
    return {
      ok: true,
      text,
      data: { ids },
      ...(warnings.length > 0 && { warnings }),
      ...(problems.length > 0 && { problems }),
    };
  },
};

function hasAudio({ source, file }: Sound): boolean {
  return (source === "uploaded" || source === "generated") && !!file;
}

function needText(keys: readonly string[]): string {
  const files = keys.length === 1 ? "a file" : "files";
  return `${keys.join(", ")} need audio: write a prompt for each (then generate_sounds), or ask the user to upload ${files} in Library → Sounds.`;
}

function silentProblem({ id, key, kind, prompt }: Sound): ToolProblem {
  const model = kind === "music" ? "Murl" : "Zint";
  const message = prompt
    ? `"${key}" has no audio until it's made: generate_sounds makes it from its description`
    : `"${key}" has no audio: describe it (prompt) for ${model} to make, or the user uploads a file`;
  return { severity: "warning", where: { kind: "sound", id, key }, rule: "sound-silent", message };
}
