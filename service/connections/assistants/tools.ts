/**
 * What assistants may do: each tool is a function that answers the page, too, with its checks. The protocol of assistants
 * and the description for other programs both follow from these.
 */
import { z } from "zod";
import type { RunSubject } from "../../../domain/api/workflows.ts";
import { type ActionName, act, schemaOf } from "../../actions.ts";
import { sendNow } from "../../campaigns/sending/control.ts";
import { name as named } from "../../http/read.ts";
import { refuse } from "../../refusal.ts";
import { countForHour } from "../../sending/gate.ts";
import { findOrCreateTag, linkTag } from "../../tags/tags.ts";
import { outcomeOf, runNow } from "../../workflows/starting.ts";
import { linkById, linkChanges, shownLink, updateLink } from "../incoming/links.ts";
import { READING } from "./reading.ts";
import { type Tool, tool, write } from "./tool.ts";

const id = z.string().max(100);

const acting = (name: ActionName, what: string): Tool => ({
  what,
  takes: schemaOf(name) as z.ZodObject,
  isChecked: true,
  run: (work, fields) => write(work, (tx) => act(tx, name, fields) ?? { ok: true }),
});

const changing = (name: ActionName, what: string): Tool => ({
  what: `${what} Only what is given changes; null clears a field.`,
  takes: (schemaOf(name) as z.ZodObject).omit({ before: true }).extend({ id }),
  isChecked: true,
  run(work, given) {
    const { id, ...fields } = given as { id?: unknown };
    return write(work, (tx) => act(tx, name, fields, id ? String(id) : undefined));
  },
});

const MOST_TAGGED = 500;
const MOST_RECIPIENTS = 50;

const tagging = (what: "applied" | "removed", words: string): Tool =>
  tool(
    `${words} up to ${MOST_TAGGED} contacts.`,
    z.object({
      tag_name: named(),
      contact_ids: z.array(id).min(1).max(MOST_TAGGED, `holds more than ${MOST_TAGGED} contacts`),
    }),
    (work, { tag_name, contact_ids }) =>
      write(work, (tx) => {
        const tag = findOrCreateTag(tx, tag_name);
        linkTag(tx, "contacts", contact_ids, tag.id, what, { source: work.by.name });
        return { ok: true };
      }),
  );

const email = acting(
  "email.send",
  `Sends an email from the user's mailbox to ${MOST_RECIPIENTS} people at most.`,
);

export const TOOLS: Record<string, Tool> = {
  ...READING,
  create_contact: acting("contact.create", "Adds a contact. Look first whether they are there."),
  update_contact: changing("contact.update", "Changes a contact."),
  create_company: acting("company.create", "Adds a company."),
  update_company: changing("company.update", "Changes a company."),
  create_deal: acting("deal.create", "Adds a deal; its value is in cents."),
  update_deal: changing("deal.update", "Changes a deal, or moves it to another stage."),
  create_task: acting("task.create", "Adds a task, an event or a meeting."),
  update_task: changing("task.update", "Changes a task; is_done ticks it off."),
  create_note: acting("note.create", "Adds a note to a contact, a company or a deal."),
  tag_contacts: tagging("applied", "Puts a tag on"),
  untag_contacts: tagging("removed", "Takes a tag off"),
  send_text: acting("text.send", "Sends a text from the user's number."),
  send_email: {
    ...email,
    run(work, fields) {
      const { to } = fields as { to?: unknown };
      if (Array.isArray(to) && to.length > MOST_RECIPIENTS) {
        throw refuse("INVALID_BODY", `One email goes to ${MOST_RECIPIENTS} people at most.`);
      }
      return email.run(work, fields);
    },
  },
  send_campaign: tool(
    "Starts a campaign that the user has prepared: it goes out to its whole audience.",
    z.object({ id }),
    async (work, { id }) => {
      await write(work, (tx) => countForHour(tx, "bulk send"));
      return sendNow(work.service, work.account, id);
    },
  ),
  run_workflow: tool(
    "Runs a workflow at once, about a contact or about nobody.",
    z.object({ id, contact_id: id.optional() }),
    async (work, { id, contact_id }) => {
      const subject: RunSubject = contact_id
        ? { entity_type: "contact", entity_id: contact_id }
        : {};
      const run = await write(work, (tx) => runNow(tx, id, subject));
      return outcomeOf(work.service, work.account, run);
    },
  ),
  limit_inbound_webhook: tool(
    "Says which addresses and ranges may post to an inbound webhook; an empty list lets everybody.",
    linkChanges.pick({ allowed_ips: true }).required().extend({ id }),
    (work, { id, allowed_ips }) =>
      write(work, (tx) => {
        updateLink(tx, id, { allowed_ips });
        return shownLink(linkById(tx, id));
      }),
  ),
};
