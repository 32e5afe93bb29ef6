/** The receptionist's own number, to which the user's lines are forwarded. */
import { z } from "zod";
import type {
  FrontdeskCountry,
  FrontdeskNumberReply,
  NumberCandidate,
} from "../../domain/api/frontdesk.ts";
import { formatPhone } from "../../domain/phone.ts";
import type { App } from "../core/area.ts";
import { readBody, readQuery } from "../core/http/read.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { knownCountry } from "../core/settings/country.ts";
import { type Account, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { updateAnsweringSoon } from "../phone/answering/scheduling.ts";
import { connectedTwilio, isGone, twilioFor } from "../phone/connection.ts";
import { lineOf } from "../phone/lines.ts";
import { buy } from "../phone/number-routes.ts";
import { disconnectNumbers, numbersOf } from "../phone/numbers.ts";
import { isOn } from "./agent/readiness.ts";

const country = z.enum(["US", "CA"]);
const search = z.object({
  country: country.default("US"),
  area_code: z
    .string()
    .regex(/^\d{0,3}$/, "takes up to 3 digits")
    .optional(),
});
const offer = z.object({
  country: country.default("US"),
  phone_number: z.string().regex(/^\+1\d{10}$/, "is not written like +14155551234"),
});

export function frontdeskNumberRoutes(app: App, service: Service): void {
  app.get("/frontdesk-number", (c) => c.json(replyFor(service, c.var.account)));

  app.get("/frontdesk-number/find", async (c) => {
    const { country, area_code } = readQuery(c, search);
    const twilio = twilioFor(service, c.var.account);
    const offers = await twilio.offers(country, "local", {
      PageSize: "8",
      VoiceEnabled: "true",
      ...(area_code && { AreaCode: area_code }),
    });
    const candidates = offers.map(
      ({ phone_number, locality = null, region = null }): NumberCandidate => ({
        phone_number,
        locality,
        region,
      }),
    );
    return c.json({ candidates });
  });

  app.post("/frontdesk-number", async (c) => {
    const { phone_number } = await readBody(c, offer);
    const { account } = c.var;
    const existing = ownNumber(account);
    if (existing) {
      const number = formatPhone(existing.phone_number);
      throw refuse("CONFLICT", `Ilvy has ${number} already. Give it back first.`);
    }
    const { id } = await buy(service, account, phone_number);
    account.write((tx) => {
      update(tx, "twilio_numbers", id, {
        frontdesk_managed: 1,
        ilvy_answers_inbound: isOn(tx) ? 1 : 0,
      });
      updateAnsweringSoon(tx);
    });
    return c.json(replyFor(service, account));
  });

  app.delete("/frontdesk-number", async (c) => {
    const { account } = c.var;
    const number = ownNumber(account);
    const line = number && lineOf(account, number.phone_number);
    if (line) {
      await twilioFor(service, account)
        .release(line)
        .catch((error) => {
          if (!isGone(error)) throw error;
        });
    }
    if (number) {
      // If somebody buys the same number again, it is an ordinary one.
      account.write((tx) => update(tx, "twilio_numbers", number.id, { frontdesk_managed: 0 }));
      await disconnectNumbers(service, account, [number]);
    }
    return c.json(replyFor(service, account));
  });
}

const ownNumber = (db: Db) => numbersOf(db).find((number) => number.frontdesk_managed === 1);

function replyFor(service: Service, account: Account): FrontdeskNumberReply {
  const number = ownNumber(account);
  const problem = number ? null : problemOf(service, account);
  return {
    number: number
      ? {
          id: number.id,
          phone_number: number.phone_number,
          ilvy_answers_inbound: number.ilvy_answers_inbound,
        }
      : null,
    can_provision: !number && !problem,
    problem,
    default_country: countryOf(account),
    instructions: number ? instructionsFor(number.phone_number) : [],
  };
}

function problemOf(service: Service, account: Account): string | null {
  try {
    return connectedTwilio(service, account)
      ? null
      : "Ilvy's number comes from your Twilio account. Connect it in Settings → Phone numbers first.";
  } catch (error) {
    return (error as Error).message;
  }
}

const countryOf = (db: Db): FrontdeskCountry => (knownCountry(db) === "CA" ? "CA" : "US");

/** The codes that North American carriers have in common. */
function instructionsFor(phoneNumber: string): string[] {
  const digits = phoneNumber.replace(/^\+1/, "");
  return [
    `All calls, from a landline or Verizon: dial *72 ${digits} on your business line. To stop: *73.`,
    `All calls, from other mobile phones: dial **21*${digits}#. To stop: ##21#.`,
    `Only calls that you don't pick up, on Verizon: dial *71 ${digits}. To stop: *73.`,
    `Only calls that you don't pick up, from other mobile phones: dial **61*${digits}#. To stop: ##61#.`,
    "An internet line is forwarded in your provider's settings, under “call forwarding”.",
  ];
}
