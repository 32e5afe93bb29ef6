/**
 * Makes links that open one thing, such as a booking or an invoice, for everybody who has the link. Each is signed
 * with the service's key, so no database contains a working link.
 *
 * If the owner can revoke a link, store a key beside the record (`newKey`) and use it instead of the record's id.
 * Without the key the link opens nothing, and a new key makes a new link.
 */
import { createHmac, randomUUID, timingSafeEqual } from "node:crypto";
import type { Service } from "../service.ts";
import type { Account } from "../store/account.ts";
import { openInTurn } from "../store/opened.ts";

type Purpose =
  | "booking"
  | "calendar feed"
  | "invoice"
  | "quote"
  | "card events"
  | "signature"
  | "unsubscribe"
  | "mail events"
  | "form"
  | "inbound webhook"
  | "assistant key";

export const newKey = (): string => randomUUID();

const SIGNATURE_BYTES = 18;
const ID_BYTES = 16;
const UUID_LENGTH = 36;

/**
 * `said` is extra text that still works after the record is deleted. Everybody with the link can read the text, but
 * nobody can change it.
 */
export function privateToken(
  service: Service,
  purpose: Purpose,
  accountId: string,
  id: string,
  said = "",
): string {
  const ids = Buffer.from((accountId + id).replaceAll("-", ""), "hex");
  const body = Buffer.concat([ids, Buffer.from(said)]);
  return Buffer.concat([body, signatureOf(service, purpose, body)]).toString("base64url");
}

/** Returns the account, the id and the extra text of a token, or undefined if its signature is wrong. */
export function openPrivateToken(
  service: Service,
  purpose: Purpose,
  token: string,
): { account: Account; id: string; said: string } | undefined {
  const bytes = Buffer.from(token, "base64url");
  if (bytes.length < 2 * ID_BYTES + SIGNATURE_BYTES) return undefined;
  const body = bytes.subarray(0, -SIGNATURE_BYTES);
  if (!timingSafeEqual(bytes.subarray(-SIGNATURE_BYTES), signatureOf(service, purpose, body)))
    return undefined;
  const account = accountById(service, uuid(body.subarray(0, ID_BYTES)));
  const said = body.subarray(2 * ID_BYTES).toString();
  return account && { account, id: uuid(body.subarray(ID_BYTES, 2 * ID_BYTES)), said };
}

/** Returns the id in a token of any service. The signature isn't checked, so don't give access because of it. */
export function idIn(token: string): string | undefined {
  const bytes = Buffer.from(token, "base64url");
  return bytes.length < 2 * ID_BYTES + SIGNATURE_BYTES
    ? undefined
    : uuid(bytes.subarray(ID_BYTES, 2 * ID_BYTES));
}

/**
 * Opens the files of the accounts that a path names, by id or by token. The first use after an update may take
 * minutes, so this waits without keeping other requests waiting.
 */
export async function openAccountsInPath(service: Service, path: string): Promise<void> {
  for (const part of path.split("/")) {
    const token = Buffer.from(part, "base64url");
    const id =
      token.length < 2 * ID_BYTES + SIGNATURE_BYTES ? part : uuid(token.subarray(0, ID_BYTES));
    const account = id.length === UUID_LENGTH ? accountById(service, id) : undefined;
    if (account) await openInTurn(account, service.updates);
  }
}

/** Returns the account with this id, or undefined if it was closed. */
export function accountById(service: Service, id: string): Account | undefined {
  const isThere = service.directory.get("SELECT 1 FROM identities WHERE id = ?", id);
  return isThere && service.account(id);
}

function signatureOf({ secrets }: Service, purpose: Purpose, body: Buffer): Buffer {
  return createHmac("sha256", secrets.key(purpose))
    .update(body)
    .digest()
    .subarray(0, SIGNATURE_BYTES);
}

const uuid = (bytes: Buffer): string =>
  bytes.toString("hex").replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, "$1-$2-$3-$4-$5");
