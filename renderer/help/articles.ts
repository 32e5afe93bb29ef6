import helpText from "./text/articles.md?raw";
import privacy from "./text/privacy.md?raw";
import terms from "./text/terms.md?raw";

export interface Article {
  slug: string;
  title: string;
  /** Markdown, without the title. */
  content: string;
}

/** The articles whose slug doesn't follow from the title. */
const SLUGS: Record<string, string> = {
  "Welcome to Halvery": "welcome",
  "Contacts, deals & tasks": "contacts-deals-tasks",
  Invoicing: "invoices",
  "Documents & e-signatures": "documents",
  Billing: "billing-and-credits",
  "Frequently asked questions": "faq",
};

/** Short and former slugs. An alias can't lead to another alias. */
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
  // The pattern has a group, so `split` returns titles and contents in turn.
  const [, ...parts] = text.split(HEADING);
  return parts.flatMap((part, i) => {
    const title = part.trim();
    const content = (parts[i + 1] ?? "").trim();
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

/** Returns the articles in the order of the list in the help centre. */
export function allArticles(): Article[] {
  parsed ??= [...parseArticles(helpText), legalText("privacy", privacy), legalText("terms", terms)];
  return parsed;
}

export function findArticle(name: string): Article | undefined {
  const slug = ALIASES[name] ?? name;
  return allArticles().find((article) => article.slug === slug);
}
