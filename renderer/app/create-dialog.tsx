/** The dialog of the new record that something asked for, whatever page lies below. */
import { type ComponentType, lazy, Suspense } from "react";
import { type CreateDialogProps, type CreateKind, useCreateStore } from "../stores/create.ts";
import { RECORD_KINDS } from "./record-kinds.ts";

const DIALOGS: Partial<Record<CreateKind, ComponentType<CreateDialogProps>>> = {};
for (const { kind, create } of RECORD_KINDS) {
  const load = create?.load;
  if (load) DIALOGS[kind] = lazy(async () => ({ default: await load() }));
}

export function CreateDialogHost() {
  const creating = useCreateStore((state) => state.creating);
  const Dialog = creating && DIALOGS[creating.kind];
  if (!Dialog) return null;
  const { kind: _, onSaved = () => {}, ...start } = creating;
  const close = () => useCreateStore.setState({ creating: null });
  return (
    <Suspense>
      <Dialog {...start} open onClose={close} onSaved={onSaved} />
    </Suspense>
  );
}
