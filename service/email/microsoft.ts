/**
 * The requests for connecting mailboxes at Microsoft. Users sign in there, because Microsoft doesn't accept passwords
 * from programs any more.
 */
import type { ConnectUrlReply, MicrosoftMailReply } from "../../domain/api/email.ts";
import type { App } from "../core/area.ts";
import { startConnecting } from "../core/providers/connecting.ts";
import { microsoft } from "../core/providers/microsoft.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { connectMailbox } from "./mailboxes.ts";
import { MICROSOFT_MAIL_SCOPES } from "./microsoft-token.ts";
import { startSyncing } from "./sync.ts";

const SERVERS = {
  imap_host: "outlook.office365.com",
  imap_port: 993,
  imap_secure: true,
  smtp_host: "smtp.office365.com",
  smtp_port: 587,
  smtp_secure: false,
};

export function microsoftRoutes(app: App, service: Service): void {
  app.get("/integrations/microsoft-mail", (c) =>
    c.json({ configured: microsoft(service.env) !== null } satisfies MicrosoftMailReply),
  );

  app.get("/integrations/microsoft-mail/connect-url", (c) => {
    const { id } = c.var.account;
    const connect_url = startConnecting(service, {
      account: id,
      provider: microsoft(service.env),
      scopes: MICROSOFT_MAIL_SCOPES,
      what: "Connect this mailbox",
      done({ email, name, refresh_token }) {
        if (!email) throw refuse("MICROSOFT_FAILED", "Microsoft didn't tell the address.");
        service.account(id).write((tx) => {
          const mailbox = { ...SERVERS, email_address: email, username: email, display_name: name };
          const { secrets } = service;
          startSyncing(
            tx,
            connectMailbox(tx, secrets, mailbox, { refresh_token }, "microsoft_oauth"),
          );
        });
      },
    });
    return c.json({ connect_url } satisfies ConnectUrlReply);
  });
}
