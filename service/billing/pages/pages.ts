/** What a customer sees behind the link to an invoice (`/i/<token>`) or a quote (`/q/<token>`), and can do there. */
import type { Context, Hono } from "hono";
import { html } from "hono/html";
import { z } from "zod";
import { ask } from "../../ground/guests/ask.ts";
import { leadTo, notHere, pageFile } from "../../ground/guests/frame.ts";
import { showPaperPage } from "../../ground/guests/paper-page.ts";
import { siteAddress } from "../../ground/guests/shop.ts";
import { inGuestsTurn } from "../../ground/guests/turns.ts";
import { callerOf } from "../../ground/http/caller.ts";
import { name, prose, readForm } from "../../ground/http/read.ts";
import { countTry } from "../../ground/identity/tries.ts";
import { Refusal } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import type { Account, Tx } from "../../ground/store/account.ts";
import { actingAs } from "../../ground/store/acting.ts";
import { unlocked } from "../../ground/store/unlocked.ts";
import { checkoutFor, endPages, isBeingChecked, noteBack } from "../cards/checkouts.ts";
import { lookBack } from "../cards/events.ts";
import type { Paid } from "../cards/payable.ts";
import { type Shared, sharedBy } from "../links.ts";
import { billedBy, businessIn, contactOf, paperOf } from "../papers.ts";
import {
  acceptQuote,
  assertInTime,
  assertOpen,
  declineQuote,
  depositOf,
  quoteById,
} from "../quotes/quotes.ts";
import { imageAddress } from "../settings.ts";
import { documentReply } from "../sharing-routes.ts";
import { invoiceCounter, quoteCounter } from "./counter.ts";
import { drawPaper } from "./paper.ts";

const STYLES = pageFile(new URL("document.css", import.meta.url));

/** In a quarter of an hour, from one address. */
const MOST_PRESSES = 40;
const MOST_PDFS = 60;

const ON_TO_PAYMENT = { title: "On to the payment", link: "Go on to the card payment" };

interface Opened {
  account: Account;
  id: string;
  kind: Shared;
  /** Of the page, below the service's own. */
  path: string;
}

export function serveDocumentPages(app: Hono, service: Service): void {
  const KINDS: [place: string, kind: Shared][] = [
    ["/i/:token", "invoice"],
    ["/q/:token", "quote"],
  ];
  for (const [place, kind] of KINDS) {
    const open = (c: Context): Opened | undefined => {
      // Signs that came along with a copied address open it all the same, but lead nowhere.
      const token = c.req.param("token")?.replace(/[^\w-]/g, "") ?? "";
      const found = sharedBy(service, kind, token);
      return found && { ...found, kind, path: `/${place[1]}/${token}` };
    };

    app.get(place, async (c) => {
      const opened = open(c);
      if (!opened) return notHere();
      const { back, paid } = c.req.query();
      const isBack = (back ?? paid) !== undefined;
      if (isBack || isBeingChecked(opened.account, paidOn(opened))) {
        await comeBack(service, opened, callerOf(c), paid);
      }
      return show(opened);
    });

    app.get(`${place}/pdf`, async (c) => {
      const opened = open(c);
      if (!opened) return notHere();
      countTry(service, `pdf:${callerOf(c)}`, MOST_PDFS);
      return inGuestsTurn(opened.account, callerOf(c), () =>
        documentReply(service, opened.account, kind, opened.id),
      );
    });

    /** A press at the counter: it leads on, or the page says why it can't. */
    const press = <Form extends z.ZodType>(
      what: string,
      schema: Form,
      run: (opened: Opened, form: z.output<Form>) => Promise<string>,
    ) =>
      app.post(`${place}/${what}`, async (c) => {
        const begun = open(c);
        if (!begun) return notHere();
        try {
          countTry(service, `press:${callerOf(c)}`, MOST_PRESSES);
          const form = await readForm(c, schema);
          await unlocked(begun.account);
          // Whoever sends slowly may have lost their link meanwhile.
          const opened = open(c);
          if (!opened) return notHere();
          const next = await run(opened, form);
          return next === opened.path ? c.redirect(next, 303) : leadTo(next, ON_TO_PAYMENT);
        } catch (error) {
          if (!(error instanceof Refusal)) throw error;
          return show(begun, wordsFor(begun, error));
        }
      });

    if (kind === "invoice") {
      press("pay", z.object({}), ({ account, id, path }) =>
        pay(service, account, { invoice_id: id }, path),
      );
    } else {
      press("accept", z.object({ name: name(200) }), (opened, form) =>
        accept(service, opened, form.name),
      );
      press("decline", z.object({ reason: prose(1_000) }), async (opened, { reason = null }) => {
        const { account, id, path } = opened;
        // Somebody else may be paying just now. Where Stripe can't be reached, the page ends later.
        await endPages(service, account, { quote_id: id }).catch(unlessRefused);
        account.write((tx) => {
          const { customer } = quoteById(tx, id);
          declineQuote(guest(tx, id, customer.name), id, reason);
        });
        return path;
      });
    }
  }
}

/** What is wrong between the shop and Stripe is for the shop alone. */
function wordsFor({ account, kind, id }: Opened, { code, message }: Refusal) {
  if (!code.startsWith("STRIPE") && code !== "KEY_LOST") return message;
  console.error("[billing] A customer can't pay by card:", message);
  const shop = businessIn(account, billedBy(account, kind, id));
  return html`Card payments don't work at the moment. Try again later. ${ask(shop, "how else you can pay")}`;
}

async function accept(
  service: Service,
  { account, id, path }: Opened,
  accepted_by_name: string,
): Promise<string> {
  const quote = quoteById(account, id);
  if (quote.status === "accepted") return path;
  assertOpen(quote);
  assertInTime(account, quote);
  if (depositOf(quote) > 0) {
    return pay(service, account, { quote_id: id }, path, accepted_by_name);
  }
  account.write((tx) => {
    assertInTime(tx, quoteById(tx, id));
    const accepted = { accepted_by_name, accepted_via: "online" } as const;
    acceptQuote(guest(tx, id, accepted_by_name), id, accepted);
  });
  return path;
}

const guest = (tx: Tx, id: string, name: string): Tx => actingAs(tx, { kind: "guest", id, name });

async function pay(service: Service, account: Account, on: Paid, path: string, who?: string) {
  const page = `${siteAddress(service)}${path}`;
  const next = await checkoutFor(service, account, on, page, who);
  return next === page ? path : next;
}

/** Who comes back from Stripe sees at once that they have paid, or that it is being checked. */
async function comeBack(service: Service, opened: Opened, caller: string, paid = "") {
  const { account } = opened;
  try {
    countTry(service, `press:${caller}`, MOST_PRESSES);
    await lookBack(service, account, paidOn(opened));
  } catch (error) {
    unlessRefused(error);
    account.write((tx) => noteBack(tx, paidOn(opened), paid));
  }
}

const paidOn = ({ kind, id }: Opened): Paid =>
  kind === "invoice" ? { invoice_id: id } : { quote_id: id };

/** The service asks Stripe again by itself. */
function unlessRefused(error: unknown): void {
  if (!(error instanceof Refusal)) throw error;
}

function show({ account, id, kind, path }: Opened, problem?: unknown): Promise<Response> {
  const counter = (kind === "invoice" ? invoiceCounter : quoteCounter)(account, id, path);
  const paper = paperOf(account, kind, id);
  const business = businessIn(account, billedBy(account, kind, id));
  const remarks = paper.remarks.filter(
    ({ title }) => !counter.tellsHowToPay || title !== "How to pay",
  );
  return showPaperPage({
    title: `${paper.kind} ${paper.number}`,
    shop: { name: business.name, logo: imageAddress(account.id, business.logo) },
    contact: contactOf(business),
    made: paper.kind,
    status: problem ? 409 : 200,
    files: [STYLES],
    paper: drawPaper({ ...paper, remarks }, `${path}/pdf`),
    counter: html`${problem && html`<p class="problem" role="alert">${problem}</p>`}
      ${counter.content}`,
  });
}
