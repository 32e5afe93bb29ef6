/** Turns the contract's operations into functions that call the page's bridge. */
import type { Bridge } from "../../bridge/contract/index.ts";
import { contract } from "../../bridge/contract/index.ts";
import { type Group, isOperation } from "../../bridge/operation.ts";
import { eventsWithWholeDays, withWholeDays } from "./whole-days.ts";

type Call = (...args: unknown[]) => unknown;

/** Looks up `window.api` on each call, because the preview sets its own after the modules are loaded. */
const operations = forward(contract, () => window.api) as Bridge;
export const bridge: Bridge = {
  ...operations,
  tasks: withWholeDays(operations.tasks),
  googleCalendar: {
    ...operations.googleCalendar,
    events: eventsWithWholeDays(operations.googleCalendar.events),
  },
};

function forward(tree: Group, owner: () => unknown): object {
  const entries = Object.entries(tree).map(([name, entry]) => {
    const member = () => (owner() as Record<string, unknown> | undefined)?.[name];
    if (!isOperation(entry)) return [name, forward(entry, member)];
    const call: Call = async (...args) => {
      const operation = member() as Call | undefined;
      if (!operation) throw new Error("This isn't available here.");
      return operation(...args);
    };
    return [name, call];
  });
  return Object.fromEntries(entries);
}
