/** What the latest e-mails say, for the conversations at the top of a view. */
import { useEffect, useState } from "react";
import type { EmailThread } from "../../../../bridge/contract/email.ts";
import { bridge } from "../../../api/forward.ts";
import { latestMessages } from "../actions.ts";

const MOST = 12;

/** By message id; empty until it is known. */
export function useSnippets(shown: readonly EmailThread[]): Record<string, string | undefined> {
  const [snippets, setSnippets] = useState<Record<string, string | undefined>>({});
  const missing = latestMessages(shown.slice(0, MOST)).filter((id) => !(id in snippets));
  const list = JSON.stringify(missing);
  useEffect(() => {
    const ids: string[] = JSON.parse(list);
    if (ids.length === 0) return;
    setSnippets((now) => ({ ...now, ...Object.fromEntries(ids.map((id) => [id, ""])) }));
    // Nobody waits for them, so they don't count as work of the window.
    bridge.email.snippets(ids).then(
      (reply) => setSnippets((now) => ({ ...now, ...reply.snippets })),
      () => {},
    );
  }, [list]);
  return snippets;
}
