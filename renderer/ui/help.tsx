/** Links to the articles of the help centre. */
import { CircleHelp } from "lucide-react";
import type { ReactNode } from "react";
import { Link } from "react-router";
import { classes } from "./classes.ts";

export type HelpArticle =
  | "welcome"
  | "getting-started"
  | "dashboard"
  | "phone-and-sms"
  | "email-integration"
  | "contacts-deals-tasks"
  | "importing-data"
  | "ai-integrations"
  | "google-calendar"
  | "workflows"
  | "connections"
  | "billing-and-credits"
  | "mobile-app"
  | "desktop-app"
  | "account-and-security"
  | "calling-and-voicemail"
  | "settings-and-customisation"
  | "faq"
  | "booking-links"
  | "campaigns"
  | "invoices"
  | "documents"
  | "time-tracking"
  | "contact-support"
  | "privacy"
  | "terms";

export const helpAddress = (article: string): string => `/settings/help?article=${article}`;

/** The article about each page. A page without one uses that of the path above. */
const ARTICLE_BY_PATH: Record<string, HelpArticle> = {
  "/dashboard": "dashboard",
  "/contacts": "contacts-deals-tasks",
  "/companies": "contacts-deals-tasks",
  "/deals": "contacts-deals-tasks",
  "/tasks": "contacts-deals-tasks",
  "/bookings": "booking-links",
  "/sms": "phone-and-sms",
  "/inbox": "email-integration",
  "/phone": "calling-and-voicemail",
  "/frontdesk": "calling-and-voicemail",
  "/campaigns": "campaigns",
  "/workflows": "workflows",
  "/billing": "invoices",
  "/invoices": "invoices",
  "/quotes": "invoices",
  "/time": "time-tracking",
  "/documents": "documents",
  "/import": "importing-data",
  "/settings": "settings-and-customisation",
  "/settings/account": "account-and-security",
  "/settings/business": "invoices",
  "/settings/emailIntegration": "email-integration",
  "/settings/emailSuppression": "campaigns",
  "/settings/twilio": "phone-and-sms",
  "/settings/smsCompliance": "phone-and-sms",
  "/settings/voicemailDrops": "calling-and-voicemail",
  "/settings/frontdesk": "calling-and-voicemail",
  "/settings/invoicing": "invoices",
  "/settings/googleCalendar": "google-calendar",
  "/settings/webhooks": "connections",
  "/settings/mcp": "ai-integrations",
  "/settings/backup": "account-and-security",
  "/settings/recentlyDeleted": "contacts-deals-tasks",
  "/settings/about": "desktop-app",
};

export function articleAbout(path: string): HelpArticle | undefined {
  const parts = path.replace(/[?#].*/, "").split("/");
  while (parts.length > 1) {
    const article = ARTICLE_BY_PATH[parts.join("/")];
    if (article) return article;
    parts.pop();
  }
}

interface HelpLinkProps {
  article: HelpArticle;
  className?: string;
  onClick?: () => void;
  children: ReactNode;
}

export const HelpLink = ({ article, className, ...link }: HelpLinkProps) => (
  <Link
    to={helpAddress(article)}
    {...link}
    className={classes("rounded-sm font-medium underline-offset-2 hover:underline", className)}
  />
);

/** The small question mark in the head of a page. */
export const HelpButton = ({ article, label }: { article: HelpArticle; label: string }) => (
  <Link
    to={helpAddress(article)}
    aria-label={`Help: ${label}`}
    title="Open the help article"
    className="flex size-8 items-center justify-center rounded-md text-muted transition-colors hover:bg-fill hover:text-ink"
  >
    <CircleHelp size={16} />
  </Link>
);
