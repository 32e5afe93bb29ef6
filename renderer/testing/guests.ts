/**
 * Opens the service's public pages, as visitors see them.
 *
 * These pages must work in browsers from spring 2021 on: Safari 14.1 (iPhones with iOS 14.5), Chrome 90 and Edge 90,
 * Firefox 88. Features that the oldest of them lack are removed here, so that a page that uses one fails its test.
 */
import type { Page } from "playwright-core";
import type { Service } from "../../service/core/service.ts";
import { openPage, type PageOptions } from "./browser.ts";

const LACKING_METHODS = {
  "Array.prototype": "at findLast findLastIndex toReversed toSorted toSpliced with",
  "String.prototype": "at isWellFormed toWellFormed",
  "Iterator.prototype": "drop every filter find flatMap forEach map reduce some take toArray",
  "Set.prototype": "difference intersection isSubsetOf union",
  "HTMLElement.prototype": "inert popover showPopover",
  "HTMLDialogElement.prototype": "show showModal",
  Object: "groupBy hasOwn",
  Map: "groupBy",
  Promise: "try withResolvers",
  URL: "canParse parse",
  AbortSignal: "any timeout",
  "Crypto.prototype": "randomUUID",
  window: "structuredClone",
};
const LACKING_STYLES =
  /color-mix(?=\()|(?<=:)has(?=\()|(?<=:)focus-visible|(?<=@)container|(?<=\d)[dsl]vh|accent-color|aspect-ratio|(?<=overflow: )clip/g;

const REMOVE_FEATURES = `for (const [place, names] of Object.entries(${JSON.stringify(LACKING_METHODS)})) {
  const owner = place.split(".").reduce((at, name) => at?.[name], window);
  for (const name of names.split(" ")) if (owner) delete owner[name];
}`;

export async function guestWindow(
  { fetch }: Pick<Service, "fetch">,
  options: PageOptions = {},
): Promise<Page> {
  const page = await openPage("", options);
  await page.context().addInitScript(REMOVE_FEATURES);
  await page.context().route("**", async (route) => {
    const request = route.request();
    const reply = await fetch(
      new Request(request.url(), {
        method: request.method(),
        headers: request.headers(),
        body: request.postData(),
      }),
    );
    const body = Buffer.from(await reply.arrayBuffer());
    const isStyle = reply.headers.get("content-type")?.startsWith("text/css");
    await route.fulfill({
      status: reply.status,
      headers: Object.fromEntries(reply.headers),
      body: isStyle ? body.toString().replace(LACKING_STYLES, "unknown") : body,
    });
  });
  return page;
}
