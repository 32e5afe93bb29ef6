/** `/f/<token>`: shows forms to visitors and stores what they send. Limits how much that can be. */
import type { Context, Hono } from "hono";
import { z } from "zod";
import { shopOf } from "../../billing/shop.ts";
import { findContact } from "../../contacts/contacts.ts";
import { messageCard, redirectByPage, showGuestPage } from "../../core/guests/frame.ts";
import { openPrivateToken } from "../../core/guests/private-links.ts";
import { assertNotFull } from "../../core/guests/size-limit.ts";
import { callerOf } from "../../core/http/caller.ts";
import { readForm } from "../../core/http/read.ts";
import { countTry } from "../../core/identity/tries.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import type { Account } from "../../core/store/account.ts";
import { runOnce } from "../../core/store/once.ts";
import { waitUntilFree } from "../../core/store/wait-until-free.ts";
import { recipientById } from "../sending/recipients.ts";
import { type Answers, faultsIn, readAnswers } from "./answers.ts";
import { findForm, type StoredForm } from "./forms.ts";
import { nameParts } from "./name-fields.ts";
import {
  type FormState,
  lookSheet,
  OPENED_FIELD,
  questions,
  showForm,
  TRAP_FIELD,
  thanks,
} from "./page.ts";
import { submit } from "./submit.ts";

const PATH = "/f/:token";
/**
 * The limits for one form in 15 minutes. The first is high, because all visitors of a fair or of a mobile network may
 * have the same IP address.
 */
const MAX_TRIES_PER_CALLER = 60;
const MAX_SUBMISSIONS = 5_000;
/** Only robots fill in a form faster. */
const MIN_FILL_TIME_MS = 2_000;

interface OpenForm {
  account: Account;
  form: StoredForm;
  path: string;
  isFramed: boolean;
}

export function serveForms(app: Hono, service: Service): void {
  app.get(PATH, (c) => {
    const open = openForm(service, c);
    if (!open) return formGone();
    const query = c.req.query();
    const reader = readerOf(service, open.account, query.r);
    const answers = {
      ...prefilled(open.form, open.account, reader),
      ...readAnswers(hiddenFields(open.form), query),
    };
    return renderForm(service, open, { answers, opened: signedTime(service, open) });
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
    const opened = given[OPENED_FIELD] ?? "";
    try {
      countTry(service, `form of ${form.id}:${callerOf(c)}`, MAX_TRIES_PER_CALLER);
      const faults = faultsIn(form.fields, answers);
      if (Object.keys(faults).length > 0) {
        return isByScript
          ? c.json({ faults }, 400)
          : renderForm(service, open, { answers, faults, opened }, 400);
      }
      assertHuman(service, open, opened);
      // Only robots fill in the hidden field. They get the usual reply, so that they don't try something else.
      if (!given[TRAP_FIELD]) {
        countTry(service, `form of ${form.id}`, MAX_SUBMISSIONS);
        const campaign = readerOf(service, account, c.req.query("r"))?.campaign_id ?? null;
        await waitUntilFree(account);
        assertNotFull(service, account, shopOf(service, account));
        account.write((tx) =>
          runOnce(tx, `form ${opened} ${service.secrets.hash(JSON.stringify(answers))}`, () => ({
            id: submit(tx, form, answers, campaign),
          })),
        );
      }
    } catch (error) {
      if (isByScript || !(error instanceof Refusal)) throw error;
      const { message: problem, details } = error;
      return renderForm(service, open, { answers, problem, opened, ...details }, 409);
    }
    if (form.redirect_url) {
      return isByScript
        ? c.json({ redirect: form.redirect_url })
        : redirectByPage(form.redirect_url, {
            title: "Thank you",
            link: "Go on",
            mayBeFramed: true,
          });
    }
    const thanksText = thanks(form);
    return isByScript
      ? c.json({ thanks: String(await thanksText) })
      : showForm({ ...open, shop: shopOf(service, account), body: thanksText });
  });
}

const renderForm = (service: Service, open: OpenForm, filled: FormState, status?: number) =>
  showForm({
    ...open,
    shop: shopOf(service, open.account),
    body: questions(open.form, filled),
    status,
  });

function openForm(service: Service, c: Context): OpenForm | undefined {
  const token = c.req.param("token") ?? "";
  const found = openPrivateToken(service, "form", token);
  const form = found && findForm(found.account, found.id);
  if (!form) return undefined;
  const isFramed = c.req.header("sec-fetch-dest") === "iframe";
  return { account: found.account, form, path: `/f/${token}`, isFramed };
}

/** Returns the recipient of a campaign's email. Its links to forms contain a token for them, as `?r=`. */
function readerOf(service: Service, account: Account, token = "") {
  const found = openPrivateToken(service, "form", token);
  return found?.account.id === account.id ? recipientById(account, found.id) : undefined;
}

/** Fills in only what the email shows anyway, because it may have been forwarded with its link. */
function prefilled(
  { fields }: StoredForm,
  account: Account,
  reader: ReturnType<typeof readerOf>,
): Answers {
  const contact = findContact(account, reader?.contact_id);
  if (!contact) return {};
  const { first_name: first, last_name: last, email } = contact;
  const names = { name: [first, last].filter(Boolean).join(" "), first, last };
  const parts = nameParts(fields);
  return Object.fromEntries(
    fields.map(({ key, type }) => {
      const part = parts.get(key);
      return [key, (part ? names[part] : type === "email" ? email : null) ?? ""];
    }),
  );
}

const hiddenFields = ({ fields }: StoredForm) => fields.filter(({ type }) => type === "hidden");

/** Signed, so that only this service can create it. */
function signedTime(service: Service, { form }: OpenForm): string {
  const time = service.now().getTime();
  return `${time}.${service.secrets.hash(`form ${form.id} ${time}`)}`;
}

/**
 * Refuses what robots send. There is no upper limit for the age, because a page may be open for weeks, and robots can
 * get a new one at any time.
 */
function assertHuman(service: Service, open: OpenForm, opened: string): void {
  const [time, mark] = opened.split(".");
  if (mark !== service.secrets.hash(`form ${open.form.id} ${time}`)) {
    throw refuse("CONFLICT", PRESS_AGAIN, { opened: signedTime(service, open) });
  }
  const age = service.now().getTime() - Number(time);
  if (age < MIN_FILL_TIME_MS) throw refuse("CONFLICT", `That was quick! ${PRESS_AGAIN}`);
}

const PRESS_AGAIN = "Please press the button once more.";

const formGone = () =>
  showGuestPage({
    title: "This form is gone",
    status: 404,
    mayBeFramed: true,
    body: messageCard("This form is gone", "Check the link, or ask whoever gave it to you."),
  });
