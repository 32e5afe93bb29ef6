import { test } from "vitest";
import { openPage } from "../../testing/browser.ts";

test("after deleting the account, the sign-in screen lists what the user has to delete at other providers", async () => {
  const user = { id: "maya", email: "maya@shop.test", onboarding_completed_at: "2026-01-05" };
  const page = await openPage("", {
    api: {
      auth: {
        getActiveSession: () => ({ user }),
        deleteAccount: () => ({ ok: true, left: "At ElevenLabs, delete the agent “Ilvy”." }),
        signOut: () => ({ ok: true }),
      },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
    },
  });
  await page.getByRole("navigation", { name: "Places" }).getByRole("link").first().waitFor();
  await page.evaluate(`location.hash = "#/settings/backup"`);
  await page.getByRole("button", { name: "Delete my account" }).click();
  const dialog = page.getByRole("dialog", { name: "Delete your account" });
  await dialog.getByLabel("Your password").fill("correct horse");
  await dialog.getByPlaceholder("DELETE").fill("DELETE");
  await dialog.getByRole("button", { name: "Delete my account" }).click();
  await page.getByRole("heading", { name: "Sign in" }).waitFor();
  await page.getByText("deleted. At ElevenLabs, delete the agent “Ilvy”.").waitFor();
});
