import { basename } from "node:path";
import { fileURLToPath } from "node:url";
import { expect, test } from "vitest";
import { client, field, somePdf } from "../../service/documents/testing.ts";
import type { Shell } from "../../shell/shell.ts";
import { registerDocumentsHandlers } from "./documents.ts";
import { testDesktop } from "./testing.ts";

test("the files of a document get different names that are valid on any system, even with a long title", async () => {
  const opened: string[] = [];
  const shell = {
    openExternal: async (url: string) => void opened.push(basename(fileURLToPath(url))),
  } as unknown as Shell;
  const { api } = await testDesktop((endpoint) => registerDocumentsHandlers(endpoint, shell));
  const title = `Lease 5/7: ${"שכירות ".repeat(20)}`;
  const { id } = await api.documents.requests.send({
    title,
    file: { name: "x.pdf", b64: Buffer.from(await somePdf()).toString("base64") },
    roles: [client],
    fields: [field()],
    signers: [{ role: "client", name: "Ada", email: "ada@tessier.test" }],
    message: null,
    ordered: false,
  });
  await api.documents.requests.openOriginal(id, title);
  expect(opened).toEqual([expect.stringMatching(/^Lease 5 7 שכירות .{1,70}\.pdf$/)]);
  await expect(api.documents.requests.openSigned(id, title)).rejects.toThrow(
    "Not everybody has signed yet.",
  );
});
