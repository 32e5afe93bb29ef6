/**
 * Shows notifications about scheduled messages that weren't sent in time, because they wait until the user sends them.
 * Also about a mailbox that can't send: otherwise nobody would notice that automatic emails wait.
 */
import type { Shell } from "../../shell/shell.ts";
import { cloudDb } from "../account/cloud-db.ts";
import { loadSessionToken } from "../account/session.ts";
import { notificationsEnabled } from "../store/settings.ts";
import { showDesktopNotification } from "./notices.ts";

let lastShown = { token: "", count: 0, standing: "" };

interface WaitingMessages {
  /** The address of a mailbox that can't send. */
  standing: string | null;
  texts: number;
  emails: number;
  campaigns: number;
}

export async function notifyLateMessages(shell: Shell): Promise<void> {
  const token = loadSessionToken();
  if (!token || !notificationsEnabled()) return;
  const [found] = await cloudDb.raw<WaitingMessages>(
    `SELECT
       (SELECT email_address FROM email_accounts
        WHERE send_error IS NOT NULL AND deleted_at IS NULL ORDER BY created_at LIMIT 1) AS standing,
       (SELECT count(*) FROM sms_messages
        WHERE status = 'scheduled' AND error_message IS NOT NULL AND deleted_at IS NULL) AS texts,
       (SELECT count(*) FROM email_messages
        WHERE folder IN ('drafts', 'scheduled', 'outbox-failed') AND deleted_at IS NULL
          AND problem_code = 'TOO_LATE') AS emails,
       (SELECT count(*) FROM campaigns
        WHERE status = 'paused' AND problem_code IN ('TOO_LATE', 'STOOD_STILL') AND deleted_at IS NULL) AS campaigns`,
  );
  const { texts = 0, emails = 0, campaigns = 0 } = found ?? {};
  const standing = found?.standing ?? "";
  const count = texts + emails + campaigns;
  const before = lastShown.token === token ? lastShown : { count: 0, standing: "" };
  lastShown = { token, count, standing };
  if (standing && standing !== before.standing) {
    showDesktopNotification(shell, {
      title: "Emails wait",
      body: `${standing} can't send at present. Its password may have changed.`,
      route: "#/settings/emailIntegration",
    });
  }
  if (count <= before.count) return;
  const body =
    count === 1
      ? "A planned message wasn't sent in time. Send it now, or remove it."
      : `${count} planned messages weren't sent in time. Send them now, or remove them.`;
  const route = texts ? "#/sms" : emails ? "#/inbox" : "#/campaigns";
  showDesktopNotification(shell, { title: "Not sent", body, route });
}
