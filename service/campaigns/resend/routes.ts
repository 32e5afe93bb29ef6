/** The requests for connecting Resend and for the sender of campaign emails. */
import { z } from "zod";
import type {
  DomainRefreshed,
  ResendConnected,
  ResendSenderReply,
  ResendStatus,
  SendingDomains,
} from "../../../domain/api/campaigns/sending.ts";
import { escapeHtml } from "../../../domain/email-text.ts";
import type { App } from "../../core/area.ts";
import { publicAddress } from "../../core/http/public-address.ts";
import { emailAddress, line, readBody, text } from "../../core/http/read.ts";
import { mergeWithStored, withBefore } from "../../core/records/changes.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import {
  connect,
  connectedResend,
  currentDomains,
  disconnect,
  domainOf,
  enableTracking,
  findDomain,
  openResend,
  receivesEvents,
  resendAccount,
  updateResendAccount,
} from "./connection.ts";
import { fromLine } from "./from-line.ts";

const sender = z.object({ from_email: emailAddress, from_name: line(200) });
const key = text(500)
  .trim()
  .regex(/^re_\S{16,}$/, "is no key of Resend. Those begin with “re_”");
const testMail = z.object({
  to: emailAddress,
  subject: text(500).optional(),
  html: text(500_000).optional(),
  text: text(500_000).optional(),
});

export function resendRoutes(app: App, service: Service): void {
  app.get("/resend/status", (c) => {
    const connection = resendAccount(c.var.account);
    const domain = connection && findDomain(connection.domains, connection.from_email);
    // Without a public address, the service asks Resend for the events.
    const hasEvents =
      connection && (receivesEvents(service, connection) || !publicAddress(service));
    return c.json({
      connected: connection !== undefined,
      tracking_enabled: domain && domain.open_tracking === true && hasEvents,
      domain_verified: domain?.verified ?? false,
      from_email: connection?.from_email ?? null,
      from_name: connection?.from_name ?? null,
      domain: connection ? domainOf(connection.from_email) : null,
      last_error: connection?.last_error ?? null,
    } satisfies ResendStatus);
  });

  app.post("/resend/connect", async (c) => {
    const { api_key, ...from } = await readBody(c, sender.extend({ api_key: key }));
    const { from_name = null, from_email } = from;
    const domains = await connect(service, c.var.account, api_key, { from_email, from_name });
    const domain = findDomain(domains, from_email);
    return c.json({
      domain_verified: domain?.verified ?? false,
      domain: domain?.name ?? null,
      domains_found: domains.length,
    } satisfies ResendConnected);
  });

  app.post("/resend/disconnect", async (c) => {
    await disconnect(service, c.var.account);
    return c.json({ ok: true });
  });

  app.get("/resend/domains", async (c) => {
    const { domains, stale } = resendAccount(c.var.account)
      ? await currentDomains(service, c.var.account)
      : { domains: [], stale: false };
    const shown = domains.map(({ name, status, verified }) => ({ name, status, verified }));
    return c.json({ domains: shown, stale } satisfies SendingDomains);
  });

  app.patch("/resend/sender", async (c) => {
    const { before, from_name = null, ...rest } = await readBody(c, withBefore(sender));
    const { account } = c.var;
    const { from_email } = account.write((tx) => {
      const next = mergeWithStored(connectedResend(tx), { ...rest, from_name, before });
      updateResendAccount(tx, next);
      return next;
    });
    const { domains } = await currentDomains(service, account);
    return c.json({
      domain_verified: findDomain(domains, from_email)?.verified ?? false,
      domain: domainOf(from_email),
    } satisfies ResendSenderReply);
  });

  app.post("/resend/refresh-domain", async (c) => {
    const { account } = c.var;
    const { domains, from_email } = connectedResend(account);
    const before = findDomain(domains, from_email);
    if (before && !before.verified) await openResend(service, account).verify(before.id);
    const current = await currentDomains(service, account);
    const domain = findDomain(current.domains, from_email);
    if (!domain) {
      throw refuse("NOT_FOUND", `Add ${domainOf(from_email)} to your domains at Resend first.`);
    }
    const { verified, status } = domain;
    return c.json({ verified, status } satisfies DomainRefreshed);
  });

  app.post("/resend/enable-tracking", async (c) => {
    await enableTracking(service, c.var.account);
    return c.json({ ok: true });
  });

  app.post("/resend/test-send", async (c) => {
    const { to, ...given } = await readBody(c, testMail);
    const { account } = c.var;
    const testText = given.text ?? "This is a test. Mail from your Resend account arrives.";
    const mail = {
      from: fromLine(connectedResend(account)),
      to: [to],
      subject: given.subject?.trim() || "Test from Halvery",
      text: testText,
      html: given.html ?? `<p>${escapeHtml(testText)}</p>`,
    };
    await openResend(service, account).send([mail], crypto.randomUUID());
    return c.json({ ok: true }, 201);
  });
}
