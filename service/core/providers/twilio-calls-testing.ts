/** A fake of Twilio's calls for tests. It runs the function that answers calls like Twilio does. */
import { randomBytes } from "node:crypto";
import type { Context, Hono } from "hono";
import type { FakeTwilio } from "./twilio-testing.ts";

export interface FakeLeg {
  sid: string;
  parent_call_sid?: string;
  from: string;
  to: string;
  direction: "inbound" | "outbound-dial" | "outbound-api";
  status: string;
  start_time: string;
  duration: string;
  url?: string;
  answered_by?: string;
}

export interface FakeCalls {
  /** The real time by default. */
  now?: () => Date;
  legs: FakeLeg[];
  recordings: { sid: string; call_sid: string; status: string; duration: string }[];
  /** New instructions for legs, the newest first. */
  newInstructions: { sid: string; instructions: string }[];
  deployed: number;
  /** Variables and source of the function that answers calls. */
  variables: Record<string, string>;
  source?: string;
  files: Record<string, string>;
  /** Simulates a call or its next step. Returns the function's instructions. */
  answer(this: FakeCalls, event: Record<string, string>): Promise<string>;
}

export const sid = (kind: string) => kind + randomBytes(16).toString("hex");

export const silence = (seconds: number): Buffer =>
  Buffer.concat(
    Array(Math.round(seconds * 38.28)).fill(
      Buffer.concat([Buffer.from([0xff, 0xfb, 0x10, 0xc4]), Buffer.alloc(100)]),
    ),
  );

interface Reply {
  body: string;
}
type Handler = (
  context: object,
  event: object,
  callback: (fault: unknown, reply: Reply) => void,
) => void;

/** In bytes, including what Twilio adds. */
const LARGEST_CONTEXT = 3 * 1024;
const ADDED = 500;

export async function answersOf(this: FakeCalls, event: Record<string, string>): Promise<string> {
  if (Buffer.byteLength(JSON.stringify(this.variables)) + ADDED > LARGEST_CONTEXT) {
    throw new Error("82006: Environment Context too large");
  }
  const module: { handler?: Handler } = {};
  class Response implements Reply {
    body = "";
    appendHeader() {}
    setBody(body: string) {
      this.body = body;
    }
  }
  const files = Object.entries(this.files).map(([path, text]) => [path, { open: () => text }]);
  const Runtime = { getAssets: () => Object.fromEntries(files) };
  const { now = () => new Date() } = this;
  class Clock extends Date {
    constructor(time: string | number = now().getTime()) {
      super(time);
    }
  }
  const given = { exports: module, Twilio: { Response }, Runtime, Date: Clock };
  new Function(...Object.keys(given), this.source ?? "")(...Object.values(given));
  const reply = await new Promise<Reply>((resolve, reject) =>
    module.handler?.(this.variables, event, (fault, reply) =>
      fault ? reject(fault) : resolve(reply),
    ),
  );
  return reply.body;
}

/** The request is carried out, but its reply is lost. */
export function breakOff(c: Context): Response {
  (c.env as { incoming: { socket: { destroy(): void } } }).incoming.socket.destroy();
  return new Response();
}

export function serveCalls(app: Hono, fake: FakeTwilio, now: () => Date): void {
  const { calls, login } = fake;
  const root = `/2010-04-01/Accounts/${login.account_sid}`;
  const nothing = Response.json({ code: 20404, message: "It isn't there" }, { status: 404 });
  app.post(`${root}/Calls.json`, async (c) => {
    const { From = "", To = "", Url: url } = (await c.req.parseBody()) as Record<string, string>;
    const leg: FakeLeg = {
      sid: sid("CA"),
      from: From,
      to: To,
      direction: "outbound-api",
      status: "completed",
      start_time: now().toUTCString(),
      duration: "12",
      url,
    };
    calls.legs.unshift(leg);
    // The callers speak at once, so there is a recording.
    calls.recordings.unshift({
      sid: sid("RE"),
      call_sid: leg.sid,
      status: "completed",
      duration: "5",
    });
    if (fake.next !== "break") return c.json(leg, 201);
    fake.next = undefined;
    return breakOff(c);
  });
  app.get(`${root}/Calls.json`, (c) => {
    const { ParentCallSid: parent, From, To } = c.req.query();
    const isWanted = (leg: FakeLeg) =>
      (!parent || leg.parent_call_sid === parent) &&
      (!From || leg.from === From) &&
      (!To || leg.to === To);
    const legs = calls.legs.filter(isWanted);
    return c.json({ calls: legs, next_page_uri: null });
  });
  app.get(`${root}/Recordings.json`, (c) => c.json({ recordings: calls.recordings }));
  app.get(`${root}/Calls/:call/Recordings.json`, (c) => {
    const found = calls.recordings.filter(({ call_sid }) => call_sid === c.req.param("call"));
    return c.json({ recordings: found });
  });
  app.get(`${root}/Recordings/:file`, () => new Response(new Uint8Array(silence(5))));
  app.delete(`${root}/Recordings/:file`, (c) => {
    const id = c.req.param("file").replace(".json", "");
    calls.recordings = calls.recordings.filter((recording) => recording.sid !== id);
    return c.body(null, 204);
  });
  const legOf = (file: string) => calls.legs.find((leg) => file === `${leg.sid}.json`);
  app.get(`${root}/Calls/:file`, (c) => {
    const leg = legOf(c.req.param("file"));
    return leg ? c.json(leg) : nothing.clone();
  });
  app.post(`${root}/Calls/:file`, async (c) => {
    const leg = legOf(c.req.param("file"));
    if (!leg) return nothing.clone();
    const { Twiml, Status } = (await c.req.parseBody()) as Record<string, string>;
    if (Status) leg.status = Status;
    if (Twiml) calls.newInstructions.unshift({ sid: leg.sid, instructions: Twiml });
    return c.json(leg);
  });
  app.post(`${root}/Applications/:file`, (c) => c.json({ sid: c.req.param("file") }));
  for (const [kind, prefix] of Object.entries({ Keys: "SK", Applications: "AP" })) {
    const there = new Set<string>();
    app.post(`${root}/${kind}.json`, (c) => {
      const made = sid(prefix);
      there.add(`${made}.json`);
      return c.json({ sid: made, secret: "signs tokens" }, 201);
    });
    app.get(`${root}/${kind}/:file`, (c) => {
      const file = c.req.param("file");
      return there.has(file) ? c.json({ sid: file }) : nothing.clone();
    });
    app.delete(`${root}/${kind}/:file`, (c) => {
      there.delete(c.req.param("file"));
      return c.body(null, 204);
    });
  }
}

/**
 * A fake of Twilio's hosting. Files are available as soon as they are deployed. The function that was deployed last
 * answers calls.
 */
export function serveHosting(app: Hono, calls: FakeCalls): void {
  let services: { sid: string }[] = [];
  const places = new Map<string, { sid: string; domain_name: string; build_sid: string | null }>();
  const builds = new Map<string, { sid: string }[]>();
  const build = (id: string) => ({ sid: id, status: "completed", asset_versions: builds.get(id) });
  const under = "/v1/Services/:service";
  app.get("/v1/Services", (c) => c.json({ services }));
  app.post("/v1/Services", async (c) => {
    const { UniqueName: unique_name } = await c.req.parseBody();
    const made = { sid: sid("ZS"), unique_name, date_created: new Date().toISOString() };
    services.push(made);
    const domain_name = `${unique_name}-1234.test`;
    places.set(made.sid, { sid: sid("ZE"), domain_name, build_sid: null });
    return c.json(made, 201);
  });
  app.use(`${under}/*`, async (c, next) => {
    if (services.some((service) => service.sid === c.req.param("service"))) return next();
    return c.json({ code: 20404, message: "The requested resource was not found" }, 404);
  });
  app.delete(under, (c) => {
    calls.variables = {};
    services = services.filter((service) => service.sid !== c.req.param("service"));
    return c.body(null, 204);
  });
  app.get(`${under}/Environments`, (c) =>
    c.json({ environments: [places.get(c.req.param("service"))] }),
  );
  const assets = new Map<string, string>();
  app.get(`${under}/Functions`, (c) => c.json({}));
  app.post(`${under}/Functions`, (c) => c.json({ sid: sid("ZH") }, 201));
  app.get(`${under}/Assets`, (c) =>
    c.json({ assets: [...assets].map(([sid, friendly_name]) => ({ sid, friendly_name })) }),
  );
  app.post(`${under}/Assets`, async (c) => {
    const id = sid("ZH");
    assets.set(id, String((await c.req.parseBody()).FriendlyName));
    return c.json({ sid: id }, 201);
  });
  app.delete(`${under}/Assets/:file`, (c) => {
    const id = c.req.param("file");
    delete calls.files[`/${assets.get(id)}`];
    assets.delete(id);
    return c.body(null, 204);
  });
  app.post(`${under}/:kind{Assets|Functions}/:file/Versions`, async (c) => {
    const { Content, Path, Visibility } = await c.req.parseBody();
    if (!(Content instanceof File)) return c.json({}, 400);
    if (c.req.param("kind") === "Functions") calls.source = await Content.text();
    if (Visibility === "private") calls.files[String(Path)] = await Content.text();
    return c.json({ sid: sid("ZN") }, 201);
  });
  app.get(`${under}/Builds/:build`, (c) => c.json(build(c.req.param("build"))));
  app.post(`${under}/Builds`, async (c) => {
    const versions = new URLSearchParams(await c.req.text()).getAll("AssetVersions");
    const id = sid("ZB");
    builds.set(
      id,
      versions.map((version) => ({ sid: version })),
    );
    return c.json(build(id), 201);
  });
  app.post(`${under}/Environments/:place/Deployments`, async (c) => {
    calls.deployed++;
    const build_sid = String((await c.req.parseBody()).BuildSid);
    Object.assign(places.get(c.req.param("service")) ?? {}, { build_sid });
    return c.json({ sid: sid("ZD") }, 201);
  });
  const variables = `${under}/Environments/:place/Variables`;
  const named = (key: string) => ({ sid: `ZV-${key}`, key });
  app.get(variables, (c) => c.json({ variables: Object.keys(calls.variables).map(named) }));
  const set = async (body: Promise<Record<string, unknown>>) => {
    const { Key, Value } = await body;
    if (Buffer.byteLength(String(Value)) > 450) {
      return Response.json({ code: 70002, message: "The value is too long" }, { status: 400 });
    }
    calls.variables[String(Key)] = String(Value);
    return Response.json(named(String(Key)));
  };
  app.post(variables, (c) => set(c.req.parseBody()));
  app.post(`${variables}/:variable`, (c) => set(c.req.parseBody()));
  app.delete(`${variables}/:variable`, (c) => {
    delete calls.variables[c.req.param("variable").slice(3)];
    return c.body(null, 204);
  });
}
