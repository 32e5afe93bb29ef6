import type { InboundRecipe } from "./recipe.ts";
import { CALENDLY_COMMANDS, GOOGLE_FORMS_SCRIPT } from "./snippets.ts";

const MESSAGE = "The message, kept as a note";
const WEBSITE_LEAD = { tag: "Website lead" };
const TAGGED = "Tagged Website lead";

export const inboundRecipes: readonly InboundRecipe[] = [
  {
    id: "website-form",
    name: "Website form",
    glyph: "W",
    color: "#57534E",
    does: "Any form builder. Matches the field names they all use — name, email, phone, message.",
    blurb:
      "Anything posting the usual field names becomes a contact. A single name field is split into first and last for you. If your form calls the fields something else, change the paths in the mapping editor.",
    fills: ["First and last name", "Email", "Phone", MESSAGE, TAGGED],
    steps: [
      "Find the webhook or POST setting in your form builder.",
      "Paste the link above as the destination.",
      "Save it and submit the form once yourself.",
    ],
    mapping: { first_name: "name", email: "email", phone: "phone", notes: "message" },
    ...WEBSITE_LEAD,
  },
  {
    id: "typeform",
    name: "Typeform",
    glyph: "T",
    color: "#1C1917",
    does: "Reads answers by type, so your question wording does not matter.",
    blurb:
      "Every form response becomes a contact. We read the answers by their type, so name, email and phone land in the right places whatever you called the questions.",
    fills: ["First and last name", "Email", "Phone", MESSAGE, TAGGED],
    steps: [
      "Open your form in Typeform.",
      "Go to Connect, then Webhooks.",
      "Click Add a webhook and paste the link above.",
      "Save it, and leave the toggle on.",
    ],
    mapping: {
      first_name: "form_response.answers[field.type=short_text].text",
      email: "form_response.answers[type=email].email",
      phone: "form_response.answers[type=phone_number].phone_number",
      notes: "form_response.answers[field.type=long_text].text",
    },
    ...WEBSITE_LEAD,
  },
  {
    id: "jotform",
    name: "Jotform",
    glyph: "J",
    color: "#D97706",
    does: "Form submissions become contacts, with the message kept as a note.",
    blurb:
      "Each submission becomes a contact. Jotform posts its answers as form data with the submission inside; we unpack it, so the field paths below are the question ids from your form.",
    fills: ["Full name", "Email", "Phone", MESSAGE, TAGGED],
    steps: [
      "Open your form, then Settings → Integrations.",
      "Search for Webhooks and add one.",
      "Paste the link above and save.",
    ],
    mapping: {
      first_name: "q3_name.first",
      last_name: "q3_name.last",
      email: "q4_email",
      phone: "q5_phone.full",
      notes: "q6_message",
    },
    ...WEBSITE_LEAD,
  },
  {
    id: "google-forms",
    name: "Google Forms",
    glyph: "G",
    color: "#1D4ED8",
    does: "Needs a ten-line script we give you to paste into the form.",
    blurb:
      "Google Forms cannot post to a link on its own, so we give you a short Apps Script to paste in. After that every response arrives here.",
    fills: ["Full name", "Email", "Phone", TAGGED],
    steps: [
      "In your form, open the three-dot menu → Script editor.",
      'Paste the snippet below, save, and add a trigger: Triggers → Add → onFormSubmit, event type "On form submit".',
      "Run it once to grant permission.",
      "Submit the form to test.",
    ],
    mapping: {
      first_name: "namedValues.Name[0]",
      email: "namedValues.Email[0]",
      phone: "namedValues.Phone[0]",
    },
    ...WEBSITE_LEAD,
    snippet: GOOGLE_FORMS_SCRIPT,
  },
  {
    id: "wordpress",
    name: "WordPress forms",
    glyph: "WP",
    color: "#0F766E",
    does: "Gravity Forms, WPForms and Contact Form 7.",
    blurb:
      "All three can post to a link. They send form data rather than JSON, which is fine — the field names below are Contact Form 7's defaults; change them in the mapping for Gravity or WPForms.",
    fills: ["Full name", "Email", "Phone", MESSAGE, TAGGED],
    steps: [
      "In your form settings, find Webhooks (Gravity), or the add-on for WPForms and CF7.",
      "Paste the link above.",
      "Set the method to POST and save.",
    ],
    mapping: {
      first_name: "your-name",
      email: "your-email",
      phone: "your-phone",
      notes: "your-message",
    },
    ...WEBSITE_LEAD,
  },
  {
    id: "wix-squarespace",
    name: "Wix",
    glyph: "Wx",
    color: "#6D28D9",
    does: "Wix Automations can send a form to a link. (Squarespace: use Zapier.)",
    blurb:
      'Wix Automations has a send-to-webhook action, so nothing extra to install. Squarespace forms cannot post to a link themselves — connect them through Zapier with the "Zapier, Make or n8n" recipe instead.',
    fills: ["Full name", "Email", "Phone", TAGGED],
    steps: [
      "In Wix, open Automations and create one triggered by your form being submitted.",
      'Add the "Send a webhook" action and paste the link above.',
      "Activate it and submit the form once yourself.",
    ],
    mapping: {
      first_name: "data.field:name",
      email: "data.field:email",
      phone: "data.field:phone",
    },
    ...WEBSITE_LEAD,
  },
  {
    id: "calendly",
    name: "Calendly",
    glyph: "C",
    color: "#1D4ED8",
    does: "A booking becomes a contact and a task at the booked time.",
    blurb:
      "When someone books, they become a contact and you get a meeting at the booked time, linked to them, so it shows on your calendar too.",
    fills: ["Full name", "Email", "A task at the booked time", "Tagged Booked a call"],
    steps: [
      "Calendly only sends webhooks on its paid plans (Standard or higher), and only to subscriptions made through its API - there is no settings screen for them.",
      "In Calendly, open Integrations & apps → API and webhooks, and create a Personal access token.",
      "Run the two commands below in a terminal with your token in place of YOUR_TOKEN: Terminal on a Mac; on Windows use Git Bash or WSL (PowerShell mangles the quotes).",
      'The first prints your user and organization; put those two "uri" values into the second, which creates the subscription.',
      "Book a test slot on your Calendly page to check it arrives.",
    ],
    mapping: { first_name: "payload.name", email: "payload.email" },
    tag: "Booked a call",
    more: [
      {
        event: "task.create",
        fields: {
          title: "payload.scheduled_event.name",
          due_at: "payload.scheduled_event.start_time",
          end_at: "payload.scheduled_event.end_time",
        },
        static: { kind: "meeting" },
      },
    ],
    snippet: CALENDLY_COMMANDS,
  },
  {
    id: "facebook-lead-ads",
    name: "Facebook Lead Ads",
    glyph: "F",
    color: "#1E40AF",
    does: "Facebook will not send to us directly — this routes through Zapier or Make with a ready-made recipe.",
    viaZapier: true,
    blurb:
      "Facebook needs an app review and a page token before it will post anywhere, so this goes through Zapier or Make instead. We give you the recipe for their side.",
    fills: ["Full name", "Email", "Phone", "Tagged Facebook lead"],
    steps: [
      "In Zapier, make a Zap with Facebook Lead Ads as the trigger.",
      "Add a Webhooks by Zapier action, POST.",
      "Paste the link above as the URL and pick JSON.",
      "Map Facebook's fields to full_name, email and phone.",
    ],
    mapping: { first_name: "full_name", email: "email", phone: "phone" },
    tag: "Facebook lead",
  },
  {
    id: "zapier",
    name: "Zapier, Make or n8n",
    glyph: "Z",
    color: "#B45309",
    does: "Anything at all. We give you the exact JSON to send.",
    blurb:
      "The catch-all. Send our own event shape and nothing needs mapping — we show you the JSON to paste into the action.",
    fills: ["Whatever you send", "No mapping needed"],
    steps: [
      "Add a Webhooks action, POST, JSON.",
      "Paste the link above as the URL.",
      "Copy our JSON template into the body and fill in the fields.",
    ],
    snippet:
      '{ "event": "contact.create", "data": { "first_name": "Ana", "email": "ana@example.com", "phone": "+14165550134", "tags": ["lead"] } }',
  },
  {
    id: "halvery",
    name: "Another Halvery account",
    glyph: "HV",
    color: "#B91C1C",
    does: "Push contacts between two accounts you own.",
    blurb:
      "For running two accounts. The sending account posts our own event shape, so nothing needs mapping. New contacts and new companies are copied; edits and deletions are not.",
    fills: ["New contacts", "New companies", "No mapping needed"],
    steps: [
      "In the other account, add an outbound connection.",
      "Paste this link as its custom URL.",
      "Subscribe it to contact.created (and company.created if you want companies too).",
    ],
    cantSign:
      "Not for another Halvery account: each side makes a secret of its own, so its posts would be refused. The link itself is the secret.",
  },
  {
    id: "custom",
    name: "Something else",
    glyph: "?",
    color: "#A8A29E",
    does: "A link you map yourself, field by field.",
    blurb:
      "A blank link in mapping mode. Send one real submission through, paste its body into the editor, and map the fields you want.",
    fills: ["Whatever you map"],
    steps: [
      "Paste the link above wherever the sender asks for a webhook URL.",
      "Send one submission through.",
      "Paste that body into the mapping editor and map the fields.",
    ],
    mapping: {},
  },
];
