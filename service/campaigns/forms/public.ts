/** `/f/<token>`: takes what visitors send, as much as people send and hardly more. */
import type { Context, Hono } from "hono";
import { z } from "zod";
import { shopOf } from "../../billing/shop.ts";
import { findContact } from "../../contacts/contacts.ts";
import { leadTo, message, showGuestPage } from "../../ground/guests/frame.ts";
import { assertNotFull } from "../../ground/guests/full.ts";
import { openPrivateToken } from "../../ground/guests/private-links.ts";
import { callerOf } from "../../ground/http/caller.ts";
import { readForm } from "../../ground/http/read.ts";
import { countTry } from "../../ground/identity/tries.ts";
import { Refusal, refuse } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import type { Account } from "../../ground/store/account.ts";
import { once } from "../../ground/store/once.ts";
import { unlocked } from "../../ground/store/unlocked.ts";
import { recipientById } from "../sending/recipients.ts";
import { type Answers, faultsIn, readAnswers } from "./answers.ts";
import { findForm, type StoredForm } from "./forms.ts";
import { nameParts } from "./names.ts";
import { type Filled, lookSheet, OPENED, questions, showForm, TRAP, thanks } from "./page.ts";
import { submit } from "./submitting.ts";

const PATH = "/f/:token";
/** Of one form in a quarter of an hour. All visitors of a fair, or of a mobile network, may share one address. */
const MOST_OF_ONE_CALLER = 60;
const MOST_OF_ALL = 5_000;
/** Nobody fills in a form that fast. */
const QUICKEST = 2_000;

interface Open {
  account: Account;
  form: StoredForm;
  path: string;
  isFramed: boolean;
}

export function serveForms(app: Hono, service: Service): void {
  app.get(PATH, (c) => {
    const open = openForm(service, c);
    if (!open) return notHere();
    const query = c.req.query();
    const known = readerOf(service, open.account, query.r);
    const answers = {
      ...prefilled(open.form, open.account, known),
      ...readAnswers(hidden(open.form), query),
    };
    return show(service, open, { answers, opened: stamp(service, open) });
  });

  app.get(`${PATH}/look.css`, (c) => {
    const open = openForm(service, c);
    if (!open) return c.notFound();
    return c.body(lookSheet(open.form), 200, {
      "content-type": "text/css; charset=utf-8",
      "cache-control": "public, max-age=31536000, immutable",
    });
  });

  app.post(PATH, async (c) => {
    const open = openForm(service, c);
    if (!open) throw refuse("NOT_FOUND", "This form is no longer there.");
    const { account, form } = open;
    const isByScript = c.req.header("accept") === "application/json";
    const given = await readForm(c, z.record(z.string(), z.string()));
    const answers = readAnswers(form.fields, given);
    const opened = given[OPENED] ?? "";
    try {
      countTry(service, `form of ${form.id}:${callerOf(c)}`, MOST_OF_ONE_CALLER);
      const faults = faultsIn(form.fields, answers);
      if (Object.keys(faults).length > 0) {
        return isByScript
          ? c.json({ faults }, 400)
          : show(service, open, { answers, faults, opened }, 400);
      }
      assertByHand(service, open, opened);
      // Who fills in what nobody sees is told that all went well.
      if (!given[TRAP]) {
        countTry(service, `form of ${form.id}`, MOST_OF_ALL);
        const campaign = readerOf(service, account, c.req.query("r"))?.campaign_id ?? null;
        await unlocked(account);
        assertNotFull(service, account, shopOf(service, account));
        account.write((tx) =>
          once(tx, `form ${opened} ${service.secrets.hash(JSON.stringify(answers))}`, () => ({
            id: submit(tx, form, answers, campaign),
          })),
        );
      }
    } catch (error) {
      if (isByScript || !(error instanceof Refusal)) throw error;
      const { message: problem, details } = error;
      return show(service, open, { answers, problem, opened, ...details }, 409);
    }
    if (form.redirect_url) {
      return isByScript
        ? c.json({ redirect: form.redirect_url })
        : leadTo(form.redirect_url, { title: "Thank you", link: "Go on", mayBeFramed: true });
    }
    const said = thanks(form);
    return isByScript
      ? c.json({ thanks: String(await said) })
      : showForm({ ...open, shop: shopOf(service, account), body: said });
  });
}

const show = (service: Service, open: Open, filled: Filled, status?: number) =>
  showForm({
    ...open,
    shop: shopOf(service, open.account),
    body: questions(open.form, filled),
    status,
  });

function openForm(service: Service, c: Context): Open | undefined {
  const token = c.req.param("token") ?? "";
  const found = openPrivateToken(service, "form", token);
  const form = found && findForm(found.account, found.id);
  if (!form) return undefined;
  const isFramed = c.req.header("sec-fetch-dest") === "iframe";
  return { account: found.account, form, path: `/f/${token}`, isFramed };
}

/** Who came by the link of a campaign. */
function readerOf(service: Service, account: Account, token = "") {
  const found = openPrivateToken(service, "form", token);
  return found?.account.id === account.id ? recipientById(account, found.id) : undefined;
}

/** What the letter shows anyway: whoever it was forwarded to comes by the same link. */
function prefilled(
  { fields }: StoredForm,
  account: Account,
  reader: ReturnType<typeof readerOf>,
): Answers {
  const contact = findContact(account, reader?.contact_id);
  if (!contact) return {};
  const { first_name: first, last_name: last, email } = contact;
  const names = { name: [first, last].filter(Boolean).join(" "), first, last };
  const called = nameParts(fields);
  return Object.fromEntries(
    fields.map(({ key, type }) => {
      const part = called.get(key);
      return [key, (part ? names[part] : type === "email" ? email : null) ?? ""];
    }),
  );
}

const hidden = ({ fields }: StoredForm) => fields.filter(({ type }) => type === "hidden");

/** When the page was opened, in a way that only this service can write. */
function stamp(service: Service, { form }: Open): string {
  const time = service.now().getTime();
  return `${time}.${service.secrets.hash(`form ${form.id} ${time}`)}`;
}

/** A page may be open for weeks. Robots get a fresh one whenever they like, so its age says nothing. */
function assertByHand(service: Service, open: Open, opened: string): void {
  const [time, mark] = opened.split(".");
  if (mark !== service.secrets.hash(`form ${open.form.id} ${time}`)) {
    throw refuse("CONFLICT", ONCE_MORE, { opened: stamp(service, open) });
  }
  const age = service.now().getTime() - Number(time);
  if (age < QUICKEST) throw refuse("CONFLICT", `That was quick! ${ONCE_MORE}`);
}

const ONCE_MORE = "Please press the button once more.";

const notHere = () =>
  showGuestPage({
    title: "This form is gone",
    status: 404,
    mayBeFramed: true,
    body: message("This form is gone", "Check the link, or ask whoever gave it to you."),
  });
