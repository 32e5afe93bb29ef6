/**
 * When a connection breaks, the desktop doesn't know whether the service has done what it was asked, and asks again under the
 * same id. What has made something, and says so by its status 201, isn't made again within a day: the first answer is given
 * once more. All else, such as switching something off, may be wanted anew, so it is remembered for seconds only.
 */
import { REQUEST_ID_HEADER } from "../../../domain/repeated.ts";
import type { App } from "../area.ts";
import type { Service } from "../service.ts";
import { doneOnce } from "../store/done-once.ts";

const CREATED = 201;
/** Whoever gets such an answer has only asked for something to read. */
const LONG = 20_000;

export function answerRepeated(app: App, { secrets }: Service): void {
  app.use(async (c, next) => {
    const id = c.req.header(REQUEST_ID_HEADER);
    if (!id || c.req.method !== "POST") return next();
    const { account } = c.var;
    let isFirst = false;
    const { status, sealed } = await doneOnce(account, `${c.req.path} ${id.slice(0, 100)}`, {
      async run(noting) {
        isFirst = true;
        c.set("account", noting);
        await next();
        // It has been made a reply already.
        if (c.error) throw c.error;
        const text = await c.res.clone().text();
        // Some answers hold a secret that is shown only once.
        const sealed = Buffer.from(secrets.seal(text, account.id)).toString("base64");
        return { status: c.res.status, sealed };
      },
      lasts({ status, sealed }) {
        if (status === CREATED) return "a day";
        return sealed.length < LONG ? "seconds" : "no longer";
      },
    });
    if (isFirst) return undefined;
    const text = secrets.open(Buffer.from(sealed, "base64"), account.id);
    return new Response(text, { status, headers: { "content-type": "application/json" } });
  });
}
