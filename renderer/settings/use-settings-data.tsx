/** What the user has set up, loaded, changed one thing at a time, and read again after each change. */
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
  /** What it deletes: `done` comes with an "Undo" where nobody was asked. */
  deletes?: Deleted | undefined;
  /** Before the reason. */
  failed: string;
  /** What was typed. The message names it, because the user may be typing the next one by then. */
  named?: string;
  /** Shows the change at once. Such changes are sent one after the other, so that the last one wins. */
  now?: (data: Data) => Data;
  /** True for a refusal that the page answers by itself. */
  refused?: (failure: { code?: string; count?: number }) => boolean;
}

/** Returns whether it was stored. */
export type Change<Data> = <Reply>(
  work: () => Promise<Reply>,
  options: ChangeOptions<Data, Reply>,
) => Promise<boolean>;

interface SettingsData<Data> {
  data: Data | null;
  change: Change<Data>;
  reload: () => void;
  /** Stands in place of the data while it can't be shown. */
  state: ReactNode | null;
}

export function useSettingsData<Data>(read: () => Promise<Data>): SettingsData<Data> {
  const load = useLoad(read, []);
  const { value: data, withChange } = useOptimisticChanges(load);
  const [inTurn] = useState(createQueue);

  const change: Change<Data> = async (work, options) => {
    const { done, deletes, failed, named, now, refused } = options;
    let stored = true;
    try {
      const reply = await (now ? withChange(now, () => inTurn(work)) : work());
      const item = Object(reply);
      if (load.state === "loaded" && item.id) load.change((shown) => withItem(shown, item));
      const words = typeof done === "function" ? done(reply) : done;
      if (words && deletes) toastDeleted(words, deletes, load.reload);
      else if (words) toast(words);
    } catch (failure) {
      stored = false;
      if (!refused?.(Object(failure))) {
        const [theirs] = Object.values(changedMeanwhile(failure) ?? {});
        const reason = theirs === undefined ? cleanErrorMessage(failure) : changedNote(theirs);
        toast.error(failed, { description: named ? `“${named}”: ${reason}` : reason });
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

/** Shows an item as the service has returned it, so that a new name doesn't wait until the list is read again. */
function withItem<Data>(data: Data, item: Item): Data {
  if (Array.isArray(data)) {
    return data.map((one: Item) => (one.id === item.id ? { ...one, ...item } : one)) as Data;
  }
  const lists = Object.entries(Object(data)).map(([name, list]) => [
    name,
    Array.isArray(list) ? withItem(list, item) : list,
  ]);
  return Object.fromEntries(lists);
}
