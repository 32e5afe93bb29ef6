import { rmSync } from "node:fs";
import { expect, test, vi } from "vitest";
import type { ImportContactsBody } from "../../domain/api/import.ts";
import type { TestService } from "../../service/testing.ts";
import { signInWithToken } from "../account/testing.ts";
import { dataDesktop } from "../io/testing.ts";
import { registerIdentityHandlers } from "./identity.ts";

const mapping = { "0": "Name", "1": "Email" };
const people = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, i) => `P${from + i},p${from + i}@example.com`);

test("a chosen file can be previewed, checked and imported", async () => {
  const { api, choose, client } = await dataDesktop();
  const path = await choose("people.csv", "Name,Email,Own\nAda,ada@example.com,x\n,none,\n");
  expect(await api.import.preview(path)).toMatchObject({
    headers: ["Name", "Email", "Own"],
    total: 2,
  });
  expect(await api.import.dryRun({ path }, { ...mapping, "2": "cf:own" })).toEqual({
    created: 1,
    updated: 0,
    skipped: 1,
    errors: [],
    namedByPhone: 0,
    customFieldWarnings: ["own"],
    preview: { new_companies: 0, repeats_in_file: 0, bad_emails: 0 },
  });
  expect(await api.import.file(path, mapping, ` ${"x".repeat(80)}`, 0, ["vip"])).toMatchObject({
    created: 1,
    skipped: 1,
    errors: [],
  });
  expect(client.account.all("SELECT name FROM tags ORDER BY name")).toEqual([
    { name: `imported · ${"x".repeat(50)}` },
    { name: "vip" },
  ]);
});

test("the page can't read files that the user hasn't chosen", async () => {
  const { api, choose, put } = await dataDesktop();
  const hint = "Choose the file again with the file picker.";
  await expect(api.import.preview(put("secret.csv", "a"))).rejects.toThrow(hint);
  const path = await choose("people.csv", "a");
  rmSync(path);
  await expect(api.import.preview(path)).rejects.toThrow("File not found");
  await expect(api.import.previewBuffer(new Uint8Array(), "a.csv")).rejects.toThrow(
    "Empty file buffer",
  );
  const dropped = new Uint8Array(70 * 1024 * 1024);
  await expect(api.import.previewBuffer(dropped, "a.csv")).rejects.toThrow(/with Browse instead/);
});

/** Lets a test replace the service's replies to imports. `answers` has a function for each next request. */
function interceptImports({ service }: TestService) {
  const live = service.fetch;
  const batches: ImportContactsBody["batch"][] = [];
  const answers: ((serve: () => Promise<Response>) => Promise<Response>)[] = [];
  vi.spyOn(service, "fetch").mockImplementation(async (request) => {
    if (!request.url.includes("/import/")) return live(request);
    batches.push(((await request.clone().json()) as ImportContactsBody).batch);
    const serve = () => live(request);
    return (answers.shift() ?? ((run) => run()))(serve);
  });
  return { batches, answers };
}

test("if an import stops, the error says how many rows are stored, and importing again adds the rest", async () => {
  const { api, client, service } = await dataDesktop();
  const { batches, answers } = interceptImports(service);
  const importAll = () =>
    api.import.fileBuffer(
      Buffer.from(["Name,Email", ...people(0, 4_500)].join("\n")),
      "people.csv",
      mapping,
    );
  const full = { error: "STORAGE_FULL", message: "The disk is full." };
  answers.push(
    (serve) => serve(),
    async () => Response.json(full, { status: 507 }),
  );
  expect(await importAll()).toMatchObject({
    created: 2_000,
    isIncomplete: true,
    errors: [
      expect.stringMatching(/^The import stopped after 2,000 of 4,500 rows: The disk is full\./),
    ],
  });
  answers.push(async () => Response.json(full, { status: 507 }));
  await expect(importAll()).rejects.toThrow(full.message);

  batches.length = 0;
  expect(await importAll()).toMatchObject({ created: 2_500, updated: 2_000, errors: [] });
  expect(batches).toEqual([
    { last: false },
    { last: false },
    { last: true, before: { handled: 4_000, skipped: 0, failed: 0 } },
  ]);
  expect(client.account.all("SELECT count(*) AS n FROM contacts")).toEqual([{ n: 4_500 }]);
});

test("an older service gets the people of a file, and an explanation names what it can't store", async () => {
  const { api, client, service } = await dataDesktop();
  const { answers } = interceptImports(service);
  const field = "companies_with_address";
  answers.push(async () => Response.json({ error: "INVALID_BODY", field }, { status: 400 }));
  const file = Buffer.from("Name,Email,Company,Street,City\nAda,ada@x.example,Acme,1 Quay,Hull");
  const columns = { ...mapping, "2": "Company", "3": "Address", "4": "City" };
  const result = await api.import.fileBuffer(file, "a.csv", columns, null, 0, [], null, true);
  expect(result).toMatchObject({ created: 1, errors: [expect.stringContaining("is older than")] });
  expect(client.account.all("SELECT name FROM companies")).toEqual([{ name: "Acme" }]);
  expect(client.account.all("SELECT street FROM company_addresses")).toEqual([]);
});

test("an import goes to the account of the user who started it, even after signing out", async () => {
  const { api, client, service } = await dataDesktop((endpoint) =>
    registerIdentityHandlers(endpoint, { openExternal: async () => {} }),
  );
  const { answers } = interceptImports(service);
  const next = await service.signUp();
  answers.push(async (serve) => {
    await api.auth.signOut();
    signInWithToken(next.token);
    return serve();
  });
  const file = Buffer.from(["Name,Email", ...people(0, 4_500)].join("\n"));
  expect(await api.import.fileBuffer(file, "people.csv", mapping)).toMatchObject({
    created: 4_500,
    errors: [],
  });
  expect(next.account.all("SELECT id FROM contacts")).toEqual([]);
  // After the import, the session also ends at the service.
  await expect.poll(async () => (await client.call("GET", "/me")).status).toBe(401);
  expect(await api.db.stats()).toMatchObject({ contacts: 0 });
});

test("a check stops when another one starts", async () => {
  const { api } = await dataDesktop();
  const buffer = Buffer.from(["Name,Email", ...people(0, 600)].join("\n"));
  const check = () => api.import.dryRun({ buffer, filename: "people.csv" }, mapping);
  const [first, second] = await Promise.allSettled([check(), check()]);
  expect(first.status).toBe("rejected");
  expect(second).toMatchObject({ value: { created: 600 } });
});

test("a batch whose reply was lost is sent again, and counted once", async () => {
  const { api, service } = await dataDesktop();
  const { answers } = interceptImports(service);
  answers.push(async (serve) => {
    await serve();
    const cut = new ReadableStream({ pull: (body) => body.error(new Error("cut")) });
    return new Response(cut);
  });
  const result = await api.import.fileBuffer(Buffer.from("Name\nAda"), "a.csv", mapping);
  expect(result).toMatchObject({ created: 1, updated: 0, errors: [] });
});

test("companies and deals can be previewed and imported", async () => {
  const { api } = await dataDesktop();
  expect(
    await api.importEntities("companies", [{ name: "Acme" }], { preview: true }),
  ).toMatchObject({
    create: 1,
  });
  expect(
    await api.importEntities("companies", [{ name: "Acme" }], { label: "List" }),
  ).toMatchObject({
    created: 1,
  });
  await expect(api.importEntities("contacts/../deals" as "deals", [])).rejects.toThrow(
    "Unknown import",
  );
});
