/**
 * A save waits until no other process writes in the account. One may still begin right before it, as during an import. Then
 * nothing was saved, and the request is carried out once more.
 */
import type { Context } from "hono";
import { isBusy } from "../../../domain/storage-faults.ts";
import type { App } from "../area.ts";
import { withWrite } from "../store/account.ts";

const MOST_TRIES = 50;

/** What goes along with a request. */
interface Bindings {
  caller?: string;
  again?: Request;
}

export async function untilSaved(
  request: Request,
  caller: string | undefined,
  answer: (request: Request, bindings: Bindings) => Response | Promise<Response>,
): Promise<Response> {
  for (let asked = request, tries = 1; ; tries++) {
    const bindings: Bindings = { caller };
    const reply = await answer(asked, bindings);
    if (!bindings.again || tries === MOST_TRIES) return reply;
    asked = bindings.again;
  }
}

export function askAgainWhenBusy(app: App): void {
  app.use(async (c, next) => {
    const { account } = c.var;
    let hasWritten = false;
    const noting = withWrite(account, (body) => {
      const result = account.write(body);
      hasWritten = true;
      return result;
    });
    c.set("account", noting);
    await next();
    if (isBusy(c.error) && !hasWritten) (c.env as Bindings).again = sameRequest(c);
  });
}

/** Nothing where the body was read piece by piece, and is gone. */
function sameRequest(c: Context): Request | undefined {
  const { url, method, headers, signal, bodyUsed } = c.req.raw;
  const body: Uint8Array<ArrayBuffer> | undefined = c.get("arrived");
  return bodyUsed && !body ? undefined : new Request(url, { method, headers, signal, body });
}
