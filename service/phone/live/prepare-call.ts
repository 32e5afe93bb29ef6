/** What the app needs for calls: a token for Twilio, and numbers that may be called. */

import { SignJWT } from "jose";
import { z } from "zod";
import type { PreparedCall, VoiceToken } from "../../../domain/api/phone/calls.ts";
import type { TwilioNumber } from "../../../domain/api/phone.ts";
import { defaultCallerNumber } from "../../../domain/phone.ts";
import { NO_NUMBER_TAKES_CALLS } from "../../../domain/setup.ts";
import type { App } from "../../core/area.ts";
import { readBody, text } from "../../core/http/read.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { typedPhone } from "../../core/settings/country.ts";
import type { Account, Tx } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { admit } from "../../sending/gate.ts";
import { hostedFor } from "../answering/hosted.ts";
import { keepLogin } from "../answering/login.ts";
import { clientName } from "../answering/rules.ts";
import { rememberCalledContact } from "../calls/called-contacts.ts";
import { mainAccount, twilioFor } from "../connection.ts";
import { lineOf } from "../lines.ts";
import { NO_NUMBER, numbersOf } from "../numbers.ts";

const TOKEN_SECONDS = 3_600;

const planned = z.object({
  to: text(100),
  from: text(100).nullish(),
  contact_id: text(100).nullish(),
});

export function placingRoutes(app: App, service: Service): void {
  app.post("/voice/token", async (c) => {
    const { account } = c.var;
    const token = await tokenFor(service, account);
    return c.json({ token, identity: clientName(account) } satisfies VoiceToken);
  });

  app.post("/voice/prepare", async (c) => {
    const { to, from, contact_id = null } = await readBody(c, planned);
    const call = c.var.account.write((tx) => {
      const numbers = { to: callableNumber(tx, to), from: callerNumber(tx, from).phone_number };
      rememberCalledContact(tx, numbers.to, contact_id);
      return numbers;
    });
    return c.json(call satisfies PreparedCall);
  });
}

async function tokenFor(service: Service, account: Account): Promise<string> {
  const twilio = twilioFor(service, account);
  await keepLogin(service, account, twilio);
  const { login } = twilio;
  const hosted = hostedFor(account);
  if (!hosted?.key_secret || hosted.account_sid !== login.accountSid) {
    throw refuse("VOICE_NOT_SET_UP", NO_NUMBER_TAKES_CALLS);
  }
  const now = Math.floor(service.now().getTime() / 1_000);
  const grants = {
    identity: clientName(account),
    voice: {
      incoming: { allow: true },
      outgoing: { application_sid: hosted.application_sid },
    },
  };
  return new SignJWT({ grants })
    .setProtectedHeader({ alg: "HS256", typ: "JWT", cty: "twilio-fpa;v=1" })
    .setJti(`${hosted.key_sid}-${now}`)
    .setIssuer(hosted.key_sid ?? "")
    .setSubject(login.accountSid)
    .setIssuedAt(now)
    .setExpirationTime(now + TOKEN_SECONDS)
    .sign(Buffer.from(service.secrets.open(hosted.key_secret, account.id)));
}

/** Returns the number in its stored form. Throws if the account may not call it. */
export function callableNumber(tx: Tx, typed: string): string {
  const to = typedPhone(tx, typed);
  if (!to) throw refuse("INVALID_BODY", "This is no phone number that can be called. Check it.");
  if (numbersOf(tx).some(({ phone_number }) => phone_number === to)) {
    throw refuse("CONFLICT", "This is your own number.");
  }
  admit(tx, { channel: "call", to });
  return to;
}

export function callerNumber(db: Db, wished?: string | null): TwilioNumber {
  const numbers = numbersOf(db);
  const main = mainAccount(db)?.account_sid;
  const isOnMain = ({ phone_number }: TwilioNumber) =>
    (lineOf(db, phone_number)?.account_sid ?? main) === main;
  const found = wished
    ? numbers.find(({ phone_number }) => phone_number === typedPhone(db, wished))
    : (defaultCallerNumber(numbers.filter(isOnMain)) ?? numbers[0]);
  if (!found) {
    throw refuse("NO_PHONE_NUMBER", wished ? "This number isn't one of yours." : NO_NUMBER);
  }
  if (isOnMain(found)) return found;
  throw refuse(
    "CONFLICT",
    "This number belongs to a subaccount at Twilio, so calls can't go out from it. Choose another one.",
  );
}
