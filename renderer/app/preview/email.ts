import type {
  EmailAccount,
  EmailAttachment,
  EmailMessage,
  EmailTemplate,
  EmailThread,
} from "../../../bridge/contract/email.ts";
import type {
  EmailFolder,
  EmailPeopleList,
  EmailSuppression,
  MailboxRecord,
  MessageBody,
  SendAsRecord,
} from "../../../domain/api/email.ts";
import { MINUTE_MS } from "../../../domain/durations.ts";
import { contacts, daysFromNow, fromNow } from "./records.ts";

const mailbox = (id: string, email: string, rest: Partial<EmailAccount> = {}): EmailAccount => ({
  id,
  email,
  display_name: "Sam Northfield",
  imap_host: "imap.northfield.example.com",
  imap_port: 993,
  imap_secure: true,
  smtp_host: "smtp.northfield.example.com",
  smtp_port: 465,
  smtp_secure: true,
  username: email,
  last_sync_at: fromNow(-3 * MINUTE_MS),
  last_sync_error: null,
  send_error: null,
  folders_left_out: 0,
  signature_html: "Sam Northfield<br>Northfield Joinery",
  signature_text: "Sam Northfield\nNorthfield Joinery",
  has_server_password: true,
  can_track: true,
  microsoft: false,
  ...rest,
});
export const mailboxes: EmailAccount[] = [
  mailbox("mb1", "sam@northfield.example.com"),
  mailbox("mb2", "office@northfield.example.com", { display_name: null, signature_html: null }),
];
/** The mailboxes as the service returns them. */
export const accounts: MailboxRecord[] = mailboxes.map(
  ({ email, microsoft, has_server_password, ...account }) => ({
    ...account,
    email_address: email,
    provider: microsoft ? "microsoft_oauth" : "imap",
    has_smtp_password: has_server_password,
  }),
);
export const aliases: SendAsRecord[] = [
  {
    id: "al1",
    account_id: "mb1",
    email_address: "quotes@northfield.example.com",
    display_name: "Northfield Quotes",
  },
];

interface ExampleMessage {
  minutesAgo: number;
  text: string;
  html?: string;
  /** True if the shop has written the message. */
  isOurs?: boolean;
  opened?: number;
}

interface Conversation {
  contact: number;
  subject: string;
  messages: ExampleMessage[];
  folder?: EmailFolder;
  account?: string;
  unread?: number;
  hasFile?: boolean;
}

const WORKTOP = `<p>Hi Sam,</p><p>the <b>worktop</b> looks wonderful. Two small things:</p>
  <ul><li>the edge by the sink</li><li>one hinge squeaks</li></ul>
  <p>Photos: <a href="https://example.com/photos">example.com/photos</a></p>
  <img src="https://example.com/logo.png" alt="Logo" width="120"><p>Amara</p>`;

const CONVERSATIONS: Conversation[] = [
  {
    contact: 0,
    subject: "Worktop for the new counter",
    unread: 1,
    hasFile: true,
    messages: [
      { minutesAgo: 3000, text: "Could you quote a solid oak worktop, 3.2 m by 60 cm?" },
      {
        minutesAgo: 2600,
        text: "Hi Amara,\n\ngladly. The quote is attached.\n\nSam Northfield\nNorthfield Joinery",
        isOurs: true,
        opened: 3,
      },
      { minutesAgo: 12, text: "The worktop looks wonderful. Two small things…", html: WORKTOP },
    ],
  },
  {
    contact: 1,
    subject: "Drawings for Thursday",
    unread: 1,
    messages: [{ minutesAgo: 95, text: "Please find the drawings below.\n\nAnders" }],
  },
  {
    contact: 4,
    subject: "Your quote for the reception desk",
    messages: [
      { minutesAgo: 1500, text: "Hi Farah,\n\nhere is the quote.\n\nSam", isOurs: true, opened: 0 },
    ],
  },
  {
    contact: 5,
    subject: "Opening hours over the holidays",
    account: "mb2",
    messages: [
      { minutesAgo: 4400, text: "Are you open on the 28th?" },
      { minutesAgo: 4300, text: "We are, from nine to one.", isOurs: true },
    ],
  },
  {
    contact: 2,
    subject: "Tiles for the spring",
    folder: "archive",
    messages: [{ minutesAgo: 20_000, text: "The new range arrives in March." }],
  },
  {
    contact: 3,
    subject: "Site visit next week",
    folder: "drafts",
    messages: [{ minutesAgo: 200, text: "Hi Callum,\n\nwould ", isOurs: true }],
  },
  {
    contact: 6,
    subject: "Your shelves are ready",
    folder: "scheduled",
    messages: [{ minutesAgo: 30, text: "Hi Liam,\n\nyour shelves are ready.", isOurs: true }],
  },
  {
    contact: 7,
    subject: "Invoice 1042",
    folder: "outbox-failed",
    messages: [
      {
        minutesAgo: 60,
        text: "Hi Nadia,\n\nthe invoice is attached.\n\n— The mail server did not take it: 550 No such user",
        isOurs: true,
      },
    ],
  },
];

function messagesIn(conversation: Conversation, thread: number): EmailMessage[] {
  const { contact, subject, messages, folder, account = "mb1", unread = 0, hasFile } = conversation;
  const person = contacts[contact];
  const customer = {
    email: person?.email ?? "",
    name: `${person?.first_name} ${person?.last_name}`,
  };
  const shop = { email: mailboxes.find(({ id }) => id === account)?.email ?? "", name: "Sam" };
  return messages.map(({ minutesAgo, text, isOurs = false, opened }, index) => {
    const at = fromNow(-minutesAgo * MINUTE_MS);
    const [from, to] = isOurs ? [shop, customer] : [customer, shop];
    return {
      id: `e${thread}-${index}`,
      account_id: account,
      message_id: `<${thread}.${index}@example.com>`,
      thread_id: `th${thread}`,
      direction: isOurs ? "outbound" : "inbound",
      folder: folder ?? (isOurs ? "sent" : "inbox"),
      from_address: from.email,
      from_name: from.name,
      to_addresses: JSON.stringify([to]),
      cc_addresses: null,
      bcc_addresses: null,
      reply_to: null,
      in_reply_to: null,
      subject: index > 0 ? `Re: ${subject}` : subject,
      body_text: text,
      body_html: null,
      imap_uid: null,
      imap_folder: null,
      contact_id: person?.id ?? null,
      has_attachments: hasFile && isOurs ? 1 : 0,
      is_read: !isOurs && index >= messages.length - unread ? 0 : 1,
      sent_at: at,
      received_at: at,
      scheduled_send_at: folder === "scheduled" ? daysFromNow(1) : null,
      track_opens: opened === undefined ? 0 : 1,
      open_count: opened ?? 0,
      first_opened_at: opened ? fromNow(-2000 * MINUTE_MS) : null,
      last_opened_at: opened ? fromNow(-500 * MINUTE_MS) : null,
      click_count: 0,
      first_clicked_at: null,
      last_clicked_at: null,
    };
  });
}

const messagesByThread = CONVERSATIONS.map(messagesIn);
const allMessages = messagesByThread.flat();

export const threads: EmailThread[] = messagesByThread
  .flatMap((messages): EmailThread[] => {
    const latest = messages.at(-1);
    if (!latest) return [];
    const unread_count = messages.filter((message) => message.is_read === 0).length;
    return [
      {
        thread_id: latest.thread_id,
        account_id: latest.account_id,
        contact_id: latest.contact_id,
        folder: messages.some(({ folder }) => folder === "inbox") ? "inbox" : latest.folder,
        direction: latest.direction,
        from_address: latest.from_address,
        from_name: latest.from_name,
        recipient: latest.direction === "outbound" ? JSON.parse(latest.to_addresses)[0].name : null,
        subject: latest.subject,
        received_at: latest.received_at,
        last_arrival: latest.received_at,
        scheduled_send_at: latest.scheduled_send_at,
        latest_message_id: latest.id,
        message_count: messages.length,
        unread_count,
        is_read: unread_count > 0 ? 0 : 1,
        has_attachments: messages.some((message) => message.has_attachments) ? 1 : 0,
      },
    ];
  })
  .sort((a, b) => (a.received_at < b.received_at ? 1 : -1));

export function findThreads(search = "", account?: string): EmailThread[] {
  const query = search.toLowerCase();
  const isFound = (thread: EmailThread) =>
    allMessages.some(
      ({ thread_id, subject, body_text, from_name }) =>
        thread_id === thread.thread_id &&
        `${subject} ${body_text} ${from_name}`.toLowerCase().includes(query),
    );
  return threads.filter((thread) => (!account || thread.account_id === account) && isFound(thread));
}

export const messagesOf = (thread: string) =>
  allMessages.filter(({ thread_id }) => thread_id === thread);

export function bodyOf(id: string): MessageBody {
  const [, thread, index] = /^e(\d+)-(\d+)$/.exec(id) ?? [];
  const message = CONVERSATIONS[Number(thread)]?.messages[Number(index)];
  return { body_text: message?.text ?? null, body_html: message?.html ?? null };
}

export const snippetsOf = (ids: string[]) => ({
  snippets: Object.fromEntries(ids.map((id) => [id, bodyOf(id).body_text ?? ""])),
});

export const attachmentsOf = (email_id: string): EmailAttachment[] =>
  ["Quote 2041.pdf", "Worktop drawing.pdf"].map((filename, index) => ({
    id: `${email_id}-a${index}`,
    email_id,
    filename,
    content_type: "application/pdf",
    size_bytes: 184_320 * (index + 1),
    local_path: null,
    cid: null,
    disposition: "attachment",
    download_status: null,
  }));

export const templates: EmailTemplate[] = [
  ["Thanks for your order", "Thank you, {{first_name|and welcome}}"],
  ["Quote follow-up", "Your quote from Northfield Joinery"],
].map(([name = "", subject = ""], index) => ({
  id: `et${index}`,
  name,
  subject,
  body: "Hi {{first_name|there}},\n\nthank you for getting in touch.\n\n{{my_name}}",
  created_at: daysFromNow(-60),
  updated_at: daysFromNow(-index - 1),
}));

export const suppressions: EmailSuppression[] = [
  ["former.client@example.com", null, "manual", true],
  ["newsletter@example.com", null, "unsubscribed", true],
  ["old.address@example.com", "Callum Reid", "bounced", false],
].map(([email, contact_name, source, removable]) => ({
  email: String(email),
  contact_name: contact_name as string | null,
  source: String(source),
  since: daysFromNow(-20),
  removable: Boolean(removable),
}));

export const people: EmailPeopleList = {
  people: [
    { email: "hanna.brandt@example.com", name: "Hanna Brandt", sent: 4, received: 6 },
    { email: "orders@timber.example.com", name: "Ridge Timber", sent: 2, received: 0 },
    { email: "info@tradefair.example.com", name: null, sent: 0, received: 9 },
  ],
  total: 3,
  since: daysFromNow(-120),
  mailboxes: 2,
};
