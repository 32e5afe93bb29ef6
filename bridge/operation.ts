/**
 * How the contract between page and main process is written down. An area declares its operations once:
 *
 *   export const tags = group("tags", {
 *     list: request<(entityType?: string) => Tag[]>(),
 *     usage: request<() => TagUsage[]>(),
 *   });
 *
 * The page's `api`, the handlers of the main process and their types all follow from that.
 */

import type { JsonText } from "./json-text.ts";

// biome-ignore lint/suspicious/noExplicitAny: the one place that must accept every signature
type Signature = (...args: any[]) => unknown;

export interface Request<F extends Signature = Signature> {
  readonly channel: string;
  /** What the page sends in place of the arguments given, for operations that fill in values. */
  readonly fill?: (...args: Parameters<F>) => unknown[];
  /** Never set; carries the signature for the type checker. */
  readonly signature?: F;
}

/**
 * An operation that the main process only passes on to the account service. It has no handler: its one line says the
 * method and the path, and the member of the reply that is handed on, where that isn't all of it.
 *
 *   list: passed<(filter?: Filter) => Pipeline[]>("GET /pipelines", "pipelines"),
 *   rename: passed<(id: string, name: string) => Pipeline>("PATCH /pipelines/:id {name}", "pipeline"),
 *   events: passed<(from: string, to: string) => EventsReply>("GET /events?from&to"),
 *
 * The arguments fill the path first, then what is named behind it; `{add[]}` makes a list of the one given. Where nothing
 * is named, the next one is the whole query of a GET or DELETE, or else the whole body.
 */
export interface Passed<F extends Signature = Signature> extends Request<F> {
  readonly passes: string;
  readonly member?: string;
  /** Failures are answered in the reply (`result.ts`); this stands in for a missing message. */
  readonly fallback?: string;
}

interface PassedOptions<F extends Signature> extends Options<F> {
  fallback?: string;
}
type PassedLine<F extends Signature> =
  | [passes: string, options?: PassedOptions<F>]
  | [passes: string, member: string, options?: PassedOptions<F>];

export function passed<F extends Signature>(...line: PassedLine<F>): Passed<F> {
  const [passes, member] = line;
  const { fallback, ...options } = optionsIn<PassedOptions<F>>(line);
  return {
    ...request(options),
    passes,
    member: typeof member === "string" ? member : undefined,
    fallback,
  };
}

const optionsIn = <T>(line: unknown[]) =>
  (line.find((part) => typeof part === "object") ?? {}) as Partial<T>;

export type Operation = Request | Passed;
export interface Group {
  readonly [name: string]: Operation | Group;
}

interface Options<F extends Signature> {
  /** The channel, where it isn't the group's prefix, a colon and the operation's name. */
  channel?: string;
  fill?: (...args: Parameters<F>) => unknown[];
}

export function request<F extends Signature>(options: Options<F> = {}): Request<F> {
  return { channel: options.channel ?? "", fill: options.fill };
}

/** The first `count` values, each null where it wasn't given. */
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

/** What the page sees of a tree: one asynchronous function for each operation. */
export type Api<T> = {
  [K in keyof T]: T[K] extends Request<infer F>
    ? (...args: Parameters<F>) => Promise<Awaited<ReturnType<F>>>
    : T[K] extends Group
      ? Api<T[K]>
      : never;
};

type Reply<F extends Signature> = ReturnType<F> | JsonText<ReturnType<F>>;

/** What the main process has to provide for a group; nested groups are served by themselves. */
export type Handlers<G> = {
  [K in keyof G as G[K] extends Passed<infer _>
    ? never
    : G[K] extends Request<infer _>
      ? K
      : never]: G[K] extends Request<infer F>
    ? (...args: Parameters<F>) => Promise<Reply<F>> | Reply<F>
    : never;
};
