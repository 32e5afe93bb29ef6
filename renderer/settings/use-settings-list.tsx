/** A list of the user's own things in the settings: loaded, changed one thing at a time, and read again. */
import type { ReactNode } from "react";
import { toast } from "sonner";
import { SecondaryButton } from "../ui/button.tsx";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { useLoad } from "../ui/use-load.ts";

interface ChangeWords<Item> {
  done?: string;
  /** Before the reason. */
  failed: string;
  /** Shows the change at once. */
  now?: (list: Item[]) => Item[];
}

interface SettingsList<Item> {
  list: readonly Item[];
  /** Answers whether it was stored. */
  change: (work: () => Promise<unknown>, words: ChangeWords<Item>) => Promise<boolean>;
  /** Stands in place of the list while it can't be shown. */
  state: ReactNode | null;
}

export function useSettingsList<Item>(read: () => Promise<Item[]>): SettingsList<Item> {
  const load = useLoad(read, []);
  return {
    list: load.state === "there" ? load.value : [],
    async change(work, { done, failed, now }) {
      if (now && load.state === "there") load.change(now);
      let stored = true;
      try {
        await work();
        if (done) toast(done);
      } catch (failure) {
        stored = false;
        toast.error(failed, { description: cleanErrorMessage(failure) });
      }
      load.reload();
      return stored;
    },
    state:
      load.state === "loading" ? (
        <p className="mt-5 text-muted">Loading…</p>
      ) : load.state === "failed" ? (
        <div role="alert" className="mt-5 flex items-center gap-3 text-danger">
          {load.error}
          <SecondaryButton size="sm" onClick={load.reload}>
            Try again
          </SecondaryButton>
        </div>
      ) : null,
  };
}
