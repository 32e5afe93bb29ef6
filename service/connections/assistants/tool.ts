/** The type of tools for assistants, and functions to create them. */
import type { z } from "zod";
import type { Service } from "../../core/service.ts";
import type { Account } from "../../core/store/account.ts";

export interface ToolContext {
  service: Service;
  /** Everything written through this account counts as done by the assistant, in the log and for the limits. */
  account: Account;
}

export interface Tool {
  what: string;
  /**
   * Refuses unknown fields. Otherwise a search by a wrong field would find everything, and a change would do nothing.
   */
  takes: z.ZodObject;
  /** The tool changes nothing. */
  reads?: true;
  /** The tool reaches people or moves money, so running it twice can't be undone. */
  sends?: true;
  /** The action behind the tool checks the fields itself, so it gets them as they came. */
  isChecked?: true;
  run(work: ToolContext, fields: object): unknown;
}

export function tool<S extends z.ZodObject>(
  what: string,
  takes: S,
  run: (work: ToolContext, fields: z.output<S>) => unknown,
): Tool {
  // `callTool` has checked the fields.
  return { what, takes: takes.strict(), run: (work, fields) => run(work, fields as z.output<S>) };
}

export const readingTool = <S extends z.ZodObject>(
  what: string,
  takes: S,
  read: (account: Account, query: z.output<S>) => unknown,
): Tool => ({ ...tool(what, takes, ({ account }, query) => read(account, query)), reads: true });

export const sendingTool = <S extends z.ZodObject>(
  what: string,
  takes: S,
  run: (work: ToolContext, fields: z.output<S>) => unknown,
): Tool => ({ ...tool(what, takes, run), sends: true });
