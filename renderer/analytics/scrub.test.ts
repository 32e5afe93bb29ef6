import { expect, test } from "vitest";
import "../app/pages.ts";
import { classifyImportError, importFileType } from "./imports.ts";
import { filterRouteQuery, templateRoutePath } from "./routes.ts";
import { DESKTOP_ORIGIN, redactUrl, scrubAnalyticsEvent } from "./scrub.ts";

test.each([
  ["/contacts/4c1e9b", "/contacts/:id"],
  ["/contacts/duplicates", "/contacts/duplicates"],
  ["/invoices/71/edit", "/invoices/:id/edit"],
  ["/settings/twilio", "/settings/twilio"],
  ["/settings/emailIntegration", "/settings/:id"],
  ["/campaigns/forms/summer", "/campaigns/forms/:id"],
  ["/deals/pipeline", "/deals/:id"],
  ["/book/manage/x1", "/book/manage/:token"],
  ["/book/maya/intro", "/book/:user/:meeting"],
  ["/book", "/book"],
  ["/f/abc", "/f/:token"],
  ["/constructor/x", "/constructor/x"],
  ["", "/"],
])("the path %s goes out as %s", (path, sent) => expect(templateRoutePath(path)).toBe(sent));

test.each([
  ["?tab=notes&q=smith", "?tab=notes"],
  ["?new", "?new"],
  ["?v=a.b&kind=x&tab=", "?kind=x&tab="],
  [`?v=${"a".repeat(33)}`, ""],
  ["", ""],
])("of the query %s only %s goes out", (query, sent) => expect(filterRouteQuery(query)).toBe(sent));

test.each([
  ["", ""],
  ["$direct", "$direct"],
  ["/contacts/7?q=smith", "/contacts/:id"],
  ["MAILTO:anna@example.test", "mailto:[redacted]"],
  ["https://shop.example.test/orders/7?key=1#x", "https://shop.example.test/"],
  [`${DESKTOP_ORIGIN}/contacts/7#x`, `${DESKTOP_ORIGIN}/contacts/:id`],
  ["//elsewhere", "[redacted]"],
  ["ftp://files.example.test/a", "[redacted]"],
  ["not an address", "[redacted]"],
])("the address %s goes out as %s", (address, sent) =>
  expect(redactUrl(address, DESKTOP_ORIGIN)).toBe(sent),
);

test("an event is sent with routes in place of records, files and outside addresses", () => {
  const event = {
    event: "click",
    properties: {
      title: "Anna Berg",
      $host: "localhost:4180",
      $pathname: "/home/maya/halvery/index.html",
      $current_url: "http://localhost/#/contacts/9f2?tab=notes&q=smith",
      $elements_chain: 'a:attr__href="#/deals/7"href="#/deals/7";a:href="https://x.test/secret"',
      nested: [{ referrer: "file:///C:/halvery/index.html#/tasks/12" }],
      $heatmap_data: { "/contacts/1": [1], "/contacts/2": 2 },
    },
    $set_once: { $initial_pathname: "/C:/halvery/index.html" },
  };
  expect(scrubAnalyticsEvent(event, "http://localhost/#/contacts/9f2")).toEqual({
    event: "click",
    properties: {
      $host: "desktop.halvery.invalid",
      $pathname: "/contacts/:id",
      $current_url: `${DESKTOP_ORIGIN}/contacts/:id?tab=notes`,
      $elements_chain: 'a:attr__href="/deals/:id"href="/deals/:id";a:href="https://x.test/"',
      nested: [{ referrer: `${DESKTOP_ORIGIN}/tasks/:id` }],
      $heatmap_data: { "/contacts/:id": [1, 2] },
    },
    $set_once: { $initial_pathname: "/" },
  });
});

test.each([
  ["You can import at most 50,000 rows from the server.", "too_many_rows"],
  ["Session invalid or expired. Sign in again.", "not_signed_in"],
  ["The request timed out", "network"],
  ["There is no deal stage to put deals in.", "no_stage"],
  ["HTTP 502 Bad Gateway", "server"],
  ["Row 1500 has no name", "other"],
])("%s counts as %s", (message, reason) => expect(classifyImportError(message)).toBe(reason));

test("the type of a file depends on its extension", () => {
  expect(["A.TSV", "b.xls", "c.vcf", "none"].map(importFileType)).toEqual([
    "csv",
    "xlsx",
    "other",
    "other",
  ]);
});
