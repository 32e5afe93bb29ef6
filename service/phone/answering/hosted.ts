/** What of ours is in the user's Twilio account, as far as it is remembered here. */
import { createHash } from "node:crypto";
import type { Twilio } from "../../ground/providers/twilio.ts";
import type { Account } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { clientName, type Rules } from "./rules.ts";

export interface Hosted {
  id: string;
  account_sid: string;
  service_sid: string;
  environment_sid: string;
  domain: string;
  function_version: string | null;
  /** What was uploaded, in short. */
  code: string | null;
  /** JSON: versions by file, with those that only the function reads. */
  sounds: string;
  /** JSON: what was set last, in short, by name. */
  variables: string;
  application_sid: string | null;
  key_sid: string | null;
  key_secret: Uint8Array | null;
  asked_at: string | null;
  /** Where Twilio tells that a call has ended; null while it doesn't. */
  home: string | null;
  created_at: string;
}

/** Nothing while no number takes calls. */
export function hostedFor(db: Db): Hosted | undefined {
  return db.get("SELECT * FROM twilio_functions");
}

export const addressOf = (twilio: Twilio, { domain }: Hosted, path: string) =>
  `${twilio.hosted(domain)}${path}`;

export const forgetHosted = (account: Account) =>
  account.write((tx) => tx.run("DELETE FROM twilio_functions"));

/** By which what is there is known to the user, and to other computers with Halvery. */
const NAMED = "halvery-calls-";
export const serviceName = (account: Account) => NAMED + clientName(account).slice(-12);
export const isOfHalvery = (address: string): boolean => address.includes(`//${NAMED}`);

/** By which it is known whether something is still as it was put there. */
export const inShort = (text: string) =>
  createHash("sha256").update(text).digest("hex").slice(0, 16);

/** Whether the function goes by these. How long the receptionist may talk doesn't count: it changes with each of her calls. */
export function isUpToDate({ variables }: Hosted, wanted: Rules): boolean {
  const set: Record<string, string> = JSON.parse(variables);
  const names = new Set([...Object.keys(set), ...Object.keys(wanted.variables)]);
  names.delete("TIME_LEFT");
  return [...names].every((name) => set[name] === inShort(wanted.variables[name] ?? ""));
}
