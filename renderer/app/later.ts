/** Pieces that the frame draws and other areas build. Until an area has, nothing here or elsewhere leads to it. */
import type { ComponentType } from "react";
import { onDemand } from "../ui/on-demand.ts";

type Piece = ComponentType | null;

/** Help & feedback, mounted once. */
export const FeedbackDialog: Piece = onDemand(
  async () => (await import("../help/feedback/dialog.tsx")).FeedbackDialog,
);
/** The incoming call and the dialer, over every page. */
export const PhoneOverlay: Piece = onDemand(
  async () => (await import("../phone/panel/overlay.tsx")).PhoneOverlay,
);
