/** The public pages of invoices (`/i/<token>`) and quotes (`/q/<token>`). */
import type { Context, Hono } from "hono";
import { html } from "hono/html";
import { z } from "zod";
import { notFoundPage, pageFile, redirectByPage } from "../../core/guests/frame.ts";
import { inGuestsTurn } from "../../core/guests/limit-guests.ts";
import { showPaperPage } from "../../core/guests/paper-page.ts";
import { siteAddress } from "../../core/guests/shop.ts";
import { contactLine } from "../../core/guests/shop-contact.ts";
import { callerOf } from "../../core/http/caller.ts";
import { name, prose, readForm } from "../../core/http/read.ts";
import { countTry } from "../../core/identity/tries.ts";
import { Refusal } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import type { Account, Tx } from "../../core/store/account.ts";
import { actingAs } from "../../core/store/acting.ts";
import { waitUntilFree } from "../../core/store/wait-until-free.ts";
import { endPages, isBeingChecked, notePaidReturn, openPaymentPage } from "../cards/checkouts.ts";
import { checkReturn } from "../cards/events.ts";
import type { PayableDocument } from "../cards/payable.ts";
import { openDocumentLink, type SharedKind } from "../links.ts";
import { billedDocument, businessOn, contactLines, paperOf } from "../papers.ts";
import {
  acceptQuote,
  assertNotExpired,
  assertOpen,
  declineQuote,
  depositOf,
  quoteById,
} from "../quotes/quotes.ts";
import { imageAddress } from "../settings.ts";
import { documentReply } from "../sharing-routes.ts";
import { invoiceFooter, quoteFooter } from "./footer.ts";
import { drawPaper } from "./paper.ts";

const STYLES = pageFile(new URL("document.css", import.meta.url));

/** Requests from one address in 15 minutes. */
const MAX_REQUESTS = 40;
const MAX_PDFS = 60;

const ON_TO_PAYMENT = { title: "On to the payment", link: "Go on to the card payment" };

interface OpenedDocument {
  account: Account;
  id: string;
  kind: SharedKind;
  /** The path of the page. */
  path: string;
}

export function serveDocumentPages(app: Hono, service: Service): void {
  const KINDS: [place: string, kind: SharedKind][] = [
    ["/i/:token", "invoice"],
    ["/q/:token", "quote"],
  ];
  for (const [route, kind] of KINDS) {
    const open = (c: Context): OpenedDocument | undefined => {
      // Ignores other characters, which may have been copied along with the address.
      const token = c.req.param("token")?.replace(/[^\w-]/g, "") ?? "";
      const found = openDocumentLink(service, kind, token);
      return found && { ...found, kind, path: `/${route[1]}/${token}` };
    };

    app.get(route, async (c) => {
      const opened = open(c);
      if (!opened) return notFoundPage();
      // Stripe adds one of these when it sends the customer back.
      const { back, paid } = c.req.query();
      const isBack = (back ?? paid) !== undefined;
      if (isBack || isBeingChecked(opened.account, payableDocumentOf(opened))) {
        await checkPayment(service, opened, callerOf(c), paid);
      }
      return showDocument(opened);
    });

    app.get(`${route}/pdf`, async (c) => {
      const opened = open(c);
      if (!opened) return notFoundPage();
      countTry(service, `pdf:${callerOf(c)}`, MAX_PDFS);
      return inGuestsTurn(opened.account, callerOf(c), () =>
        documentReply(service, opened.account, kind, opened.id),
      );
    });

    /** Adds an action for a button in the footer. It leads to the next page, or the same page says why it failed. */
    const addAction = <Form extends z.ZodType>(
      what: string,
      schema: Form,
      run: (opened: OpenedDocument, form: z.output<Form>) => Promise<string>,
    ) =>
      app.post(`${route}/${what}`, async (c) => {
        const openedBefore = open(c);
        if (!openedBefore) return notFoundPage();
        try {
          countTry(service, `press:${callerOf(c)}`, MAX_REQUESTS);
          const form = await readForm(c, schema);
          await waitUntilFree(openedBefore.account);
          // The link may have been revoked while a slow request came in.
          const opened = open(c);
          if (!opened) return notFoundPage();
          const next = await run(opened, form);
          return next === opened.path ? c.redirect(next, 303) : redirectByPage(next, ON_TO_PAYMENT);
        } catch (error) {
          if (!(error instanceof Refusal)) throw error;
          return showDocument(openedBefore, problemText(openedBefore, error));
        }
      });

    if (kind === "invoice") {
      addAction("pay", z.object({}), ({ account, id, path }) =>
        pay(service, account, { invoice_id: id }, path),
      );
    } else {
      addAction("accept", z.object({ name: name(200) }), (opened, form) =>
        accept(service, opened, form.name),
      );
      addAction(
        "decline",
        z.object({ reason: prose(1_000) }),
        async (opened, { reason = null }) => {
          const { account, id, path } = opened;
          // Somebody else may be paying right now. If Stripe can't be reached, that page ends later.
          await endPages(service, account, { quote_id: id }).catch(ignoreRefusal);
          account.write((tx) => {
            const { customer } = quoteById(tx, id);
            declineQuote(asGuest(tx, id, customer.name), id, reason);
          });
          return path;
        },
      );
    }
  }
}

/** Customers don't see what is wrong between the shop and Stripe. */
function problemText({ account, kind, id }: OpenedDocument, { code, message }: Refusal) {
  if (!code.startsWith("STRIPE") && code !== "KEY_LOST") return message;
  console.error("[billing] A customer can't pay by card:", message);
  const shop = businessOn(account, billedDocument(account, kind, id));
  return html`Card payments don't work at the moment. Try again later. ${contactLine(shop, "how else you can pay")}`;
}

async function accept(
  service: Service,
  { account, id, path }: OpenedDocument,
  accepted_by_name: string,
): Promise<string> {
  const quote = quoteById(account, id);
  if (quote.status === "accepted") return path;
  assertOpen(quote);
  assertNotExpired(account, quote);
  if (depositOf(quote) > 0) {
    return pay(service, account, { quote_id: id }, path, accepted_by_name);
  }
  account.write((tx) => {
    assertNotExpired(tx, quoteById(tx, id));
    const accepted = { accepted_by_name, accepted_via: "online" } as const;
    acceptQuote(asGuest(tx, id, accepted_by_name), id, accepted);
  });
  return path;
}

const asGuest = (tx: Tx, id: string, name: string): Tx => actingAs(tx, { kind: "guest", id, name });

async function pay(
  service: Service,
  account: Account,
  on: PayableDocument,
  path: string,
  who?: string,
) {
  const page = `${siteAddress(service)}${path}`;
  const next = await openPaymentPage(service, account, on, page, who);
  return next === page ? path : next;
}

/** Customers who return from Stripe see at once that they have paid, or that the payment is being checked. */
async function checkPayment(service: Service, opened: OpenedDocument, caller: string, paid = "") {
  const { account } = opened;
  try {
    countTry(service, `press:${caller}`, MAX_REQUESTS);
    await checkReturn(service, account, payableDocumentOf(opened));
  } catch (error) {
    ignoreRefusal(error);
    account.write((tx) => notePaidReturn(tx, payableDocumentOf(opened), paid));
  }
}

const payableDocumentOf = ({ kind, id }: OpenedDocument): PayableDocument =>
  kind === "invoice" ? { invoice_id: id } : { quote_id: id };

/** Ignores refusals, because the service asks Stripe again by itself. */
function ignoreRefusal(error: unknown): void {
  if (!(error instanceof Refusal)) throw error;
}

function showDocument(
  { account, id, kind, path }: OpenedDocument,
  problem?: unknown,
): Promise<Response> {
  const footer = (kind === "invoice" ? invoiceFooter : quoteFooter)(account, id, path);
  const paper = paperOf(account, kind, id);
  const business = businessOn(account, billedDocument(account, kind, id));
  const remarks = paper.remarks.filter(
    ({ title }) => !footer.showsHowToPay || title !== "How to pay",
  );
  return showPaperPage({
    title: `${paper.kind} ${paper.number}`,
    shop: { name: business.name, logo: imageAddress(account.id, business.logo) },
    contact: contactLines(business),
    made: paper.kind,
    status: problem ? 409 : 200,
    files: [STYLES],
    paper: drawPaper({ ...paper, remarks }, `${path}/pdf`),
    footer: html`${problem && html`<p class="problem" role="alert">${problem}</p>`}
      ${footer.content}`,
  });
}
