/** Steps that need another server. The run waits for the reply. Once a request may have arrived, it isn't repeated. */

import type { JobContext } from "../../core/jobs/jobs.ts";
import { chatBody, escapeFor, type Post, sendWebhook } from "../../core/providers/webhooks.ts";
import { Refusal, refuseField } from "../../core/refusal.ts";
import type { Actor, Tx } from "../../core/store/account.ts";
import { actingAs } from "../../core/store/acting.ts";
import { timeAfter } from "../../core/store/times.ts";
import { callContact, contactFor } from "../../frontdesk/calls/outgoing.ts";
import { SPENT, spentUntil } from "../../frontdesk/calls/spending.ts";
import { admit, mayAnswer } from "../../sending/gate.ts";
import { assertRepliesFetched } from "../../sending/replies-fetched.ts";
import { forStranger } from "../../sending/strangers.ts";
import { answersSender, isByStranger } from "../causes.ts";
import { messageDeadline, TOO_LATE } from "../deadlines.ts";
import type { Outcome, Postponed } from "../runs.ts";
import { reasonSinceWait, waitsForReplies } from "../sent-messages.ts";
import {
  ANSWERED_ENOUGH,
  clockTime,
  contactOf,
  done,
  fill,
  NO_CONTACT,
  type StepContext,
  skipped,
} from "./context.ts";
import { outcomeOf, postLater, retryDelay } from "./webhook-retries.ts";

type OutsideContext = Omit<StepContext, "tx"> &
  Pick<JobContext, "service" | "account" | "handOver" | "job"> & {
    by: Actor;
    tries: number;
  };

export type OutsideAction = (context: OutsideContext) => Promise<Outcome | Postponed>;

const METHODS = ["POST", "PUT", "PATCH", "GET", "DELETE"];

export const fireWebhook: OutsideAction = async (context) => {
  const { service, handOver, by, run, config, values } = context;
  const typed = config.url ?? "";
  const isWhole = /^\s*\{\{/.test(typed);
  const url = fill(typed, values, isWhole ? {} : { encode: encodeURIComponent, isData: true });
  const method = (config.method || "POST").trim().toUpperCase();
  if (!METHODS.includes(method)) throw refuseField("method", `can't be "${method}"`);
  const { trigger, entity } = values;
  const plain = escapeFor(url);
  const line = [by.name, plain(String(entity.name ?? trigger.event ?? ""))]
    .filter(Boolean)
    .join(": ");
  const body = config.body
    ? fill(config.body, values, {
        encode: (value) => JSON.stringify(plain(value)).slice(1, -1),
        isData: true,
      })
    : (chatBody(url, line) ?? JSON.stringify({ trigger, entity }));
  const wanted = { url, method, body: method === "GET" ? "" : body, causes: run.causes };
  try {
    return outcomeOf(wanted, await handOver(() => sendWebhook(service, wanted)));
  } catch (error) {
    const wait = retryDelay(error, context.tries);
    if (wait === undefined) throw error;
    return postponed(context, wanted, wait, (error as Error).message);
  }
};

function postponed(
  { account, run, step, tries }: OutsideContext,
  wanted: Post,
  wait: number,
  reason: string,
): Outcome | Postponed {
  const until = timeAfter(account.now().toISOString(), wait);
  const why = `${reason} It is tried again at ${clockTime(account, until)}.`;
  if (step.on_error !== "continue") return { until, why, tries: tries + 1 };
  const waiting = { run: run.id, step: step.id ?? "", wanted, tries: tries + 1 };
  const followUp = (tx: Tx) => postLater(tx, waiting, wait);
  return { status: "failed", detail: null, error: why, followUp };
}

/** The step suggests `{{entity.id}}`, also on a deal, where it means the deal's contact. */
const CONTACT_PLACEHOLDER = /^(\{\{\s*(entity|contact)\.id\s*\}\})?$/;

export const callByFrontdesk: OutsideAction = async (context) => {
  const { service, account, handOver, config, text, run, step } = context;
  const isForContact = CONTACT_PLACEHOLDER.test((config.contact_id ?? "").trim());
  // If the step names somebody else who isn't found, the customer must not be called instead.
  const contact_id = isForContact ? contactOf(context) : text("contact_id");
  if (!contact_id) return skipped(NO_CONTACT);
  const maxWait = waitsForReplies(account, run, step.id ?? "");
  if (maxWait) await assertRepliesFetched(account, maxWait);
  try {
    const { phone, name } = contactFor(account, contact_id);
    const wait = account.write((tx) => reasonToWait(tx, context, phone));
    if (wait) return wait;
    const playbook = text("playbook_key") || null;
    await handOver(() => callContact(service, account, { contact_id, playbook }));
    return done(`Calling ${name || phone}`);
  } catch (error) {
    // If somebody can't or mustn't be called, the workflow hasn't failed.
    const { code, message } = error as Refusal;
    const isLeftOut = ["NO_PHONE_ON_CONTACT", "CONTACT_OPTED_OUT", "RATE_LIMITED"].includes(code);
    if (error instanceof Refusal && isLeftOut) return skipped(message);
    throw error;
  }
};

function reasonToWait(
  tx: Tx,
  { by, job, run, step, values }: OutsideContext,
  to: string,
): Outcome | Postponed | undefined {
  const reason = reasonSinceWait(tx, run, step.id ?? "");
  if (reason) return skipped(reason);
  const isAnswer = answersSender(tx, run, values.contact, to);
  const last = messageDeadline(tx, run, isAnswer);
  if (last <= tx.now) return skipped(TOO_LATE);
  const spent = spentUntil(tx, new Date(tx.now));
  if (spent && spent >= last) return skipped(SPENT);
  const waitUntil = (until: string, reason = "") => ({
    until,
    why: `${reason}The call waits until ${clockTime(tx, until)}.`,
    sends_until: last,
  });
  if (spent) return waitUntil(spent, `${SPENT} `);
  // Each call counts once, also if it is tried again because the server couldn't be reached.
  const isFirstTry = job.unreached_since === null;
  const isForStranger = isFirstTry && isByStranger(tx, run, values.contact);
  // Somebody who has just pressed "Run now" wants the call now.
  const isAwaited =
    run.triggered_by === "manual" && run.results.every(({ type }) => type !== "delay");
  const acting = actingAs(tx, by);
  const call = { channel: "call", to, isAwaited } as const;
  const until = admit(isForStranger ? forStranger(acting) : acting, call);
  if (until >= last) return skipped(TOO_LATE);
  if (until > tx.now) return waitUntil(until);
  return isAnswer && isFirstTry && !mayAnswer(tx, to) ? skipped(ANSWERED_ENOUGH) : undefined;
}
