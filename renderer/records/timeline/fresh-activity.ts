/** Keeps the history on a record's page up to date while its user changes what belongs to it. */
import { useEffect, useRef } from "react";
import type { ActivityEntry } from "../../../domain/api/tags.ts";
import { apiClient } from "../../api/client.ts";
import { listCache } from "../../api/list-cache.ts";

type About = { contact_id: string } | { company_id: string };

/** Of the latest entries, as many as a page shows. */
export const activityOf = (about: About) => apiClient.activity.list({ ...about, limit: 60 });

/** Reads it again after each write to what lists show. */
export function useFreshActivity(about: About, show: (activity: ActivityEntry[]) => void): void {
  const latest = useRef({ about, show });
  latest.current = { about, show };
  useEffect(() => {
    function read() {
      activityOf(latest.current.about).then(
        (activity) => latest.current.show(activity),
        // What was there stays.
        () => {},
      );
    }
    const kinds = ["contacts", "companies", "deals", "tasks"] as const;
    const stops = kinds.map((kind) => listCache.onInvalidate(kind, read));
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
}
