/** The endpoints of contacts. */
import { z } from "zod";
import type { ContactReply } from "../../domain/api/contacts.ts";
import type { Area } from "../area.ts";
import { readBody, text } from "../http/read.ts";
import { deleteRecords } from "../records/lifecycle.ts";
import { contactById, contactKind, createContact, updateContact } from "./contacts.ts";
import { contactAccess, contactSteps } from "./schema.ts";

const field = text(2_000).nullish();

const contactFields = z.object({
  first_name: field,
  last_name: field,
  email: field,
  phone: field,
  phone_secondary: field,
  primary_phone: z.enum(["phone", "phone_secondary"]).nullish(),
  preferred_twilio_number_id: field,
  company_id: field,
  position: field,
  city: field,
  source: field,
  notes: text(200_000).nullish(),
  avatar_color: field,
  ilvy_briefing: text().nullish(),
  status_id: field,
  custom_fields: z.record(z.string(), text().nullable()).optional(),
});

export const contacts: Area = {
  steps: contactSteps,
  access: contactAccess,
  routes(app) {
    app.post("/contacts", async (c) => {
      const fields = await readBody(c, contactFields);
      const contact = c.var.account.write((tx) => createContact(tx, fields));
      return c.json({ contact } satisfies ContactReply, 201);
    });

    app.get("/contacts/:id", (c) =>
      c.json({ contact: contactById(c.var.account, c.req.param("id")) } satisfies ContactReply),
    );

    app.patch("/contacts/:id", async (c) => {
      const patch = await readBody(c, contactFields);
      const contact = c.var.account.write((tx) => updateContact(tx, c.req.param("id"), patch));
      return c.json({ contact } satisfies ContactReply);
    });

    app.delete("/contacts", async (c) => {
      const { ids } = await readBody(c, z.object({ ids: z.array(text(100)).max(1_000) }));
      return c.json(c.var.account.write((tx) => deleteRecords(tx, contactKind, ids)));
    });
  },
};
