/**
 * Decides who can have an account. On a company's service, `HALVERY_SIGN_UP` lists addresses and domains. Without it,
 * anybody can sign up. On a user's own computer, only the program that started the service can create accounts,
 * because others can reach the service's port, too. The program shows the key that it gave to the service.
 */

import { timingSafeEqual } from "node:crypto";
import type { Context } from "hono";
import { PROGRAM_KEY_HEADER } from "../../../domain/api/identity.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { hashToken } from "../store/secrets.ts";
import { identityById } from "./directory.ts";

const NEW_ACCOUNT_MS = 7 * DAY_MS;

/** True if the request comes from the program that started the service. */
export function isProgram({ env }: Service, c: Context): boolean {
  const shown = c.req.header(PROGRAM_KEY_HEADER);
  if (!env.HALVERY_PROGRAM_KEY || !shown) return false;
  const [given, wanted] = [shown, env.HALVERY_PROGRAM_KEY].map((key) =>
    Buffer.from(hashToken(key)),
  );
  return timingSafeEqual(given as Buffer, wanted as Buffer);
}

export function assertMaySignUp(service: Service, c: Context, email: string): void {
  if (service.env.HALVERY_PROGRAM_KEY && !isProgram(service, c)) {
    throw refuse("FORBIDDEN", "New accounts on this computer are made in Halvery's own window.");
  }
  const allowed = allowedAddresses(service);
  const domain = email.slice(email.lastIndexOf("@"));
  if (allowed.length === 0 || allowed.includes(email) || allowed.includes(domain)) return;
  throw refuse(
    "FORBIDDEN",
    `${email} can't have an account here. Ask whoever runs this service to let you in.`,
  );
}

export const isOpenToAll = (service: Service): boolean =>
  !service.ownComputer && allowedAddresses(service).length === 0;

/**
 * True in the first days of an account that anybody could create. People who sign up to send spam in a company's name
 * do so at once.
 */
export function isStranger(service: Service, userId: string): boolean {
  const { created_at } = identityById(service.directory, userId);
  return isOpenToAll(service) && service.now().getTime() - Date.parse(created_at) < NEW_ACCOUNT_MS;
}

/** Returns the allowed addresses, and domains as "@shop.test". */
const allowedAddresses = ({ env }: Service): string[] =>
  (env.HALVERY_SIGN_UP ?? "")
    .toLowerCase()
    .split(/[\s,;]+/)
    .filter(Boolean)
    .map((name) => (name.includes("@") ? name : `@${name}`));
