/** Pieces that the frame draws and other areas build. Until an area has, nothing here or elsewhere leads to it. */
import type { ComponentType } from "react";

type Piece = ComponentType | null;

/** Help & feedback, mounted once. */
export const FeedbackDialog: Piece = null;
/** The incoming call and the dialer, over every page. */
export const PhoneOverlay: Piece = null;
/** The running timer, in the sidebar. */
export const RunningTimerBar: Piece = null;

export type CreateKind = "contact" | "deal" | "task";

interface CreateDialogProps {
  open: boolean;
  onClose: () => void;
  onSaved: () => void;
}

/** The dialogs that create a record from anywhere. */
export const CREATE_DIALOGS: Record<CreateKind, ComponentType<CreateDialogProps> | null> = {
  contact: null,
  deal: null,
  task: null,
};
