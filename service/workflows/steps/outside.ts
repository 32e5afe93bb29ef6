/** Steps that others carry out, while the run waits for their answer. Each is asked once at most. */
import { callContact, contactFor } from "../../frontdesk/calls/outgoing.ts";
import { SPENT, spentUntil } from "../../frontdesk/calls/spending.ts";
import type { Work } from "../../ground/jobs/jobs.ts";
import { chatBody, type Post, plainAt, post } from "../../ground/providers/webhooks.ts";
import { faulty, Refusal } from "../../ground/refusal.ts";
import type { Actor, Tx } from "../../ground/store/account.ts";
import { actingAs } from "../../ground/store/acting.ts";
import { timeAfter } from "../../ground/store/times.ts";
import { admit, mayAnswer } from "../../sending/gate.ts";
import { forStranger } from "../../sending/strangers.ts";
import { goesBack, isByStranger } from "../causes.ts";
import { TOO_LATE, untilFor } from "../late.ts";
import type { Outcome, Postponed } from "../runs.ts";
import {
  type Acting,
  clockTime,
  contactOf,
  done,
  ENOUGH,
  fill,
  NO_CONTACT,
  skipped,
} from "./acting.ts";
import { outcomeOf, postLater, waitAfter } from "./posting.ts";

type Outside = Omit<Acting, "tx"> &
  Pick<Work, "service" | "account" | "handOver" | "job"> & {
    by: Actor;
    /** How often nobody was reached. */
    tries: number;
  };

export type ActOutside = (outside: Outside) => Promise<Outcome | Postponed>;

const METHODS = ["POST", "PUT", "PATCH", "GET", "DELETE"];

export const fireWebhook: ActOutside = async (outside) => {
  const { service, handOver, by, run, config, values } = outside;
  const typed = config.url ?? "";
  const isWhole = /^\s*\{\{/.test(typed);
  const url = fill(typed, values, isWhole ? {} : { encode: encodeURIComponent });
  const method = (config.method || "POST").trim().toUpperCase();
  if (!METHODS.includes(method)) throw faulty("method", `can't be "${method}"`);
  const { trigger, entity } = values;
  const plain = plainAt(url);
  const line = [by.name, plain(String(entity.name ?? trigger.event ?? ""))]
    .filter(Boolean)
    .join(": ");
  const body = config.body
    ? fill(config.body, values, { encode: (value) => JSON.stringify(plain(value)).slice(1, -1) })
    : (chatBody(url, line) ?? JSON.stringify({ trigger, entity }));
  const wanted = { url, method, body: method === "GET" ? "" : body, causes: run.causes };
  try {
    return outcomeOf(wanted, await handOver(() => post(service, wanted)));
  } catch (error) {
    const wait = waitAfter(error, outside.tries);
    if (wait === undefined) throw error;
    return postponed(outside, wanted, wait, (error as Error).message);
  }
};

function postponed(
  { account, run, step, tries }: Outside,
  wanted: Post,
  wait: number,
  reason: string,
): Outcome | Postponed {
  const until = timeAfter(account.now().toISOString(), wait);
  const why = `${reason} It is tried again at ${clockTime(account, until)}.`;
  if (step.on_error !== "continue") return { until, why, tries: tries + 1 };
  const waiting = { run: run.id, step: step.id ?? "", wanted, tries: tries + 1 };
  const after = (tx: Tx) => postLater(tx, waiting, wait);
  return { status: "failed", detail: null, error: why, after };
}

/** The step suggests the first, also on a deal: its contact is meant then. */
const OWN = /^(\{\{\s*(entity|contact)\.id\s*\}\})?$/;

export const callByFrontdesk: ActOutside = async (outside) => {
  const { service, account, handOver, config, text } = outside;
  const isOwn = OWN.test((config.contact_id ?? "").trim());
  // What asks for somebody else, and finds nobody, mustn't ring at the customer's.
  const contact_id = isOwn ? contactOf(outside) : text("contact_id");
  if (!contact_id) return skipped(NO_CONTACT);
  try {
    const { phone, name } = contactFor(account, contact_id);
    const wait = account.write((tx) => whyNotNow(tx, outside, phone));
    if (wait) return wait;
    const playbook = text("playbook_key") || null;
    await handOver(() => callContact(service, account, { contact_id, playbook }));
    return done(`Calling ${name || phone}`);
  } catch (error) {
    // Who can't or shan't be called is no fault of the workflow's.
    const { code, message } = error as Refusal;
    const isLeftOut = ["NO_PHONE_ON_CONTACT", "CONTACT_OPTED_OUT", "RATE_LIMITED"].includes(code);
    if (error instanceof Refusal && isLeftOut) return skipped(message);
    throw error;
  }
};

function whyNotNow(
  tx: Tx,
  { by, job, run, values }: Outside,
  to: string,
): Outcome | Postponed | undefined {
  const isAnswer = goesBack(tx, run, values.contact, to);
  const last = untilFor(tx, run, isAnswer);
  if (last <= tx.now) return skipped(TOO_LATE);
  const spent = spentUntil(tx, new Date(tx.now));
  if (spent && spent >= last) return skipped(SPENT);
  const waitUntil = (until: string, reason = "") => ({
    until,
    why: `${reason}The call waits until ${clockTime(tx, until)}.`,
    sends_until: last,
  });
  if (spent) return waitUntil(spent, `${SPENT} `);
  // Each call counts once, however often nobody could be reached to place it.
  const isFirstTry = job.unreached_since === null;
  const isForStranger = isFirstTry && isByStranger(tx, run, values.contact);
  // Whoever has just pressed "Run now" wants it now.
  const isAwaited =
    run.triggered_by === "manual" && run.results.every(({ type }) => type !== "delay");
  const acting = actingAs(tx, by);
  const call = { channel: "call", to, isAwaited } as const;
  const until = admit(isForStranger ? forStranger(acting) : acting, call);
  if (until >= last) return skipped(TOO_LATE);
  if (until > tx.now) return waitUntil(until);
  return isAnswer && isFirstTry && !mayAnswer(tx, to) ? skipped(ENOUGH) : undefined;
}
