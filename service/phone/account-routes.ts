/** The endpoints of the user's Twilio account: connecting it, its name and its balance. */
import { z } from "zod";
import type {
  ConnectedAccount,
  DisconnectedAccount,
  ImportPreview,
  TwilioAccountInfo,
  TwilioBalance,
  TwilioNumber,
} from "../../domain/api/phone.ts";
import { phoneKey } from "../../domain/phone.ts";
import type { App } from "../core/area.ts";
import { flag, readBody, readQuery, text } from "../core/http/read.ts";
import { schedule } from "../core/jobs/jobs.ts";
import {
  type OwnedNumber,
  type Twilio,
  type TwilioAccount,
  type TwilioLogin,
  twilioOf,
} from "../core/providers/twilio.ts";
import { Refusal } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import { writeWhenFree } from "../core/store/wait-until-free.ts";
import { connectedTwilio, mainAccount, storeConnection } from "./connection.ts";
import { cleanUpTwilio, disconnect } from "./disconnect.ts";
import {
  connectNumber,
  disconnectedNumber,
  disconnectNumbers,
  numbersOf,
  otherOwner,
  syncSoon,
} from "./numbers.ts";

const login = z.object({
  account_sid: text(100)
    .trim()
    .regex(/^AC[0-9a-zA-Z]{32}$/, "is AC and 32 letters or digits"),
  auth_token: text(200).trim().min(16, "is too short"),
});
const selection = login.extend({ selected_sids: z.array(text(100)).max(1_000).default([]) });

/** Balances are kept this long, unless somebody asks for a fresh one. */
const BALANCE_VALID_MS = 5 * 60_000;

export function accountRoutes(app: App, service: Service): void {
  const balances = new Map<string, TwilioBalance>();

  app.post("/twilio-numbers/preview-import", async (c) => {
    const { account_sid, auth_token } = await readBody(c, login);
    const twilio = twilioOf(service.env, { accountSid: account_sid, authToken: auth_token });
    const { main, subaccounts, numbers } = await inventory(twilio);
    const connectedNumbers = new Set(
      numbersOf(c.var.account).map(({ phone_number }) => phone_number),
    );
    const names = new Map(
      [main, ...subaccounts].map(({ sid, friendly_name }) => [sid, friendly_name]),
    );
    return c.json({
      account_friendly_name: main.friendly_name,
      subaccounts_found: subaccounts.length,
      numbers: numbers.map(({ sid, phone_number, friendly_name, account_sid }) => {
        const other = otherOwner(service, c.var.account, phone_number);
        return {
          sid,
          phone_number,
          friendly_name,
          account_sid,
          account_friendly_name: names.get(account_sid) ?? "",
          claim_status: other
            ? "claimed_by_other"
            : connectedNumbers.has(phone_number)
              ? "claimed_by_you"
              : "available",
          claimed_by_email: other?.email ?? null,
        };
      }),
    } satisfies ImportPreview);
  });

  app.post("/twilio-numbers/connect", async (c) => {
    const { account_sid, auth_token, selected_sids } = await readBody(c, selection);
    const { account } = c.var;
    const reply = await connect(
      service,
      account,
      { accountSid: account_sid, authToken: auth_token },
      selected_sids,
    );
    balances.delete(account.id);
    return c.json(reply satisfies ConnectedAccount);
  });

  app.post("/twilio-numbers/disconnect", async (c) => {
    const { account } = c.var;
    const manualSteps = await disconnect(service, account);
    balances.delete(account.id);
    return c.json({ left: manualSteps } satisfies DisconnectedAccount);
  });

  app.get("/twilio-numbers/account-info", (c) => {
    const main = mainAccount(c.var.account);
    return c.json({
      connected: main !== undefined,
      type: main ? (main.type?.toLowerCase() === "trial" ? "Trial" : "Full") : null,
      friendly_name: main?.friendly_name ?? null,
    } satisfies TwilioAccountInfo);
  });

  app.get("/twilio-balance", async (c) => {
    const { fresh } = readQuery(c, z.object({ fresh: flag }));
    const { account } = c.var;
    const cached = balances.get(account.id);
    const age = service.now().getTime() - Date.parse(cached?.fetched_at ?? "");
    if (cached && !fresh && age >= 0 && age < BALANCE_VALID_MS) return c.json(cached);
    const balance = await balanceOf(service, account);
    if (balance.available) balances.set(account.id, balance);
    else balances.delete(account.id);
    return c.json(balance satisfies TwilioBalance);
  });
}

interface Inventory {
  main: TwilioAccount;
  subaccounts: TwilioAccount[];
  numbers: OwnedNumber[];
}

async function inventory(twilio: Twilio): Promise<Inventory> {
  const main = await twilio.account();
  const subaccounts = await twilio.subaccounts();
  const numbers: OwnedNumber[] = [];
  for (const { sid } of [main, ...subaccounts]) numbers.push(...(await twilio.numbers(sid)));
  return { main, subaccounts, numbers };
}

async function connect(
  service: Service,
  account: Account,
  login: TwilioLogin,
  sids: string[],
): Promise<ConnectedAccount> {
  const twilio = twilioOf(service.env, login);
  const { main, subaccounts, numbers } = await inventory(twilio);
  const former = mainAccount(account)?.account_sid;
  const manualSteps = former && former !== main.sid ? await cleanUpTwilio(service, account) : null;
  await writeWhenFree(account, (tx) => {
    storeConnection(tx, service, login, main, subaccounts);
    schedule(tx, { kind: "texts.ask", key: "account", dueAt: tx.now });
  });
  // Disconnects numbers that aren't on this Twilio account, because they can't send or get texts any more.
  const connectedNumbers = numbersOf(account);
  const isAtTwilio = ({ phone_number: own }: TwilioNumber) =>
    numbers.some(({ phone_number }) => phone_number === own);
  await disconnectNumbers(
    service,
    account,
    connectedNumbers.filter((number) => !isAtTwilio(number)),
  );
  // Numbers from a restored backup are connected without being chosen.
  const isConnected = ({ phone_number: own }: OwnedNumber) =>
    connectedNumbers.some(({ phone_number }) => phone_number === own) &&
    !otherOwner(service, account, own);
  const chosen = numbers.filter(({ sid }) => sids.includes(sid));
  const wasDefault = ({ phone_number }: OwnedNumber) =>
    disconnectedNumber(account, phone_number)?.is_default ?? 0;
  const connecting = numbers
    .filter((number) => chosen.includes(number) || isConnected(number))
    // The first one becomes the default.
    .toSorted((a, b) => wasDefault(b) - wasDefault(a));
  for (const owned of connecting) {
    // Until somebody names a number, Twilio uses its digits as the name.
    const { friendly_name, phone_number } = owned;
    const isNamed = phoneKey(friendly_name) !== phoneKey(phone_number);
    await connectNumber(service, account, twilio, owned, { name: isNamed ? friendly_name : null });
  }
  account.write((tx) => syncSoon(tx));
  return { friendly_name: main.friendly_name, numbers_imported: chosen.length, left: manualSteps };
}

async function balanceOf(service: Service, account: Account): Promise<TwilioBalance> {
  try {
    const twilio = connectedTwilio(service, account);
    // After a restore there are numbers, but no login for them.
    if (!twilio) {
      return numbersOf(account).length > 0
        ? { available: false, reason: "auth_rejected", is_login_missing: true }
        : { available: false, reason: "not_connected" };
    }
    const { balance, currency } = await twilio.balance();
    return { available: true, balance, currency, fetched_at: service.now().toISOString() };
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const isLogin = ["TWILIO_LOGIN_REFUSED", "KEY_LOST"].includes(error.code);
    return { available: false, reason: isLogin ? "auth_rejected" : "unreachable" };
  }
}
