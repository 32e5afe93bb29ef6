/** What the user has set up, loaded, changed one thing at a time, and read again after each change. */
import type { ReactNode } from "react";
import { toast } from "sonner";
import { type Deleted, tellDeleted } from "../records/confirm-delete.ts";
import { changedMeanwhile, changedNote } from "../records/form/changed-meanwhile.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { FailureLine } from "../ui/failure-line.tsx";
import { useLoad } from "../ui/use-load.ts";

interface ChangeOptions<Data, Reply> {
  done?: string | ((reply: Reply) => string);
  /** What it deletes: `done` comes with an "Undo" where nobody was asked. */
  deletes?: Deleted | undefined;
  /** Before the reason. */
  failed: string;
  /** Shows the change at once. */
  now?: (data: Data) => Data;
  /** True for a refusal that the page answers by itself. */
  refused?: (failure: { code?: string; count?: number }) => boolean;
}

/** Answers whether it was stored. */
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
  const data = load.state === "there" ? load.value : null;

  const change: Change<Data> = async (work, { done, deletes, failed, now, refused }) => {
    if (now && load.state === "there") load.change(now);
    let stored = true;
    try {
      const reply = await work();
      const words = typeof done === "function" ? done(reply) : done;
      if (words && deletes) tellDeleted(words, deletes, load.reload);
      else if (words) toast(words);
    } catch (failure) {
      stored = false;
      if (now && load.state === "there") load.change(() => load.value);
      if (!refused?.(Object(failure))) {
        const [theirs] = Object.values(changedMeanwhile(failure) ?? {});
        const isChanged = theirs !== undefined;
        toast.error(failed, {
          description: isChanged ? changedNote(theirs) : cleanErrorMessage(failure),
        });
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
