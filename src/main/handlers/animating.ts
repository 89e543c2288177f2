/** What makes an object move: its animations, and the parts of a cut-out rig, which nothing animates by for now. */

import { isRigged } from "../../shared/brief/animation-methods.ts";
import type { Design } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import { formatOf } from "../../shared/design/node-facts.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { missingFacings } from "../../shared/planning/estimate.ts";
import { cuttable } from "../../shared/planning/stages.ts";
import { byName, type ToolOutput, toolError, toolOk } from "../../shared/tools/tool.ts";
import { counted } from "../../shared/words.ts";
import { generateAnimations } from "../art/animations/animate.ts";
import { refitRig } from "../art/rigs/fit-rig.ts";
import { generateRig } from "../art/rigs/rig-parts.ts";
import { artHost } from "../art/road/art-host.ts";
import { type AskedFor, artJob, makeAgreed, needKey, priceOf, stillToMake } from "./call/art-job.ts";
import { objectOf } from "./call/find-object.ts";
import { failureIn, outcomesReport } from "./drawing.ts";
import type { ToolContext, ToolHandlers } from "./handler.ts";

/** A rig whose rest pose is less like the picture won't look like it in motion. */
const LEAST_MATCH = 0.6;

export const ANIMATING_HANDLERS: Pick<ToolHandlers, "generate_animations" | "generate_rig" | "fit_rig"> = {
  async generate_animations({ objectId, names = [] }, call) {
    const refusal = await needKey(call);
    if (refusal) return refusal;
    const { game } = call;
    const { design } = game;
    const object = objectOf(design, objectId);
    if (isRigged(design, object)) return drawRigged(call, object);
    const { id, name, animations } = object;
    const named = names.flatMap((wanted) => byName(animations, wanted)?.id ?? []);
    if (names.length > 0 && named.length === 0) {
      return toolError(`${name} has no animations named ${names.join(", ")}. Add them with set_animation first.`);
    }
    const ids = named.length > 0 ? [...new Set(named)] : undefined;
    const chosen = animations.filter((animation) =>
      ids ? ids.includes(animation.id) : missingFacings(design, object, animation).length > 0,
    );
    const jobOf = (animation: string) => ({ kind: "frames", id, animations: [animation] }) as const;
    const asked: AskedFor = { design, ids: chosen.map((animation) => animation.id), jobOf };
    return artJob(call, {
      ask: {
        title: `Animate ${name}`,
        lines: [chosen.map((animation) => animation.name).join(", ")],
        makes: { count: chosen.length, noun: "animation" },
      },
      price: () => animationCents(call, id, ids ? stillToMake(call, asked) : asked.ids, ids === undefined),
      start() {
        const make = (wanted: readonly string[]) =>
          generateAnimations(artHost(game), id, wanted, { missingOnly: ids === undefined });
        return ids ? makeAgreed(call, asked, make) : make(asked.ids); // what was added since isn't in the price
      },
      answer: (made) => outcomesReport([game.design, design], made, "animation", "view_object shows the first one."),
    });
  },

  async generate_rig({ objectId, plan }, call) {
    const refusal = await needKey(call);
    if (refusal) return refusal;
    const { game } = call;
    const { design } = game;
    const { id, name } = objectOf(design, objectId);
    const parts = { kind: "parts", id } as const;
    return artJob(call, {
      ask: partsAsk(name),
      price: () => priceOf(call, game.design, parts),
      start: () =>
        makeAgreed(call, { design, ids: [id], jobOf: () => parts }, () => generateRig(artHost(game), id, { plan })),
      answer(made) {
        const failed = failureIn(made);
        if (failed !== null) return toolError(`${name}'s parts couldn't be drawn: ${failed}`);
        const { parts = [], anims = [], plan: fitted = "" } = byId(game.design.board).get(id)?.rig ?? {};
        const drawn = counted(parts.filter(({ of }) => of === undefined).length, "part");
        return toolOk(
          `Drew ${name}'s ${drawn} and fitted a ${fitted} rig with ${counted(anims.length, "animation")}. view_object shows its poses.`,
        );
      },
    });
  },

  async fit_rig({ objectId, plan, planAnimations }, { game }) {
    const { id, name } = objectOf(game.design, objectId);
    const failed = failureIn(await refitRig(artHost(game), id, { plan, planAnimations }));
    if (failed !== null) return toolError(`${name}'s rig couldn't be fitted: ${failed}`);
    const rig = byId(game.design.board).get(id)?.rig;
    const match = rig?.match === undefined ? "" : `: its rest pose matches the image ${Math.round(rig.match * 100)}%`;
    return toolOk(`Fitted ${name}'s ${rig?.plan ?? ""} rig to its image${match}. view_object shows its poses.`);
  },
};

/** The animations' price, with that of the picture that is drawn first where there is none to animate. */
function animationCents(call: ToolContext, id: string, animations: readonly string[], missingOnly: boolean): number {
  const { design } = call.game;
  const object = byId(design.board).get(id);
  if (!object || formatOf(object) !== "sprite" || animations.length === 0) return 0;
  const picture = cuttable(design, object) === null ? 0 : priceOf(call, design, { kind: "concepts", ids: [id] });
  return picture + priceOf(call, design, { kind: "frames", id, animations, missingOnly });
}

function partsAsk(name: string) {
  return { title: `Draw ${name}'s parts to animate`, lines: [] };
}

/** A rig is drawn once: its animations are poses of its parts. */
function drawRigged(call: ToolContext, { id, name, rig }: BoardNode): Promise<ToolOutput> {
  const { game } = call;
  const isDrawn = rig !== undefined && rig.parts.length > 0 && rig.parts.every(({ of, image }) => of || image);
  return artJob(call, {
    ask: partsAsk(name),
    price: () => (isDrawn ? 0 : priceOf(call, game.design, { kind: "parts", id })),
    start: () => generateAnimations(artHost(game), id),
    answer(made) {
      const failed = failureIn(made);
      if (failed !== null) return toolError(`${name}'s rig parts couldn't be drawn: ${failed}`);
      return toolOk(riggedText(game.design, id, name, made.length > 0 ? "drawn now" : "already drawn"));
    },
  });
}

function riggedText({ board }: Design, id: string, name: string, when: string): string {
  const rig = byId(board).get(id)?.rig;
  const undrawn = (rig?.parts ?? []).filter(({ of, image }) => of === undefined && !image);
  const names = undrawn.map((part) => part.name.replaceAll("_", " ")).join(", ");
  const { match = 1 } = rig ?? {};
  const problems = [
    ...(undrawn.length > 0
      ? [`${counted(undrawn.length, "part")} came out undrawn (${names}), so they're missing from every pose`]
      : []),
    ...(match < LEAST_MATCH
      ? [`its parts match its concept only ${Math.round(match * 100)}%, so it won't look like its concept`]
      : []),
  ];
  const animations = (rig?.anims ?? []).map((anim) => anim.name).join(", ");
  const text = `${name} animates as a cut-out rig (${rig?.plan ?? "?"}): its animations are poses of its drawn parts, ${when}. Animations: ${animations}. set_rig_animation adds or changes one; view_object shows the poses.`;
  if (problems.length === 0) return text;
  return `${text}\nNOT READY: ${problems.join("; ")}. Look at it with view_object, and tell the user plainly. A rig suits jointed figures drawn cleanly; for this one, video usually looks far better (update_object with animateBy "video", then generate_animations).`;
}
