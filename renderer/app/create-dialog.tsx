import type { ComponentType } from "react";
import type { DataRouter } from "react-router";
import { type CreateDialogProps, type CreateKind, useCreateStore } from "../stores/create.ts";
import { onDemand } from "../ui/on-demand.ts";
import { CREATE_DIALOGS } from "./record-kinds.ts";

const DIALOGS: Partial<Record<CreateKind, ComponentType<CreateDialogProps>>> = {};
for (const [kind, load] of CREATE_DIALOGS) {
  DIALOGS[kind] = onDemand(load);
}

const close = () => useCreateStore.setState({ creating: null });

/**
 * Closes the dialog when the user opens another page. The address changes before the new page is drawn, so a dialog
 * that opens in between stays open.
 */
export function closeOnLeaving(router: DataRouter): () => void {
  let { pathname } = router.state.location;
  const stop = router.subscribe(({ location }) => {
    if (location.pathname !== pathname) close();
    pathname = location.pathname;
  });
  return () => {
    stop();
    close();
  };
}

export function CreateDialogHost() {
  const creating = useCreateStore((state) => state.creating);
  const Dialog = creating && DIALOGS[creating.kind];
  if (!Dialog) return null;
  const { kind: _, onSaved = () => {}, ...start } = creating;
  return <Dialog {...start} open onClose={close} onSaved={onSaved} />;
}
