/**
 * Keys with which assistants work in an account. One was either made by its user and copied, or it stands for an assistant
 * through which the user has signed in (`oauth/`).
 */
import type { McpKey, McpKeyCreated } from "../../../domain/api/connections.ts";
import { newKey, openPrivateToken, privateToken } from "../../ground/guests/private-links.ts";
import { refuse } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import {
  type Account,
  type Actor,
  insert,
  type Tx,
  update,
  withWrite,
} from "../../ground/store/account.ts";
import { actingAs } from "../../ground/store/acting.ts";
import { opened } from "../../ground/store/opened.ts";
import { hashToken } from "../../ground/store/secrets.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { secondsOf } from "../../ground/store/times.ts";
import { writeUnlocked } from "../../ground/store/unlocked.ts";
import { endGrant, endGrants, grantOfToken } from "./oauth/records.ts";

const SIGN = "hvk_";
const SHOWN = 12;
const USE_NOTED_EVERY = 10 * 60_000;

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
  db.all<Key>("SELECT * FROM assistant_keys ORDER BY created_at DESC, id DESC").map(shownKey);

const shownKey = ({ id, name, prefix, client_id, ...times }: Key): McpKey => ({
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
  const token = SIGN + reversed(privateToken(service, "assistant key", tx.userId, secret));
  const fields = { name, prefix: token.slice(0, SHOWN), key_hash: hashToken(secret) };
  return { token, key: shownKey(keyById(tx, insert(tx, "assistant_keys", fields))) };
}

/** All tokens of an account begin alike, and people tell keys apart by their beginning. */
const reversed = (text: string): string => [...text].reverse().join("");

/** For an assistant through which the user has signed in. */
export const addGrantedKey = (
  tx: Tx,
  fields: { name: string; client_id: string; grant_id: string },
): string => insert(tx, "assistant_keys", { ...fields, prefix: fields.grant_id.slice(0, SHOWN) });

/** It may have been revoked while a request came in. */
export function assertInUse(db: Db, { id }: Actor): void {
  if (keyById(db, id).revoked_at) throw refuse("UNAUTHORIZED", "This key was revoked.");
}

export async function revokeKey(service: Service, account: Account, id: string): Promise<void> {
  const { grant_id } = keyById(account, id);
  account.write((tx) => {
    if (!keyById(tx, id).revoked_at) update(tx, "assistant_keys", id, { revoked_at: tx.now });
  });
  // With all its tokens, or the assistant would renew itself in again.
  if (grant_id) await endGrant(service, grant_id);
}

/** Whoever signs everybody else out means assistants, too. */
export async function revokeKeys(service: Service, account: Account): Promise<void> {
  endGrants(service, account.id);
  await service.updates?.finished(account);
  await opened(account, service.updates);
  // Nobody works in one whose file can't be used, and its user needs the way in to be told why.
  if (!account.isOpen || account.damage) return;
  await writeUnlocked(account, (tx) =>
    tx.run("UPDATE assistant_keys SET revoked_at = ? WHERE revoked_at IS NULL", tx.now),
  );
}

export interface Assistant {
  account: Account;
  by: Actor;
}

/** Who comes with a bearer token. Nothing for one that was never given out, has run out or was revoked. */
export async function assistantWith(service: Service, header = ""): Promise<Assistant | undefined> {
  const token = /^Bearer (\S+)$/i.exec(header)?.[1] ?? "";
  const named = token.startsWith(SIGN)
    ? namedByKey(service, token.slice(SIGN.length))
    : namedByGrant(service, token);
  if (!named) return undefined;
  const { account, column, value } = named;
  await opened(account, service.updates);
  const key = account.get<Key>(`SELECT * FROM assistant_keys WHERE ${column} = ?`, value);
  if (!key || key.revoked_at) return undefined;
  const { id, name } = key;
  await noteUse(account, key);
  const by: Actor = { kind: "assistant", id, name };
  return { account: writtenBy(service.account(account.id, "usual"), by), by };
}

/** Whatever is called with this account, also what answers the pages, writes in the name of the assistant. */
const writtenBy = (account: Account, by: Actor): Account =>
  withWrite(account, (body) => account.write((tx) => body(actingAs(tx, by))));

/** Where the key of a token stands. */
interface Named {
  account: Account;
  column: "key_hash" | "grant_id";
  value: string;
}

function namedByKey(service: Service, token: string): Named | undefined {
  const known = openPrivateToken(service, "assistant key", reversed(token));
  return known && { account: known.account, column: "key_hash", value: hashToken(known.id) };
}

function namedByGrant(service: Service, token: string): Named | undefined {
  const grant = grantOfToken(service, token);
  return grant && { account: service.account(grant.userId), column: "grant_id", value: grant.id };
}

async function noteUse(account: Account, { id, last_used_at }: Key): Promise<void> {
  const unused = account.now().getTime() - Date.parse(last_used_at ?? "1970-01-01");
  if (unused < USE_NOTED_EVERY) return;
  await writeUnlocked(account, (tx) => update(tx, "assistant_keys", id, { last_used_at: tx.now }));
}
