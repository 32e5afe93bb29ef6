import type { SetupChecklistItem } from "../../domain/api/onboarding.ts";
import { SETUP_ITEM_ROUTES, type SetupKey } from "../../domain/setup.ts";

export interface SetupStep extends Omit<SetupChecklistItem, "done" | "checked" | "optional"> {
  key: SetupKey;
}

export const SETUP_STEPS: SetupStep[] = [
  {
    key: "contacts",
    title: "Bring in your contacts",
    detail: "Import a spreadsheet, or add people one by one.",
    href: SETUP_ITEM_ROUTES.contacts,
    why: "Everything else hangs on people: deals, tasks, messages and invoices all start from a contact.",
    before: "A CSV or Excel file, or contact cards from your phone.",
    steps: [
      "Export your contacts from where they are now.",
      "Open Contacts and choose Import.",
      "Check how the columns were matched, then import.",
    ],
    minutes: 5,
  },
  {
    key: "twilio",
    title: "Connect a number to text and call",
    detail: "Your own Twilio number, with replies next to the contact.",
    href: SETUP_ITEM_ROUTES.twilio,
    why: "Texts and calls go through your own Twilio account, so you pay Twilio's price and the number stays yours.",
    before: "A Twilio account with its account SID and auth token.",
    steps: [
      "Copy the account SID and auth token from the Twilio console.",
      "Paste them into Settings, Phone numbers.",
      "Pick the numbers you want to use here.",
      "Switch on “Calls” for each number that should ring here.",
    ],
    minutes: 10,
  },
  {
    key: "email",
    title: "Connect your email",
    detail: "Send and read mail from your own address.",
    href: SETUP_ITEM_ROUTES.email,
    why: "Mail with a contact shows on their page, and what you send comes from your address.",
    before: "Your email address and its password; many providers ask for an app password.",
    steps: [
      "Choose your provider, or enter the servers yourself.",
      "Enter the address and password, then test the connection.",
    ],
    minutes: 5,
  },
  {
    key: "invoice",
    title: "Get ready to send invoices",
    detail: "Your business details, currency and numbering.",
    href: SETUP_ITEM_ROUTES.invoice,
    why: "An invoice needs your business name and address before it can be issued. You only do this once.",
    before: "Your business address, and your tax number if you have one.",
    steps: [
      "Fill in your business details.",
      "Choose your currency and the first invoice number.",
      "Add your logo if you like.",
    ],
    minutes: 5,
  },
  {
    key: "booking",
    title: "Let people book time with you",
    detail: "A link with your real availability.",
    href: SETUP_ITEM_ROUTES.booking,
    why: "People pick a time that suits you both, and get the confirmation and reminders by themselves.",
    before: "The hours in which you take meetings.",
    steps: [
      "Choose the name in your public link.",
      "Add a meeting type with its length and hours.",
      "Copy the link and share it.",
    ],
    minutes: 5,
  },
  {
    key: "mcp",
    title: "Run it from Claude or ChatGPT",
    detail: "Ask questions and give instructions in plain English.",
    href: SETUP_ITEM_ROUTES.mcp,
    why: "An AI assistant that you connect works on your real contacts, deals and tasks.",
    before: "An assistant that can connect to MCP servers.",
    steps: [
      "Copy the connection URL in Settings, AI integrations.",
      "Add it to your assistant as a connector, and sign in.",
      "Ask it something about your contacts.",
    ],
    examples: [
      "Who haven't I spoken to in a month?",
      "Add a task to call Sam on Friday at ten.",
      "Which deals should close this month?",
    ],
    minutes: 5,
  },
];
