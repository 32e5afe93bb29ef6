/** What a tool of assistants is. */
import type { z } from "zod";
import type { Service } from "../../ground/service.ts";
import type { Account } from "../../ground/store/account.ts";

export interface Work {
  service: Service;
  /** What is written in it is the assistant's: the log and the limits know. */
  account: Account;
}

export interface Tool {
  what: string;
  /** Strict: a search by a word that isn't read would find everything, and a change would do nothing. */
  takes: z.ZodObject;
  /** It changes nothing. */
  reads?: true;
  /** It reaches people or is money: done twice, it can't be taken back. */
  sends?: true;
  /** The action behind it reads what it takes by itself, and gets it as it came. */
  isChecked?: true;
  run(work: Work, fields: object): unknown;
}

export function tool<S extends z.ZodObject>(
  what: string,
  takes: S,
  run: (work: Work, fields: z.output<S>) => unknown,
): Tool {
  // They are checked before they come here.
  return { what, takes: takes.strict(), run: (work, fields) => run(work, fields as z.output<S>) };
}

export const reading = <S extends z.ZodObject>(
  what: string,
  takes: S,
  read: (account: Account, query: z.output<S>) => unknown,
): Tool => ({ ...tool(what, takes, ({ account }, query) => read(account, query)), reads: true });

export const sending = <S extends z.ZodObject>(
  what: string,
  takes: S,
  run: (work: Work, fields: z.output<S>) => unknown,
): Tool => ({ ...tool(what, takes, run), sends: true });
