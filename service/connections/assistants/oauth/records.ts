/**
 * Stores programs, codes and tokens of the assistants' sign-in, and the grant to which all data of one sign-in belongs.
 * Tokens are found by their hashes.
 */
import type { Adapter, AdapterPayload } from "oidc-provider";
import type { Service } from "../../../core/service.ts";
import { hashToken } from "../../../core/store/secrets.ts";
import { writeWhenFree } from "../../../core/store/wait-until-free.ts";

interface Row {
  id_hash: string;
  user_id: string | null;
  grant_id: string | null;
  content: Uint8Array;
  expires_at: number | null;
}

const OWNER = "sign-in of assistants";
const GRANT = "Grant";
const CLIENT = "Client";
/** Anyone can register a program. It is deleted if no user allows it within a day. */
const UNUSED_CLIENT_SECONDS = 24 * 3_600;
/** An assistant may renew its access in several calls at once, so a used token stays valid for a moment. */
const REUSE_SECONDS = 30;
/** The OAuth library uses the real clock, so these records have to do so too. */
const seconds = () => Math.floor(Date.now() / 1_000);

export const recordsOf =
  (service: Service) =>
  (kind: string): Adapter => {
    const { directory, secrets } = service;
    const readRow = (row: Row | undefined): AdapterPayload | undefined =>
      row && JSON.parse(secrets.open(row.content, OWNER));
    const find = (column: "id_hash" | "uid", value: string) =>
      readRow(
        directory.get<Row>(
          `SELECT * FROM sign_in_records WHERE kind = ? AND ${column} = ? AND coalesce(expires_at > ?, 1)`,
          kind,
          value,
          seconds(),
        ),
      );
    const save = (id: string, payload: AdapterPayload, expiresAt: number | null) => {
      directory.run("DELETE FROM sign_in_records WHERE expires_at <= ?", seconds());
      directory.run(
        "INSERT OR REPLACE INTO sign_in_records VALUES (?, ?, ?, ?, ?, ?, ?)",
        kind,
        hashToken(id),
        payload.accountId ?? null,
        kind === GRANT ? id : (payload.grantId ?? null),
        payload.uid ?? null,
        secrets.seal(JSON.stringify(payload), OWNER),
        expiresAt,
      );
    };
    return {
      async upsert(id, payload, expiresIn = kind === CLIENT ? UNUSED_CLIENT_SECONDS : undefined) {
        save(id, payload, expiresIn ? seconds() + expiresIn : null);
      },
      async find(id) {
        const payload = find("id_hash", hashToken(id));
        const age = seconds() - Number(payload?.consumed);
        if (kind === "RefreshToken" && age < REUSE_SECONDS) delete payload?.consumed;
        return payload;
      },
      findByUid: async (uid) => find("uid", uid),
      // Signing in by a code on another device isn't supported.
      findByUserCode: async () => undefined,
      async consume(id) {
        const payload = find("id_hash", hashToken(id));
        if (payload) save(id, { consumed: seconds(), ...payload }, payload.exp ?? null);
      },
      async destroy(id) {
        directory.run(
          "DELETE FROM sign_in_records WHERE kind = ? AND id_hash = ?",
          kind,
          hashToken(id),
        );
      },
      revokeByGrantId: (id) => endGrant(service, id),
    };
  };

export function keepClient({ directory }: Service, id: string): void {
  directory.run(
    "UPDATE sign_in_records SET expires_at = NULL WHERE kind = ? AND id_hash = ?",
    CLIENT,
    hashToken(id),
  );
}

/** Deletes all codes and tokens of the grant too, and marks its key as revoked. */
export async function endGrant(service: Service, id: string): Promise<void> {
  const ended = service.directory.all<{ user_id: string | null }>(
    "DELETE FROM sign_in_records WHERE grant_id = ? RETURNING user_id",
    id,
  );
  const userId = ended.find(({ user_id }) => user_id)?.user_id;
  if (!userId) return;
  const account = service.account(userId);
  await writeWhenFree(account, (tx) =>
    tx.run(
      "UPDATE assistant_keys SET revoked_at = ? WHERE grant_id = ? AND revoked_at IS NULL",
      tx.now,
      id,
    ),
  );
}

export function endGrants({ directory }: Service, userId: string): void {
  directory.run("DELETE FROM sign_in_records WHERE user_id = ?", userId);
}

export function grantOfToken(
  { directory }: Service,
  token: string,
): { id: string; userId: string } | undefined {
  return directory.get(
    `SELECT grant_id AS id, user_id AS userId FROM sign_in_records
     WHERE kind = 'AccessToken' AND id_hash = ? AND expires_at > ?`,
    hashToken(token),
    seconds(),
  );
}
