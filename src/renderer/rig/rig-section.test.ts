import type { KeyInput, Page } from "puppeteer-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { clickOn } from "../../../test/hands.ts";
import { openStage, type Stage } from "../../../test/stage.ts";
import type { Rig } from "../../shared/design/records/rig.ts";

// Drags, wheels and keys that are held down come in an order that only a browser has.
let stage: Stage;
let page: Page;

beforeAll(async () => {
  stage = await openStage({ height: 1000 });
  page = stage.page;
});

afterAll(() => stage?.close());

beforeEach(async () => {
  await stage.show("rig/testing/rig-stage.tsx");
  await page.waitForSelector("canvas");
});

const rig = () => page.evaluate("stage.rig()") as Promise<Rig>;
const changes = () => page.evaluate("stage.changes") as Promise<number>;
const settled = () => new Promise((rest) => setTimeout(rest, 500)); // longer than a wheel has to rest
const idleKey = async (part: string) =>
  (await rig()).anims.find(({ name }) => name === "idle")?.keys[0]?.poses.find((pose) => pose.part === part);

/** A place on the canvas, from 0 to 1. */
async function place(x: number, y: number): Promise<[number, number]> {
  const box = await (await page.$("canvas"))?.boundingBox();
  if (!box) throw new Error("no canvas");
  return [box.x + x * box.width, box.y + y * box.height];
}

async function drag(from: [number, number], to: [number, number]): Promise<void> {
  await page.mouse.move(...from);
  await page.mouse.down();
  await page.mouse.move(...to, { steps: 8 });
  await page.mouse.up();
}

test("posing: a drag is one change, and a key that is held counts each time", async () => {
  await clickOn(page, "button::-p-text(Pose)");
  await drag(await place(0.5, 0.84), await place(0.75, 0.7));
  await page.waitForFunction("stage.changes === 1");
  const reached = await idleKey("leg_front");
  expect(reached?.r).toBeLessThan(-20); // the foot was lifted forward

  for (let n = 0; n < 10; n++) await page.keyboard.down("]");
  await page.keyboard.up("]");
  await expect.poll(async () => (await idleKey("leg_front"))?.r).toBeCloseTo((reached?.r ?? 0) + 20, 1);

  await clickOn(page, "button::-p-text(Play)");
  await page.focus("canvas");
  const before = await changes();
  await page.keyboard.press("Delete");
  await settled();
  expect(await changes()).toBe(before); // nobody sees at which time it would be
});

test("a strike plays over the move that was playing, which then goes on", async () => {
  const picture = () => page.$eval("canvas", (canvas) => canvas.toDataURL());
  await clickOn(page, "[aria-label=Moves] button::-p-text(walk)");
  await clickOn(page, "[aria-label=Moves] button::-p-text(attack)");
  await settled();
  await settled(); // it is over by now
  const before = await picture();
  await page.waitForFunction(
    "document.querySelector('canvas').toDataURL() !== before".replace("before", JSON.stringify(before)),
  );
});

test("a pose goes to no other move when its own is removed under the hand", async () => {
  await clickOn(page, "button::-p-text(Pose)");
  await page.mouse.move(...(await place(0.5, 0.84)));
  await page.mouse.down();
  await page.mouse.move(...(await place(0.6, 0.8)), { steps: 3 });
  await page.evaluate(`import("/rig/testing/rig-show.tsx").then(({ game }) =>
    game.apply({ type: "rig.anim.remove", nodeId: game.latest().board[0].id, name: "idle" }))`);
  await page.mouse.move(...(await place(0.75, 0.7)), { steps: 3 });
  await page.mouse.up();
  await settled();
  expect(await changes()).toBe(1);
});

test("a move that an AI adds while another body is fitted is asked about before it goes", async () => {
  await page.evaluate(`import("/rig/testing/rig-show.tsx").then(({ game }) => {
    const { refitRig } = plumora.project;
    plumora.project.refitRig = async (...request) => {
      plumora.project.refitRig = refitRig;
      await game.apply({ type: "rig.anim", nodeId: request[1], anim: { name: "bow" } });
      return refitRig(...request);
    };
  })`);
  const select = await page.waitForSelector("select:has(option[value=solid])");
  await select?.select("solid");
  await clickOn(page, "[role=dialog] button::-p-text(Switch to Solid)");
  await page.waitForSelector("[role=dialog] ::-p-text(move bow goes)");
  expect((await rig()).plan).toBe("biped");
  await clickOn(page, "[role=dialog] button::-p-text(Switch to Solid)");
  await page.waitForFunction("stage.rig().plan === 'solid'");
});

test("setting up: the wheel makes one change, and so does a drag", async () => {
  const height = async () => (await rig()).parts.find(({ name }) => name === "head")?.height ?? 0;
  const before = await height();
  await clickOn(page, "button[title^=head]");
  await page.mouse.move(...(await place(0.5, 0.3)));
  for (let n = 0; n < 3; n++) await page.mouse.wheel({ deltaY: -100 });
  await expect.poll(height).toBeCloseTo(before * 1.04 ** 3, 1);
  await settled();
  expect(await changes()).toBe(1);
  await drag(await place(0.5, 0.3), await place(0.6, 0.2));
  await settled();
  expect(await changes()).toBe(2);
});

test("a new row waits until it has what the design asks for", async () => {
  await clickOn(page, "summary");
  const add = await page.waitForSelector("[aria-label=Keys] ::-p-aria([name='Add'][role='button'])");
  await add?.click();
  await page.waitForSelector("[placeholder=required]");
  expect(await changes()).toBe(0);
  await page.type("[placeholder=required]", "0.33");
  await page.keyboard.press("Enter");
  await page.waitForFunction("stage.changes === 1");
  expect((await rig()).anims.find(({ name }) => name === "idle")?.keys.map(({ t }) => t)).toContain(0.33);

  // A second one at that time is refused as a whole. Its own field has what was typed, and must not look saved.
  await add?.click();
  await page.waitForSelector("[placeholder=required][value='']:focus");
  await page.keyboard.type("0.33");
  await page.keyboard.press("Tab");
  await page.waitForSelector("li [role=alert]::-p-text(two keys share a time)");
  await clickOn(page, "[aria-label='Remove row 14']");

  const length = await page.$("::-p-aria([name='Length'][role='textbox'])");
  await length?.click({ count: 3 });
  await length?.type("0.3\n");
  await page.waitForSelector("::-p-text(Not saved: it would end at 0.3 s, but there is a key or an event at 2.2 s)");
});

test("a move that the game needs comes once; one that no part can make is opened to be posed", async () => {
  await page.evaluate(() => {
    const land = [...document.querySelectorAll("button")].find((button) => button.textContent.includes("land"));
    land?.click();
    land?.click(); // before the page knows of the first
  });
  await page.waitForSelector("article[aria-label=land]");
  await settled();
  expect(await changes()).toBe(1);
  expect((await rig()).anims.find(({ name }) => name === "land")?.keys).not.toEqual([]);

  await clickOn(page, "button::-p-text(swim)");
  await page.waitForSelector("summary::-p-text(Animation settings: swim)");
  expect((await rig()).anims.at(-1)).toMatchObject({ name: "swim", keys: [] });
});

test("a double click on a frame only picks it, and every click on how long it is shown counts", async () => {
  const frame = "[aria-label='Frame 2']";
  await clickOn(page, `${frame} button`, { count: 2 });
  await page.waitForSelector(`${frame} [aria-current=true]`);
  await clickOn(page, `${frame} ::-p-text(×1)`, { count: 3 });
  await page.waitForSelector(`${frame} ::-p-text(×4)`);
  expect(await page.$eval(`${frame} svg`, (hand) => hand.getAttribute("data-source"))).toBe("marker"); // not the user's
});

test("drawn frames are set by keyboard alone", async () => {
  const frame = (n: number) => `[aria-label="Frame ${n}"]`;
  const press = async (...keys: KeyInput[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await page.focus(`${frame(1)} button`);
  await press("Enter", "Enter", "ArrowRight");
  await page.waitForSelector(`${frame(1)} [data-source=user] circle[cx="14"]`);

  await page.focus("[aria-label='Add an event on frame 1']");
  await press("Enter", "ArrowDown", "ArrowDown", "ArrowDown", "Enter");
  await page.waitForSelector(`${frame(1)} ::-p-text(step)`);
  await page.focus(`${frame(1)} [aria-label="Remove event"]`);
  for (const next of [2, 3]) {
    await press("ArrowRight");
    await page.waitForSelector(`${frame(next)}:focus-within ::-p-text(step)`);
  }
});
