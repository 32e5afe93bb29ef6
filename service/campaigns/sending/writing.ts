/** The mail that one recipient gets, as Resend takes it. */
import type { MessageContent } from "../../../domain/api/campaigns/campaigns.ts";
import { oneLineAddress } from "../../../domain/letter/defaults.ts";
import { letterHtml } from "../../../domain/letter/html/page.ts";
import { fillAddress, fillLetter } from "../../../domain/letter/merge.ts";
import {
  fillTemplateVariables,
  type TemplateContact,
  type TemplateOptions,
  templateContactOf,
} from "../../../domain/placeholders.ts";
import { businessOf, ownCurrency } from "../../billing/settings.ts";
import { shownContact } from "../../contacts/contacts.ts";
import { htmlToText } from "../../email/html.ts";
import { publicAddress } from "../../ground/http/public-address.ts";
import type { ResendMail } from "../../ground/providers/resend.ts";
import type { Service } from "../../ground/service.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { presentAddress } from "../forms/forms.ts";
import { connectedResend, domainOf } from "../resend/connection.ts";
import { fromLine } from "../resend/from-line.ts";
import type { WayOut } from "../unsubscribing/links.ts";

/** Its pictures travel inside it where nobody could fetch them. They are put in when it is handed over. */
export interface WrittenMail extends ResendMail {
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

const OF_THE_SENDER = /^\{\{\s*user\.[^{}]*\}\}$/;

/** Made once for all who get it. */
export function templateOf(service: Service, db: Db, letter: MessageContent): Template {
  const address = oneLineAddress(businessOf(db).address);
  const base = publicAddress(service);
  const pictures = new Set<string>();
  const values = valuesOf(db);
  const staysBlank = (text: string) =>
    OF_THE_SENDER.test(text) && fillTemplateVariables(text, {}, values) === "";
  const linked = letterHtml(letter, { address, staysBlank }).replace(
    FORM_LINK,
    (link, token, query) => {
      const form = presentAddress(service, db, token);
      // It is filled in for who comes from here, and tells from which campaign they came.
      return form ? `href="${form}${query ? `${query}&amp;` : "?"}r={{reader}}"` : link;
    },
  );
  const html = linked.replace(OWN_PICTURE, (_, start, owner, image) => {
    if (base) return `${start}${base}/images/${owner}/${image}"`;
    pictures.add(image);
    return `${start}cid:${image}"`;
  });
  return { letter, html, text: textOf(html), pictures: [...pictures] };
}

/** Around an address whose fields are written as addresses want it. It is no letter of any language. */
const TO_FILL = "\uE000";
const ADDRESSES_TO_FILL = new RegExp(`${TO_FILL}([^${TO_FILL}]*)${TO_FILL}`, "g");

/** With the addresses of its links behind their words, but for those that are their own words. */
const textOf = (html: string): string =>
  htmlToText(
    html
      .replace(
        /<a\b[^<>]*?\shref="([^"]*)"[^<>]*>((?:(?!<\/a>)[\s\S])*)<\/a>/g,
        (_, address: string, words: string) =>
          address.replace(/^(tel:|mailto:|https?:\/\/)/, "") === words
            ? words
            : address.includes("{{")
              ? `${words}${TO_FILL}${address}${TO_FILL}`
              : `${words} (${address})`,
      )
      .replace(/(&#847;|&zwnj;|&nbsp;)+/g, " "),
  );

export interface Addressee {
  email: string;
  contact: TemplateContact;
  wayOut: WayOut;
  /** Stands for them in links to forms. */
  reader?: string;
}

export function writeMail(
  db: Db,
  { letter, html, text, pictures }: Template,
  { email, contact, wayOut, reader }: Addressee,
): { mail: WrittenMail; domain: string } {
  const own = connectedResend(db);
  const options = valuesOf(db, { unsubscribe_url: wayOut.link, reader });
  const from_email = letter.from_email?.trim() || own.from_email;
  const from_name = letter.from_name?.trim() || own.from_name;
  const reply = letter.reply_to?.trim();
  const mail = {
    from: fromLine({ from_email, from_name }),
    to: [email],
    // A header is one line.
    subject: fillTemplateVariables(letter.subject ?? "", contact, options)
      .replace(/\s+/g, " ")
      .trim(),
    html: fillLetter(html, contact, options),
    text: fillTemplateVariables(
      text.replace(ADDRESSES_TO_FILL, (_, address) => {
        const filled = fillAddress(address, contact, options);
        return filled && ` (${filled})`;
      }),
      contact,
      options,
    ),
    ...(reply && { reply_to: [reply] }),
    headers: wayOut.headers,
    pictures,
  };
  return { mail, domain: domainOf(from_email) };
}

export const contactToFill = (db: Db, id: string): TemplateContact =>
  templateContactOf(shownContact(db, id));

/** Who writes, by the names that letters have for it. */
export function valuesOf(db: Db, more: TemplateOptions["more"] = {}): TemplateOptions {
  const business = businessOf(db);
  const user = db.get<{ display_name: string | null; first_name: string | null }>(
    "SELECT display_name, first_name FROM users",
  );
  const name = user?.display_name || user?.first_name || business.name;
  return {
    my_name: name,
    currency: ownCurrency(db),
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
