/** Handles operations that are only forwarded to the account service. */
import type { Forwarded } from "../../bridge/operation.ts";
import { type WorkerOptions, workerApi } from "../account/worker-api.ts";
import { resultOf } from "./result.ts";

type Handler = (...args: unknown[]) => Promise<unknown>;

export function forwardingHandler({ route, member, fallback }: Forwarded): Handler {
  const toRequest = parseRoute(route);
  const forward: Handler = async (...args) => {
    const reply = await workerApi<Record<string, unknown>>(...toRequest(args));
    return member ? reply[member] : reply;
  };
  return fallback === undefined
    ? forward
    : (...args) => resultOf(fallback, async () => (await forward(...args)) ?? {});
}

/** `bridge/operation.ts` explains the format. */
function parseRoute(line: string): (args: unknown[]) => [path: string, options: WorkerOptions] {
  const parts = /^([A-Z]+) ([^ ?]+)(?:\?(\S+))?(?: \{(.*)\})?$/.exec(line);
  if (!parts) throw new Error(`No request can be made of "${line}".`);
  const method = parts[1] as NonNullable<WorkerOptions["method"]>;
  const segments = (parts[2] as string).split("/");
  const queryNames = parts[3]?.split("&") ?? [];
  const bodyNames = parts[4]?.split(", ") ?? [];
  const hasNoNames = queryNames.length + bodyNames.length === 0;

  return (input) => {
    const args = [...input];
    const fill = (segment: string) =>
      segment.startsWith(":") ? encodeURIComponent(String(args.shift())) : segment;
    const path = segments.map(fill).join("/");
    const takeNamed = (names: string[]) =>
      Object.fromEntries(names.map((name) => entryOf(name, args.shift())));
    const wholeInput = (hasNoNames && (args.shift() as object | null | undefined)) || {};
    const readsQuery = method === "GET" || method === "DELETE";
    return [
      path,
      {
        method,
        query: {
          ...(readsQuery && wholeInput),
          ...takeNamed(queryNames),
        } as WorkerOptions["query"],
        body: bodyNames.length > 0 ? takeNamed(bodyNames) : readsQuery ? undefined : wholeInput,
      },
    ];
  };
}

const entryOf = (name: string, value: unknown): [name: string, value: unknown] =>
  name.endsWith("[]") ? [name.slice(0, -2), [value]] : [name, value];
