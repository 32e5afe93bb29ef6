/** People in the user's mail who are no contacts yet. */
import { emailPeople } from "../../../bridge/contract/import.ts";
import type { ImportContactsReply } from "../../../domain/api/import.ts";
import { workerApi } from "../../account/worker-api.ts";
import { type Endpoint, serve } from "../endpoint.ts";

const MOST_PEOPLE = 500;

export function registerEmailPeopleHandlers(endpoint: Endpoint): void {
  serve(endpoint, emailPeople, {
    async add(people) {
      if (!Array.isArray(people) || people.length === 0) {
        throw new Error("Pick at least one person.");
      }
      const rows = people
        .slice(0, MOST_PEOPLE)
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

/** "Lovelace, Ada" and "Ada Lovelace" are the same name. */
function splitFullName(name: string): { first_name: string | null; last_name: string | null } {
  const text = name.trim();
  const turned = /^([^,]+),\s*(\S.*)$/s.exec(text);
  if (turned)
    return { first_name: turned[2]?.trim() ?? null, last_name: turned[1]?.trim() ?? null };
  const [, first = null, rest = ""] = /^(\S+)\s*(.*)$/s.exec(text) ?? [];
  return { first_name: first, last_name: rest || null };
}
