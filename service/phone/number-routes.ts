/** The endpoints of phone numbers: connecting, buying and disconnecting them. */
import { z } from "zod";
import type {
  BoughtNumber,
  ChangedNumber,
  CreditBalance,
  NumberOffers,
  NumberReply,
  NumbersReply,
  PromotedNumber,
  ReleasedNumber,
  TwilioNumber,
} from "../../domain/api/phone.ts";
import type { App } from "../core/area.ts";
import { count, line, readBody, readQuery } from "../core/http/read.ts";
import { schedule } from "../core/jobs/jobs.ts";
import type { OwnedNumber } from "../core/providers/twilio.ts";
import { Refusal, refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { type Account, update } from "../core/store/account.ts";
import { writeWhenFree } from "../core/store/wait-until-free.ts";
import { updateAnsweringSoon } from "./answering/scheduling.ts";
import { twilioFor } from "./connection.ts";
import { findOwned } from "./lines.ts";
import { connectNumber, disconnectNumbers, numberById, numbersOf } from "./numbers.ts";

/**
 * A plus sign and 8 to 15 digits, nothing else: "(416) 555-0122" is refused here, not rewritten.
 * Numbers are compared as plain text further on, so there must be only one way to write each.
 */
const phone = z.string().regex(/^\+\d{8,15}$/, "is not written like +14155551234");
/**
 * A request that names no country counts as one for the US, which also decides what the purchase
 * below says about registration.
 */
const country = z.enum(["US", "CA"]).default("US");
const offer = z.object({ phone_number: phone, country });
/**
 * Stays a string, so leading zeros survive. Leaving the field out is fine, but an empty string
 * fails: `digits(3)` takes "4" and "416", not "" or "4165".
 */
const digits = (most: number) =>
  z
    .string()
    .regex(new RegExp(`^\\d{1,${most}}$`), `takes up to ${most} digits`)
    .optional();
const search = z.object({
  country,
  type: z.enum(["local", "tollfree"]).default("local"),
  area_code: digits(3),
  contains: digits(10),
  page_size: count(100, 30),
});

export function numberRoutes(app: App, service: Service): void {
  app.get("/twilio-numbers", (c) =>
    c.json({ numbers: numbersOf(c.var.account) } satisfies NumbersReply),
  );

  // Buys nothing: the number must be in the user's Twilio account already. That is checked before
  // it is claimed or stored here.
  app.post("/numbers/add", async (c) => {
    const fields = await readBody(c, z.object({ phone_number: phone, label: line(200) }));
    const { account } = c.var;
    const twilio = twilioFor(service, account);
    const owned = await findOwned(twilio, fields.phone_number);
    if (!owned) {
      throw refuse(
        "NOT_FOUND",
        "This number isn't on your Twilio account. Buy it there first, or check the digits.",
      );
    }
    // If the number is connected already, it comes back as it is, and this label isn't applied.
    const number = await connectNumber(service, account, twilio, owned, {
      label: fields.label,
    });
    return c.json({ number } satisfies NumberReply, 201);
  });

  app.get("/numbers/available", async (c) => {
    const { country, type, area_code, contains, page_size } = readQuery(c, search);
    const twilio = twilioFor(service, c.var.account);
    // A filter that was left out spreads to nothing, so Twilio gets no empty `AreaCode` or
    // `Contains`.
    const offers = await twilio.offers(country, type, {
      PageSize: String(page_size),
      ...(area_code && { AreaCode: area_code }),
      ...(contains && { Contains: contains }),
    });
    // Numbers can be bought even if their price is unknown.
    const monthly_price = await twilio.monthlyPrice(country, type).catch(() => undefined);
    // If the price is unknown, `monthly_price` is undefined and so is missing from the JSON. A
    // place that Twilio leaves out becomes null instead.
    return c.json({
      country,
      numbers: offers.map(({ phone_number, locality = null, region = null, capabilities }) => ({
        phone_number,
        locality,
        region,
        capabilities: {
          SMS: capabilities.sms,
          MMS: capabilities.mms,
          voice: capabilities.voice,
        },
      })),
      monthly_price,
    } satisfies NumberOffers);
  });

  app.post("/numbers/purchase", async (c) => {
    const wanted = await readBody(c, offer);
    const number = await buy(service, c.var.account, wanted.phone_number);
    // Matches +1 with 800, 833, 844, 855, 866, 877 or 888. So +18885550100 is toll-free, and
    // +14165550200 isn't.
    const isTollFree = /^\+18(00|33|44|55|66|77|88)/.test(number.phone_number);
    // At most one of the two flags is set: a toll-free number needs verification, another one
    // bought for the US needs registration, and another one bought for Canada needs neither. The
    // country is the one in the request, not one derived from the digits.
    return c.json(
      {
        ok: true,
        number,
        needs_a2p_registration: !isTollFree && wanted.country === "US",
        needs_tollfree_verification: isTollFree,
      } satisfies BoughtNumber,
      201,
    );
  });

  // Gives up the number here only. It stays in the user's Twilio account, hence `released: false`.
  app.post("/twilio-numbers/:id/release", async (c) => {
    const { account } = c.var;
    const number = numberById(account, c.req.param("id"));
    await disconnectNumbers(service, account, [number]);
    return c.json({ ok: true, released: false } satisfies ReleasedNumber);
  });

  app.post("/twilio-numbers/:id/promote", (c) => {
    numberById(c.var.account, c.req.param("id"));
    return c.json({ ok: true, promoted: false } satisfies PromotedNumber);
  });

  app.post("/twilio-numbers/:id/change", async (c) => {
    const wanted = await readBody(c, offer);
    const { account } = c.var;
    // Looked up before the purchase, so that an unknown id costs nothing. If buying fails, the old
    // number stays connected.
    const old = numberById(account, c.req.param("id"));
    const bought = await buy(service, account, wanted.phone_number);
    // The new number takes the old one's label and place. The default is first cleared in all
    // rows, so that exactly one has it afterwards.
    account.write((tx) => {
      const { label, position, is_default } = old;
      if (is_default) tx.run("UPDATE twilio_numbers SET is_default = 0");
      update(tx, "twilio_numbers", bought.id, { label, position, is_default });
    });
    // Comes last, when the new number is connected and may be the default already. Were the old
    // one disconnected first, the user could be without any number if the purchase failed.
    await disconnectNumbers(service, account, [old]);
    return c.json(
      {
        ok: true,
        old_number: old.phone_number,
        new_number: bought.phone_number,
        new_id: bought.id,
      } satisfies ChangedNumber,
      201,
    );
  });

  // The user pays Twilio for texts and calls, so there is no balance here.
  app.get("/billing/balance", (c) =>
    c.json({ balance_cents: null, billing_status: "byo" } satisfies CreditBalance),
  );
}

/**
 * Buys a number for texts and calls. Never repeats a purchase: if nobody knows whether it succeeded, the account's
 * numbers show it.
 */
export async function buy(
  service: Service,
  account: Account,
  phoneNumber: string,
): Promise<TwilioNumber> {
  const twilio = twilioFor(service, account);
  let owned: OwnedNumber | undefined;
  try {
    owned = await twilio.buy(phoneNumber);
  } catch (error) {
    // Only MAYBE_SENT leaves it open whether the number was bought. Other errors go straight to
    // the caller.
    if (!(error instanceof Refusal && error.code === "MAYBE_SENT")) throw error;
    owned = await findOwned(twilio, phoneNumber).catch(() => undefined);
    // If the lookup finds nothing or fails itself, the caller gets the error of the purchase, not
    // that of the lookup.
    if (!owned) throw error;
  }
  const { id } = await connectNumber(service, account, twilio, owned);
  // Waits for a locked database instead of failing, since the purchase can't be undone. The
  // setting and the job that acts on it are written together, and the number is read after both,
  // so the reply shows `voice_enabled` as 1.
  return writeWhenFree(account, (tx) => {
    update(tx, "twilio_numbers", id, { voice_enabled: 1 });
    updateAnsweringSoon(tx);
    // The number is paid for, so a job tries this until Twilio allows it.
    schedule(tx, { kind: "phone.take", key: id, dueAt: tx.now, payload: { id } });
    return numberById(tx, id);
  });
}
