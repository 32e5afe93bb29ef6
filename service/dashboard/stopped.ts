/** Finds what doesn't work until the user fixes it, such as a mailbox whose password is refused. */

import type { StoppedConnection } from "../../domain/api/dashboard.ts";
import { HOUR_MS } from "../../domain/durations.ts";
import { formatPhone } from "../../domain/phone.ts";
import { stripeOf } from "../billing/cards/connection.ts";
import { countWaitingForNumber } from "../billing/daily/repeats.ts";
import { numbering } from "../billing/numbers.ts";
import { findMissingLinks } from "../calendar/outside/late-links.ts";
import type { Account } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { timeAfter } from "../core/store/times.ts";
import { storedAgent } from "../frontdesk/agent/account.ts";
import { whyOff } from "../frontdesk/modes.ts";
import { mainAccount } from "../phone/connection.ts";
import { numbersOf } from "../phone/numbers.ts";
import { isUnreadForAnHour } from "../sending/replies-fetched.ts";
import { findStoppedAutomations } from "./stopped-automations.ts";

export function findStopped(account: Account): StoppedConnection[] {
  const now = account.now();
  const anHourAgo = timeAfter(now.toISOString(), -HOUR_MS);
  return [
    ...phone(account),
    ...mailboxes(account, anHourAgo),
    ...calendars(account),
    ...findMissingLinks(account),
    ...cards(account),
    ...invoiceNumbers(account),
    ...receptionist(account, now),
    ...findStoppedAutomations(account, anHourAgo),
  ];
}

function receptionist(db: Db, now: Date): StoppedConnection[] {
  const section = "frontdesk";
  const reason = whyOff(db, now);
  if (reason) return [{ what: "Ilvy takes no calls", why: reason, section }];
  // Workflows may let Ilvy call people, also while she takes no calls.
  const problem = storedAgent(db)?.problem;
  return problem ? [{ what: "Ilvy can't call anybody", why: problem, section }] : [];
}

function phone(db: Db): StoppedConnection[] {
  const section = "twilio";
  const numbers = numbersOf(db);
  const main = mainAccount(db);
  const why = main ? main.problem : "Connect your Twilio account again.";
  if (why && numbers.length > 0) {
    return [{ what: "Texts and calls don't come in", why, section, isMessages: true }];
  }
  if (numbers.length > 0 && isUnreadForAnHour(db, "text")) {
    const silent = "Twilio hasn't answered for an hour. Texts come in again once it does.";
    return [{ what: "Texts don't come in", why: silent, section, isMessages: true }];
  }
  return numbers.flatMap(({ phone_number, problem }) =>
    problem
      ? [{ what: `Calls to ${formatPhone(phone_number)} don't come in`, why: problem, section }]
      : [],
  );
}

function cards(db: Db): StoppedConnection[] {
  const why = stripeOf(db)?.problem;
  return why ? [{ what: "Customers can't pay by card", why, section: "invoicing" }] : [];
}

function invoiceNumbers(account: Account): StoppedConnection[] {
  const isAsked = numbering(account, "invoice").is_unsure && account.get("SELECT 1 FROM invoices");
  if (!isAsked) return [];
  const count = countWaitingForNumber(account);
  const waiting =
    count === 0
      ? "no invoice can be issued"
      : count === 1
        ? "1 repeating invoice waits"
        : `${count} repeating invoices wait`;
  return [
    {
      what: "Where do your invoice numbers go on?",
      why: `Older records were brought back, so the last invoices may be missing here. Until you confirm the next number, ${waiting}.`,
      section: "invoicing?tab=numbering",
    },
  ];
}

const WITHOUT_PASSWORD =
  "Connect it again. If these records come from another computer, quit Halvery there: customers would get reminders from both.";

interface FailingMailbox {
  address: string;
  receive_error: string | null;
  send_error: string | null;
}

/** True if emails wait because the mailbox's outgoing server couldn't be reached since `?2` (`jobs/attempt.ts`). */
const IS_UNREACHED = `EXISTS (
  SELECT 1 FROM jobs WHERE party = smtp_host AND kind IN ('email.send', 'email.bulk') AND unreached_since < ?2)`;

/**
 * Reports a mailbox whose servers can't be reached after an hour, because a server may be away for a moment. Backups
 * hold no passwords.
 */
function mailboxes(db: Db, since: string): StoppedConnection[] {
  const failing = db.all<FailingMailbox>(
    `SELECT email_address AS address,
       CASE WHEN send_error IS NOT NULL THEN send_error WHEN ${IS_UNREACHED}
         THEN smtp_host || ' hasn''t answered for an hour. Emails go out once it does.' END AS send_error,
       CASE WHEN NOT is_sealed THEN ?1
         WHEN last_sync_error <> '' AND coalesce(last_sync_at, created_at) < ?2 THEN last_sync_error END AS receive_error
     FROM (SELECT *, id IN (SELECT account_id FROM email_secrets) AS is_sealed FROM email_accounts)
     WHERE deleted_at IS NULL`,
    WITHOUT_PASSWORD,
    since,
  );
  const section = "emailIntegration";
  return failing.flatMap(({ address, receive_error, send_error }) => {
    if (receive_error) {
      const what = `Mail to ${address} doesn't come in${send_error ? ", and it can't send emails" : ""}`;
      return { what, why: receive_error, section, isMessages: true };
    }
    return send_error ? { what: `${address} can't send emails`, why: send_error, section } : [];
  });
}

const PROVIDER_NAMES: Record<string, string> = { google: "Google", microsoft: "Microsoft" };

function calendars(db: Db): StoppedConnection[] {
  const disconnected = db.all<{ provider: string }>(
    `SELECT provider FROM outside_calendars
     WHERE needs_reconnect = 1 AND refresh_token IS NOT NULL AND deleted_at IS NULL`,
  );
  return disconnected.map(({ provider }) => ({
    what: `Your ${PROVIDER_NAMES[provider]} calendar isn't read`,
    why: "Guests can book hours that are taken there until you connect it again.",
    section: "googleCalendar",
  }));
}
