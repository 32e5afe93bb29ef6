/** Operations that the account service answers as they are. */
import type { Forwarded } from "../../bridge/operation.ts";
import { type WorkerOptions, workerApi } from "../account/worker-api.ts";
import { resultOf } from "./result.ts";

type Handler = (...args: unknown[]) => Promise<unknown>;

export function forwardingHandler({ route, member, fallback }: Forwarded): Handler {
  const requestOf = readLine(route);
  const ask: Handler = async (...args) => {
    const reply = await workerApi<Record<string, unknown>>(...requestOf(args));
    return member ? reply[member] : reply;
  };
  return fallback === undefined
    ? ask
    : (...args) => resultOf(fallback, async () => (await ask(...args)) ?? {});
}

/** `PATCH /pipelines/:id {name}`, as told in `bridge/operation.ts`. */
function readLine(line: string): (args: unknown[]) => [path: string, options: WorkerOptions] {
  const parts = /^([A-Z]+) ([^ ?]+)(?:\?(\S+))?(?: \{(.*)\})?$/.exec(line);
  if (!parts) throw new Error(`No request can be made of "${line}".`);
  const method = parts[1] as NonNullable<WorkerOptions["method"]>;
  const segments = (parts[2] as string).split("/");
  const inQuery = parts[3]?.split("&") ?? [];
  const inBody = parts[4]?.split(", ") ?? [];
  const isWhole = inQuery.length + inBody.length === 0;

  return (given) => {
    const args = [...given];
    const fill = (segment: string) =>
      segment.startsWith(":") ? encodeURIComponent(String(args.shift())) : segment;
    const path = segments.map(fill).join("/");
    const named = (names: string[]) =>
      Object.fromEntries(names.map((name) => entryOf(name, args.shift())));
    const whole = (isWhole && (args.shift() as object | null | undefined)) || {};
    const readsQuery = method === "GET" || method === "DELETE";
    return [
      path,
      {
        method,
        query: { ...(readsQuery && whole), ...named(inQuery) } as WorkerOptions["query"],
        body: inBody.length > 0 ? named(inBody) : readsQuery ? undefined : whole,
      },
    ];
  };
}

const entryOf = (name: string, value: unknown): [name: string, value: unknown] =>
  name.endsWith("[]") ? [name.slice(0, -2), [value]] : [name, value];
