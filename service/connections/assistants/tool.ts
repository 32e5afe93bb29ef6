/** What a tool of assistants is. */
import type { z } from "zod";
import type { Service } from "../../service.ts";
import type { Tx } from "../../store/account.ts";
import { unlocked } from "../../store/unlocked.ts";
import type { Assistant } from "./keys.ts";

export interface Work extends Assistant {
  service: Service;
}

export interface Tool {
  what: string;
  takes: z.ZodObject;
  /** It changes nothing. */
  reads?: true;
  /** The action behind it checks what it takes, which must not be read twice. */
  isChecked?: true;
  run(work: Work, fields: object): unknown;
}

export function tool<S extends z.ZodObject>(
  what: string,
  takes: S,
  run: (work: Work, fields: z.output<S>) => unknown,
): Tool {
  // They are checked before they come here.
  return { what, takes, run: (work, fields) => run(work, fields as z.output<S>) };
}

/** The transaction of an assistant: the log and the limits know it by `by`. */
export async function write<T>({ account, by }: Work, body: (tx: Tx) => T): Promise<T> {
  await unlocked(account);
  return account.write((tx) => body({ ...tx, by }));
}
