/**
 * Keys with which assistants work in an account. A user creates a key and copies it, or signs in through an assistant,
 * which gets its own key (`oauth/`).
 */
import type { McpKey, McpKeyCreated } from "../../../domain/api/connections.ts";
import { newKey, openPrivateToken, privateToken } from "../../core/guests/private-links.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import {
  type Account,
  type Actor,
  insert,
  type Tx,
  update,
  withWrite,
} from "../../core/store/account.ts";
import { actingAs } from "../../core/store/acting.ts";
import { openInTurn } from "../../core/store/opened.ts";
import { hashToken } from "../../core/store/secrets.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { secondsOf } from "../../core/store/times.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";
import { endGrant, endGrants, grantOfToken } from "./oauth/records.ts";

const TOKEN_START = "hvk_";
const SHOWN_LENGTH = 12;
const USE_INTERVAL_MS = 10 * 60_000;

interface Key {
  id: string;
  name: string;
  prefix: string;
  client_id: string | null;
  grant_id: string | null;
  created_at: string;
  last_used_at: string | null;
  revoked_at: string | null;
}

export const listKeys = (db: Db): McpKey[] =>
  db.all<Key>("SELECT * FROM assistant_keys ORDER BY created_at DESC, id DESC").map(toMcpKey);

const toMcpKey = ({ id, name, prefix, client_id, ...times }: Key): McpKey => ({
  id,
  name,
  prefix,
  client_id,
  created_at: secondsOf(times.created_at) ?? 0,
  last_used_at: secondsOf(times.last_used_at),
  revoked_at: secondsOf(times.revoked_at),
});

function keyById(db: Db, id: string): Key {
  const key = db.get<Key>("SELECT * FROM assistant_keys WHERE id = ?", id);
  if (!key) throw refuse("NOT_FOUND", "This key is no longer there.");
  return key;
}

export function createKey(service: Service, tx: Tx, name: string): McpKeyCreated {
  const secret = newKey();
  const token = TOKEN_START + reversed(privateToken(service, "assistant key", tx.userId, secret));
  const fields = { name, prefix: token.slice(0, SHOWN_LENGTH), key_hash: hashToken(secret) };
  return { token, key: toMcpKey(keyById(tx, insert(tx, "assistant_keys", fields))) };
}

/** Tokens of one account begin alike, but people recognize keys by their beginning. */
const reversed = (text: string): string => [...text].reverse().join("");

/** Adds the key of an assistant through which the user has signed in. */
export const addGrantedKey = (
  tx: Tx,
  fields: { name: string; client_id: string; grant_id: string },
): string =>
  insert(tx, "assistant_keys", { ...fields, prefix: fields.grant_id.slice(0, SHOWN_LENGTH) });

/** The key may have been revoked while the request came in. */
export function assertInUse(db: Db, { id }: Actor): void {
  if (keyById(db, id).revoked_at) throw refuse("UNAUTHORIZED", "This key was revoked.");
}

export async function revokeKey(service: Service, account: Account, id: string): Promise<void> {
  const { grant_id } = keyById(account, id);
  account.write((tx) => {
    if (!keyById(tx, id).revoked_at) update(tx, "assistant_keys", id, { revoked_at: tx.now });
  });
  // Ends its tokens too. Otherwise the assistant could get new ones.
  if (grant_id) await endGrant(service, grant_id);
}

/** Called when the user signs out all others. */
export async function revokeKeys(service: Service, account: Account): Promise<void> {
  endGrants(service, account.id);
  await service.updates?.finished(account);
  await openInTurn(account, service.updates);
  // No assistant can work in a damaged account, and its user has to be able to sign in to learn why.
  if (!account.isOpen || account.damage) return;
  await writeWhenFree(account, (tx) =>
    tx.run("UPDATE assistant_keys SET revoked_at = ? WHERE revoked_at IS NULL", tx.now),
  );
}

export interface Assistant {
  account: Account;
  by: Actor;
}

/** Returns undefined if the token is unknown, expired or revoked. */
export async function assistantWith(service: Service, header = ""): Promise<Assistant | undefined> {
  const token = /^Bearer (\S+)$/i.exec(header)?.[1] ?? "";
  const owner = token.startsWith(TOKEN_START)
    ? ownerOfKey(service, token.slice(TOKEN_START.length))
    : ownerOfGrant(service, token);
  if (!owner) return undefined;
  const { account, column, value } = owner;
  await openInTurn(account, service.updates);
  const key = account.get<Key>(`SELECT * FROM assistant_keys WHERE ${column} = ?`, value);
  if (!key || key.revoked_at) return undefined;
  const { id, name } = key;
  await storeUse(account, key);
  const by: Actor = { kind: "assistant", id, name };
  return { account: writingAs(service.account(account.id, "usual"), by), by };
}

/** Everything written through this account is logged as done by the assistant, also by functions of pages. */
const writingAs = (account: Account, by: Actor): Account =>
  withWrite(account, (body) => account.write((tx) => body(actingAs(tx, by))));

interface KeyOwner {
  account: Account;
  column: "key_hash" | "grant_id";
  value: string;
}

function ownerOfKey(service: Service, token: string): KeyOwner | undefined {
  const opened = openPrivateToken(service, "assistant key", reversed(token));
  return opened && { account: opened.account, column: "key_hash", value: hashToken(opened.id) };
}

function ownerOfGrant(service: Service, token: string): KeyOwner | undefined {
  const grant = grantOfToken(service, token);
  return grant && { account: service.account(grant.userId), column: "grant_id", value: grant.id };
}

async function storeUse(account: Account, { id, last_used_at }: Key): Promise<void> {
  const unused = account.now().getTime() - Date.parse(last_used_at ?? "1970-01-01");
  if (unused < USE_INTERVAL_MS) return;
  await writeWhenFree(account, (tx) => update(tx, "assistant_keys", id, { last_used_at: tx.now }));
}
