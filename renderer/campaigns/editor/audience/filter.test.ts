import { expect, test } from "vitest";
import type { AudienceFilter, AudienceRule } from "../../../../domain/api/campaigns/audience.ts";
import { type AudienceChoice, filterOf, readAudience } from "./filter.ts";

const tag: AudienceRule = { type: "tag", value: "vip" };
const status: AudienceRule = { type: "status", value: ["won"] };

test.each<[AudienceFilter | null, string]>([
  [null, "none"],
  [{ all: [], include_contacts: ["a"] }, "named"],
  [{ all: [{ type: "all_contacts" }], include_contacts: ["a"] }, "all"],
  [{ all: [tag] }, "tag"],
  [{ any: [tag, tag] }, "tag"],
  [{ all: [tag, tag] }, "custom"],
  [{ all: [tag, status] }, "custom"],
  [{ all: [tag], any: [tag] }, "custom"],
  [{ any: [{ ...tag, op: "has_not" }] }, "custom"],
  [{ all: [{ ...status, op: "is_not" }] }, "custom"],
  [{ all: [{ type: "campaign", op: "not_opened", value: "c" }] }, "custom"],
])("%j is read as %s", (filter, mode) => expect(readAudience(filter).mode).toBe(mode));

test("a chosen audience is read back the same, and keeps contacts that were added by name", () => {
  const before = { include_contacts: ["ada"] };
  for (const choice of [
    { mode: "all", tags: [], statuses: [] },
    { mode: "tag", tags: ["vip", "lead"], statuses: [] },
    { mode: "status", tags: [], statuses: ["won", "lost"] },
  ] satisfies AudienceChoice[]) {
    const filter = filterOf(choice, before);
    expect(filter).toMatchObject(before);
    expect(readAudience(filter)).toEqual(choice);
  }
});
