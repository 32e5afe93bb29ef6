/** The connection to the account's own Resend account. The API key is stored encrypted, and never shown again. */
import { z } from "zod";
import type { SendingDomain } from "../../../domain/api/campaigns/sending.ts";
import type { AccountCleanup } from "../../core/area.ts";
import { privateToken } from "../../core/guests/private-links.ts";
import { publicAddress } from "../../core/http/public-address.ts";
import {
  KEY_PROBLEMS,
  type Resend,
  type ResendDomain,
  resendOf,
} from "../../core/providers/resend.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, insert, type Tx, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";

export interface ResendAccount {
  id: string;
  from_email: string;
  from_name: string | null;
  api_key: Uint8Array;
  domains: ResendDomain[];
  webhook: string | null;
  webhook_secret: Uint8Array | null;
  /** The address of the service that Resend knows. */
  webhook_base: string | null;
  last_error: string | null;
}

const storedDomains = z.array(
  z.object({
    id: z.string(),
    name: z.string(),
    status: z.string(),
    verified: z.boolean(),
    open_tracking: z.boolean().optional(),
  }),
);

export function resendAccount(db: Db): ResendAccount | undefined {
  const row = db.get<Omit<ResendAccount, "domains"> & { domains: string }>(
    "SELECT * FROM resend_accounts",
  );
  return row && { ...row, domains: storedDomains.parse(JSON.parse(row.domains)) };
}

const NOT_CONNECTED = "Connect your Resend account under Settings → Email first.";
const KEY_LOST = "The saved key can't be read any more. Connect Resend again.";

export function connectedResend(db: Db): ResendAccount {
  const connection = resendAccount(db);
  if (!connection) throw refuse("RESEND_NOT_CONNECTED", NOT_CONNECTED);
  return connection;
}

export function openResend(service: Service, account: Account): Resend {
  const { api_key } = connectedResend(account);
  let key: string;
  try {
    key = service.secrets.open(api_key, account.id);
  } catch {
    throw refuse("KEY_LOST", KEY_LOST);
  }
  return resendOf(service, key);
}

export const domainOf = (address: string): string =>
  address.slice(address.lastIndexOf("@") + 1).toLowerCase();

export const findDomain = <D extends SendingDomain>(domains: D[], address: string) =>
  domains.find(({ name }) => name.toLowerCase() === domainOf(address));

export async function connect(
  service: Service,
  account: Account,
  key: string,
  sender: { from_email: string; from_name: string | null },
): Promise<ResendDomain[]> {
  const domains = await resendOf(service, key).domains();
  await removeWebhook(service, account);
  await writeWhenFree(account, (tx) => {
    tx.run("DELETE FROM resend_accounts");
    insert(tx, "resend_accounts", {
      ...sender,
      api_key: service.secrets.seal(key, account.id),
      domains: JSON.stringify(domains),
    });
    noteConnected(tx);
  });
  // If this fails, the page offers a button for it.
  await enableTracking(service, account).catch((error) => noteError(account, error));
  return domains;
}

/**
 * Tells the user to resume the campaigns that were paused because of the former key. They don't resume by themselves,
 * because days may have passed.
 */
function noteConnected(tx: Tx): void {
  tx.run(
    `UPDATE campaigns SET problem = 'Resend is connected again. Resume this if it is still to go out.'
     WHERE status = 'paused' AND problem IN (SELECT value FROM json_each(?))`,
    JSON.stringify([NOT_CONNECTED, KEY_LOST, ...Object.values(KEY_PROBLEMS)]),
  );
}

export async function disconnect(service: Service, account: Account): Promise<void> {
  await removeWebhook(service, account);
  await writeWhenFree(account, (tx) => tx.run("DELETE FROM resend_accounts"));
}

export const resendCleanup: AccountCleanup = {
  async run(service, account) {
    const webhook = resendAccount(account)?.webhook;
    if (!webhook) return null;
    try {
      await openResend(service, account).removeWebhook(webhook);
    } catch (error) {
      // The webhook or the key was deleted already.
      if (!(error instanceof Refusal) || error.code !== "RESEND_REFUSED") throw error;
    }
    return null;
  },
  needs: ["resend_accounts"],
  byHand: () => "At Resend, delete the webhook and the API key that you made for Halvery.",
};

/** After the service has moved, Resend still uses the former address. */
export const receivesEvents = (service: Service, connection: ResendAccount | undefined): boolean =>
  Boolean(connection?.webhook) && connection?.webhook_base === publicAddress(service);

async function removeWebhook(service: Service, account: Account): Promise<void> {
  try {
    await resendCleanup.run(service, account);
  } catch (error) {
    // Events that still arrive are refused, because their secret is deleted.
    console.warn("[campaigns] Resend:", (error as Error).message);
  }
}

/** If Resend can't be reached, returns the stored domains with `stale`. */
export async function currentDomains(
  service: Service,
  account: Account,
): Promise<{ domains: ResendDomain[]; stale: boolean }> {
  const { domains } = connectedResend(account);
  try {
    const current = await openResend(service, account).domains();
    account.write((tx) =>
      updateResendAccount(tx, { domains: JSON.stringify(current), last_error: null }),
    );
    return { domains: current, stale: false };
  } catch (error) {
    noteError(account, error);
    return { domains, stale: true };
  }
}

/** If Resend can't reach the service, the service asks for the events (`outcomes/poll-resend.ts`). */
export async function enableTracking(service: Service, account: Account): Promise<void> {
  const resend = openResend(service, account);
  const connection = connectedResend(account);
  const base = publicAddress(service);
  if (base && !receivesEvents(service, connection)) {
    await removeWebhook(service, account);
    const token = privateToken(service, "mail events", account.id, account.id);
    const { id, secret } = await resend.addWebhook(`${base}/resend/events/${token}`);
    const webhook_secret = service.secrets.seal(secret, account.id);
    await writeWhenFree(account, (tx) =>
      updateResendAccount(tx, { webhook: id, webhook_secret, webhook_base: base }),
    );
  }
  const { domains } = await currentDomains(service, account);
  const domain = findDomain(domains, connection.from_email);
  if (!domain || domain.open_tracking) return;
  await resend.track(domain.id);
  await currentDomains(service, account);
}

function noteError(account: Account, error: unknown): void {
  account.write((tx) => updateResendAccount(tx, { last_error: (error as Error).message }));
}

export function updateResendAccount(tx: Tx, fields: Parameters<typeof update>[3]): void {
  const connection = resendAccount(tx);
  if (connection) update(tx, "resend_accounts", connection.id, fields);
}
