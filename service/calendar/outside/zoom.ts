/** The user's Zoom account. Its keys are checked with Zoom before they are stored encrypted. */
import { z } from "zod";
import type { ZoomStatus, ZoomTest } from "../../../domain/api/calendar.ts";
import type { App } from "../../core/area.ts";
import { emailAddress, readBody, text } from "../../core/http/read.ts";
import { type Zoom, zoomOf } from "../../core/providers/zoom.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, insert, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";

interface ZoomKeys {
  id: string;
  zoom_account: string;
  client_id: string;
  client_secret: Uint8Array;
  zoom_user: string;
  zoom_user_name: string | null;
  last_error: string | null;
}

const zoomKeys = (db: Db): ZoomKeys | undefined => db.get("SELECT * FROM zoom_accounts");

/** Returns null if no Zoom account is connected. */
export function connectedZoom({ env, secrets }: Service, account: Account): Zoom | null {
  const keys = zoomKeys(account);
  return (
    (keys &&
      zoomOf(env, {
        accountId: keys.zoom_account,
        clientId: keys.client_id,
        clientSecret: secrets.open(keys.client_secret, account.id),
        user: keys.zoom_user,
      })) ??
    null
  );
}

/** Why Zoom makes no meetings at present. */
export function zoomFault(db: Db): string {
  const keys = zoomKeys(db);
  return keys ? (keys.last_error ?? "Zoom did not answer.") : "Connect Zoom.";
}

/** Calls Zoom, and stores its last error for the settings. */
export async function callZoom<T>(account: Account, ask: () => Promise<T>): Promise<T> {
  const storeError = (last_error: string | null) => {
    const keys = zoomKeys(account);
    if (keys && keys.last_error !== last_error) {
      account.write((tx) => update(tx, "zoom_accounts", keys.id, { last_error }));
    }
  };
  try {
    const answer = await ask();
    storeError(null);
    return answer;
  } catch (failure) {
    const words = failure instanceof Refusal ? failure.message : "Zoom did not answer.";
    storeError(words.replace("Zoom says: ", ""));
    throw failure;
  }
}

const key = text(200).min(1, "is missing");
const keysBody = z.object({
  account_id: key,
  client_id: key,
  client_secret: key.optional(),
  zoom_user: emailAddress,
});

export function zoomRoutes(app: App, service: Service): void {
  const path = "/integrations/zoom";
  const { secrets } = service;

  app.get(path, (c) => c.json(statusOf(c.var.account)));

  app.put(path, async (c) => {
    const { account } = c.var;
    const { client_secret: typed, account_id: accountId, ...fields } = await readBody(c, keysBody);
    const before = zoomKeys(account);
    const clientSecret = typed ?? (before && secrets.open(before.client_secret, account.id));
    if (!clientSecret) throw refuse("INVALID_BODY", "All four values are needed.");
    const zoom = zoomOf(service.env, {
      accountId,
      clientId: fields.client_id,
      clientSecret,
      user: fields.zoom_user,
    });
    const { name } = await zoom.whoAmI();
    await writeWhenFree(account, (tx) => {
      tx.run("DELETE FROM zoom_accounts");
      insert(tx, "zoom_accounts", {
        ...fields,
        zoom_account: accountId,
        client_secret: secrets.seal(clientSecret, account.id),
        zoom_user_name: name,
      });
    });
    return c.json(statusOf(account));
  });

  app.post(`${path}/test`, async (c) => {
    const { account } = c.var;
    const zoom = connectedZoom(service, account);
    if (!zoom) throw refuse("NOT_FOUND", "Zoom isn't connected.");
    try {
      const { email, name } = await callZoom(account, () => zoom.whoAmI());
      return c.json({ ok: true, email, zoom_user_name: name } satisfies ZoomTest);
    } catch (failure) {
      if (!(failure instanceof Refusal)) throw failure;
      return c.json({ ok: false, message: failure.message } satisfies ZoomTest);
    }
  });

  app.delete(path, (c) => {
    c.var.account.write((tx) => tx.run("DELETE FROM zoom_accounts"));
    return c.json({});
  });
}

function statusOf(account: Account): ZoomStatus {
  const keys = zoomKeys(account);
  return {
    connected: keys !== undefined,
    account_id: keys?.zoom_account ?? null,
    client_id: keys?.client_id ?? null,
    zoom_user: keys?.zoom_user ?? null,
    zoom_user_name: keys?.zoom_user_name ?? null,
    last_error: keys?.last_error ?? null,
  };
}
