import type { ActionTone } from "../../domain/workflows/actions.ts";
import type { TileColour } from "../ui/icon.tsx";

export const TILES: Record<ActionTone | "accent", TileColour> = {
  accent: "brick",
  success: "green",
  green: "green",
  info: "blue",
  blue: "blue",
  purple: "purple",
  warning: "amber",
  red: "brick",
  pink: "brick",
  stone: "grey",
};
