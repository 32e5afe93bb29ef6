/** The account's own Resend: connected once by its key, which is sealed and never shown again. */
import { z } from "zod";
import type { SendingDomain } from "../../../domain/api/campaigns/sending.ts";
import type { Leave } from "../../ground/area.ts";
import { privateToken } from "../../ground/guests/private-links.ts";
import { publicAddress } from "../../ground/http/public-address.ts";
import { type Resend, type ResendDomain, resendOf } from "../../ground/providers/resend.ts";
import { Refusal, refuse } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import { type Account, insert, type Tx, update } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { writeUnlocked } from "../../ground/store/unlocked.ts";

export interface ResendAccount {
  id: string;
  from_email: string;
  from_name: string | null;
  api_key: Uint8Array;
  domains: ResendDomain[];
  webhook: string | null;
  webhook_secret: Uint8Array | null;
  /** The address of the service at which Resend tells its news. */
  webhook_base: string | null;
  last_error: string | null;
}

const known = z.array(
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
  return row && { ...row, domains: known.parse(JSON.parse(row.domains)) };
}

const NOT_CONNECTED = "Connect your Resend account under Settings → Email first.";

export function connectedResend(db: Db): ResendAccount {
  const own = resendAccount(db);
  if (!own) throw refuse("RESEND_NOT_CONNECTED", NOT_CONNECTED);
  return own;
}

export function openResend(service: Service, account: Account): Resend {
  const { api_key } = connectedResend(account);
  let key: string;
  try {
    key = service.secrets.open(api_key, account.id);
  } catch {
    throw refuse("KEY_LOST", "The saved key can't be read any more. Connect Resend again.");
  }
  return resendOf(service, key);
}

export const domainOf = (address: string): string =>
  address.slice(address.lastIndexOf("@") + 1).toLowerCase();

export const domainNamed = <D extends SendingDomain>(domains: D[], address: string) =>
  domains.find(({ name }) => name.toLowerCase() === domainOf(address));

export async function connect(
  service: Service,
  account: Account,
  key: string,
  sender: { from_email: string; from_name: string | null },
): Promise<ResendDomain[]> {
  const domains = await resendOf(service, key).domains();
  await stopListening(service, account);
  await writeUnlocked(account, (tx) => {
    tx.run("DELETE FROM resend_accounts");
    insert(tx, "resend_accounts", {
      ...sender,
      api_key: service.secrets.seal(key, account.id),
      domains: JSON.stringify(domains),
    });
  });
  // Where it can't be, the page offers it again.
  await enableTracking(service, account).catch((error) => noteError(account, error));
  return domains;
}

export async function disconnect(service: Service, account: Account): Promise<void> {
  await stopListening(service, account);
  await writeUnlocked(account, (tx) => tx.run("DELETE FROM resend_accounts"));
}

export const leavingResend: Leave = {
  async run(service, account) {
    const webhook = resendAccount(account)?.webhook;
    if (!webhook) return null;
    try {
      await openResend(service, account).stopListening(webhook);
    } catch (error) {
      // It is gone already, or the key is.
      if (!(error instanceof Refusal) || error.code !== "RESEND_REFUSED") throw error;
    }
    return null;
  },
  needs: ["resend_accounts"],
  byHand: () => "At Resend, delete the webhook and the API key that you made for Halvery.",
};

/** Whether Resend tells what becomes of mails. It doesn't find a service that has moved. */
export const isTold = (service: Service, own: ResendAccount | undefined): boolean =>
  Boolean(own?.webhook) && own?.webhook_base === publicAddress(service);

async function stopListening(service: Service, account: Account): Promise<void> {
  try {
    await leavingResend.run(service, account);
  } catch (error) {
    // What still comes finds nobody.
    console.warn("[campaigns] Resend:", (error as Error).message);
  }
}

/** Asks Resend for them; `stale` where it can't be reached. */
export async function currentDomains(
  service: Service,
  account: Account,
): Promise<{ domains: ResendDomain[]; stale: boolean }> {
  const { domains } = connectedResend(account);
  try {
    const current = await openResend(service, account).domains();
    account.write((tx) => keep(tx, { domains: JSON.stringify(current), last_error: null }));
    return { domains: current, stale: false };
  } catch (error) {
    noteError(account, error);
    return { domains, stale: true };
  }
}

/**
 * Resend notes who opens and follows links, and reports what becomes of each mail where it can reach the service.
 * Elsewhere the service asks (`outcomes/asked.ts`).
 */
export async function enableTracking(service: Service, account: Account): Promise<void> {
  const resend = openResend(service, account);
  const own = connectedResend(account);
  const base = publicAddress(service);
  if (base && !isTold(service, own)) {
    await stopListening(service, account);
    const token = privateToken(service, "mail events", account.id, account.id);
    const { id, secret } = await resend.listenAt(`${base}/resend/events/${token}`);
    const webhook_secret = service.secrets.seal(secret, account.id);
    await writeUnlocked(account, (tx) =>
      keep(tx, { webhook: id, webhook_secret, webhook_base: base }),
    );
  }
  const { domains } = await currentDomains(service, account);
  const domain = domainNamed(domains, own.from_email);
  if (!domain || domain.open_tracking) return;
  await resend.track(domain.id);
  await currentDomains(service, account);
}

function noteError(account: Account, error: unknown): void {
  account.write((tx) => keep(tx, { last_error: (error as Error).message }));
}

export function keep(tx: Tx, fields: Parameters<typeof update>[3]): void {
  const own = resendAccount(tx);
  if (own) update(tx, "resend_accounts", own.id, fields);
}
