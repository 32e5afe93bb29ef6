/**
 * Follows a campaign while it goes out. A series or one that never ends would be followed for days, so only until it
 * has its first recipients.
 */
import { useEffect, useRef, useState } from "react";
import type { Campaign } from "../../../domain/api/campaigns/campaigns.ts";
import { apiClient } from "../../api/client.ts";
import { usePoll } from "../../ui/use-poll.ts";

const OFTEN = 5_000;
const RARELY = 15_000;
const MANY = 500;
const LONGEST = 15 * 60_000;

export function useLiveCounts(campaign: Campaign, onRead: (campaign: Campaign) => void) {
  const { id, status, enrolment_mode, send_mode, scheduled_at, totals } = campaign;
  const isLive = status === "sending" && enrolment_mode !== "ongoing" && send_mode !== "drip";
  const isBeginning = status === "sending" && totals.recipients === 0;
  const hasMany = totals.recipients > MANY;
  const [polls, setPolls] = useState(0);
  const began = useRef(0);
  useEffect(() => {
    began.current = Date.now();
  }, [isLive, isBeginning, hasMany]);

  usePoll(
    async () => {
      const isDue = status === "scheduled" && scheduled_at;
      const since = Date.now() - (isDue ? Date.parse(scheduled_at) : began.current);
      if (!(isLive || isBeginning || isDue) || since < 0 || since > LONGEST) return;
      const reply = await apiClient.campaigns.get(id).catch(() => null);
      if (!reply) return;
      onRead(reply.campaign);
      setPolls((count) => count + 1);
    },
    hasMany ? RARELY : OFTEN,
  );
  return { isLive, polls };
}
