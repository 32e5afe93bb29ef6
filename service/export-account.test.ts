import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { copyData } from "./copy-data.ts";
import { hashToken } from "./core/store/secrets.ts";
import { accountWithRecords, names, password, restore } from "./data/testing.ts";
import { exportAccount } from "./export-account.ts";

test("a deleted account can be exported from a copy, which stays unchanged", async () => {
  const folder = mkdtempSync(join(tmpdir(), "halvery-export-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const { tests, client, ada } = await accountWithRecords({ ownComputer: false });
  const plan = { entity_type: "contact", entity_id: ada, name: "plan.txt", data_b64: "T2Fr" };
  await client.call("POST", "/record-files", plan);
  const { email } = (await client.call<{ user: { email: string } }>("GET", "/me")).body.user;
  const copy = join(folder, "copy");
  await copyData(tests.service.dataDir, copy);
  const contentOf = (path: string): [string, string][] =>
    readdirSync(path, { withFileTypes: true, recursive: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => [
        name,
        hashToken(readFileSync(join(parentPath, name), "hex")),
      ]);
  const before = contentOf(copy);
  const closing = await client.call("POST", "/me/delete-account", { password, confirm: "DELETE" });
  expect(closing.status).toBe(200);

  const file = join(folder, "maya.json");
  await exportAccount(copy, email, file);
  expect(contentOf(copy)).toEqual(expect.arrayContaining(before));
  expect(readdirSync(folder).sort()).toEqual(["copy", "maya.json"]);
  const anew = await tests.signUp(email);
  const data = JSON.parse(readFileSync(file, "utf8"));
  expect((await restore(anew, { data, mode: "replace", password })).body).toMatchObject({
    failed: 0,
  });
  expect(names(anew)).toEqual(["Ada"]);
  const path = `/record-files?entity_type=contact&entity_id=${ada}`;
  expect((await anew.call("GET", path)).body).toMatchObject({ files: [{ size_bytes: 3 }] });
});
