/**
 * Schedules meetings in the user's own Zoom account, with the keys of an app that the user made there. `ZOOM_API_URL`
 * and `ZOOM_LOGIN_URL` set other addresses.
 */
import { z } from "zod";
import { refuse } from "../refusal.ts";

export interface ZoomLogin {
  accountId: string;
  clientId: string;
  clientSecret: string;
  user: string;
}

interface ZoomMeeting {
  topic: string;
  start: string;
  minutes: number;
}

export interface Zoom {
  whoAmI(): Promise<{ email: string; name: string | null }>;
  /** `url` is the link for guests. */
  makeMeeting(meeting: ZoomMeeting): Promise<{ id: string; url: string }>;
  /** True if the meeting still exists. Zoom limits changes to 100 a day, but not this request. */
  hasMeeting(id: string): Promise<boolean>;
  /** Returns false if the meeting was deleted at Zoom. */
  changeMeeting(id: string, meeting: ZoomMeeting): Promise<boolean>;
  removeMeeting(id: string): Promise<void>;
}

const TIMEOUT_MS = 15_000;
const NO_MEETING = 3001;
const DELETED = Symbol("This meeting was deleted.");
const SCHEDULED = 2;

const user = z.object({
  email: z.string(),
  first_name: z.string().optional(),
  last_name: z.string().optional(),
});
const made = z.object({ id: z.union([z.number(), z.string()]), join_url: z.url() });

export function zoomOf(env: Record<string, string | undefined>, login: ZoomLogin): Zoom {
  const base = env.ZOOM_API_URL ?? "https://api.zoom.us";
  const loginUrl = env.ZOOM_LOGIN_URL ?? "https://zoom.us/oauth/token";

  async function ask(address: string, init: RequestInit): Promise<Response> {
    return fetch(address, { ...init, signal: AbortSignal.timeout(TIMEOUT_MS) }).catch(
      (error: Error) => {
        console.error("[zoom]", error.message);
        throw refuse("ZOOM_FAILED", "Zoom could not be reached. Try again in a few minutes.");
      },
    );
  }

  async function accessToken(): Promise<string> {
    const keys = Buffer.from(`${login.clientId}:${login.clientSecret}`).toString("base64");
    const response = await ask(loginUrl, {
      method: "POST",
      headers: { authorization: `Basic ${keys}` },
      body: new URLSearchParams({
        grant_type: "account_credentials",
        account_id: login.accountId,
      }),
    });
    if (!response.ok) {
      throw refuse(
        "ZOOM_FAILED",
        "Zoom refused the keys. Compare them with those of your app there.",
      );
    }
    return z.object({ access_token: z.string() }).parse(await response.json()).access_token;
  }

  async function call(method: string, path: string, body?: object): Promise<unknown> {
    const response = await ask(`${base}/v2${path}`, {
      method,
      headers: {
        authorization: `Bearer ${await accessToken()}`,
        ...(body && { "content-type": "application/json" }),
      },
      body: body && JSON.stringify(body),
    });
    if (response.status === 204) return null;
    const reply = await response.json().catch(() => null);
    if (response.ok) return reply;
    const { code, message } = Object(reply) as { code?: number; message?: string };
    if (code === NO_MEETING) return DELETED;
    throw refuse("ZOOM_FAILED", `Zoom says: ${message || `status ${response.status}`}`);
  }

  const fieldsOf = ({ topic, start, minutes }: ZoomMeeting) => ({
    topic: topic.slice(0, 200),
    type: SCHEDULED,
    start_time: `${start.slice(0, 19)}Z`,
    duration: minutes,
  });
  const host = `/users/${encodeURIComponent(login.user)}`;
  const meetingPath = (id: string) => `/meetings/${encodeURIComponent(id)}`;

  return {
    async whoAmI() {
      const { email, first_name, last_name } = user.parse(await call("GET", host));
      return { email, name: [first_name, last_name].filter(Boolean).join(" ") || null };
    },
    async makeMeeting(meeting) {
      const { id, join_url } = made.parse(
        await call("POST", `${host}/meetings`, fieldsOf(meeting)),
      );
      return { id: String(id), url: join_url };
    },
    async hasMeeting(id) {
      return (await call("GET", meetingPath(id))) !== DELETED;
    },
    async changeMeeting(id, meeting) {
      return (await call("PATCH", meetingPath(id), fieldsOf(meeting))) !== DELETED;
    },
    async removeMeeting(id) {
      await call("DELETE", meetingPath(id));
    },
  };
}
