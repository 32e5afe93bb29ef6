import { expect, test } from "vitest";
import { testService } from "../../testing.ts";
import { insert } from "./account.ts";
import { writeInChunks } from "./chunks.ts";

test("others come in between, and what was done before a failure stays", async () => {
  const { account, call } = await testService().signUp();
  const names = Array.from({ length: 40 }, (_, n) => `Tag ${n}`);
  const sizes: number[] = [];
  const work = writeInChunks(account, names, (tx, some) => {
    sizes.push(some.length);
    for (const name of some) {
      if (name === "Tag 39") throw new Error("The last one fails.");
      insert(tx, "tags", { name });
      // What takes long.
      for (const end = performance.now() + 4; performance.now() < end; );
    }
  });
  const other = call("GET", "/tasks").then(() => sizes.length);
  await expect(work).rejects.toThrow("The last one fails.");
  expect(await other).toBeLessThan(sizes.length);
  const before = names.length - (sizes.at(-1) ?? 0);
  expect(account.all("SELECT name FROM tags")).toHaveLength(before);
});
