import { expect, test } from "vitest";
import { fillAnew, fillIn } from "./filled-template.tsx";

const reader = (name: string) => ({
  id: name,
  name,
  fill: ({ body }: { body: string }) => ({ body: body.replaceAll("{{first_name}}", name) }),
});
const nobody = { ...reader(""), id: null };
const HI = "Hi {{first_name}}";

test.each([
  ["untouched", HI, "Hi Ada", "Hi Ben", null],
  ["edited", HI, "Hi Ada!", "Hi Ada!", "Ada"],
  [
    "edited, and the same for all",
    "We are closed",
    "We are closed today",
    "We are closed today",
    null,
  ],
  ["emptied", HI, "", "", null],
])("a template that is %s, once it goes to somebody else", (_, body, now, then, other) => {
  const anew = fillAnew(fillIn({ body }, reader("Ada")), { body: now }, reader("Ben"));
  expect(anew).toMatchObject({ texts: { body: then }, other });
  // Back at the first one it is right again.
  expect(fillAnew(anew.filled, anew.texts, reader("Ada")).other).toBeNull();
});

test("what nobody was chosen for yet is filled in once somebody is", () => {
  const filled = fillIn({ body: HI }, nobody);
  expect(fillAnew(filled, { body: HI }, reader("Ben")).texts.body).toBe("Hi Ben");
  expect(fillAnew(filled, { body: `${HI}!` }, reader("Ben"))).toMatchObject({
    texts: { body: `${HI}!` },
    other: null,
  });
});
