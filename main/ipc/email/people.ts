/** Adds people from the user's emails as contacts. */
import { emailPeople } from "../../../bridge/contract/import.ts";
import type { ImportContactsReply } from "../../../domain/api/import.ts";
import { splitFullName } from "../../../domain/names.ts";
import { workerApi } from "../../account/worker-api.ts";
import { type Endpoint, serve } from "../endpoint.ts";

const MAX_PEOPLE = 500;

export function registerEmailPeopleHandlers(endpoint: Endpoint): void {
  serve(endpoint, emailPeople, {
    async add(people) {
      if (!Array.isArray(people) || people.length === 0) {
        throw new Error("Pick at least one person.");
      }
      const rows = people
        .slice(0, MAX_PEOPLE)
        .map(({ email, name }) => ({
          ...splitFullName(typeof name === "string" ? name : ""),
          email: String(email ?? "").trim(),
          source: "Email",
        }))
        .filter((row) => row.email);
      const batch = { last: true, before: { handled: 0, skipped: 0, failed: 0 } };
      const { created, updated } = await workerApi<ImportContactsReply>("/import/contacts", {
        method: "POST",
        body: { rows, custom_name: "from email", batch },
      });
      const emails = rows.map((row) => row.email);
      const { linked } = await workerApi<{ linked: number }>("/import/email-people/link", {
        method: "POST",
        body: { emails },
      }).catch(() => ({ linked: 0 }));
      return { created, updated, linked };
    },
  });
}
