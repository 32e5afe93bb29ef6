/** Builds the email for one recipient, in the form that Resend expects. */
import type { MessageContent } from "../../../domain/api/campaigns/campaigns.ts";
import { oneLineAddress } from "../../../domain/email-design/defaults.ts";
import { emailHtml } from "../../../domain/email-design/html/email.ts";
import { fillEmailHtml, fillLink } from "../../../domain/email-design/merge.ts";
import {
  fillTemplateVariables,
  type TemplateContact,
  type TemplateOptions,
  templateContactOf,
} from "../../../domain/placeholders.ts";
import { accountCurrency, businessOf } from "../../billing/settings.ts";
import { loadContact } from "../../contacts/contacts.ts";
import { publicAddress } from "../../core/http/public-address.ts";
import type { ResendMail } from "../../core/providers/resend.ts";
import type { Service } from "../../core/service.ts";
import { accountCountry } from "../../core/settings/country.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { htmlToText } from "../../email/html.ts";
import { presentAddress } from "../forms/forms.ts";
import { connectedResend, domainOf } from "../resend/connection.ts";
import { fromLine } from "../resend/from-line.ts";
import type { UnsubscribeLink } from "../unsubscribing/links.ts";

/**
 * Without a public address of the service, pictures are attached right before sending, because nobody could download
 * them.
 */
export interface CampaignEmail extends ResendMail {
  pictures: string[];
}

interface Template {
  letter: MessageContent;
  html: string;
  text: string;
  pictures: string[];
}

const OWN_PICTURE = /(\ssrc=")\/images\/([\w-]+)\/([\w-]+)"/g;

const FORM_LINK = /href="[^"?]*\/f\/([\w-]+)(\?[^"]*)?"/g;

const SENDER_PLACEHOLDER = /^\{\{\s*user\.[^{}]*\}\}$/;

/** Builds what is the same for all recipients. */
export function prepareTemplate(service: Service, db: Db, letter: MessageContent): Template {
  const address = oneLineAddress(businessOf(db).address);
  const base = publicAddress(service);
  const pictures = new Set<string>();
  const values = senderValues(db);
  const staysBlank = (text: string) =>
    SENDER_PLACEHOLDER.test(text) && fillTemplateVariables(text, {}, values) === "";
  const linked = emailHtml(letter, { address, staysBlank }).replace(
    FORM_LINK,
    (link, token, query) => {
      const form = presentAddress(service, db, token);
      // With this parameter the form knows the recipient and the campaign.
      return form ? `href="${form}${query ? `${query}&amp;` : "?"}r={{reader}}"` : link;
    },
  );
  const html = linked.replace(OWN_PICTURE, (_, start, owner, image) => {
    if (base) return `${start}${base}/images/${owner}/${image}"`;
    pictures.add(image);
    return `${start}cid:${image}"`;
  });
  return { letter, html, text: plainTextOf(html), pictures: [...pictures] };
}

/**
 * Marks an address with placeholders in the plain text, because values in addresses are encoded differently. This
 * character has no meaning in any language.
 */
const ADDRESS_MARK = "\uE000";
const MARKED_ADDRESSES = new RegExp(
  `( \\()?${ADDRESS_MARK}([^${ADDRESS_MARK}]*)${ADDRESS_MARK}(\\))?`,
  "g",
);

/** Converts HTML to plain text. The address of each link follows its text, or replaces a text that is an address itself. */
const plainTextOf = (html: string): string =>
  htmlToText(
    html
      .replace(
        /<a\b[^<>]*?\shref="([^"]*)"[^<>]*>((?:(?!<\/a>)[\s\S])*)<\/a>/g,
        (_, address: string, words: string) => {
          const isAddress = /^(https?:\/\/|www\.)\S+$/i.test(words);
          if (!isAddress && address.replace(/^(tel:|mailto:|https?:\/\/)/, "") === words)
            return words;
          const link = address.includes("{{") ? ADDRESS_MARK + address + ADDRESS_MARK : address;
          return isAddress ? link : `${words} (${link})`;
        },
      )
      .replace(/(&#847;|&zwnj;|&nbsp;)+/g, " "),
  );

export interface EmailRecipient {
  email: string;
  contact: TemplateContact;
  unsubscribe: UnsubscribeLink;
  /** Identifies the recipient in links to forms. */
  reader?: string;
}

export function buildEmail(
  db: Db,
  { letter, html, text, pictures }: Template,
  { email, contact, unsubscribe, reader }: EmailRecipient,
): { mail: CampaignEmail; domain: string } {
  const connection = connectedResend(db);
  const options = senderValues(db, { unsubscribe_url: unsubscribe.link, reader });
  const from_email = letter.from_email?.trim() || connection.from_email;
  const from_name = letter.from_name?.trim() || connection.from_name || businessOf(db).name;
  const reply = letter.reply_to?.trim();
  const mail = {
    from: fromLine({ from_email, from_name }),
    to: [email],
    subject: fillTemplateVariables(letter.subject ?? "", contact, options)
      .replace(/\s+/g, " ")
      .trim(),
    html: fillEmailHtml(html, contact, options),
    text: fillTemplateVariables(
      text.replace(MARKED_ADDRESSES, (_, start = "", address, end = "") => {
        const filled = fillLink(address, contact, options);
        return filled && start + filled + end;
      }),
      contact,
      options,
    ),
    ...(reply && { reply_to: [reply] }),
    headers: unsubscribe.headers,
    pictures,
  };
  return { mail, domain: domainOf(from_email) };
}

export const contactToFill = (db: Db, id: string): TemplateContact =>
  templateContactOf(loadContact(db, id));

export function senderValues(db: Db, more: TemplateOptions["more"] = {}): TemplateOptions {
  const business = businessOf(db);
  const user = db.get<{ display_name: string | null; first_name: string | null }>(
    "SELECT display_name, first_name FROM users",
  );
  const name = user?.display_name || user?.first_name || business.name;
  return {
    my_name: name,
    currency: accountCurrency(db),
    country: accountCountry(db),
    more: {
      "user.name": name,
      "user.phone": business.phone,
      "user.email": business.email,
      "user.website": business.website,
      "user.business_name": business.name,
      ...more,
    },
  };
}
