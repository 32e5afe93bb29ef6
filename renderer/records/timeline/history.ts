/**
 * The history of a record's page: recent activity and calls, newest first. Loads older entries on demand, and new ones
 * after each change.
 */
import { useEffect, useRef, useState } from "react";
import type { CallRecord } from "../../../domain/api/phone/calls.ts";
import type { ActivityEntry } from "../../../domain/api/tags.ts";
import { apiClient } from "../../api/client.ts";
import { listCache } from "../../api/list-cache.ts";
import { parseTimestamp } from "../../ui/dates.ts";
import type { Load } from "../../ui/use-load.ts";
import { appendPage, type More, refreshFirstPage, useNextPage } from "../list/more.tsx";

type About = { contact_id: string } | { company_id: string };

interface Past {
  activity: ActivityEntry[];
  /** Only for contacts. */
  calls?: CallRecord[];
}

export interface EarlierHistory extends More {
  /** Milliseconds. Older entries may be missing. */
  since: number;
}

const FIRST_PAGE = { activity: 60, calls: 50 };
const PAGE_SIZE = 200;

export const latestActivity = (about: About) =>
  apiClient.activity.list({ ...about, limit: FIRST_PAGE.activity });
export const latestCalls = (contactId: string) =>
  apiClient.voice.callsForContact(contactId, FIRST_PAGE.calls);

/** Pass it to `useLoad` as `join`, so that a reload keeps the older entries. */
export function keepEarlier<Value extends Past>(fresh: Value, shown: Past): Value {
  const { activity, calls } = fresh;
  return {
    ...fresh,
    activity: refreshFirstPage(activity, shown.activity, activity.length >= FIRST_PAGE.activity),
    ...(calls && {
      calls: refreshFirstPage(calls, shown.calls ?? [], calls.length >= FIRST_PAGE.calls),
    }),
  };
}

/** Returns how to load older entries, or null if all are loaded. */
export function useEarlierHistory<Value extends Past>(
  about: About,
  load: Load<Value>,
): EarlierHistory | null {
  useFreshActivity(about, load);
  /** The ids of the oldest entry and call, once they are loaded. */
  const [oldestIds, setOldestIds] = useState<{ activity?: string; calls?: string }>({});
  const { activity, calls = [] } = load.state === "loaded" ? load.value : NOTHING;
  const hasMore = {
    activity: activity.length >= FIRST_PAGE.activity && activity.at(-1)?.id !== oldestIds.activity,
    calls: calls.length >= FIRST_PAGE.calls && calls.at(-1)?.id !== oldestIds.calls,
  };
  const more = useNextPage(load, async () => {
    const [olderActivity, olderCalls] = await Promise.all([
      hasMore.activity
        ? apiClient.activity.list({ ...about, limit: PAGE_SIZE, offset: activity.length })
        : [],
      hasMore.calls && "contact_id" in about ? earlierCalls(about.contact_id, calls.length) : [],
    ]);
    setOldestIds({
      activity:
        olderActivity.length < PAGE_SIZE ? [...activity, ...olderActivity].at(-1)?.id : undefined,
      calls: olderCalls.length < PAGE_SIZE ? [...calls, ...olderCalls].at(-1)?.id : undefined,
    });
    return (now) => ({
      ...now,
      activity: appendPage(now.activity, olderActivity),
      ...(now.calls && { calls: appendPage(now.calls, olderCalls) }),
    });
  });
  const since = Math.max(
    hasMore.activity ? timeOf(activity.at(-1)?.occurred_at) : 0,
    hasMore.calls ? timeOf(calls.at(-1)?.started_at) : 0,
  );
  return since > 0 ? { ...more, since } : null;
}

const NOTHING: Past = { activity: [] };

const earlierCalls = async (contactId: string, offset: number) =>
  (await apiClient.voice.callsPage({ contactId, limit: PAGE_SIZE, offset })).calls;

const timeOf = (stored: string | null | undefined) => parseTimestamp(stored) ?? 0;

/** Loads the newest entries again after each change of a record. */
function useFreshActivity<Value extends Past>(about: About, load: Load<Value>): void {
  const latest = useRef({ about, load });
  latest.current = { about, load };
  useEffect(() => {
    async function read() {
      // If loading fails, keep the old entries.
      const activity = await latestActivity(latest.current.about).catch(() => null);
      const { load } = latest.current;
      if (activity && load.state === "loaded") {
        load.change((now) => keepEarlier({ ...now, activity }, now));
      }
    }
    const kinds = ["contacts", "companies", "deals", "tasks"] as const;
    const stops = kinds.map((kind) => listCache.onInvalidate(kind, read));
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
}
