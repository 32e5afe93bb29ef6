import { setImmediate } from "node:timers/promises";
import type { Service } from "../service.ts";
import { identityByEmail } from "./directory.ts";
import { NOBODYS_PASSWORD } from "./passwords.ts";
import { endSessions } from "./sessions.ts";

/** Saves another password while a sign-in is under way whose password is still being checked. */
export async function changeDuringSignIn(service: Service, email: string): Promise<void> {
  const { directory } = service;
  while (!directory.get("SELECT 1 FROM tries WHERE what = ?", `login:${email}`)) {
    await setImmediate();
  }
  const { id = "" } = identityByEmail(directory, email) ?? {};
  await endSessions(service, id, {
    change: () => directory.run("UPDATE identities SET password_hash = ?", NOBODYS_PASSWORD),
  });
}
