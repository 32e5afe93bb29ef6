/**
 * Lists the sections of the settings, in the order of their list:
 *
 *   load: async () => (await import("../settings/appearance/page.tsx")).AppearanceSettings,
 */
import {
  Ban,
  Blocks,
  Building2,
  Calendar,
  CircleUserRound,
  ConciergeBell,
  DatabaseBackup,
  FileText,
  Mail,
  Palette,
  Phone,
  Plug,
  Receipt,
  ShieldCheck,
  SlidersHorizontal,
  Sparkles,
  Trash2,
  Voicemail,
  Wrench,
} from "lucide-react";
import type { ComponentType } from "react";
import type { SettingsSection } from "../stores/settings-sections.ts";
import type { IconType, TileColour } from "../ui/icon.tsx";
import { onDemand } from "../ui/on-demand.ts";

type Load = () => Promise<ComponentType>;
type Row = Omit<SettingsSection, "Section"> & { load: Load };

const fieldsAndPipeline: Load = async () =>
  (await import("../settings/fields/page.tsx")).FieldsPipelineSettings;

/** More words by which the search finds a section. */
const WORDS: Record<string, string> = {
  account: "2FA sign out sessions delete account",
  general:
    "forward calls recording transcription voicemail language country timezone tray example data",
  business: "VAT number tax ID company website",
  emailIntegration: "mailbox IMAP SMTP Gmail Outlook signature Resend domain daily limit",
  twilio: "voicemail greeting missed call text-back ring caller ID Twilio balance",
  smsCompliance: "do not text STOP unsubscribe",
  emailSuppression: "do not email unsubscribe bounced",
  frontdesk: "receptionist answering service opening hours ElevenLabs urgent prices",
  appearance: "dark mode sidebar navigation color",
  customize: "statuses pipelines",
  templates: "text messages snippets",
  invoicing:
    "VAT GST rates bank details IBAN how to pay reminders currency Stripe time billing saved items",
  googleCalendar: "Google Outlook Microsoft feed iCal",
  webhooks: "webhooks API Make integrations",
  mcp: "ChatGPT assistant API key",
  backup: "import reset delete all data",
};

const group = (
  title: string,
  ...rows: [
    id: string,
    label: string,
    icon: IconType,
    tile: TileColour,
    blurb: string,
    load: Load,
  ][]
): Row[] =>
  rows.map(([id, label, icon, tile, blurb, load]) => ({
    id,
    load,
    entry: { group: title, label, icon, tile, blurb, words: WORDS[id] },
  }));

const SECTIONS: Row[] = [
  {
    id: "overview",
    wide: true,
    load: async () => (await import("../settings/overview.tsx")).SettingsOverview,
  },
  ...group(
    "Account",
    [
      "account",
      "Your account",
      CircleUserRound,
      "grey",
      "Login email, password, two-factor sign-in and devices",
      async () => (await import("../settings/account/page.tsx")).AccountSettings,
    ],
    [
      "general",
      "Preferences",
      SlidersHorizontal,
      "grey",
      "Your name, time zone, notifications, call handling",
      async () => (await import("../settings/preferences/page.tsx")).PreferencesSettings,
    ],
    [
      "business",
      "Business details",
      Building2,
      "grey",
      "Name, logo, address and contact details customers see",
      async () => (await import("../billing/settings/business.tsx")).BusinessDetailsSettings,
    ],
  ),
  ...group(
    "Channels",
    [
      "emailIntegration",
      "Email",
      Mail,
      "green",
      "The mailboxes Halvery sends and syncs from",
      async () => (await import("../email/settings/page.tsx")).EmailSettings,
    ],
    [
      "twilio",
      "Phone numbers",
      Phone,
      "green",
      "Numbers, forwarding and recording",
      async () => (await import("../phone/settings/page.tsx")).PhoneNumbersSettings,
    ],
    [
      "smsCompliance",
      "SMS compliance",
      ShieldCheck,
      "green",
      "Campaign registration and opt-out handling",
      async () => (await import("../texts/settings/compliance.tsx")).SmsComplianceSettings,
    ],
    [
      "emailSuppression",
      "Email suppression",
      Ban,
      "green",
      "Addresses campaigns never email: unsubscribes, bounces, imports",
      async () => (await import("../email/settings/suppression.tsx")).EmailSuppressionSettings,
    ],
    [
      "voicemailDrops",
      "Voicemail drops",
      Voicemail,
      "green",
      "Pre-recorded messages you can leave without ringing",
      async () => (await import("../phone/drops/page.tsx")).VoicemailDropsSettings,
    ],
    [
      "frontdesk",
      "Frontdesk",
      ConciergeBell,
      "brick",
      "Ilvy answers the phone when you can't",
      async () => (await import("../frontdesk/settings/page.tsx")).FrontdeskSettings,
    ],
  ),
  ...group(
    "Workspace",
    [
      "appearance",
      "Appearance",
      Palette,
      "purple",
      "Theme, accent colour, corner radius",
      async () => (await import("../settings/appearance/page.tsx")).AppearanceSettings,
    ],
    [
      "customize",
      "Fields & pipeline",
      Blocks,
      "purple",
      "Custom fields, tags, deal stages, saved views, dashboard",
      fieldsAndPipeline,
    ],
    [
      "templates",
      "Templates",
      FileText,
      "purple",
      "Reusable email and SMS bodies with merge tags",
      async () => (await import("../settings/templates/page.tsx")).TemplatesSettings,
    ],
    [
      "invoicing",
      "Invoicing",
      Receipt,
      "brick",
      "Payment terms, tax, numbering and card payments",
      async () => (await import("../billing/settings/page.tsx")).InvoicingSettings,
    ],
    [
      "googleCalendar",
      "Calendar",
      Calendar,
      "amber",
      "Sync tasks and appointments with your calendar",
      async () => (await import("../calendar/settings/page.tsx")).CalendarSettings,
    ],
  ),
  ...group(
    "Developer",
    [
      "webhooks",
      "Connections",
      Plug,
      "blue",
      "Typeform, Calendly, Slack, Zapier and your own endpoints",
      async () => (await import("../workflows/connections/page.tsx")).ConnectionsSettings,
    ],
    [
      "mcp",
      "AI integrations",
      Sparkles,
      "blue",
      "MCP access for Claude and other AI clients",
      async () =>
        (await import("../workflows/connections/assistants/page.tsx")).AiIntegrationsSettings,
    ],
    [
      "backup",
      "Backup & export",
      DatabaseBackup,
      "blue",
      "Download everything, or restore from a backup",
      async () => (await import("../settings/data/backup.tsx")).BackupExportSettings,
    ],
  ),
  ...group("Data", [
    "recentlyDeleted",
    "Recently deleted",
    Trash2,
    "grey",
    "Restore contacts, companies and deals for 30 days",
    async () => (await import("../settings/data/recently-deleted.tsx")).RecentlyDeletedSettings,
  ]),
  ...group("Data", [
    "admin",
    "Admin",
    Wrench,
    "brick",
    "Fleet health, error log and account tools",
    async () => (await import("../admin/page.tsx")).AdminConsole,
  ]).map((section) => ({ ...section, adminOnly: true, wide: true })),
  ...["tags", "contactStatuses", "dealStages", "customFields", "savedViews"].map((id) => ({
    id,
    within: "customize",
    load: fieldsAndPipeline,
  })),
  {
    id: "about",
    load: async () => (await import("../settings/about/page.tsx")).AboutSettings,
  },
  {
    id: "help",
    wide: true,
    load: async () => (await import("../help/centre.tsx")).HelpCentre,
  },
  { id: "whatsNew", load: async () => (await import("../help/whats-new.tsx")).WhatsNewPage },
];

const components = new Map<Load, ComponentType>();

function componentOf(load: Load): ComponentType {
  const component = components.get(load) ?? onDemand(load);
  components.set(load, component);
  return component;
}

export const SETTINGS_SECTIONS = SECTIONS.map(
  ({ load, ...section }): SettingsSection => ({ ...section, Section: componentOf(load) }),
);
