/** The help text, cut into its articles, and the two legal texts. */
import helpText from "./text/articles.md?raw";
import privacy from "./text/privacy.md?raw";
import terms from "./text/terms.md?raw";

export interface Article {
  slug: string;
  title: string;
  /** Markdown, without the title. */
  content: string;
}

/** Where the name in links isn't the title's own. */
const SLUGS: Record<string, string> = {
  "Welcome to Halvery": "welcome",
  "Contacts, deals & tasks": "contacts-deals-tasks",
  Invoicing: "invoices",
  "Documents & e-signatures": "documents",
  Billing: "billing-and-credits",
  "Frequently asked questions": "faq",
};

/** Short and former names, applied once. */
const ALIASES: Record<string, string> = {
  support: "contact-support",
  automations: "workflows",
  webhooks: "connections",
  billing: "billing-and-credits",
  sms: "phone-and-sms",
  phone: "calling-and-voicemail",
  email: "email-integration",
  import: "importing-data",
  contacts: "contacts-deals-tasks",
  "deals-tasks": "contacts-deals-tasks",
  twilio: "phone-and-sms",
};

const HEADING = /^## Article \d+ — (.+?)\r?$/m;

export function parseArticles(text: string): Article[] {
  // The titles stand between the pieces, as the pattern holds them in a group.
  const [, ...pieces] = text.split(HEADING);
  return pieces.flatMap((piece, i) => {
    const title = piece.trim();
    const content = (pieces[i + 1] ?? "").trim();
    return i % 2 === 0 ? [{ slug: SLUGS[title] ?? slugOf(title), title, content }] : [];
  });
}

const slugOf = (title: string): string =>
  title
    .toLowerCase()
    .replaceAll("&", " and ")
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");

function legalText(slug: string, text: string): Article {
  const [heading = "", ...lines] = text.split("\n");
  return { slug, title: heading.replace(/^# /, "").trim(), content: lines.join("\n").trim() };
}

let parsed: Article[] | undefined;

/** In the order of the help's list. */
export function allArticles(): Article[] {
  parsed ??= [...parseArticles(helpText), legalText("privacy", privacy), legalText("terms", terms)];
  return parsed;
}

export function findArticle(name: string): Article | undefined {
  const slug = ALIASES[name] ?? name;
  return allArticles().find((article) => article.slug === slug);
}
