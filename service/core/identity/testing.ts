import { setImmediate } from "node:timers/promises";
import type { Service } from "../service.ts";
import { identityByEmail } from "./directory.ts";
import { NOBODYS_PASSWORD } from "./passwords.ts";
import { endSessions } from "./sessions.ts";

/** Changes the password while a sign-in with the old one is being checked. */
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
