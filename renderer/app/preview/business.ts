import type { AuthUser } from "../../../bridge/contract/identity.ts";
import type { ActivityEntry } from "../../../bridge/contract/tags.ts";
import type { BookingSite, MeetingType } from "../../../domain/api/calendar.ts";
import type { DashboardFigures, DaySeries, WaitingReply } from "../../../domain/api/dashboard.ts";
import type { SignedInSession } from "../../../domain/api/identity.ts";
import type { SetupChecklist } from "../../../domain/api/onboarding.ts";
import { MINUTE_MS } from "../../../domain/durations.ts";
import { threads as emails } from "./email.ts";
import { contacts, daysFromNow, deals, fromNow, stages } from "./records.ts";
import { threads as texts } from "./texts.ts";

export const user: AuthUser = {
  id: "u1",
  email: "sam@northfield.example.com",
  display_name: "Sam Northfield",
  first_name: "Sam",
  last_name: "Northfield",
  slug: "sam-northfield",
  role: null,
  industry: "Joinery",
  company_name: "Northfield Joinery",
  timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
  country: "CA",
  email_verified: 1,
  is_admin: 0,
  billing_model: "byo",
  mfa_enabled: 0,
  mfa_enabled_at: null,
  sms_optout_append_enabled: 0,
  sms_optout_append_mode: "first",
  sms_optout_disclosure_text: "Reply STOP to opt out",
  onboarding_completed_at: daysFromNow(-90),
};

export const sessions: SignedInSession[] = [
  { id: "s1", device: "Halvery on workshop-pc", current: true, created_at: daysFromNow(-40) },
  {
    id: "s2",
    device: "Halvery on sams-laptop",
    current: false,
    created_at: daysFromNow(-400),
    last_used_at: daysFromNow(-1),
  },
  {
    id: "s3",
    device: "Halvery on counter",
    current: false,
    created_at: daysFromNow(-90),
    last_used_at: daysFromNow(-12),
  },
];

const secret = "JBSWY3DPEHPK3PXPJBSWY3DPEHPK3PXP";
export const authenticator = {
  secret,
  otpauth_uri: `otpauth://totp/Halvery%3A${encodeURIComponent(user.email)}?secret=${secret}&issuer=Halvery`,
};
export const recoveryCodes = Array.from({ length: 10 }, (_, n) => `HV${n}K-7Q${n}M`);

const nameOf = (n: number) => `${contacts[n]?.first_name} ${contacts[n]?.last_name}`;

const ACTIVITIES: [entity: string, action: string, details: (n: number) => object][] = [
  ["contact", "created", (n) => ({ name: nameOf(n) })],
  ["deal", "won", () => ({ title: "Staircase — Anders", value_cents: 1_240_000 })],
  ["sms", "received", (n) => ({ contact_name: nameOf(n) })],
  ["task", "completed", () => ({ title: "Order ash boards" })],
  ["email", "sent", () => ({ subject: "Your quote for the reception desk" })],
  ["call", "received", (n) => ({ from: nameOf(n), duration: 214 })],
];

export const activity: ActivityEntry[] = ACTIVITIES.map(([entity_type, action, details], n) => ({
  id: `a${n}`,
  user_id: user.id,
  entity_type,
  entity_id: entity_type === "contact" ? `c${n}` : `x${n}`,
  action,
  metadata: JSON.stringify({ contact_id: `c${n}`, ...details(n) }),
  occurred_at: fromNow(-90 * n * MINUTE_MS),
  created_at: fromNow(-90 * n * MINUTE_MS),
}));

export const bookingSite: BookingSite = {
  base_url: "https://crm.northfield.example.com",
  reach: "everybody",
  sends_mail: true,
  own_sender: "bookings@northfield.example.com",
};

export const meetingTypes: MeetingType[] = [
  {
    id: "mt1",
    name: "Introductory call",
    slug: "introductory-call",
    description: "A first talk about what you have in mind.",
    duration_min: 30,
    buffer_min: 15,
    min_notice_hours: 2,
    max_advance_days: 60,
    availability: {
      days: [1, 2, 3, 4, 5],
      start: "09:00",
      end: "17:00",
      timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    },
    location_type: "phone",
    location: null,
    reminder_sms_hours: [24, 1],
    status_id: null,
    intake_questions: [],
    is_active: 1,
    imported_from: null,
  },
];

const file = (id: string, name: string, content_type: string, size_bytes: number, day: string) => ({
  id,
  name,
  content_type,
  size_bytes,
  created_at: `2026-11-${day}T15:00:00.000Z`,
  is_picture: content_type.startsWith("image/"),
  is_video: false,
});
export const files = [
  file("f1", "counter-front.jpg", "image/jpeg", 412_000, "12"),
  file("f2", "stairwell.jpg", "image/jpeg", 388_000, "17"),
  file("f3", "quote-0021.pdf", "application/pdf", 184_320, "24"),
];

function series(seed: number): DaySeries {
  const series_30d = Array.from({ length: 30 }, (_, i) =>
    Math.max(0, Math.round(Math.sin((i + seed) / 3) * 2 + (i > 22 ? 3 : 1.5))),
  );
  return { series_30d, delta_7d: series_30d.slice(-7).reduce((sum, count) => sum + count, 0) };
}

const centsOf = (rows: typeof deals) => rows.reduce((sum, { value_cents }) => sum + value_cents, 0);
const won = deals.filter((deal) => deal.is_won);

const waitingTexts: WaitingReply[] = texts
  .filter(({ last_direction }) => last_direction === "inbound")
  .map((thread) => ({
    kind: "sms",
    thread: thread.thread_key,
    who: `${thread.first_name} ${thread.last_name}`,
    what: thread.last_body,
    at: thread.last_sent_at,
  }));
const waitingEmails: WaitingReply[] = emails
  .filter(({ direction, is_read }) => direction === "inbound" && !is_read)
  .map((thread) => ({
    kind: "email",
    thread: thread.thread_id,
    who: thread.from_name,
    what: thread.subject,
    at: thread.received_at,
  }));

export const figures: DashboardFigures = {
  stopped: [],
  contact_count: contacts.length,
  open_stages: stages
    .filter((stage) => !stage.is_won && !stage.is_lost)
    .map(({ id, name, color }) => {
      const rows = deals.filter((deal) => deal.stage_id === id);
      return { id, name, pipeline: "Sales", color, count: rows.length, value_cents: centsOf(rows) };
    }),
  open_count: deals.filter((deal) => !deal.is_won && !deal.is_lost).length,
  quiet_count: 0,
  won_count: won.length,
  won_cents: centsOf(won),
  replies: [...waitingTexts, ...waitingEmails].sort((a, b) => b.at.localeCompare(a.at)),
  unread_texts: waitingTexts.length,
  summary: {
    contacts: series(0),
    open_deals: series(4),
    won_deals: { ...series(9), delta_7d: won.length },
    messages: series(2),
  },
};

const STEPS = [
  [
    "contacts",
    "Add your contacts",
    "Bring them in from a file or your mailbox.",
    "/contacts?import=1",
  ],
  ["twilio", "Connect your phone", "Text and call from Halvery.", "/settings/twilio"],
  ["email", "Connect your mailbox", "Write and answer in one place.", "/settings/emailIntegration"],
  ["invoice", "Set up invoicing", "Your logo, taxes and currency.", "/settings/invoicing"],
  ["mcp", "Connect an assistant", "Let it look things up for you.", "/settings/mcp"],
  ["booking", "Share your booking page", "Customers pick a time themselves.", "/settings/booking"],
] as const;

export const checklist: SetupChecklist = {
  items: STEPS.map(([key, title, detail, href], index) => ({
    key,
    title,
    detail,
    href,
    done: index < 2,
    checked: false,
    optional: false,
  })),
  remaining: 4,
  complete: false,
  capabilities: { sms: true, email: true, invoicing: true, calendar: false },
};
