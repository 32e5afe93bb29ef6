/** The cards of the home screen, with their first and their smallest size. */

interface Widget {
  label: string;
  description: string;
  w: number;
  h: number;
  minW: number;
  minH: number;
}

/** In the order of the list to choose from. */
export const DASHBOARD_WIDGETS = {
  glance_today: tile("Today", "How many appointments today and which is next."),
  glance_replies: tile("Needs a reply", "Texts and emails waiting for an answer, and the oldest."),
  glance_owed: tile("Owed to you", "What is unpaid, how many invoices are late."),
  glance_pipeline: tile(
    "In the pipeline",
    "Open deal value, the count, and what closed this week.",
  ),
  today: card(
    "Today",
    "Your appointments in order, then the tasks due, with anything overdue first.",
    [7, 8],
    [3, 3],
  ),
  needs_reply: card(
    "Needs a reply",
    "Unread texts and emails in one list, written as who said what.",
    [5, 8],
    [3, 3],
  ),
  stat_contacts: tile("Contacts", "How many contacts you have, with a 30-day trend."),
  stat_open_deals: tile("Open deals", "Open deal count and what is in the pipeline."),
  stat_won: tile("Won", "Everything closed won, all time."),
  stat_messages: tile("Unread SMS", "Unread SMS, and how many you have sent this week."),
  tasks: card(
    "Today's tasks",
    "What is due today, with anything overdue called out first.",
    [7, 7],
    [3, 3],
  ),
  pipeline: card("Pipeline", "Open deal value by stage, as a bar and a breakdown.", [5, 7], [3, 4]),
  activity: card(
    "Recent activity",
    "The latest things that happened across your account.",
    [12, 8],
    [4, 3],
  ),
  needs_attention: card(
    "Needs attention",
    "Overdue tasks, invoices past due and deals that have gone quiet.",
    [5, 5],
    [3, 3],
  ),
  quick_actions: card(
    "Quick actions",
    "Start a contact, deal, invoice or task without leaving the dashboard.",
    [5, 3],
    [3, 2],
  ),
  invoices_outstanding: card(
    "Outstanding invoices",
    "Who owes you, overdue first, with the total still unpaid.",
    [7, 7],
    [4, 3],
  ),
  invoices_paid: card("Recently paid", "Money in over the last 30 days.", [5, 6], [3, 3]),
  campaigns: card("Campaigns", "Your most recent sends and how they performed.", [7, 6], [3, 3]),
  twilio_balance: card(
    "Twilio balance",
    "Your Twilio credit, so you see it before a send fails.",
    [4, 3],
    [3, 3],
  ),
  contacts_by_status: card(
    "Contacts by status",
    "How many people are in each status, as a bar and a list. Click one to see them.",
    [5, 6],
    [3, 3],
  ),
};

export type WidgetKey = keyof typeof DASHBOARD_WIDGETS;

export const DASHBOARD_WIDGET_KEYS = Object.keys(DASHBOARD_WIDGETS) as WidgetKey[];

export const isWidgetKey = (key: string): key is WidgetKey => Object.hasOwn(DASHBOARD_WIDGETS, key);

type Size = [w: number, h: number];

function card(label: string, description: string, [w, h]: Size, [minW, minH]: Size): Widget {
  return { label, description, w, h, minW, minH };
}

function tile(label: string, description: string): Widget {
  return card(label, description, [3, 3], [2, 2]);
}
