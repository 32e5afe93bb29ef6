/**
 * The interface in an ordinary browser: a bridge of the same shape that answers with example data. What is written is
 * accepted and forgotten. Groups without a line here fail when they are called, as any call can.
 */
import { type Bridge, contract } from "../../../bridge/contract/index.ts";
import { type Group, isOperation } from "../../../bridge/operation.ts";
import { answers } from "./answers.ts";

export function installPreviewApi(): void {
  window.api ??= answering(contract, answers) as Bridge;
}

/** Operations without an answer of their own answer nothing, or an empty list. */
function answering(tree: Group, known: object): object {
  const entries = Object.entries(tree).flatMap(([name, entry]): [string, unknown][] => {
    const answer = (known as Record<string, unknown>)[name];
    if (!isOperation(entry)) return answer ? [[name, answering(entry, answer)]] : [];
    if (typeof answer === "function")
      return [[name, async (...args: unknown[]) => answer(...args)]];
    return [[name, async () => (name.startsWith("list") ? [] : undefined)]];
  });
  return Object.fromEntries(entries);
}
