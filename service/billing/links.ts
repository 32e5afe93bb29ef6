/** Public links, by which customers see an invoice or quote without an account, until the user revokes the link. */
import { newKey, openPrivateToken, privateToken } from "../core/guests/private-links.ts";
import { siteAddress } from "../core/guests/shop.ts";
import { publicAddress } from "../core/http/public-address.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import type { Account, Tx } from "../core/store/account.ts";
import { documentById } from "./documents.ts";

export type SharedKind = "invoice" | "quote";

const PATHS = { invoice: "i", quote: "q" };
const TABLES = { invoice: "invoices", quote: "quotes" } as const;

/** Returns the same link each time. */
export function shareDocument(service: Service, tx: Tx, kind: SharedKind, id: string): string {
  const { number, link_key } = documentById(tx, TABLES[kind], id);
  if (!number) throw refuse("CONFLICT", `Issue this ${kind} before you share it.`);
  const key = link_key ?? newKey();
  if (!link_key) setKey(tx, kind, id, key);
  return linkWith(service, tx.userId, kind, key);
}

export const stopSharing = (tx: Tx, kind: SharedKind, id: string) => setKey(tx, kind, id, null);

/** `updated_at` stays, because the document itself doesn't change. */
const setKey = (tx: Tx, kind: SharedKind, id: string, key: string | null) =>
  tx.run(`UPDATE ${TABLES[kind]} SET link_key = ? WHERE id = ?`, key, id);

const linkWith = (service: Service, accountId: string, kind: SharedKind, key: string): string =>
  `${siteAddress(service)}/${PATHS[kind]}/${privateToken(service, kind, accountId, key)}`;

/** Returns null if customers can't reach the service. */
export const linkForEmail = (
  service: Service,
  tx: Tx,
  kind: SharedKind,
  id: string,
): string | null => publicAddress(service) && shareDocument(service, tx, kind, id);

export function openDocumentLink(
  service: Service,
  kind: SharedKind,
  token: string,
): { account: Account; id: string } | undefined {
  const opened = openPrivateToken(service, kind, token);
  const found = opened?.account.get<{ id: string }>(
    `SELECT id FROM ${TABLES[kind]} WHERE link_key = ? AND number IS NOT NULL AND deleted_at IS NULL`,
    opened.id,
  );
  return opened && found && { account: opened.account, id: found.id };
}
