/**
 * What a record's page tells of its past: the latest first, more as somebody asks for it, and what its user has just done.
 */
import { useEffect, useRef, useState } from "react";
import type { CallRecord } from "../../../domain/api/phone/calls.ts";
import type { ActivityEntry } from "../../../domain/api/tags.ts";
import { apiClient } from "../../api/client.ts";
import { listCache } from "../../api/list-cache.ts";
import { parseTimestamp } from "../../ui/dates.ts";
import type { Load } from "../../ui/use-load.ts";
import { joined, type More, renewed, useMore } from "../list/more.tsx";

type About = { contact_id: string } | { company_id: string };

interface Past {
  activity: ActivityEntry[];
  /** Of a contact. */
  calls?: CallRecord[];
}

export interface Earlier extends More {
  /** In milliseconds. Before that, something may be missing. */
  since: number;
}

const AT_FIRST = { activity: 60, calls: 50 };
const PAGE = 200;

export const latestActivity = (about: About) =>
  apiClient.activity.list({ ...about, limit: AT_FIRST.activity });
export const latestCalls = (contactId: string) =>
  apiClient.voice.callsForContact(contactId, AT_FIRST.calls);

/** For `join` of the page's load: whoever has gone far back stays there. */
export function withEarlier<Value extends Past>(fresh: Value, shown: Past): Value {
  const { activity, calls } = fresh;
  return {
    ...fresh,
    activity: renewed(activity, shown.activity, activity.length >= AT_FIRST.activity),
    ...(calls && { calls: renewed(calls, shown.calls ?? [], calls.length >= AT_FIRST.calls) }),
  };
}

/** Answers the way further back, or null where all is there. */
export function useHistory<Value extends Past>(about: About, load: Load<Value>): Earlier | null {
  useFreshActivity(about, load);
  /** The very first entry and call, once they are known. */
  const [first, setFirst] = useState<{ activity?: string; calls?: string }>({});
  const { activity, calls = [] } = load.state === "loaded" ? load.value : NOTHING;
  const hasMore = {
    activity: activity.length >= AT_FIRST.activity && activity.at(-1)?.id !== first.activity,
    calls: calls.length >= AT_FIRST.calls && calls.at(-1)?.id !== first.calls,
  };
  const more = useMore(load, async () => {
    const [entries, rung] = await Promise.all([
      hasMore.activity
        ? apiClient.activity.list({ ...about, limit: PAGE, offset: activity.length })
        : [],
      hasMore.calls && "contact_id" in about ? earlierCalls(about.contact_id, calls.length) : [],
    ]);
    setFirst({
      activity: entries.length < PAGE ? [...activity, ...entries].at(-1)?.id : undefined,
      calls: rung.length < PAGE ? [...calls, ...rung].at(-1)?.id : undefined,
    });
    return (now) => ({
      ...now,
      activity: joined(now.activity, entries),
      ...(now.calls && { calls: joined(now.calls, rung) }),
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
  (await apiClient.voice.callsPage({ contactId, limit: PAGE, offset })).calls;

const timeOf = (stored: string | null | undefined) => parseTimestamp(stored) ?? 0;

/** Reads the latest again after each write to what lists show. */
function useFreshActivity<Value extends Past>(about: About, load: Load<Value>): void {
  const latest = useRef({ about, load });
  latest.current = { about, load };
  useEffect(() => {
    async function read() {
      // When it can't be read, what was there stays.
      const activity = await latestActivity(latest.current.about).catch(() => null);
      const { load } = latest.current;
      if (activity && load.state === "loaded") {
        load.change((now) => withEarlier({ ...now, activity }, now));
      }
    }
    const kinds = ["contacts", "companies", "deals", "tasks"] as const;
    const stops = kinds.map((kind) => listCache.onInvalidate(kind, read));
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
}
