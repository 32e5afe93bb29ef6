/**
 * If a connection breaks, the desktop can't know whether its request was carried out, so it sends the request again
 * under the same id. A request that created something (status 201) gets the first reply again for a day. Other
 * replies are remembered for two minutes only, because the user may want the same action again.
 */
import type { Context, Next } from "hono";
import { REMEMBERED_SECONDS_HEADER, REQUEST_ID_HEADER } from "../../../domain/repeated.ts";
import type { App } from "../area.ts";
import type { Service } from "../service.ts";
import type { Account } from "../store/account.ts";
import { KEEP_UNSTORED_MS, runOnceAsync } from "../store/done-once.ts";

const CREATED = 201;

/** Longer replies only show something, such as the text of an email, which can be read again. */
const MAX_STORED_LENGTH = 20_000;

interface Answer {
  status: number;
  text: string | null;
}

/** Adds the header by which desktops see whether they may repeat a late request. */
export async function addRememberedSeconds(c: Context, next: Next): Promise<void> {
  await next();
  c.header(REMEMBERED_SECONDS_HEADER, String(KEEP_UNSTORED_MS / 1_000));
}

export function replyToRepeated(app: App, { secrets }: Service): void {
  app.use(async (c, next) => {
    const id = c.req.header(REQUEST_ID_HEADER);
    if (!id || c.req.method !== "POST") return next();
    const { account } = c.var;
    let isFirst = false;
    const { status, text } = await runOnceAsync<Answer>(
      account,
      `${c.req.path} ${id.slice(0, 100)}`,
      {
        async run(noting) {
          isFirst = true;
          c.set("account", noting);
          await next();
          // The error has become a reply already, so throw it again.
          if (c.error) throw c.error;
          const { status } = c.res;
          const text = await c.res.clone().text();
          return {
            status,
            text: status === CREATED || text.length < MAX_STORED_LENGTH ? text : null,
          };
        },
        // Encrypted, because some replies contain a secret that is shown only once.
        toStored: ({ status, text }) =>
          text !== null && status === CREATED
            ? { sealed: Buffer.from(secrets.seal(text, account.id)).toString("base64") }
            : null,
        fromStored(stored) {
          const { sealed } = stored as { sealed: string };
          const text = secrets.open(Buffer.from(sealed, "base64"), account.id);
          return isDeleted(account, text) ? null : { status: CREATED, text };
        },
      },
    );
    if (isFirst) return undefined;
    if (text === null) return next();
    return new Response(text, { status, headers: { "content-type": "application/json" } });
  });
}

/**
 * True if the created record was deleted since, because then the user wants a new one. Its id is the first in the
 * reply.
 */
function isDeleted(account: Account, answer: string): boolean {
  const id = /"id":"([^"]+)"/.exec(answer)?.[1];
  const tables = account.all<{ name: string }>(
    "SELECT name FROM sqlite_schema WHERE type = 'table' AND sql LIKE '%deleted_at%'",
  );
  return tables.some(({ name }) =>
    account.get(`SELECT 1 FROM ${name} WHERE id = ? AND deleted_at IS NOT NULL`, id),
  );
}
