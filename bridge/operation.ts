/**
 * Declares the contract between page and main process. Each area declares its operations once:
 *
 *   export const tags = group("tags", {
 *     list: request<(entityType?: string) => Tag[]>(),
 *     usage: request<() => TagUsage[]>(),
 *   });
 *
 * The page's `api` and the types of the handlers in the main process are derived from that.
 */

import type { JsonText } from "./json-text.ts";

// biome-ignore lint/suspicious/noExplicitAny: operations may have any signature
type Signature = (...args: any[]) => unknown;

export interface Request<F extends Signature = Signature> {
  readonly channel: string;
  /** Changes the page's arguments before they are sent, for example to add defaults. */
  readonly fill?: (...args: Parameters<F>) => unknown[];
  /** Never set. It only carries the type of the function. */
  readonly signature?: F;
}

/**
 * An operation that the main process only forwards to the account service. It needs no handler, only the method and
 * path of the request. The second text names the field of the reply that the page gets. Without it, the page gets the
 * whole reply.
 *
 *   list: forward<(filter?: Filter) => Pipeline[]>("GET /pipelines", "pipelines"),
 *   rename: forward<(id: string, name: string) => Pipeline>("PATCH /pipelines/:id {name}", "pipeline"),
 *   events: forward<(from: string, to: string) => EventsReply>("GET /events?from&to"),
 *
 * The first arguments fill the path, the next ones the names behind it. `{add[]}` sends the argument as a list with one
 * entry. Without names, the next argument is the whole query of a GET or DELETE, or the whole body of other requests.
 */
export interface Forwarded<F extends Signature = Signature> extends Request<F> {
  readonly route: string;
  readonly member?: string;
  /** Makes the operation return errors instead of rejecting (`result.ts`). It is the text of errors that have none. */
  readonly fallback?: string;
}

interface ForwardOptions<F extends Signature> extends Options<F> {
  fallback?: string;
}
type ForwardLine<F extends Signature> =
  | [route: string, options?: ForwardOptions<F>]
  | [route: string, member: string, options?: ForwardOptions<F>];

export function forward<F extends Signature>(...line: ForwardLine<F>): Forwarded<F> {
  const [route, member] = line;
  const { fallback, ...options } = optionsIn<ForwardOptions<F>>(line);
  return {
    ...request(options),
    route,
    member: typeof member === "string" ? member : undefined,
    fallback,
  };
}

const optionsIn = <T>(line: unknown[]) =>
  (line.find((part) => typeof part === "object") ?? {}) as Partial<T>;

export type Operation = Request | Forwarded;
export interface Group {
  readonly [name: string]: Operation | Group;
}

interface Options<F extends Signature> {
  /** Without it, the channel is the group's prefix, a colon and the operation's name. */
  channel?: string;
  fill?: (...args: Parameters<F>) => unknown[];
}

export function request<F extends Signature>(options: Options<F> = {}): Request<F> {
  return { channel: options.channel ?? "", fill: options.fill };
}

export function orNull(values: unknown[], count: number): unknown[] {
  return Array.from({ length: count }, (_, i) => values[i] ?? null);
}

export function group<G extends Record<string, Operation>>(prefix: string, operations: G): G {
  const named = Object.entries(operations).map(([name, operation]) => [
    name,
    { ...operation, channel: operation.channel || `${prefix}:${name}` },
  ]);
  return Object.fromEntries(named) as G;
}

export function isOperation(entry: Operation | Group): entry is Operation {
  return typeof entry.channel === "string";
}

export type Api<T> = {
  [K in keyof T]: T[K] extends Request<infer F>
    ? (...args: Parameters<F>) => Promise<Awaited<ReturnType<F>>>
    : T[K] extends Group
      ? Api<T[K]>
      : never;
};

type Reply<F extends Signature> = ReturnType<F> | JsonText<ReturnType<F>>;

/** The handlers of a group. Nested groups have their own. */
export type Handlers<G> = {
  [K in keyof G as G[K] extends Forwarded<infer _>
    ? never
    : G[K] extends Request<infer _>
      ? K
      : never]: G[K] extends Request<infer F>
    ? (...args: Parameters<F>) => Promise<Reply<F>> | Reply<F>
    : never;
};
