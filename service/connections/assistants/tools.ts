/**
 * What assistants may do: look things up, act as all others do that aren't the page (`actions.ts`), and some things
 * more. The protocol of assistants and the description for other programs both follow from these.
 */
import { z } from "zod";
import type { RunSubject } from "../../../domain/api/workflows.ts";
import { ACTION_NAMES, type ActionName, act, describeAction } from "../../actions.ts";
import { sendNow } from "../../campaigns/sending/control.ts";
import { countForHour } from "../../sending/gate.ts";
import { outcomeOf, runNow } from "../../workflows/starting.ts";
import { linkById, linkChanges, shownLink, updateLink } from "../incoming/links.ts";
import { READING } from "./reading.ts";
import { type Tool, tool, write } from "./tool.ts";

const id = z.string().max(100);

function toolOf(name: ActionName): [name: string, tool: Tool] {
  const { what, takes, changes } = describeAction(name);
  const [noun, verb] = name.split(".");
  const acting: Tool = {
    what: changes ? `${what} Only what is given changes; null clears a field.` : what,
    takes: changes ? takes.extend({ id }) : takes,
    isChecked: true,
    run(work, given) {
      const { id, ...fields } = given as { id?: unknown };
      return write(
        work,
        (tx) => act(tx, name, fields, id ? String(id) : undefined) ?? { ok: true },
      );
    },
  };
  return [`${verb}_${noun}`, acting];
}

export const TOOLS: Record<string, Tool> = {
  ...READING,
  ...Object.fromEntries(ACTION_NAMES.map(toolOf)),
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
