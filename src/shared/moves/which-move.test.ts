/*
 * Pins down how names are read as moves, with lists of names filed under the move that each must
 * give. PLAIN holds names that say nothing beyond their move, OTHERS those with a word left over
 * or no move at all. Both run through the same test, which checks the deciding move and isPlain
 * together, since a change to the order of the word list can alter either one.
 */
import { expect, test } from "vitest";
import { jumpNamed, type Move, movesNamed } from "./which-move.ts";

/** As AIs and users name animations. Those that say just the move may be asked for in other words. */
const PLAIN: Partial<Record<Move, string>> = {
  idle: "idle idle_loop idle2 Idle_Down stand breathing wait stand_guard",
  walk: "walk walk_loop walking walk_left Patrol stroll wander",
  run: "run running runFast sprint dash",
  attack: "attack attack_down strikes swinging sword_hit",
  punch: "punches jab",
  jump: "jump jump_start hopping leap2",
  fall: "fall falling in_air",
  land: "land landing jump_land",
  hurt: "hurt hit knocked_back flinch_left guard_break",
  death: "death dying KO",
  dodge: "dodging",
  get_up: "stand_up sitdown fall_asleep falling_asleep fall_over fall_off knockdown",
  breathe_fire: "fire_breath ice_breath breath_attack",
  sneak: "crouch_walk crouch_run",
  hold_on: "ledge_grab wall_grab",
  burn: "roaring_fire engine_thrust thruster_fire",
  gesture: "cast_line fishing_cast air_dash strike_pose roll_dice dice_roll roll_over backflip back_flip",
  busy: "climb charge_up charge_laser spell_charge jump_rope push_ups roll_dough",
  smash: "uppercut hit_ball hit_enemy",
  kick: "shoot_hoop",
  shoot: "open_fire bow_attack attack_ranged bow_shot",
  interact: "push_button lockpick",
  cast: "magic_attack summon raise_dead",
  chop: "use_axe",
  pick_up: "pickup",
};
/** Other moves than the word in them, or ones that need all their words. */
const OTHERS: Partial<Record<Move | "none", string>> = {
  none: "arrest wrestle handstand drunk rerun breakdance landslide hopeless restless unhurt bonfire campfire knock_on_door rope_swing grapple_swing lantern_swing torch_fire swing_legs place_block on_fire build_fire start_fire making_fire put_out_fire",
  idle: "sword_idle attack_idle glow_idle hurt_idle",
  rest: "sit_idle sit_by_fire dead_idle",
  busy: "climb_ladder hang_idle hold_sword",
  gesture: "reload_gun",
  change: "draw_sword sheathe_sword put_away_gun trip_over take_off burn_out",
  walk: "drunk_walk walk_gun guard_walk walk_away",
  run: "run_gun",
  push: "push_block",
  smash: "shield_bash tail_whip",
  attack: "swordSlash spin_attack use_sword",
  cast: "fire_spell summon_skeleton",
  charge: "bull_charge",
  death: "burning_death",
  open: "door_swing_open",
  chop: "chop_wood spear_thrust",
  roll: "barrel_roll",
  kick: "jump_kick bite_attack throw_bomb",
  jump: "jump_attack air_attack wall_jump",
  drop: "drop_item",
  burn: "fire_flicker",
  shoot: "cannon_fire",
};

/**
 * Turns a table into one case for each name: "punches jab" under punch gives ["punches", "punch",
 * true] and ["jab", "punch", true].
 */
const cases = (names: object, isPlain: boolean) =>
  Object.entries(names).flatMap(([move, all]: [string, string]) =>
    all.split(" ").map((name): [string, string, boolean] => [name, move, isPlain]),
  );

// The earlier entry in the word list decides, not the earlier word: "jump_kick" is a kick, and the
// "jump" left over keeps it from being plain. "jump_land" is a plain landing, because words for
// parts of a jump don't count against each other.
test.each([...cases(PLAIN, true), ...cases(OTHERS, false)])(
  "%s is the move %s, and just that: %s",
  (name, move, isPlain) => {
    const named = movesNamed(name);
    expect([named.move ?? "none", named.isPlain]).toEqual([move, isPlain]);
  },
);

// The last four fail for different reasons: "jump_attack" and "drop_item" have a word left over,
// "landslide" has no known word, and "fall_down" is plainly get_up, which is no part of a jump.
test("only what is a jump and nothing else is cut out of one", () => {
  const names = ["jump", "fall_slow", "landing", "drop", "jump_attack", "landslide", "drop_item", "fall_down"];
  expect(names.map(jumpNamed)).toEqual(["rise", "descent", "landing", "descent", ...Array(4).fill(undefined)]);
});
