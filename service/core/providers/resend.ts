/** Sends emails through the user's own Resend account. `RESEND_API_URL` sets another address. */
import { createHmac, timingSafeEqual } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import type { SendingDomain } from "../../../domain/api/campaigns/sending.ts";
import { type Refusal, refuse } from "../refusal.ts";
import type { Service } from "../service.ts";

export interface ResendMail {
  from: string;
  to: string[];
  cc?: string[];
  subject: string;
  html?: string;
  text: string;
  reply_to?: string[];
  headers?: Record<string, string>;
  /** Not allowed in a batch. */
  attachments?: { filename: string; content: string; content_type: string; content_id?: string }[];
}

export interface ResendDomain extends SendingDomain {
  id: string;
  open_tracking?: boolean;
}

export interface MailState {
  id: string;
  to: string[];
  subject: string;
  created_at: string;
  last_event: string;
}

export interface MailEvent {
  type: string;
  created_at: string;
  data: {
    email_id?: string;
    to?: string[];
    bounce?: { message?: string; type?: string };
    failed?: { reason?: string };
    suppressed?: { message?: string };
  };
}

const TIMEOUT_MS = 30_000;
/** Milliseconds between requests. Resend allows five per second for everybody who shares the account. */
const MIN_INTERVAL_MS = 220;
const EVENTS = ["delivered", "bounced", "complained", "opened", "clicked", "failed", "suppressed"];

/** The last request, by two clocks, because the service's clock may stand still or be set back. */
const lastTurns = new Map<string, { clock: number; time: number }>();

async function waitForTurn({ now }: Pick<Service, "now">, key: string): Promise<void> {
  const [clock, time] = [now().getTime(), performance.now()];
  const last = lastTurns.get(key);
  const past = last ? Math.max(clock - last.clock, time - last.time) : MIN_INTERVAL_MS;
  const wait = Math.max(MIN_INTERVAL_MS - past, 0);
  lastTurns.set(key, { clock: clock + wait, time: time + wait });
  if (wait > 0) await pause(wait);
}

export type Resend = ReturnType<typeof resendOf>;

export function resendOf(service: Pick<Service, "env" | "now">, key: string) {
  /** All requests can be repeated safely, because emails have a key with which Resend accepts them only once. */
  async function ask<T>(
    method: "get" | "post" | "patch" | "delete",
    path: string,
    body?: object,
    idempotencyKey?: string,
  ): Promise<T> {
    await waitForTurn(service, key);
    // Loaded when it is needed, because few accounts send by Resend.
    const { Resend: Client } = await import("resend");
    const client = new Client(key, { baseUrl: service.env.RESEND_API_URL });
    const options = { signal: AbortSignal.timeout(TIMEOUT_MS), idempotencyKey };
    const { data, error, headers } = await (method === "get"
      ? client.get<T>(path, options)
      : method === "delete"
        ? client.delete<T>(path)
        : client[method]<T>(path, body, options));
    if (error) throw refusalFor(error, headers?.["retry-after"]);
    return data as T;
  }

  return {
    domains: async (): Promise<ResendDomain[]> => {
      type Row = ResendDomain & { status: string };
      const { data } = await ask<{ data: Row[] }>("get", "/domains?limit=100");
      return data.map(({ id, name, status, open_tracking }) => ({
        id,
        name,
        status,
        verified: status === "verified",
        open_tracking,
      }));
    },

    /** Checks the domain's DNS records again. */
    verify: (domain: string) => ask("post", `/domains/${domain}/verify`),

    track: (domain: string) =>
      ask("patch", `/domains/${domain}`, { open_tracking: true, click_tracking: true }),

    async addWebhook(endpoint: string): Promise<{ id: string; secret: string }> {
      const events = EVENTS.map((event) => `email.${event}`);
      const made = await ask<{ id: string; signing_secret: string }>("post", "/webhooks", {
        endpoint,
        events,
      });
      return { id: made.id, secret: made.signing_secret };
    },

    removeWebhook: (webhook: string) => ask("delete", `/webhooks/${webhook}`),

    /** Returns the id of each email. Another call with the same key sends nothing more and returns the same ids. */
    async send(mails: ResendMail[], idempotencyKey: string): Promise<string[]> {
      const [only] = mails;
      if (mails.length === 1 && only) {
        return [(await ask<{ id: string }>("post", "/emails", only, idempotencyKey)).id];
      }
      const reply = await ask<{ data: { id: string }[] }>(
        "post",
        "/emails/batch",
        mails,
        idempotencyKey,
      );
      return reply.data.map(({ id }) => id);
    },

    /** Yields the newest emails first, back to `time`. */
    async *mailsSince(time: string): AsyncGenerator<MailState> {
      let after = "";
      for (;;) {
        const page = await ask<{ data: MailState[]; has_more: boolean }>(
          "get",
          `/emails?limit=100${after}`,
        );
        for (const mail of page.data) {
          if (Date.parse(mail.created_at) < Date.parse(time)) return;
          yield mail;
        }
        const last = page.data.at(-1);
        if (!page.has_more || !last) return;
        after = `&after=${last.id}`;
      }
    },
  };
}

/** These are solved as soon as the user connects Resend with another key. */
export const KEY_PROBLEMS = {
  restricted: "This Resend key can only send. Make one with full access.",
  refused: "Resend doesn't accept the API key. Enter a valid one under Settings → Email.",
};

interface Fault {
  name: string;
  message: string;
  statusCode: number | null;
}

/** Builds the error. RESEND_FAILED may pass by itself, RESEND_REFUSED doesn't. */
function refusalFor({ name, message, statusCode: status }: Fault, after?: string): Refusal {
  const isPassing =
    status === null || status === 429 || status >= 500 || name === "concurrent_idempotent_requests";
  if (!isPassing) {
    const words =
      name === "restricted_api_key"
        ? KEY_PROBLEMS.restricted
        : status === 401 || name === "invalid_api_key"
          ? KEY_PROBLEMS.refused
          : `Resend refused: ${message}`;
    return refuse("RESEND_REFUSED", words, { status, name });
  }
  const wait = Math.max(Number(after) || 1, 1) * 1_000;
  const words = status ? `Resend can't do it now: ${message}` : "Resend can't be reached.";
  return refuse("RESEND_FAILED", words, {
    status,
    name,
    ...(status === 429 && { wait }),
    ...(status === null && { unreached: "Resend" }),
  });
}

const TOLERANCE_SECONDS = 5 * 60;

/** Returns the event, or throws if Resend didn't sign it, or signed it too long ago. */
export function signedMailEvent(
  body: string,
  headers: { id: string; timestamp: string; signature: string },
  secret: string,
  now: number,
): MailEvent {
  const { id, timestamp, signature } = headers;
  const key = Buffer.from(secret.replace(/^whsec_/, ""), "base64");
  const expected = createHmac("sha256", key).update(`${id}.${timestamp}.${body}`).digest();
  const isReal = signature.split(" ").some((part) => {
    const given = Buffer.from(part.replace(/^v1,/, ""), "base64");
    return given.length === expected.length && timingSafeEqual(given, expected);
  });
  if (!isReal || Math.abs(now / 1_000 - Number(timestamp)) > TOLERANCE_SECONDS) {
    throw refuse("FORBIDDEN", "This is not signed by Resend.");
  }
  return JSON.parse(body);
}
