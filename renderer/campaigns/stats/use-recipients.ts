/** Whom a campaign reached, a page at a time, and anew while it is sent. */
import { useRef, useState } from "react";
import { toast } from "sonner";
import type { CampaignRecipient, RecipientPage } from "../../../domain/api/campaigns/recipients.ts";
import { apiClient } from "../../api/client.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { useLoad } from "../../ui/use-load.ts";
import type { RecipientKey } from "./filters.ts";

const PAGE = 500;

interface Loaded extends RecipientPage {
  filter: RecipientKey;
}

export function useRecipients(id: string, filter: RecipientKey, polls: number) {
  const shown = useRef<Loaded | null>(null);
  async function page(offset: number): Promise<Loaded> {
    const status = filter === "all" ? null : filter;
    const reply = await apiClient.campaigns.recipients(id, status, { limit: PAGE, offset });
    return { ...reply, filter };
  }
  const load = useLoad(
    async () => {
      const fresh = await page(0);
      const before = shown.current;
      if (before?.filter !== filter || before.recipients.length <= PAGE) return fresh;
      // The further pages stay, and so does the place in them.
      return { ...before, total: fresh.total, recipients: join(fresh, before) };
    },
    [id, filter, polls],
    { keep: true },
  );
  const value = load.state === "there" && load.value.filter === filter ? load.value : null;
  shown.current = value;
  const [isLoadingMore, setLoadingMore] = useState(false);

  async function loadMore() {
    if (load.state !== "there" || !value?.next_offset || isLoadingMore) return;
    setLoadingMore(true);
    try {
      const more = await page(value.next_offset);
      load.change((old) =>
        old.filter === filter ? { ...more, recipients: join(old, more) } : old,
      );
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not load more recipients."));
    }
    setLoadingMore(false);
  }

  return {
    rows: value?.recipients ?? null,
    total: value?.total ?? 0,
    error: value || load.state === "loading" ? undefined : load.error,
    reload: load.reload,
    loadMore,
  };
}

/** What both tell of one person is taken from the first. */
function join(first: RecipientPage, others: RecipientPage): CampaignRecipient[] {
  const known = new Set(first.recipients.map(({ id }) => id));
  return [...first.recipients, ...others.recipients.filter(({ id }) => !known.has(id))];
}
