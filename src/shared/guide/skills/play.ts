/** How finished work is checked: by playing the game, and by looking at its art there. */
import type { Skill } from "../names.ts";

export const PLAY_SKILLS: readonly Skill[] = [
  {
    name: "playtesting",
    description:
      "Playing to check: scripted runs and their pictures, probes and events, live play, reading the report, proving the signature. Read it before you call any build finished.",
    body: `Nothing is finished that hasn't been played since it last changed, and finish_request refuses it.

run_game
- It plays the game for some seconds, off the user's screen and silent, and returns a report, the problems first (errors, stutter, sound, anything off the screen or cut off, the level as built, the light, the art), and the screenshots you asked for, the screen also at 16:9, 16:10 and 21:9.
- start picks a level or a way into it, and state sets values beforehand: both need the game's on_start and on_state hooks (the project-layout skill). inputs or a scenario play it; the at of an input is in seconds of the run.
- A scenario is a list of steps, each with do: press (action, hold), key (key, hold), click (at), wait (seconds), wait_until (expr, timeout), expect (expr), shot (label). press, key and click don't wait: put a wait behind them.
- Expressions know the game's probes (player.hp is player_hp there) and its events: seen('enemy_died'), count('enemy_died').
- Prove what you changed. A mechanic: expect over probes (the enemy's health falls after an attack). A level: cross it, with screenshots. A sound: do what sets it off.

Live play
- play_start, then play_do, one move at a time: click a thing by its name, press a key, drag, or hold actions together (move_right+jump). After each move you see the screen, and the game stands still while you think.
- Play a whole stretch as a player would (title, a level, a talk), then play_stop. After a fix, play_start from the last session comes back to the same spot.

Reading it
- First the report, then every picture, as strictly as the user would. Does the player stand out from the background? Are the sizes right beside each other? Does the art belong together? Is the way on clear? Is anything cut off? The report has no taste; you have.
- Fix it and play again. If you leave a problem, tell the user, and why.

The signature
- What the player does only in this game (the Signature part of the Game document) has a scenario of its own that proves it. Run it again whenever the code around it changes.

Comparing with a reference
- If the game follows another, hold what you see against it: its screens (search_library), its numbers (search_wiki). Correct what is far off: camera, sizes, ranges, timings.`,
  },
  {
    name: "art-direction",
    description:
      "Art that belongs together: the game's screenshot, the art bible, sizes beside the player, drawing in batches, judging art in the game, its cost. Read it before you make art.",
    body: `Art belongs together when every piece follows the same rules and is judged beside the others, in the game.

The rules
- The game's screenshot (generate_style_frame) is its look, and every picture is drawn after it. It comes first, as soon as art style, camera, scale and moodboard are settled.
- The art bible (set_style: line, shading, proportions, with the palette and the notes) puts the screenshot's rules into words: outlines, how forms are shaded, where the light comes from. Every picture follows it, so write it from the screenshot.
- Sizes: settle each object's height in cells beside the player before it is drawn (the designing-objects skill). Small things stay small: held items, projectiles, pickups.

Making it
- Draw what is seen together in one generate_object_images call with all ids (a cast, a room's props, a weapon and who carries it): each piece takes its neighbours as references, so colours and scale agree.
- If the user names a game, search_library finds its art, and use_library_images makes your picks style references. Learn the look, then draw this game's own things: never another game's characters or art.
- Pictures and animations are paid: say what you will make and what it costs. In the chat's art mode "Ask before art" every batch waits for the user's approval; in "Design only" nothing is made, and the game shows plain boxes until it is.

Judging it
- Judge new art in run_game screenshots that show it beside the player and in the level, never by itself. The report names pieces that stand out from the scene, seams, leftovers of the key colour at edges, and wrong sizes.
- What doesn't fit is drawn again from a clearer description, given another size, or cut again (recut_art, free) when only its edges are wrong.`,
  },
];
