import { spawn } from "node:child_process";
import { existsSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { test } from "vitest";
import WebSocket from "ws";
import { newDataDir, startProgram } from "../../main/app/testing.ts";
import { silence } from "../../service/providers/twilio-calls-testing.ts";
import { fakeTwilio } from "../../service/providers/twilio-testing.ts";

const MIC = `navigator.mediaDevices.getUserMedia = async () => {
  const c = new AudioContext(); const o = c.createOscillator(); const d = c.createMediaStreamDestination();
  const g = c.createGain(); g.gain.value = 0.05; o.connect(g); g.connect(d); o.start(); return d.stream; };`;

test("lab", { timeout: 3_600_000 }, async () => {
  const twilio = await fakeTwilio(() => new Date());
  const PORT = 4300;
  const functions = createServer(async (q, r) => {
    const url = new URL(q.url ?? "", "http://x");
    const body = Buffer.concat(await q.toArray()).toString();
    if (url.pathname !== "/calls") {
      r.setHeader("content-type", "audio/mpeg");
      return void r.end(silence(2));
    }
    r.end(
      await twilio.calls.answer({
        ...Object.fromEntries(url.searchParams),
        ...Object.fromEntries(new URLSearchParams(body)),
      }),
    );
  }).listen(PORT + 5);
  const exchange = spawn(
    "/work/main/node_modules/.bin/node",
    [
      "--import",
      "/tmp/phone-lab/map.mjs",
      "/work/shared/providers/phone-exchange.mjs",
      String(PORT),
    ],
    {
      cwd: "/tmp/phone-lab",
      stdio: ["ignore", "pipe", "pipe"],
      env: {
        PATH: process.env.PATH,
        ACCOUNT_SID: twilio.login.account_sid,
        AUTH_TOKEN: twilio.login.auth_token,
        ELSE: twilio.env.TWILIO_URL,
        FUNCTIONS: `http://127.0.0.1:${PORT + 5}`,
      },
    },
  );
  let log = "";
  exchange.stdout.on("data", (d) => {
    log += d;
  });
  exchange.stderr.on("data", (d) => {
    log += d;
  });
  while (!log.includes("ready")) await new Promise((f) => setTimeout(f, 100));
  const program = startProgram(newDataDir(), {
    env: { TWILIO_URL: `http://127.0.0.1:${PORT + 1}`, HALVERY_TEST: "1" },
  });
  const page = await program.page();
  const sockets: WebSocket[] = [];
  const net = { up: true };
  async function wire(p: typeof page) {
    await p.addInitScript(MIC);
    await p.routeWebSocket(/twilio\.com/, (route) => {
      if (!net.up) return void route.close();
      const up = new WebSocket(`wss://127.0.0.1:${PORT}/signal`, { rejectUnauthorized: false });
      sockets.push(up);
      const queue: (string | Buffer)[] = [];
      up.on("open", () => {
        for (const m of queue.splice(0)) up.send(m);
      });
      up.on("message", (m) => route.send(String(m)));
      up.on("close", () => void route.close().catch(() => {}));
      up.on("error", () => {});
      route.onMessage((m) => void (up.readyState === 1 ? up.send(m) : queue.push(m)));
      route.onClose(() => up.close());
    });
    p.on("pageerror", (e) => {
      log += `PAGEERROR ${e.stack}\n`;
    });
    p.on("console", (m) => {
      if (m.type() !== "debug") log += `console ${m.type()} ${m.text().slice(0, 400)}\n`;
    });
  }
  await wire(page);
  const rest = (path: string, form: Record<string, string> = {}) =>
    fetch(
      `http://127.0.0.1:${PORT + 1}${path}`,
      Object.keys(form).length ? { method: "POST", body: new URLSearchParams(form) } : {},
    ).then((x) => x.json());
  const scope = {
    page,
    twilio,
    rest,
    program,
    sockets,
    net,
    wire,
    log: (n = 3000) => log.slice(-n),
    quiet: () => {
      log = "";
    },
    state: {} as Record<string, unknown>,
  };
  const AsyncFunction = Object.getPrototypeOf(async () => {}).constructor;
  createServer(async (q, r) => {
    const code = Buffer.concat(await q.toArray()).toString();
    try {
      const value = await new AsyncFunction(...Object.keys(scope), code)(...Object.values(scope));
      r.end(`${typeof value === "string" ? value : JSON.stringify(value, null, 1)}\n`);
    } catch (e) {
      r.end(`! ${(e as Error).stack}\n`);
    }
  }).listen(PORT + 9);
  writeFileSync("/tmp/phone-lab/ready", "1");
  while (!existsSync("/tmp/phone-lab/stop")) await new Promise((f) => setTimeout(f, 500));
  exchange.kill();
  functions.close();
});
