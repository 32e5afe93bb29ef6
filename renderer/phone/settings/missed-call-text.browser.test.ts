import { expect, test } from "vitest";
import { openPage } from "../../testing/browser.ts";

test.each([0, 1])(
  "with “Calls” %i, the missed-call text says whether it works",
  async (voice_enabled) => {
    const user = { id: "maya", email: "maya@example.test", onboarding_completed_at: "2026-01-05" };
    const number = { id: "n1", phone_number: "+353861110100", is_default: 1, voice_enabled };
    const page = await openPage("", {
      api: {
        auth: { getActiveSession: () => ({ user }) },
        settings: { getAll: () => ({}), get: () => null, set: () => {} },
        twilio: {
          balance: () => ({ available: true, balance: "12.3" }),
          numbers: { list: () => [number] },
        },
        deals: {
          missedCallText: {
            get: () => ({
              enabled: true,
              message: null,
              default_message: "Sorry",
              max_length: 320,
            }),
          },
        },
      },
    });
    await page.getByText("Customize").waitFor();
    await page.evaluate("location.hash = '#/settings/twilio'");
    await page.getByText("Text people back when you miss their call").waitFor();
    expect(await page.getByText("Nobody gets it yet").count()).toBe(1 - voice_enabled);
  },
);
