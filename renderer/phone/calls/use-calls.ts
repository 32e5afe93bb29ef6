/** Loads the calls that match a filter, newest first. Further pages load while the user scrolls. */
import { useRef } from "react";
import { toast } from "sonner";
import type { CallRecord, CallsPage, CallsQuery } from "../../../domain/api/phone/calls.ts";
import { apiClient } from "../../api/client.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { appendPage, refreshFirstPage } from "../../records/list/more.tsx";
import { useCallsChanged } from "../../stores/phone.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { useLoad } from "../../ui/use-load.ts";
import { usePoll } from "../../ui/use-poll.ts";

export const PAGE = 200;
const POLL_MS = 20_000;

type CallFilter = Omit<CallsQuery, "limit" | "offset">;

export type CallKind = "all" | "missed" | "voicemail";

export const kindFilter = (kind: CallKind): CallFilter => (kind === "all" ? {} : { [kind]: true });

export interface Calls {
  calls: readonly CallRecord[];
  totals: Omit<CallsPage, "calls" | "has_more"> | null;
  loading: boolean;
  error: string | null;
  reload: () => void;
  /** Fetches new calls from Twilio before reloading. */
  refresh: () => Promise<void>;
  loadMore: () => void;
  markRead: (call: CallRecord) => void;
  remove: (call: CallRecord) => void;
}

export function useCalls(filter: CallFilter): Calls {
  const key = JSON.stringify(filter);
  const load = useLoad(
    async () => ({ ...(await apiClient.voice.callsPage({ ...filter, limit: PAGE })), key }),
    [key],
    {
      keep: true,
      join(fresh, shown) {
        if (shown.key !== key) return fresh;
        const calls = refreshFirstPage(fresh.calls, shown.calls, fresh.has_more);
        return { ...fresh, calls, has_more: calls.length < fresh.total };
      },
    },
  );
  const page = load.state === "loaded" ? load.value : null;
  const { reload } = load;
  useCallsChanged(reload);
  // The service adds calls by itself, and their transcripts later.
  usePoll(reload, POLL_MS);

  async function refresh() {
    try {
      await apiClient.voice.refreshCalls();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not ask Twilio for new calls."));
    }
    reload();
  }

  const change = (edit: (calls: CallRecord[]) => CallRecord[]) =>
    load.state === "loaded" && load.change((now) => ({ ...now, calls: edit(now.calls) }));

  const isLoadingMore = useRef(false);
  async function loadMore() {
    if (!page?.has_more || load.state !== "loaded" || isLoadingMore.current) return;
    isLoadingMore.current = true;
    try {
      const offset = page.calls.length;
      const more = await apiClient.voice.callsPage({ ...filter, limit: PAGE, offset });
      load.change((now) => {
        if (now.key !== key) return now;
        return { ...more, key, calls: appendPage(now.calls, more.calls) };
      });
    } catch {
      // Scrolling on tries it again.
    }
    isLoadingMore.current = false;
  }

  return {
    calls: page?.calls ?? [],
    totals: page,
    loading: load.state === "loading",
    error: load.state === "loading" ? null : (load.error ?? null),
    reload,
    refresh,
    loadMore,
    markRead({ id, voicemail_read_at }) {
      if (voicemail_read_at) return;
      const now = new Date().toISOString();
      change((calls) =>
        calls.map((call) => (call.id === id ? { ...call, voicemail_read_at: now } : call)),
      );
      apiClient.voicemail.markRead(id).then(reload, () => {});
    },
    async remove({ id, status }) {
      const isVoicemail = status === "voicemail";
      const sure = await confirmDelete({
        title: isVoicemail ? "Delete this voicemail?" : "Delete this call?",
        body: isVoicemail
          ? "The recording and transcription are removed. This cannot be undone."
          : "It is removed from the list, with its recording. This cannot be undone.",
        // Always ask, because the recording is deleted at Twilio, too.
        force: true,
      });
      if (!sure) return;
      try {
        await apiClient.voicemail.delete(id);
        change((calls) => calls.filter((call) => call.id !== id));
        toast("Call deleted.");
      } catch (failure) {
        toast.error(cleanErrorMessage(failure, "Delete failed"));
      }
      reload();
    },
  };
}
