/** Who may sign in: accounts, passwords and sessions. */
import { z } from "zod";
import type { Area } from "../area.ts";
import { readBody, text } from "../http/read.ts";
import { refuse } from "../http/refusal.ts";
import { createIdentity } from "./accounts.ts";
import type { Identity } from "./directory.ts";
import { isPassword } from "./passwords.ts";
import { startSession } from "./sessions.ts";

const email = text(254)
  .trim()
  .toLowerCase()
  .regex(/^[^\s@]+@[^\s@]+\.[^\s@]+$/, "is not an e-mail address");

export const identity: Area = {
  publicRoutes(app, service) {
    const { directory } = service;

    app.post("/signup", async (c) => {
      const fields = await readBody(
        c,
        z.object({ email, password: text(1000).min(8), display_name: text(200).nullish() }),
      );
      const user = await createIdentity(service, fields);
      const token = await startSession(directory, user.id, null, service.now());
      return c.json({ ok: true, user, token, message: null });
    });

    app.post("/login", async (c) => {
      const fields = await readBody(c, z.object({ email, password: text(1000) }));
      const known = directory.get<Identity>(
        "SELECT * FROM identities WHERE email = ?",
        fields.email,
      );
      if (!known?.password_hash || !(await isPassword(fields.password, known.password_hash))) {
        throw refuse("INVALID_CREDENTIALS", "Wrong email or password.");
      }
      const token = await startSession(directory, known.id, null, service.now());
      return c.json({ token, user: { id: known.id, email: known.email } });
    });
  },
};
