/**
 * Shows the interface in an ordinary browser. It replaces the bridge by one that returns example data, and accepts
 * changes without saving them. Calls to groups without an entry in `replies.ts` fail.
 */
import { type Bridge, contract } from "../../../bridge/contract/index.ts";
import { type Group, isOperation } from "../../../bridge/operation.ts";
import { replies } from "./replies.ts";

export function installPreviewApi(): void {
  window.api ??= toBridge(contract, replies) as Bridge;
}

/** An operation without a reply returns undefined, or an empty list if its name begins with "list". */
function toBridge(tree: Group, group: object): object {
  const entries = Object.entries(tree).flatMap(([name, entry]): [string, unknown][] => {
    const reply = (group as Record<string, unknown>)[name];
    if (!isOperation(entry)) return reply ? [[name, toBridge(entry, reply)]] : [];
    if (typeof reply === "function") return [[name, async (...args: unknown[]) => reply(...args)]];
    return [[name, async () => (name.startsWith("list") ? [] : undefined)]];
  });
  return Object.fromEntries(entries);
}
