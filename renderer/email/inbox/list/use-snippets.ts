/** Loads the beginning of the latest email for the conversations at the top of a view. */
import { useEffect, useState } from "react";
import type { EmailThread } from "../../../../bridge/contract/email.ts";
import { bridge } from "../../../api/forward.ts";
import { latestMessages } from "../actions.ts";

const MAX_SNIPPETS = 12;

/** Returns the snippets by message id. They are empty while they load. */
export function useSnippets(shown: readonly EmailThread[]): Record<string, string | undefined> {
  const [snippets, setSnippets] = useState<Record<string, string | undefined>>({});
  const missing = latestMessages(shown.slice(0, MAX_SNIPPETS)).filter((id) => !(id in snippets));
  const list = JSON.stringify(missing);
  useEffect(() => {
    const ids: string[] = JSON.parse(list);
    if (ids.length === 0) return;
    setSnippets((now) => ({ ...now, ...Object.fromEntries(ids.map((id) => [id, ""])) }));
    // Uses `bridge`, because `apiClient` would show the window as busy, and nobody waits for the snippets.
    bridge.email.snippets(ids).then(
      (reply) => setSnippets((now) => ({ ...now, ...reply.snippets })),
      () => {},
    );
  }, [list]);
  return snippets;
}
