import { expect, test } from "vitest";
import type { Shell } from "../../shell/shell.ts";
import { registerContactsHandlers } from "./contacts/index.ts";
import { registerFilesHandlers } from "./files.ts";
import { testDesktop } from "./testing.ts";

const PIXEL =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

test("a contact's file can be added, shown, saved with a valid name, and deleted", async () => {
  let saved: Uint8Array | undefined;
  const shell = {
    async saveAs(name: string, content: AsyncIterable<Uint8Array>) {
      for await (const piece of content) saved = piece;
      return `/home/maya/${name}`;
    },
  } as unknown as Shell;
  const { api } = await testDesktop(registerContactsHandlers, (endpoint) =>
    registerFilesHandlers(endpoint, shell),
  );
  const { id: entity_id } = await api.contacts.create({ first_name: "Ada" });
  const file = { entity_type: "contact", entity_id, name: "a/b?.png", data_b64: PIXEL } as const;
  const { file: added } = await api.recordFiles.add(file);
  expect(await api.recordFiles.image(added.id, "view")).toBe(PIXEL);

  expect(await api.recordFiles.save(added.id, added.name)).toMatch(/^\/home\/maya\/[^/?]+\.png$/);
  expect(new Uint8Array(saved ?? [])).toEqual(await api.recordFiles.bytes(added.id));

  const { file_id } = await api.contactPhotos.set(entity_id, PIXEL);
  expect((await api.contactPhotos.list()).photos).toEqual({ [entity_id]: file_id });
  expect((await api.recordFiles.list("contact", entity_id)).files).toHaveLength(1);

  await api.recordFiles.remove(added.id);
  expect((await api.recordFiles.list("contact", entity_id)).files).toEqual([]);
  await expect(api.recordFiles.list("task" as "deal", entity_id)).rejects.toThrow(/belong to/);
});
