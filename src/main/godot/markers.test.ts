import { expect, test } from "vitest";
import { gameOutput, parseCrash, parseMarkers, parseRunOutput } from "./markers.ts";

test("markers are told from the game's own lines", () => {
  const output = [
    "Godot Engine v4.7.2.stable.official - https://godotengine.org",
    'PLUMORA_SEED {"seed":7}',
    'PLUMORA_SEEDS {"seed":8}',
    "\u001b[31mhello\u001b[0m",
    'PLUMORA_LOG {"hp":3}',
    'PLUMORA_HASH {"t":0.25,"all":"a"}\r',
    'PLUMORA_HASH_NODES {"nodes":{}}',
    'PLUMORA_SHOT {"name":"t001","t":1,"path":"/a.png"}',
    'PLUMORA_SHOT {"name":"t002","t":2,"path":"/b.png","error":"full"}',
    'PLUMORA_END {"t":2.',
    "",
  ].join("\n");
  expect(gameOutput(output)).toEqual(["hello", 'PLUMORA_LOG {"hp":3}']);
  expect(parseMarkers(output, "PLUMORA_HASH")).toEqual([{ t: 0.25, all: "a" }]);
  const run = parseRunOutput(output);
  expect(run).toMatchObject({ seed: 7, lastT: 2, shots: [{ name: "t001", t: 1, path: "/a.png" }] });
  expect(run).not.toHaveProperty("end");
  const events = Array.from({ length: 60 }, (_, n) => `PLUMORA_EVENT {"type":"e${n}"}`).join("\n");
  expect(parseRunOutput(events).events.map(({ type }) => type)).toEqual(
    Array.from({ length: 50 }, (_, n) => `e${n + 10}`),
  );
  expect(parseRunOutput(`${events}\n${events}`).eventCounts).toMatchObject({ e0: 2, e59: 2 });
});

test("a crash is read with where the scripts were", () => {
  const crash = (trace: string) => `a line\nhandle_crash: Program crashed with signal 11\nEngine version: x\n${trace}`;
  expect(parseCrash("all is well")).toBeUndefined();
  expect(parseCrash(crash(""))).toEqual({ signal: 11, backtrace: [] });
  const trace =
    "    [0] _hit (res://a b/player.gd:12)\n    [1] native (core.cpp:3)\n    [2] _process (res://main.gd:4)\n\n    [3] late (res://x.gd:1)";
  expect(parseCrash(crash(`GDScript backtrace (most recent call first):\n${trace}`))?.backtrace).toEqual([
    { fn: "_hit", file: "res://a b/player.gd", line: 12 },
    { fn: "_process", file: "res://main.gd", line: 4 },
  ]);
});
