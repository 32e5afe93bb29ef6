import type { Page } from "playwright-core";
import type { EmailMessage, EmailThread } from "../../../bridge/contract/email.ts";
import { openPage, type StubApi } from "../../testing/browser.ts";

const user = { id: "maya", email: "maya@example.test", onboarding_completed_at: "2026-01-05" };
const mailbox = { id: "box", email: "maya@shop.test", has_server_password: true };

export const thread = (name: string, fields: Partial<EmailThread> = {}): EmailThread => ({
  thread_id: name,
  account_id: "box",
  contact_id: null,
  folder: "inbox",
  direction: "inbound",
  from_address: `${name}@example.test`,
  from_name: name,
  recipient: null,
  subject: `About ${name}`,
  received_at: "2026-01-05T09:00:00.000Z",
  last_arrival: "2026-01-05T09:00:00.000Z",
  scheduled_send_at: null,
  latest_message_id: `latest of ${name}`,
  message_count: 1,
  unread_count: 0,
  is_read: 1,
  has_attachments: 0,
  ...fields,
});

export const messageOf = (source: EmailThread, fields: Partial<EmailMessage> = {}): EmailMessage =>
  ({
    ...source,
    id: source.latest_message_id,
    message_id: `<${source.thread_id}@example.test>`,
    to_addresses: JSON.stringify([{ email: "maya@shop.test" }]),
    cc_addresses: null,
    reply_to: null,
    body_text: "Hello",
    ...fields,
  }) as EmailMessage;

/** Waits until the list shows the text `shown`. */
export async function openInbox(email: StubApi, shown = "About Ada"): Promise<Page> {
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      contacts: { pickerList: () => [] },
      emailTemplates: {
        list: () => [{ id: "t", name: "Pass on", subject: "For you", body: "Please help." }],
      },
      email: {
        isConfigured: () => true,
        unreadCount: () => 0,
        mailboxes: () => [mailbox],
        sendAs: { list: () => [] },
        syncNow: () => ({ inserted: 0, errors: [], needs_password: [] }),
        snippets: () => ({ snippets: {} }),
        threads: () => ({ threads: [thread("Ada")], next_before: null }),
        threadMessages: () => [messageOf(thread("Ada"))],
        patchThread: () => {},
        messageBody: () => ({ body_text: "Hello", body_html: null }),
        listAttachments: () => [],
        ...email,
      },
    },
  });
  await page.getByText("Customize").waitFor();
  await page.evaluate("location.hash = '#/inbox'");
  await page.getByText(shown).first().waitFor();
  return page;
}
