/** The requests of the campaign editor and the lists of campaigns. */
import { z } from "zod";
import type { RecipientsAdded } from "../../domain/api/campaigns/audience.ts";
import type {
  CampaignReply,
  CampaignTemplatesReply,
} from "../../domain/api/campaigns/campaigns.ts";
import type { App } from "../core/area.ts";
import { count, idList, name, readBody, readQuery, text } from "../core/http/read.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import type { Tx } from "../core/store/account.ts";
import { addContacts } from "./audience/add-contacts.ts";
import { applyAudienceChange } from "./audience/audience-change.ts";
import { previewAudience } from "./audience/reach.ts";
import { listRecipients, RECIPIENT_FILTERS } from "./audience/recipient-list.ts";
import { listCampaigns } from "./campaign-list.ts";
import {
  campaignById,
  createCampaign,
  deleteCampaign,
  duplicateCampaign,
  loadCampaign,
  updateCampaign,
} from "./campaigns.ts";
import { audience, campaignBody, campaignChanges } from "./request-schemas.ts";
import { pause, resume, scheduleCampaign, sendNow, stop } from "./sending/control.ts";
import { retry } from "./sending/retry.ts";
import { sendTest } from "./sending/test-message.ts";
import { templatesFor } from "./templates/templates.ts";
import { analyticsOf, storeMissingTotals } from "./totals.ts";

const channel = z.enum(["email", "sms"]);
const kind = z.enum(["campaign", "newsletter"]);

/** The time of the version that the user sees. */
const seen = z.object({ updated_at: text(40).optional() });

const listQuery = z.object({
  channel: channel.optional(),
  status: text(50).optional(),
  q: text(200).optional(),
  kind: kind.optional(),
  limit: count(200, 100),
  offset: count(1_000_000, 0),
});
const recipientQuery = z.object({
  status: z.enum(RECIPIENT_FILTERS).optional(),
  limit: count(500, 500),
  offset: count(1_000_000, 0),
});
const copy = z.object({
  name: name().optional(),
  audience: z.literal("non_openers").optional(),
});

export function campaignRoutes(app: App, service: Service): void {
  app.get("/campaigns", async (c) => {
    const query = readQuery(c, listQuery) as Parameters<typeof listCampaigns>[1];
    const { account } = c.var;
    await storeMissingTotals(account);
    return c.json(listCampaigns(account, query));
  });

  app.get("/campaigns/templates", (c) => {
    const query = readQuery(c, z.object({ channel, kind }).partial());
    return c.json({
      templates: templatesFor(c.var.account, query),
    } satisfies CampaignTemplatesReply);
  });

  app.post("/campaigns/preview-audience", async (c) => {
    const { filter, channel: way } = await readBody(c, z.object({ filter: audience, channel }));
    return c.json(await previewAudience(c.var.account, filter, way));
  });

  app.post("/campaigns", async (c) => {
    const body = await readBody(c, campaignBody);
    const { account } = c.var;
    const id = account.write((tx) => createCampaign(tx, body));
    return c.json({ campaign: loadCampaign(account, id) } satisfies CampaignReply, 201);
  });

  app.get("/campaigns/:id", (c) =>
    c.json({ campaign: loadCampaign(c.var.account, c.req.param("id")) } satisfies CampaignReply),
  );

  app.patch("/campaigns/:id", async (c) => {
    const body = await readBody(c, campaignChanges);
    const { account } = c.var;
    const id = c.req.param("id");
    // An earlier change of the audience may have been interrupted.
    await applyAudienceChange(account, id);
    account.write((tx) => updateCampaign(tx, id, body));
    await applyAudienceChange(account, id);
    return c.json({ campaign: loadCampaign(account, id) } satisfies CampaignReply);
  });

  app.delete("/campaigns/:id", (c) => {
    c.var.account.write((tx) => deleteCampaign(tx, c.req.param("id")));
    return c.json({ ok: true });
  });

  app.post("/campaigns/:id/duplicate", async (c) => {
    const { audience: whom, ...changes } = await readBody(c, copy);
    const { account } = c.var;
    const id = account.write((tx) =>
      whom
        ? forNonOpeners(tx, c.req.param("id"))
        : duplicateCampaign(tx, c.req.param("id"), changes),
    );
    return c.json({ campaign: loadCampaign(account, id) } satisfies CampaignReply, 201);
  });

  app.post("/campaigns/:id/recipients", async (c) => {
    const { contact_ids } = await readBody(c, z.object({ contact_ids: idList }));
    const reply = c.var.account.write((tx) => addContacts(tx, c.req.param("id"), contact_ids));
    return c.json(reply satisfies RecipientsAdded);
  });

  app.get("/campaigns/:id/recipients", (c) =>
    c.json(listRecipients(c.var.account, c.req.param("id"), readQuery(c, recipientQuery))),
  );

  app.post("/campaigns/:id/recipients/:recipient/retry", (c) => {
    const { id, recipient } = c.req.param();
    return c.json(c.var.account.write((tx) => retry(tx, id, recipient)));
  });

  app.get("/campaigns/:id/analytics", (c) =>
    c.json(analyticsOf(c.var.account, campaignById(c.var.account, c.req.param("id")).id)),
  );

  app.post("/campaigns/:id/test-send", async (c) => {
    const { to } = await readBody(c, z.object({ to: text(300).trim().min(1, "is missing") }));
    await sendTest(service, c.var.account, c.req.param("id"), to);
    return c.json({ ok: true }, 201);
  });

  app.post("/campaigns/:id/send-now", async (c) => {
    const { updated_at } = await readBody(c, seen);
    return c.json(await sendNow(service, c.var.account, c.req.param("id"), updated_at));
  });

  app.post("/campaigns/:id/schedule", async (c) => {
    const seconds = z.number().int().positive().max(99_999_999_999);
    const body = await readBody(c, seen.extend({ scheduled_at: seconds }));
    const time = new Date(body.scheduled_at * 1_000).toISOString();
    await scheduleCampaign(service, c.var.account, c.req.param("id"), time, body.updated_at);
    return c.json({ ok: true });
  });

  app.post("/campaigns/:id/pause", (c) => {
    c.var.account.write((tx) => pause(tx, c.req.param("id")));
    return c.json({ ok: true });
  });

  app.post("/campaigns/:id/resume", async (c) =>
    c.json(await resume(service, c.var.account, c.req.param("id"))),
  );

  app.post("/campaigns/:id/stop", async (c) =>
    c.json(await stop(c.var.account, c.req.param("id"))),
  );
}

function forNonOpeners(tx: Tx, id: string): string {
  const {
    name: original,
    is_tracked,
    send_started_at,
    channel: way,
    send_mode,
  } = campaignById(tx, id);
  if (way !== "email" || send_mode === "drip" || !send_started_at) {
    throw refuse("CONFLICT", "Only a single email that has gone out can be sent again this way.");
  }
  if (!is_tracked) {
    throw refuse(
      "CONFLICT",
      "Opens weren't tracked when this was sent, so nobody knows who didn't open it.",
    );
  }
  return duplicateCampaign(tx, id, {
    name: `${original} (to non-openers)`.slice(0, 200),
    // An ongoing copy would also go to people who have only just got the original.
    enrolment_mode: "once",
    audience_filter: { all: [{ type: "campaign", op: "not_opened", value: id }] },
  });
}
