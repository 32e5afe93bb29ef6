import { expect, test } from "vitest";
import { testService } from "../../testing.ts";

const card = { key: "tasks", x: 0, y: 0, w: 4, h: 3 };

test("a change of the profile keeps all other fields, and a wrong field changes nothing", async () => {
  const { call } = await testService().signUp("maya@shop.test");
  const changed = await call("PATCH", "/me", {
    first_name: " Maya ",
    timezone: "Europe/Berlin",
    slug: "Maya-Okafor",
    onboarding_completed_at: "2027-03-01T09:00:00.000Z",
  });
  expect(changed.body).toMatchObject({
    user: {
      email: "maya@shop.test",
      first_name: "Maya",
      timezone: "Europe/Berlin",
      slug: "maya-okafor",
      billing_model: "byo",
      onboarding_completed_at: "2027-03-01T09:00:00.000Z",
    },
  });
  const refused = await call("PATCH", "/me", { first_name: "X", timezone: "Mars/Olympus" });
  expect(refused).toMatchObject({ status: 400, body: { message: "Timezone is not a time zone." } });
  expect((await call("PATCH", "/me", { first_name: null })).body).toMatchObject({
    user: { first_name: null, slug: "maya-okafor" },
  });
});

test("the time zone sets the country until the account is set up, and afterwards only the user changes it", async () => {
  const { call } = await testService().signUp();
  const after = async (patch: object) =>
    (await call<{ user: { country: string } }>("PATCH", "/me", patch)).body.user.country;
  expect(await after({ timezone: "UTC" })).toBe("CA");
  expect(await after({ country: "JP", before: { country: "CA" } })).toBe("JP");
  expect(await after({ timezone: "Asia/Katmandu" })).toBe("NP");
  expect(await after({ timezone: "Europe/Berlin" })).toBe("DE");
  expect(await after({ onboarding_completed_at: "2027-03-01T09:00:00.000Z" })).toBe("DE");
  expect(await after({ timezone: "America/New_York" })).toBe("DE");
  expect(await after({ country: "US" })).toBe("US");
  expect((await call("PATCH", "/me", { country: "XX" })).status).toBe(400);
});

test("without a display name the user goes by the full name, or by the address", async () => {
  const { call } = await testService().signUp("maya@shop.test");
  const renamed = async (patch: object) =>
    (await call<{ user: { display_name: string } }>("PATCH", "/me", patch)).body.user.display_name;
  expect(await renamed({ first_name: "Maya", display_name: "Oak & Co" })).toBe("Oak & Co");
  expect(await renamed({ last_name: "Okafor", display_name: null })).toBe("Maya Okafor");
  expect(await renamed({ first_name: null, last_name: null, display_name: "" })).toBe("maya");
});

test("two users can't have the same public name", async () => {
  const service = testService();
  const [maya, sam] = [await service.signUp(), await service.signUp()];
  await maya.call("PATCH", "/me", { slug: "shop" });
  expect((await maya.call("PATCH", "/me", { slug: "shop" })).status).toBe(200);
  expect((await sam.call("PATCH", "/me", { slug: "shop" })).status).toBe(409);
});

test.each([
  ["/dashboard-layout", [card]],
  ["/nav-layout", { main: ["home"], more: [] }],
])("%s is kept until it is reset", async (path, layout) => {
  const { call, account } = await testService().signUp();
  expect((await call("GET", path)).body).toEqual({ layout: null });
  await call("PUT", path, { layout });
  expect((await call("PUT", path, { layout: { main: 3 } })).status).toBe(400);
  expect((await call("GET", path)).body).toEqual({ layout });

  // The desktop's SQL can write to the same table.
  account.write((tx) => tx.run("UPDATE settings SET value = '{broken'"));
  expect((await call("GET", path)).body).toEqual({ layout: null });
  await call("PUT", path, { layout });
  await call("DELETE", path);
  expect((await call("GET", path)).body).toEqual({ layout: null });
});

test("theme and accent are chosen one by one", async () => {
  const { call } = await testService().signUp();
  expect((await call("GET", "/appearance")).body).toEqual({
    appearance: { theme: "", accent: "" },
  });
  await call("PUT", "/appearance", { theme: "dark" });
  expect((await call("PUT", "/appearance", { accent: "blue" })).body).toEqual({
    appearance: { theme: "dark", accent: "blue" },
  });
});

test("kinds of notification that are switched off stay off", async () => {
  const { call } = await testService().signUp();
  await call("PUT", "/push-devices/prefs", { off: ["texts"] });
  expect((await call("GET", "/push-devices/prefs")).body).toEqual({ off: ["texts"] });
});

test("a write to a full disk is refused with the reason, and later ones succeed", async () => {
  const { call, account } = await testService().signUp();
  const limit = (pages: number) => account.connection.raw.exec(`PRAGMA max_page_count = ${pages}`);
  account.connection.raw.exec("VACUUM"); // Pages that migrations left free would take the write.
  limit(1);
  const layout = { main: Array(100).fill("x".repeat(100)), more: [] };
  expect(await call("PUT", "/nav-layout", { layout })).toMatchObject({
    status: 507,
    body: { error: "STORAGE_FULL" },
  });
  expect((await call("GET", "/nav-layout")).body).toEqual({ layout: null });
  limit(1_000_000);
  expect((await call("PUT", "/nav-layout", { layout })).status).toBe(200);
});
