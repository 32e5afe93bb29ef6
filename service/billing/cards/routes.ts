/** The endpoints with which the user connects Stripe, and gives card payments back. */
import { z } from "zod";
import type { RefundReply } from "../../../domain/api/billing/payments.ts";
import type { StripeConnectStatus } from "../../../domain/api/billing/settings.ts";
import type { App } from "../../core/area.ts";
import { name, readBody, text } from "../../core/http/read.ts";
import type { Service } from "../../core/service.ts";
import { disconnectStripe } from "./checkouts.ts";
import { startConnecting } from "./connect-page.ts";
import { connectStatus } from "./connection.ts";
import { refundPayment } from "./refunds.ts";

const refundBody = z.object({
  amount: text(40).trim().optional(),
  request_id: text(100).min(1),
  by_hand: name(200).optional(),
});

export function cardRoutes(app: App, service: Service): void {
  app.get("/stripe-connect", async (c) =>
    c.json((await connectStatus(service, c.var.account)) satisfies StripeConnectStatus),
  );
  app.post("/stripe-connect/start", (c) =>
    c.json({ url: startConnecting(service, c.var.account) }),
  );
  app.post("/stripe-connect/disconnect", async (c) => {
    await disconnectStripe(service, c.var.account);
    return c.json({ ok: true });
  });
  app.post("/invoice-payments/:id/refund", async (c) => {
    const body = await readBody(c, refundBody);
    const reply = await refundPayment(service, c.var.account, c.req.param("id"), body);
    return c.json(reply satisfies RefundReply);
  });
}
