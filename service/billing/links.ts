/** The links that open an invoice or a quote to a customer without an account, until the user takes them back. */
import { newKey, openPrivateToken, privateToken } from "../ground/guests/private-links.ts";
import { siteAddress } from "../ground/guests/shop.ts";
import { publicAddress } from "../ground/http/public-address.ts";
import { refuse } from "../ground/refusal.ts";
import type { Service } from "../ground/service.ts";
import type { Account, Tx } from "../ground/store/account.ts";
import { documentById } from "./documents.ts";

export type Shared = "invoice" | "quote";

const PLACES = { invoice: "i", quote: "q" };
const TABLES = { invoice: "invoices", quote: "quotes" } as const;

/** The same one each time. */
export function shareDocument(service: Service, tx: Tx, kind: Shared, id: string): string {
  const { number, link_key } = documentById(tx, TABLES[kind], id);
  if (!number) throw refuse("CONFLICT", `Issue this ${kind} before you share it.`);
  const key = link_key ?? newKey();
  if (!link_key) setKey(tx, kind, id, key);
  return addressOf(service, tx.userId, kind, key);
}

export const stopSharing = (tx: Tx, kind: Shared, id: string) => setKey(tx, kind, id, null);

/** It says nothing new about the document: `updated_at` stays. */
const setKey = (tx: Tx, kind: Shared, id: string, key: string | null) =>
  tx.run(`UPDATE ${TABLES[kind]} SET link_key = ? WHERE id = ?`, key, id);

const addressOf = (service: Service, accountId: string, kind: Shared, key: string): string =>
  `${siteAddress(service)}/${PLACES[kind]}/${privateToken(service, kind, accountId, key)}`;

/** For mails: only where customers reach the service. */
export const linkInMail = (service: Service, tx: Tx, kind: Shared, id: string): string | null =>
  publicAddress(service) && shareDocument(service, tx, kind, id);

export function sharedBy(
  service: Service,
  kind: Shared,
  token: string,
): { account: Account; id: string } | undefined {
  const opened = openPrivateToken(service, kind, token);
  const found = opened?.account.get<{ id: string }>(
    `SELECT id FROM ${TABLES[kind]} WHERE link_key = ? AND number IS NOT NULL AND deleted_at IS NULL`,
    opened.id,
  );
  return opened && found && { account: opened.account, id: found.id };
}
