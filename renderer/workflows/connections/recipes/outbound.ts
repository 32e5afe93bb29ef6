import type { OutboundRecipe } from "./recipe.ts";

const CATCH_HOOK = "https://hook.eu1.make.com/…";

export const outboundRecipes: readonly OutboundRecipe[] = [
  {
    id: "slack",
    name: "Slack",
    glyph: "S",
    color: "#6D28D9",
    does: "A message in a channel when a deal is won, an invoice is paid, or a lead arrives.",
    blurb:
      "Halvery posts a message into a Slack channel. You pick which events are worth interrupting yourself for.",
    steps: [
      "In Slack, open your workspace apps and add Incoming Webhooks.",
      "Pick the channel you want messages in.",
      "Copy the webhook URL and paste it above.",
    ],
    urlTitle: "Paste your Slack webhook URL",
    urlHint: "Slack gives you this when you add an Incoming Webhook.",
    urlPlaceholder: "https://hooks.slack.com/services/T000/B000/XXXX",
    events: ["deal.won", "invoice.paid", "contact.created"],
  },
  {
    id: "discord",
    name: "Discord",
    glyph: "D",
    color: "#1D4ED8",
    does: "The same, in a Discord channel.",
    blurb:
      "Same idea as Slack, in a Discord channel. Discord wants the text under a different key, which we handle for you.",
    steps: [
      "Open the channel's settings in Discord.",
      "Go to Integrations → Webhooks → New Webhook.",
      "Copy the URL and paste it above.",
    ],
    urlTitle: "Paste your Discord webhook URL",
    urlHint: "Channel settings → Integrations → Webhooks.",
    urlPlaceholder: "https://discord.com/api/webhooks/…",
    events: ["deal.won", "invoice.paid"],
  },
  {
    id: "google-sheets",
    name: "Google Sheets",
    glyph: "GS",
    color: "#0F766E",
    does: "A row per contact or deal change, via Make or Zapier.",
    viaZapier: true,
    blurb:
      "Sheets cannot receive a webhook itself, so this goes through Make or Zapier. They append the row; we just send the event.",
    steps: [
      "In Make or Zapier, start a scenario with a Custom Webhook trigger.",
      "Copy the URL it gives you and paste it above.",
      'Add a Google Sheets "Add a row" step on their side.',
    ],
    urlTitle: "Paste the Make or Zapier catch-hook URL",
    urlHint: "Their webhook step gives you this.",
    urlPlaceholder: CATCH_HOOK,
    events: ["contact.created", "deal.stage_changed"],
  },
  {
    id: "zapier",
    name: "Zapier, Make or n8n",
    glyph: "Z",
    color: "#B45309",
    does: "Every event we emit, for you to route however you like.",
    blurb:
      "The catch-all. We post our own event JSON and you decide what happens next on their side.",
    steps: [
      "Start a scenario or Zap with a Custom Webhook trigger.",
      "Copy its URL and paste it above.",
      "Fire a test below so their side can read the shape.",
    ],
    urlTitle: "Paste the catch-hook URL",
    urlHint: "Their webhook trigger gives you this.",
    urlPlaceholder: CATCH_HOOK,
    events: ["*"],
  },
  {
    id: "custom",
    name: "Custom URL",
    glyph: "?",
    color: "#A8A29E",
    does: "Your own endpoint, your own events.",
    blurb: "Your own server. We POST our event JSON, signed, and retry on failure.",
    steps: [
      "Paste your endpoint above.",
      "Keep the signing secret that shows once the webhook is added, and verify it on your side.",
      "Fire a test to check you get a 200 back.",
    ],
    urlTitle: "Where should we POST?",
    urlHint: "Anything that accepts JSON over HTTPS.",
    urlPlaceholder: "https://api.example.com/hooks/halvery",
    events: ["*"],
  },
];
