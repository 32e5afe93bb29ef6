import type { Context } from "hono";
import { z } from "zod";
import { accountById } from "../core/guests/private-links.ts";
import { publicAddress } from "../core/http/public-address.ts";
import { readForm } from "../core/http/read.ts";
import { isSignedByTwilio } from "../core/providers/twilio.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { waitUntilFree } from "../core/store/wait-until-free.ts";
import { signingToken } from "./connection.ts";

const fields = z.record(z.string(), z.string());

/** Reads a request from Twilio, for the account in its address. Refuses requests without Twilio's signature. */
export async function readTwilioRequest(c: Context, service: Service) {
  const form = await readForm(c, fields);
  const account = accountById(service, c.req.param("account") ?? "");
  const token = account && signingToken(service, account, form.AccountSid ?? "");
  const address = `${publicAddress(service)}${c.req.path}`;
  const signature = c.req.header("x-twilio-signature");
  if (!account || !token || !isSignedByTwilio(token, address, form, signature)) {
    throw refuse("FORBIDDEN", "This didn't come from Twilio.");
  }
  await waitUntilFree(account);
  return { account, form };
}

export const emptyResponse = () =>
  new Response("<Response/>", { headers: { "content-type": "text/xml" } });
