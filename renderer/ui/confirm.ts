/** Asks the user a question in a dialog, one at a time. */
import { create } from "zustand";

export interface ConfirmRequest {
  title: string;
  /** Line breaks are kept. */
  body?: string;
  confirmLabel?: string;
  cancelLabel?: string;
  /** The button is red unless this is false. */
  danger?: boolean;
  hideCancel?: boolean;
  /** Answers yes without asking. */
  skip?: boolean;
  choice?: ConfirmChoice;
}

/** A checkbox in the dialog, shown if `load` says so. */
interface ConfirmChoice {
  label: string;
  load: () => Promise<ConfirmOffer>;
}

interface ConfirmAnswer {
  ok: boolean;
  checked: boolean;
}

export interface ConfirmOffer {
  show: boolean;
  warning?: string;
  /** Replaces the label of the `ConfirmChoice`. */
  label?: string;
  isTicked?: boolean;
}

interface ConfirmState {
  pending: (ConfirmRequest & { answer: (answer: ConfirmAnswer) => void }) | null;
  open: (request: ConfirmRequest) => Promise<boolean>;
  openWithChoice: (request: ConfirmRequest) => Promise<ConfirmAnswer>;
  resolve: (ok: boolean, checked?: boolean) => void;
}

export const useConfirmStore = create<ConfirmState>()((set, get) => ({
  pending: null,
  open: async (request) => (await get().openWithChoice(request)).ok,
  openWithChoice(request) {
    if (request.skip) return Promise.resolve({ ok: true, checked: false });
    // Answer the question that is still open, because its caller would wait for ever.
    get().resolve(false);
    return new Promise((answer) => set({ pending: { ...request, answer } }));
  },
  resolve(ok, checked = false) {
    const { pending } = get();
    if (!pending) return;
    set({ pending: null });
    pending.answer({ ok, checked: ok && checked });
  },
}));

export const confirm = (request: ConfirmRequest) => useConfirmStore.getState().open(request);

export const confirmWithChoice = (request: ConfirmRequest) =>
  useConfirmStore.getState().openWithChoice(request);

export async function alertDialog(notice: {
  title: string;
  body?: string;
  okLabel?: string;
}): Promise<void> {
  const { title, body, okLabel } = notice;
  await confirm({ title, body, confirmLabel: okLabel || "OK", danger: false, hideCancel: true });
}

export const confirmDiscardChanges = () =>
  confirm({
    title: "Discard changes?",
    body: "You have unsaved changes. If you leave now they will be lost.",
    confirmLabel: "Discard",
    cancelLabel: "Keep editing",
    danger: false,
  });
