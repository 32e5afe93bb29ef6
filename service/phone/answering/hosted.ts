/** Remembers what Halvery has created in the user's Twilio account. */
import { createHash } from "node:crypto";
import type { Twilio } from "../../core/providers/twilio.ts";
import type { Account } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { clientName, type Rules } from "./rules.ts";

export interface Hosted {
  id: string;
  account_sid: string;
  service_sid: string;
  environment_sid: string;
  domain: string;
  function_version: string | null;
  /** The hash of the uploaded code. */
  code: string | null;
  /** JSON: the versions of uploaded files by name, also of those that only the function reads. */
  sounds: string;
  /** JSON: the hashes of the variables by name. */
  variables: string;
  application_sid: string | null;
  key_sid: string | null;
  key_secret: Uint8Array | null;
  asked_at: string | null;
  /** The address to which Twilio reports ended calls. Null while it doesn't. */
  home: string | null;
  created_at: string;
}

/** Returns undefined while no number takes calls. */
export function hostedFor(db: Db): Hosted | undefined {
  return db.get("SELECT * FROM twilio_functions");
}

export const addressOf = (twilio: Twilio, { domain }: Hosted, path: string) =>
  `${twilio.hosted(domain)}${path}`;

export const forgetHosted = (account: Account) =>
  account.write((tx) => tx.run("DELETE FROM twilio_functions"));

/** The user and other computers with Halvery recognize the service at Twilio by this beginning. */
const NAME_START = "halvery-calls-";
export const serviceName = (account: Account) => NAME_START + clientName(account).slice(-12);
export const isOfHalvery = (address: string): boolean => address.includes(`//${NAME_START}`);

/** Shows whether something has changed since it was uploaded. */
export const hashOf = (text: string) =>
  createHash("sha256").update(text).digest("hex").slice(0, 16);

/**
 * Returns whether the function has these rules. Ignores the receptionist's remaining time, which changes with each of
 * her calls.
 */
export function isUpToDate({ variables }: Hosted, wanted: Rules): boolean {
  const set: Record<string, string> = JSON.parse(variables);
  const names = new Set([...Object.keys(set), ...Object.keys(wanted.variables)]);
  names.delete("TIME_LEFT");
  return [...names].every((name) => set[name] === hashOf(wanted.variables[name] ?? ""));
}
