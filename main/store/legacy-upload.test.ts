import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { fakeService, signInAs } from "../account/testing.ts";
import { getDb, initDb } from "./db.ts";
import { uploadLegacyRows } from "./legacy-upload.ts";

const folder = mkdtempSync(join(tmpdir(), "halvery-legacy-"));
beforeAll(() => {
  initDb(folder);
});
afterAll(() => {
  getDb().close();
  rmSync(folder, { recursive: true });
});
beforeEach(() => void signInAs("u1"));

test("a table is sent once, even if several requests need it at the same time", async () => {
  const received = await fakeService(() => [200, {}]);
  getDb().exec(
    "INSERT INTO saved_views (entity, name, filter_json, position) VALUES ('tasks ', 'Mine', '{}', 9)",
  );
  await Promise.all([uploadLegacyRows("saved_views"), uploadLegacyRows("saved_views")]);
  await uploadLegacyRows("saved_views");
  // The views that the program created itself aren't sent, because the account has them already.
  expect(received).toHaveLength(1);
  expect(received[0]).toMatchObject({
    method: "POST",
    path: "/saved-views",
    body: { entity_type: "task", name: "Mine", color: null, filter_json: "{}", position: 9 },
  });
});

test("if a row fails, the others are sent nevertheless, and all rows are sent again next time", async () => {
  getDb().exec(`
    UPDATE sms_templates SET body = 'My own words' WHERE name = 'Thank you';
    INSERT INTO sms_templates (name, body) VALUES ('Late', 'Sorry'), ('Here', 'At the door');
  `);
  let failing = true;
  const received = await fakeService(({ body }) =>
    failing && body.name === "Late" ? [500] : [200, {}],
  );
  await uploadLegacyRows("sms_templates");
  expect(received).toHaveLength(3);
  failing = false;
  await uploadLegacyRows("sms_templates");
  await uploadLegacyRows("sms_templates");
  expect(received).toHaveLength(6);
  expect(received[0]?.body).toEqual({ type: "sms", name: "Thank you", body: "My own words" });
});
