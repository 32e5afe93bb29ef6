import { expect, test } from "vitest";
import { billingAccount } from "../../billing/testing.ts";

test("a nearly right link leads to its page, and guests never see JSON", async () => {
  const { service, call, quoted, link } = await billingAccount();
  const path = await link("quotes", (await quoted()).id);
  const open = async (address: string, headers = {}) => {
    const request = new Request(new URL(address, "https://crm.test"), { headers });
    const reply = await service.service.fetch(request);
    return [reply.status, reply.headers.get("location") ?? (await reply.text())];
  };
  for (const near of [`${path}/`, `${path}/accept`, `${path}/decline/`]) {
    expect(await open(near)).toEqual([302, path]);
  }
  expect(await open("/book/shop/visit/?theme=1")).toEqual([302, "/book/shop/visit?theme=1"]);
  for (const gone of ["/book/shop", "/book", "/q/", "/s/x/sign/", "/f"]) {
    const [status, text] = await open(gone);
    expect([status, text]).toEqual(
      gone.startsWith("/s/")
        ? [302, "/s/x"]
        : [404, expect.stringContaining("Nothing to see here")],
    );
  }
  // Browsers get pages under every address, programs get JSON.
  expect((await open("/contacts", { accept: "text/html,*/*" }))[1]).toContain(
    "Nothing to see here",
  );
  expect((await open("/contacts"))[1]).toContain('"UNAUTHORIZED"');
  expect(await open("/favicon.ico")).toEqual([200, expect.stringContaining("<svg")]);
  expect((await call("GET", "/nowhere")).body).toMatchObject({ error: "NOT_FOUND" });
});
