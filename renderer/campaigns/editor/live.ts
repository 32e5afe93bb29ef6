/**
 * Reloads the numbers of a campaign while it is sent. A series or an ongoing campaign runs for days, so it is followed
 * only until it has its first recipients.
 */
import { useEffect, useRef, useState } from "react";
import type { Campaign } from "../../../domain/api/campaigns/campaigns.ts";
import { apiClient } from "../../api/client.ts";
import { usePoll } from "../../ui/use-poll.ts";

const POLL_MS = 5_000;
const SLOW_POLL_MS = 15_000;
const MANY_RECIPIENTS = 500;
const MAX_POLLING_MS = 15 * 60_000;

export function useLiveCounts(campaign: Campaign, onRead: (campaign: Campaign) => void) {
  const { id, status, enrolment_mode, send_mode, scheduled_at, totals } = campaign;
  const isLive = status === "sending" && enrolment_mode !== "ongoing" && send_mode !== "drip";
  const isBeginning = status === "sending" && totals.recipients === 0;
  const hasMany = totals.recipients > MANY_RECIPIENTS;
  const [polls, setPolls] = useState(0);
  const startedAt = useRef(0);
  useEffect(() => {
    startedAt.current = Date.now();
  }, [isLive, isBeginning, hasMany]);

  usePoll(
    async () => {
      const isDue = status === "scheduled" && scheduled_at;
      const since = Date.now() - (isDue ? Date.parse(scheduled_at) : startedAt.current);
      if (!(isLive || isBeginning || isDue) || since < 0 || since > MAX_POLLING_MS) return;
      const reply = await apiClient.campaigns.get(id).catch(() => null);
      if (!reply) return;
      onRead(reply.campaign);
      setPolls((count) => count + 1);
    },
    hasMany ? SLOW_POLL_MS : POLL_MS,
  );
  return { isLive, polls };
}
