import { expect, test } from "vitest";
import { openPage } from "../../testing/browser.ts";
import { emailCountText } from "./people.tsx";

const user = { id: "maya", email: "maya@example.test", onboarding_completed_at: "2026-01-05" };

test.each([
  [2, 5, "you wrote 2× · they wrote 5×"],
  [4, 0, "you wrote 4×"],
  [0, 1, "wrote to you"],
  [0, 3, "wrote to you 3×"],
])("%d sent and %d received emails are shown as %j", (sent, received, text) => {
  expect(emailCountText({ sent, received })).toBe(text);
});

test("all ticked people become contacts, also those that the search hides", async () => {
  const added: { email: string }[][] = [];
  const person = (name: string, sent: number) => ({
    email: `${name.toLowerCase()}@far.test`,
    name,
    sent,
    received: 1,
  });
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      emailPeople: {
        list: () => ({
          people: [person("Ada", 2), person("Ben", 1), person("News", 0), person("Cy", 1)],
          total: 1_200,
          since: "2026-05-04T12:00:00.000Z",
          mailboxes: 1,
        }),
        add(people: { email: string }[]) {
          added.push(people);
          if (added.length === 1) throw new Error("The disk is full.");
          return { created: 2, updated: 0, linked: 3 };
        },
      },
    },
  });
  await page.getByRole("heading", { level: 1 }).waitFor();
  await page.evaluate('location.hash = "#/import/email"');
  await page.getByText("1,200 people since May 4 (showing the first 4)").waitFor();
  await page.getByPlaceholder("Search names or addresses").fill("BEN");
  await page.getByRole("button", { name: "Untick all" }).click();
  await page.getByRole("button", { name: "Add 2 contacts" }).click();
  await page.getByText("Nothing was added. The disk is full.").waitFor();
  await page.getByRole("button", { name: "Add 2 contacts" }).click();
  await page.getByText("2 contacts added.").waitFor();
  await page.getByText("3 past emails are now on their pages.").waitFor();
  expect(added[1]?.map(({ email }) => email)).toEqual(["ada@far.test", "cy@far.test"]);
});
