import { expect, test } from "vitest";
import { fillIn, refill } from "./filled-template.tsx";

const recipient = (name: string) => ({
  id: name,
  name,
  fill: ({ body }: { body: string }) => ({ body: body.replaceAll("{{first_name}}", name) }),
});
const nobody = { ...recipient(""), id: null };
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
])("a template that is %s, after the recipient has changed", (_, body, now, then, other) => {
  const refilled = refill(fillIn({ body }, recipient("Ada")), { body: now }, recipient("Ben"));
  expect(refilled).toMatchObject({ texts: { body: then }, formerRecipient: other });
  // With the first recipient again, the text is right.
  expect(refill(refilled.filled, refilled.texts, recipient("Ada")).formerRecipient).toBeNull();
});

test("a template without a recipient is filled in once there is one", () => {
  const filled = fillIn({ body: HI }, nobody);
  expect(refill(filled, { body: HI }, recipient("Ben")).texts.body).toBe("Hi Ben");
  expect(refill(filled, { body: `${HI}!` }, recipient("Ben"))).toMatchObject({
    texts: { body: `${HI}!` },
    formerRecipient: null,
  });
});
