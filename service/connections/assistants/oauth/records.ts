/**
 * What the sign-in of assistants keeps: who has introduced itself, codes, tokens, and the grant that all of one sign-in
 * belong to. Tokens are found by their hashes.
 */
import type { Adapter, AdapterPayload } from "oidc-provider";
import type { Service } from "../../../ground/service.ts";
import { hashToken } from "../../../ground/store/secrets.ts";
import { writeUnlocked } from "../../../ground/store/unlocked.ts";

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
/** Anybody may introduce a program. One that nobody has let in by then is forgotten. */
const UNUSED = 24 * 3_600;
/** An assistant that renews its access in several calls at once brings a token that another call has just used. */
const USED_STAYS_GOOD = 30;
/** The library that signs them in goes by this clock, and by no other. */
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
      async upsert(id, payload, lasts = kind === CLIENT ? UNUSED : undefined) {
        save(id, payload, lasts ? seconds() + lasts : null);
      },
      async find(id) {
        const payload = find("id_hash", hashToken(id));
        const age = seconds() - Number(payload?.consumed);
        if (kind === "RefreshToken" && age < USED_STAYS_GOOD) delete payload?.consumed;
        return payload;
      },
      findByUid: async (uid) => find("uid", uid),
      // Nobody signs in by typing a code elsewhere.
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

/** With all that was given out under it. Its key is shown among the revoked ones, whoever ended it. */
export async function endGrant(service: Service, id: string): Promise<void> {
  const ended = service.directory.all<{ user_id: string | null }>(
    "DELETE FROM sign_in_records WHERE grant_id = ? RETURNING user_id",
    id,
  );
  const userId = ended.find(({ user_id }) => user_id)?.user_id;
  if (!userId) return;
  const account = service.account(userId);
  await writeUnlocked(account, (tx) =>
    tx.run(
      "UPDATE assistant_keys SET revoked_at = ? WHERE grant_id = ? AND revoked_at IS NULL",
      tx.now,
      id,
    ),
  );
}

/** All of an account. */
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
