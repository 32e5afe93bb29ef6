/** All tools of assistants. `actions.ts` has those that workflows and webhooks use too. */
import { z } from "zod";
import type { RunSubject } from "../../../domain/api/workflows.ts";
import { ACTION_NAMES, type ActionName, act, describeAction } from "../../actions.ts";
import { sendNow } from "../../campaigns/sending/control.ts";
import { countForHour } from "../../sending/gate.ts";
import { runNow, waitForOutcome } from "../../workflows/starting.ts";
import { linkById, linkChanges, toInboundWebhook, updateLink } from "../incoming/links.ts";
import { BILLING_TOOLS } from "./billing-tools.ts";
import { REACHING_TOOLS } from "./reaching-tools.ts";
import { READING_TOOLS } from "./reading-tools.ts";
import { sendingTool, type Tool, tool } from "./tool.ts";

const id = z.string().max(100);

function toolOf(name: ActionName): [name: string, tool: Tool] {
  const { what, takes, changes, sends } = describeAction(name);
  const [noun, verb] = name.split(".");
  const acting: Tool = {
    what,
    sends,
    takes: (changes ? takes.safeExtend({ id }) : takes).strict(),
    isChecked: true,
    run({ account }, given) {
      const { id, ...fields } = given as { id?: unknown };
      const made = account.write((tx) => act(tx, name, fields, id ? String(id) : undefined));
      return typeof made === "string" ? { id: made } : (made ?? { ok: true });
    },
  };
  return [`${verb}_${noun}`, acting];
}

export const TOOLS: Record<string, Tool> = {
  ...READING_TOOLS,
  ...Object.fromEntries(ACTION_NAMES.map(toolOf)),
  ...BILLING_TOOLS,
  ...REACHING_TOOLS,
  send_campaign: sendingTool(
    "Starts a campaign that the user has prepared: it goes out to its whole audience.",
    z.object({ id }),
    ({ service, account }, { id }) => {
      account.write((tx) => countForHour(tx, "bulk send"));
      return sendNow(service, account, id);
    },
  ),
  run_workflow: sendingTool(
    "Runs a workflow at once, about a contact or about nobody. It may write to people.",
    z.object({ id, contact_id: id.optional() }),
    ({ service, account }, { id, contact_id }) => {
      const subject: RunSubject = contact_id
        ? { entity_type: "contact", entity_id: contact_id }
        : {};
      const run = account.write((tx) => runNow(tx, id, subject));
      return waitForOutcome(service, account, run);
    },
  ),
  limit_inbound_webhook: tool(
    "Says which addresses and ranges may post to an inbound webhook; an empty list lets everybody.",
    linkChanges.pick({ allowed_ips: true }).required().extend({ id }),
    ({ account }, { id, allowed_ips }) =>
      account.write((tx) => {
        updateLink(tx, id, { allowed_ips });
        return toInboundWebhook(linkById(tx, id));
      }),
  ),
};
