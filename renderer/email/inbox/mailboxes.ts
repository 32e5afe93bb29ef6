import { useEffect, useState } from "react";
import type { EmailAccount } from "../../../bridge/contract/email.ts";
import { apiClient } from "../../api/client.ts";
import { useLoad } from "../../ui/use-load.ts";
import { usePoll } from "../../ui/use-poll.ts";

const REFRESH_MS = 60_000;
const CHOSEN_KEY = "hv_v2_inbox_account";

export interface Mailboxes {
  all: EmailAccount[];
  /** The id of a mailbox, or empty for all mailboxes. */
  chosen: string;
  choose: (id: string) => void;
  reload: () => void;
}

export function useMailboxes(): Mailboxes {
  const load = useLoad(() => apiClient.email.mailboxes(), []);
  usePoll(load.reload, REFRESH_MS);
  const [chosen, setChosen] = useState(readChosen);
  const all = load.state === "loaded" ? load.value : [];
  function choose(id: string) {
    setChosen(id);
    try {
      localStorage.setItem(CHOSEN_KEY, id);
    } catch {
      // Next time, the inbox shows all mailboxes.
    }
  }
  const isGone = chosen !== "" && all.length > 0 && !all.some(({ id }) => id === chosen);
  useEffect(() => {
    if (isGone) choose("");
  });
  return { all, chosen, choose, reload: load.reload };
}

function readChosen(): string {
  try {
    return localStorage.getItem(CHOSEN_KEY) ?? "";
  } catch {
    return "";
  }
}
