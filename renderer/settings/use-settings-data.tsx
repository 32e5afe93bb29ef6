/** Loads a list of the settings, such as tags, and loads it again after each change. */
import { type ReactNode, useState } from "react";
import { toast } from "sonner";
import { type Deleted, toastDeleted } from "../records/confirm-delete.ts";
import { changedMeanwhile, changedNote } from "../records/form/changed-meanwhile.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { FailureLine } from "../ui/failure-line.tsx";
import { createQueue } from "../ui/queue.ts";
import { useLoad } from "../ui/use-load.ts";
import { useOptimisticChanges } from "../ui/use-optimistic-changes.ts";

interface ChangeOptions<Data, Reply> {
  done?: string | ((reply: Reply) => string);
  /** Set this when deleting. If the user wasn't asked before, the message `done` has an "Undo" button. */
  deletes?: Deleted | undefined;
  /** The title of the error message. */
  failed: string;
  /** The error message names a new item, because the user may be typing the next one already. */
  itemName?: string;
  /** Shows the change at once. Such changes are sent one after the other, so that the last one wins. */
  applyNow?: (data: Data) => Data;
  /** Returns true if the page handles the error itself. Then no message is shown. */
  onRefused?: (failure: { code?: string; count?: number }) => boolean;
}

/** Returns true if the change was saved. */
export type Change<Data> = <Reply>(
  work: () => Promise<Reply>,
  options: ChangeOptions<Data, Reply>,
) => Promise<boolean>;

interface SettingsData<Data> {
  data: Data | null;
  change: Change<Data>;
  reload: () => void;
  /** Shown instead of the data while it is loading, or after an error. */
  state: ReactNode | null;
}

export function useSettingsData<Data>(read: () => Promise<Data>): SettingsData<Data> {
  const load = useLoad(read, []);
  const { value: data, withChange } = useOptimisticChanges(load);
  const [enqueue] = useState(createQueue);

  const change: Change<Data> = async (work, options) => {
    const { done, deletes, failed, itemName, applyNow, onRefused } = options;
    let stored = true;
    try {
      const reply = await (applyNow ? withChange(applyNow, () => enqueue(work)) : work());
      const item = Object(reply);
      if (load.state === "loaded" && item.id) load.change((shown) => withItem(shown, item));
      const message = typeof done === "function" ? done(reply) : done;
      if (message && deletes) toastDeleted(message, deletes, load.reload);
      else if (message) toast(message);
    } catch (failure) {
      stored = false;
      if (!onRefused?.(Object(failure))) {
        const [theirs] = Object.values(changedMeanwhile(failure) ?? {});
        const reason = theirs === undefined ? cleanErrorMessage(failure) : changedNote(theirs);
        toast.error(failed, { description: itemName ? `“${itemName}”: ${reason}` : reason });
      }
    }
    load.reload();
    return stored;
  };

  return {
    data,
    change,
    reload: load.reload,
    state:
      load.state === "loading" ? (
        <p className="mt-5 text-muted">Loading…</p>
      ) : load.state === "failed" ? (
        <FailureLine onRetry={load.reload} className="mt-5 text-danger">
          {load.error}
        </FailureLine>
      ) : null,
  };
}

interface Item {
  id: string;
}

/** Updates an item with the reply of the service, so that a new name is shown before the list is loaded again. */
function withItem<Data>(data: Data, item: Item): Data {
  if (Array.isArray(data)) {
    return data.map((old: Item) => (old.id === item.id ? { ...old, ...item } : old)) as Data;
  }
  const lists = Object.entries(Object(data)).map(([name, list]) => [
    name,
    Array.isArray(list) ? withItem(list, item) : list,
  ]);
  return Object.fromEntries(lists);
}
