/**
 * Uses Twilio's API with the user's own account. `TWILIO_URL` replaces the addresses of all its hosts. If it is
 * unknown whether a request was carried out, the error code is MAYBE_SENT.
 */
import { createHmac, timingSafeEqual } from "node:crypto";
import { z } from "zod";
import { isSurelyNotSent } from "../jobs/attempt.ts";
import { refuse } from "../refusal.ts";
import { refusalOf } from "./twilio-faults.ts";

export interface TwilioLogin {
  accountSid: string;
  authToken: string;
}

/** Missing values and null become an empty text. */
export const text = z
  .string()
  .nullish()
  .transform((value) => value ?? "");

const account = z.object({
  sid: z.string(),
  friendly_name: text,
  type: text,
  status: text,
  auth_token: text,
});
export type TwilioAccount = z.output<typeof account>;

const owned = z.object({
  sid: z.string(),
  account_sid: z.string(),
  phone_number: z.string(),
  friendly_name: text,
  sms_url: text,
  sms_method: text,
  sms_application_sid: text,
  voice_url: text,
  voice_method: text,
  voice_application_sid: text,
  trunk_sid: text,
  status_callback: text,
  status_callback_method: text,
});
export type OwnedNumber = z.output<typeof owned>;

const offer = z.object({
  phone_number: z.string(),
  locality: z.string().nullish(),
  region: z.string().nullish(),
  // The names are in capitals in some lists.
  capabilities: z
    .record(z.string(), z.unknown())
    .nullish()
    .transform((can) => {
      const known = Object.entries(can ?? {}).map(([name, on]) => [
        name.toLowerCase(),
        on === true,
      ]);
      const { sms = false, mms = false, voice = false } = Object.fromEntries(known);
      return { sms, mms, voice } as Record<"sms" | "mms" | "voice", boolean>;
    }),
});

const message = z.object({
  sid: z.string(),
  status: text,
  direction: text,
  from: text,
  to: text,
  body: text,
  num_segments: text,
  num_media: text,
  error_code: z.union([z.string(), z.number()]).nullish(),
  error_message: z.string().nullish(),
  date_created: text,
  date_sent: text,
});
export type TwilioMessage = z.output<typeof message>;

const media = z.object({ sid: z.string(), content_type: text, uri: z.string() });
const price = z.object({
  price_unit: text,
  phone_number_prices: z
    .array(z.object({ number_type: text, current_price: text }))
    .nullish()
    .transform((prices) => prices ?? []),
});

export interface TextToSend {
  /** The account or subaccount that holds the sender's number. */
  accountSid: string;
  from: string;
  to: string;
  body: string;
  pictures: string[];
  /** Twilio reports the delivery to this address. */
  statusCallback?: string;
}

type Form = Record<string, string | string[] | undefined>;

interface RequestOptions {
  method?: "DELETE";
  form?: Form | FormData;
}

const TIMEOUT_MS = 20_000;
const MAX_PAGES = 20;

export type Twilio = ReturnType<typeof twilioOf>;

export function twilioOf(env: Record<string, string | undefined>, login: TwilioLogin) {
  const base = (host: string) => env.TWILIO_URL ?? `https://${host}.twilio.com`;
  const root = "/2010-04-01/Accounts";
  const own = `${root}/${login.accountSid}`;
  const authorization = `Basic ${Buffer.from(`${login.accountSid}:${login.authToken}`).toString("base64")}`;

  async function request(
    address: string,
    { method, form }: RequestOptions = {},
  ): Promise<Response> {
    const isChange = method !== undefined || form !== undefined;
    let response: Response;
    try {
      response = await fetch(address, {
        method: method ?? (form ? "POST" : "GET"),
        headers: { authorization },
        body: form instanceof FormData ? form : form && new URLSearchParams(pairs(form)),
        signal: AbortSignal.timeout(TIMEOUT_MS),
      });
    } catch (error) {
      throw isChange && !isSurelyNotSent(error) ? outcomeUnknown() : unreachable();
    }
    if (response.ok) return response;
    if (response.status >= 500) throw isChange ? outcomeUnknown() : unreachable();
    throw refusalOf(response.status, await response.json().catch(() => null));
  }

  async function call<S extends z.ZodType>(
    schema: S,
    address: string,
    form?: Form | FormData,
  ): Promise<z.output<S>> {
    const response = await request(address, { form });
    const reply = schema.safeParse(await response.json().catch(() => null));
    if (reply.success) return reply.data;
    console.error("[twilio] A reply that can't be read:", reply.error.message);
    // The request was carried out even though its reply can't be read.
    throw form ? outcomeUnknown() : unreachable();
  }

  /** Returns all pages of a list, up to a limit. */
  async function list<S extends z.ZodType>(
    schema: S,
    name: string,
    path: string,
    query: Record<string, string> = {},
  ): Promise<z.output<S>[]> {
    const page = z.object({ [name]: z.array(schema), next_page_uri: z.string().nullish() });
    const found: z.output<S>[] = [];
    let next: string | null | undefined = `${path}?${new URLSearchParams(query)}`;
    // Follow only paths. A full address could send the login to another host.
    for (let pages = 0; next?.startsWith("/") && pages < MAX_PAGES; pages++) {
      const reply: Record<string, unknown> = await call(page, base("api") + next);
      found.push(...(reply[name] as z.output<S>[]));
      next = reply.next_page_uri as string | null | undefined;
    }
    return found;
  }

  return {
    login,
    call: <S extends z.ZodType>(host: string, path: string, schema: S, form?: Form | FormData) =>
      call(schema, base(host) + path, form),
    list,
    apiAddress: (path: string) => base("api") + path,
    /** Returns the address of a domain that Twilio hosts for the account. */
    hosted: (domain: string) => `${URL.parse(base("api"))?.protocol}//${domain}`,
    remove: (host: string, path: string) => request(base(host) + path, { method: "DELETE" }),
    account: () => call(account, `${base("api")}${own}.json`),
    async subaccounts(): Promise<TwilioAccount[]> {
      const all = await list(account, "accounts", `${root}.json`, { PageSize: "100" });
      return all.filter(({ sid, status }) => sid !== login.accountSid && status === "active");
    },
    balance: () =>
      call(z.object({ balance: text, currency: text }), `${base("api")}${own}/Balance.json`),

    /** Returns the numbers of an account or subaccount, or only the given number. */
    async numbers(accountSid = login.accountSid, phoneNumber?: string): Promise<OwnedNumber[]> {
      const path = `${root}/${accountSid}/IncomingPhoneNumbers.json`;
      const found = await list(owned, "incoming_phone_numbers", path, {
        PageSize: "1000",
        ...(phoneNumber && { PhoneNumber: phoneNumber }),
      });
      // Twilio also returns numbers that only contain the given one.
      return found.filter(({ phone_number }) => !phoneNumber || phone_number === phoneNumber);
    },
    configure: ({ account_sid, sid }: Pick<OwnedNumber, "account_sid" | "sid">, form: Form) =>
      call(owned, `${base("api")}${root}/${account_sid}/IncomingPhoneNumbers/${sid}.json`, form),
    release: ({ account_sid, sid }: Pick<OwnedNumber, "account_sid" | "sid">) =>
      request(`${base("api")}${root}/${account_sid}/IncomingPhoneNumbers/${sid}.json`, {
        method: "DELETE",
      }),
    /** Buys a number, which costs money. */
    buy: (phoneNumber: string, form: Form = {}) =>
      call(owned, `${base("api")}${own}/IncomingPhoneNumbers.json`, {
        PhoneNumber: phoneNumber,
        ...form,
      }),
    async offers(country: string, type: "local" | "tollfree", query: Record<string, string>) {
      const path = `${own}/AvailablePhoneNumbers/${country}/${type === "local" ? "Local" : "TollFree"}.json`;
      const reply = z.object({ available_phone_numbers: z.array(offer) });
      const address = `${base("api")}${path}?${new URLSearchParams(query)}`;
      return (await call(reply, address)).available_phone_numbers;
    },
    async monthlyPrice(country: string, type: "local" | "tollfree") {
      const prices = await call(price, `${base("pricing")}/v1/PhoneNumbers/Countries/${country}`);
      const wanted = type === "local" ? "local" : "toll free";
      const found = prices.phone_number_prices.find(({ number_type }) => number_type === wanted);
      return found && { amount: found.current_price, currency: prices.price_unit };
    },

    send: ({ accountSid, from, to, body, pictures, statusCallback }: TextToSend) =>
      call(message, `${base("api")}${root}/${accountSid}/Messages.json`, {
        From: from,
        To: to,
        // A text with a picture may have no words.
        ...(body && { Body: body }),
        MediaUrl: pictures,
        StatusCallback: statusCallback,
      }),
    message: (accountSid: string, sid: string) =>
      call(message, `${base("api")}${root}/${accountSid}/Messages/${sid}.json`),
    /** Returns messages since a day, the newest first. */
    messages: (accountSid: string, between: { to?: string; from?: string }, since: Date) =>
      list(message, "messages", `${root}/${accountSid}/Messages.json`, {
        ...(between.to && { To: between.to }),
        ...(between.from && { From: between.from }),
        "DateSent>": since.toISOString().slice(0, 10),
        PageSize: "200",
      }),
    async media(accountSid: string, messageSid: string) {
      const path = `${root}/${accountSid}/Messages/${messageSid}/Media.json`;
      const found = await list(media, "media_list", path);
      return found.map(({ content_type, uri }) => ({
        content_type,
        address: base("api") + uri.replace(/\.json$/, ""),
      }));
    },
    /** Downloads a file. Sends the login only to Twilio's own address. */
    async content(address: string): Promise<Uint8Array> {
      if (URL.parse(address)?.origin !== URL.parse(base("api"))?.origin) {
        throw refuse("NOT_FOUND", "This file doesn't lie at Twilio.");
      }
      return (await request(address)).bytes();
    },
  };
}

/** Checks that Twilio has sent a request. The signature covers the full address and all fields. */
export function isSignedByTwilio(
  authToken: string,
  address: string,
  fields: Record<string, string>,
  signature: string | undefined,
): boolean {
  const signed = Object.keys(fields)
    .sort()
    .reduce((sum, name) => sum + name + fields[name], address);
  const expected = createHmac("sha1", authToken).update(signed).digest();
  const given = Buffer.from(signature ?? "", "base64");
  return given.length === expected.length && timingSafeEqual(given, expected);
}

const outcomeUnknown = () =>
  refuse(
    "MAYBE_SENT",
    "Twilio didn't answer, so this may have gone through. Look before you try again.",
  );
const unreachable = () =>
  refuse("TWILIO_UNREACHABLE", "Twilio can't be reached. Check your connection and try again.", {
    unreached: "Twilio",
  });

function pairs(form: Form): [string, string][] {
  return Object.entries(form).flatMap(([name, value]) =>
    [value ?? []].flat().map((item): [string, string] => [name, item]),
  );
}
