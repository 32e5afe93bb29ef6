import { expect, test } from "vitest";
import type { EmailAccount, NewMailbox, SendAsAddress } from "../../../bridge/contract/email.ts";
import { openPage } from "../../testing/browser.ts";

const user = { id: "maya", email: "maya@example.test", onboarding_completed_at: "2026-01-05" };
const servers = {
  imap_host: "imap.shop.test",
  imap_port: 143,
  imap_secure: false,
  smtp_host: "smtp.shop.test",
  smtp_port: 587,
  smtp_secure: false,
  username: "desk",
};

test("a mailbox can get a new password, a signature and another address", async () => {
  const stored: NewMailbox[] = [];
  const signatures: object[] = [];
  let aliases: SendAsAddress[] = [];
  let mailbox: Partial<EmailAccount> = {
    ...servers,
    id: "desk",
    email: "desk@shop.test",
    display_name: "Desk",
    has_server_password: false,
    last_sync_at: null,
    signature_html: null,
  };
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({ confirm_deletes: "0" }), get: () => null, set: () => {} },
      email: {
        mailboxes: () => [mailbox],
        microsoftStatus: () => ({ configured: false }),
        configure(sent: NewMailbox) {
          stored.push(sent);
          mailbox = { ...mailbox, has_server_password: true };
          return mailbox;
        },
        setSignature(signature: { signature_html: string }) {
          signatures.push(signature);
          mailbox = { ...mailbox, signature_html: signature.signature_html };
          return mailbox;
        },
        sendAsList: () => aliases,
        sendAsAdd({ email }: { email: string }) {
          aliases = [{ id: "a", email, display_name: null }];
          return aliases;
        },
        sendAsRemove: () => [],
      },
    },
  });
  await page.getByRole("heading", { level: 1 }).waitFor();
  await page.evaluate('location.hash = "#/settings/emailIntegration"');
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();

  await page.getByText("Needs its password").waitFor();
  await press("Re-enter password");
  await press("Test & save");
  const refusal = page.getByText("Password is required.");
  // While the mouse is over the message, only the program can remove it.
  await refusal.hover();
  await page.getByLabel("Password").fill("secret");
  await page.getByLabel("Password").press("Enter");
  await page.getByText("Connected", { exact: true }).waitFor();
  // If the old error stayed, it would look like the new result.
  await refusal.waitFor({ state: "hidden" });
  expect(stored).toEqual([
    { ...servers, email: "desk@shop.test", display_name: "Desk", password: "secret" },
  ]);

  await page.getByLabel("Signature of desk@shop.test").fill(" Maya<BR/><b>Shop</b> ");
  // The typed text is kept, even after quitting.
  await page.reload();
  await page.getByRole("heading", { level: 1 }).waitFor();
  await page.evaluate('location.hash = "#/settings/emailIntegration"');
  await press("Save signature");
  await page.getByRole("button", { name: "Saved" }).waitFor();
  expect(signatures).toMatchObject([
    { account_id: "desk", signature_html: "Maya<BR/><b>Shop</b>", signature_text: "Maya\nShop" },
  ]);

  await page.getByLabel("Address", { exact: true }).fill("news@shop.test ");
  await press("Add");
  await press("Remove news@shop.test");
  await page.getByText("No send-as addresses yet.").waitFor();
});
