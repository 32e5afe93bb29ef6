/** Steps that others carry out, while the run waits for their answer. Each is asked once at most. */
import { callContact, contactFor } from "../../frontdesk/calls/outgoing.ts";
import type { Work } from "../../ground/jobs/jobs.ts";
import { chatBody, post } from "../../ground/providers/webhooks.ts";
import { faulty } from "../../ground/refusal.ts";
import { admit, mayAnswer } from "../../ground/sending/gate.ts";
import type { Actor } from "../../ground/store/account.ts";
import { isAnswer, type Outcome } from "../runs.ts";
import { type Acting, contactOf, done, ENOUGH, fill, NO_CONTACT, skipped } from "./acting.ts";

type Outside = Omit<Acting, "tx"> & Pick<Work, "service" | "account" | "handOver"> & { by: Actor };

/** Or when it is time for it. */
export type ActOutside = (outside: Outside) => Promise<Outcome | { until: string }>;

const METHODS = ["POST", "PUT", "PATCH", "GET", "DELETE"];

export const fireWebhook: ActOutside = async ({ service, handOver, by, run, config, values }) => {
  const typed = config.url ?? "";
  const isWhole = /^\s*\{\{/.test(typed);
  const url = fill(typed, values, isWhole ? {} : { encode: encodeURIComponent });
  const method = (config.method || "POST").trim().toUpperCase();
  if (!METHODS.includes(method)) throw faulty("method", `can't be "${method}"`);
  const { trigger, entity } = values;
  const line = [by.name, entity.name ?? trigger.event].filter(Boolean).join(": ");
  const body = config.body
    ? fill(config.body, values, { encode: (value) => JSON.stringify(value).slice(1, -1) })
    : (chatBody(url, line) ?? JSON.stringify({ trigger, entity }));
  const { status, reply } = await handOver(() =>
    post(service, { url, method, body: method === "GET" ? "" : body, causes: run.causes }),
  );
  const output = { url, method, status_code: status, response_body: reply };
  if (status >= 200 && status < 300) return done(`HTTP ${status}`, output);
  const error = `${new URL(url).host} answered with HTTP ${status}.`;
  return { status: "failed", detail: null, error, output };
};

export const callByFrontdesk: ActOutside = async (outside) => {
  const { service, account, handOver, by, run, text } = outside;
  const contact_id = text("contact_id") || contactOf(outside);
  if (!contact_id) return skipped(NO_CONTACT);
  const { phone, name } = contactFor(account, contact_id);
  const { until, isEnough } = account.write((tx) => {
    const until = admit({ ...tx, by }, { channel: "call", to: phone });
    const isNow = until <= tx.now;
    const isEnough = isNow && isAnswer(run) && !mayAnswer(tx, phone);
    return { until: isNow ? null : until, isEnough };
  });
  if (until) return { until };
  if (isEnough) return skipped(ENOUGH);
  const playbook = text("playbook_key") || null;
  await handOver(() => callContact(service, account, { contact_id, playbook }));
  return done(`Calling ${name || phone}`);
};
