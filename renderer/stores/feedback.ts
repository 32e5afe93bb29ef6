import { create } from "zustand";
import { resetWithSession } from "../api/this-session.ts";

export type FeedbackKind = "bug" | "idea" | "question";

interface FeedbackState {
  open: boolean;
  kind: FeedbackKind;
  openFeedback: (kind?: FeedbackKind) => void;
  closeFeedback: () => void;
}

export const useFeedbackStore = create<FeedbackState>()((set) => ({
  open: false,
  kind: "bug",
  openFeedback: (kind = "bug") => set({ open: true, kind }),
  closeFeedback: () => set({ open: false }),
}));
resetWithSession(useFeedbackStore);
