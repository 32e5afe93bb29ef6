/** A window in which the service's own pages open, as its guests see them, at whatever address. */
import type { Page } from "playwright-core";
import type { Service } from "../../service/ground/service.ts";
import { openPage, type PageOptions } from "./browser.ts";

export async function guestWindow(
  { fetch }: Pick<Service, "fetch">,
  options: PageOptions = {},
): Promise<Page> {
  const page = await openPage("", options);
  await page.context().route("**", async (route) => {
    const request = route.request();
    const reply = await fetch(
      new Request(request.url(), {
        method: request.method(),
        headers: request.headers(),
        body: request.postData(),
      }),
    );
    await route.fulfill({
      status: reply.status,
      headers: Object.fromEntries(reply.headers),
      body: Buffer.from(await reply.arrayBuffer()),
    });
  });
  return page;
}
