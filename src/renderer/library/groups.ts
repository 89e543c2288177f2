/*
 * Gives each object group its icon; the Record over LibraryGroupId makes the compiler ask for one
 * when a group is added.
 */
import { AppWindow, Box, Car, Flame, Gem, Grid3x3, Mountain, PawPrint, Shapes, UserRound } from "lucide-react";
import type { LibraryGroupId } from "../../shared/planning/library.ts";
import type { Icon } from "../kit/labels.tsx";

export const GROUP_ICON: Readonly<Record<LibraryGroupId, Icon>> = {
  characters: UserRound,
  creatures: PawPrint,
  items: Gem,
  props: Box,
  tiles: Grid3x3,
  backgrounds: Mountain,
  ui: AppWindow,
  effects: Flame,
  vehicles: Car,
  other: Shapes,
};
