/** Requests that reach people or cost money have an id: made again, as when the answer was lost, they do nothing twice. */
import { REQUEST_ID_HEADER } from "../../../domain/repeated.ts";
import type { App } from "../area.ts";
import { doneOnce } from "../store/done-once.ts";

export function answerRepeated(app: App): void {
  app.use(async (c, next) => {
    const id = c.req.header(REQUEST_ID_HEADER);
    if (!id || c.req.method !== "POST") return next();
    let isFirst = false;
    const reply = await doneOnce(
      c.var.account,
      `${c.req.path} ${id.slice(0, 100)}`,
      {},
      async () => {
        isFirst = true;
        await next();
        // It has been made a reply already.
        if (c.error) throw c.error;
        return (await c.res.clone().json()) as object;
      },
    );
    return isFirst ? undefined : c.json(reply);
  });
}
