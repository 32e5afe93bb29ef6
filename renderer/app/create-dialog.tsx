/** The dialog of the new record that something asked for, whatever page lies below. */
import { type ComponentType, useEffect } from "react";
import { useLocation } from "react-router";
import { type CreateDialogProps, type CreateKind, useCreateStore } from "../stores/create.ts";
import { onDemand } from "../ui/on-demand.ts";
import { CREATE_DIALOGS } from "./record-kinds.ts";

const DIALOGS: Partial<Record<CreateKind, ComponentType<CreateDialogProps>>> = {};
for (const [kind, load] of CREATE_DIALOGS) {
  DIALOGS[kind] = onDemand(load);
}

const close = () => useCreateStore.setState({ creating: null });

export function CreateDialogHost() {
  const creating = useCreateStore((state) => state.creating);
  const path = useLocation().pathname;
  // It belongs to the page that it was opened over.
  useEffect(() => close, [path]);

  const Dialog = creating && DIALOGS[creating.kind];
  if (!Dialog) return null;
  const { kind: _, onSaved = () => {}, ...start } = creating;
  return <Dialog {...start} open onClose={close} onSaved={onSaved} />;
}
