import { expect, test } from "vitest";
import { testService } from "../../testing.ts";
import { insert } from "./account.ts";
import { writeInChunks } from "./chunks.ts";

test("other requests are served between chunks, and a failure keeps the earlier chunks", async () => {
  const { account, call } = await testService().signUp();
  const names = Array.from({ length: 40 }, (_, n) => `Tag ${n}`);
  const sizes: number[] = [];
  const work = writeInChunks(account, names, (tx, chunk) => {
    sizes.push(chunk.length);
    for (const name of chunk) {
      if (name === "Tag 39") throw new Error("The last one fails.");
      insert(tx, "tags", { name });
      // Makes each tag take 4 ms.
      for (const end = performance.now() + 4; performance.now() < end; );
    }
  });
  const other = call("GET", "/tasks").then(() => sizes.length);
  await expect(work).rejects.toThrow("The last one fails.");
  expect(await other).toBeLessThan(sizes.length);
  const before = names.length - (sizes.at(-1) ?? 0);
  expect(account.all("SELECT name FROM tags")).toHaveLength(before);
});
