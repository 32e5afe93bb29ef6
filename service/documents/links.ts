/** The private links by which signers open a document. */
import { openPrivateToken, privateToken } from "../core/guests/private-links.ts";
import { siteAddress } from "../core/guests/shop.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import { findRequest, type RequestRow, type SignerRow, signersOf } from "./rows.ts";

export const signingAddress = (
  service: Service,
  accountId: string,
  { link_key }: Pick<SignerRow, "link_key">,
): string => `${siteAddress(service)}/s/${privateToken(service, "signature", accountId, link_key)}`;

export interface OpenedLink {
  account: Account;
  request: RequestRow;
  signer: SignerRow;
  signers: SignerRow[];
}

export function openSigningLink(service: Service, token: string): OpenedLink | undefined {
  const found = openPrivateToken(service, "signature", token);
  if (!found) return undefined;
  const { account, id: key } = found;
  const row = account.get<{ id: string; request_id: string }>(
    "SELECT id, request_id FROM signing_signers WHERE link_key = ? AND deleted_at IS NULL",
    key,
  );
  const request = row && findRequest(account, row.request_id);
  if (!request) return undefined;
  const signers = signersOf(account, request.id);
  const signer = signers.find(({ id }) => id === row.id);
  return signer && { account, request, signer, signers };
}
